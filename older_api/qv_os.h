#pragma once

// Memory, queues, semaphores, tasks, mutexes and timers as the services ask for them. The `qvOS` family answers result
// codes (older_api/resource.h); its twin `qvNgOS` answers 0 or -1 with `errno`.

#include "older_api/resource.h"
#include "platform/message_queue.h"
#include "platform/semaphore.h"

#include <cstddef>

namespace vireo {

enum QvSemaphoreKind { qv_binary = 1, qv_counting = 2 };

void* qvOSMalloc(size_t size);
void* qvOSCalloc(size_t count, size_t size);
void* qvOSRealloc(void* block, size_t size);
void qvOSFree(void* block);

QvResult qvOSMsgQCreate(MsgQ** queue, int message_size, int messages);
QvResult qvOSMsgQDestroy(MsgQ* queue);
QvResult qvOSMsgQSend(MsgQ* queue, const void* buffer, int length);
QvResult qvOSMsgQReceive(MsgQ* queue, void* buffer, int size, int* received);
QvResult qvOSMsgQTimedSend(MsgQ* queue, const void* buffer, int length, const qvTimeout_t* time_out);
QvResult qvOSMsgQTimedReceive(MsgQ* queue, void* buffer, int size, int* received, const qvTimeout_t* time_out);
QvResult qvOSMsgQCount(MsgQ* queue, int* messages);

QvResult qvOSSemCreate(Semaphore** semaphore, int kind, int initial);
QvResult qvOSSemDestroy(Semaphore* semaphore);
QvResult qvOSSemPost(Semaphore* semaphore);
QvResult qvOSSemWait(Semaphore* semaphore);
QvResult qvOSSemTryWait(Semaphore* semaphore);
QvResult qvOSSemTimedWait(Semaphore* semaphore, const qvTimeout_t* time_out);

using QvThreadEntry = void (*)(intptr_t);
QvResult qvOSThreadCreate(TaskId* task, const char* name, int priority, int stack_size, QvThreadEntry entry,
                          intptr_t argument);
[[noreturn]] void qvOSThreadExit();
TaskId qvOSThreadSelf();
QvResult qvOSThreadDelay(const qvTimeout_t* time);
QvResult qvOSThreadMutexCreate(Semaphore** mutex);
QvResult qvOSThreadMutexDestroy(Semaphore** mutex);
QvResult qvOSThreadMutexLock(Semaphore** mutex);
QvResult qvOSThreadMutexUnlock(Semaphore** mutex);
QvResult qvOSThreadMutexTryLock(Semaphore** mutex);

int qvNgOSMsgQCreate(MsgQ** queue, int message_size, int messages);
int qvNgOSMsgQDestroy(MsgQ* queue);
int qvNgOSMsgQSend(MsgQ* queue, const void* buffer, int length);
int qvNgOSMsgQReceive(MsgQ* queue, void* buffer, int size); // the number of bytes
int qvNgOSMsgQTimedSend(MsgQ* queue, const void* buffer, int length, const timeval* time_out);
int qvNgOSMsgQTimedReceive(MsgQ* queue, void* buffer, int size, const timeval* time_out);
int qvNgOSMsgQCount(MsgQ* queue);

int qvNgOSSemCreate(Semaphore** semaphore, int kind, int initial);
int qvNgOSSemDestroy(Semaphore* semaphore);
int qvNgOSSemPost(Semaphore* semaphore);
int qvNgOSSemWait(Semaphore* semaphore);
int qvNgOSSemTryWait(Semaphore* semaphore);
int qvNgOSSemTimedWait(Semaphore* semaphore, const timeval* time_out);

int qvNgOSThreadCreate(TaskId* task, const char* name, int priority, int stack_size, QvThreadEntry entry,
                       intptr_t argument);
[[noreturn]] void qvNgOSThreadExit();
TaskId qvNgOSThreadSelf();
int qvNgOSThreadDelay(const timeval* time);
int qvNgOSThreadMutexCreate(Semaphore** mutex);
int qvNgOSThreadMutexDestroy(Semaphore** mutex);
int qvNgOSThreadMutexLock(Semaphore** mutex);
int qvNgOSThreadMutexUnlock(Semaphore** mutex);
int qvNgOSThreadMutexTryLock(Semaphore** mutex);

int qvIoctl(int descriptor, int command, intptr_t argument);
int qvFcntl(int descriptor, int command, intptr_t argument); // not supported: always -1
int qvSelect(int width, fd_set* read, fd_set* write, fd_set* except, const timeval* time_out);

// An event channel by descriptor: one event for each change of a registered key.
int qvNgEventOpen();
int qvNgEventRegister(int descriptor, uint32_t key);
int qvNgEventUnregister(int descriptor, uint32_t key);
int qvNgEventRead(int descriptor, qvEvent_t* event); // 16, or 0 when there is none
int qvNgEventClose(int descriptor);

// Timers that a wait handle can wait for. When it is ready, clear it: that takes the expiry. Set it again to go on.
QvResult qvTimerOpen(vireo_resource_t** timer);
QvResult qvTimerSet(vireo_resource_t* timer, const qvTimeout_t* time);
QvResult qvTimerCancel(vireo_resource_t* timer);
QvResult qvTimerClear(vireo_resource_t* timer);
QvResult qvTimerClose(vireo_resource_t** timer);
int qvNgTimerOpen(); // the descriptor
int qvNgTimerSet(int descriptor, const timeval* time);
int qvNgTimerCancel(int descriptor);
int qvNgTimerClear(int descriptor);
int qvNgTimerClose(int descriptor);

} // namespace vireo
