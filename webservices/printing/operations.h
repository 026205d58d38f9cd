#pragma once

// What clients may ask at port 3910, by their message's action.

#include "webservices/printing/job_submission.h"
#include "webservices/printing/messages.h"
#include "webservices/printing/printer_status.h"

namespace vireo {

struct PrintingServices {
    JobSubmission jobs;
    EventSource events;
    PrinterStatus status{events};
};

struct ServiceReply {
    const Fault* fault = nullptr;
    std::string action = {}, content = {};
};
ServiceReply answerServiceRequest(const ServiceRequest& request, PrintingServices& services);

// A document comes behind its request. These return null, or why it is refused.
bool bringsDocument(const ServiceRequest& request);
const Fault* checkDocument(const ServiceRequest& request, JobSubmission& jobs, uint32_t* job);
const Fault* beginDocument(uint32_t job, JobSubmission& jobs);
const Fault* endDocument(uint32_t job, bool is_whole, JobSubmission& jobs);
const Fault* missDocument(uint32_t job, JobSubmission& jobs); // there was none
ServiceReply documentTaken();

ServiceReply describeDevice(); // asks the printer, which takes its time

} // namespace vireo
