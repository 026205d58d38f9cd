#pragma once

// Calls that programs written for this platform know. No service of the product uses them, and new code leaves them alone: it waits
// with a `Waiter` (datastore/waiter.h), prints with a `PrintJob` (printerlink/print_job.h), and reads settings by their names
// (settings/). They are whole and tested, and a program that includes this page is linked with what it calls.

#include "older_api/accept_handler.h" // one task that serves many descriptors
#include "older_api/boot_config.h"    // an interface's address by hand
#include "older_api/data_access.h"    // settings by a type that the caller names, and event channels
#include "older_api/fd_devices.h" // signals, timers and look-ups to `select` on; every image has these devices
#include "older_api/job_stream.h" // print jobs as resources
#include "older_api/locked_containers.h" // lists, maps and queues without memory of their own
#include "older_api/queue.h"
#include "older_api/qv_bsd.h" // sockets by descriptor
#include "older_api/qv_interface.h"
#include "older_api/qv_os.h"      // tasks, memory, semaphores, timers
#include "older_api/resource.h"   // waiting for many resources at once
#include "older_api/text_tools.h" // texts in buffers of a fixed size
#include "older_api/zbuffer.h"    // buffer chains as objects
