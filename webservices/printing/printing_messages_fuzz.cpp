// What clients may send to port 3910, and answers that repeat what stood in it.

#include "web/xml.h"
#include "webservices/data/document.h"
#include "webservices/printing/event_source.h"
#include "webservices/printing/messages.h"

#include <cstdlib>

using namespace vireo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto request = readServiceRequest({reinterpret_cast<const char*>(data), size});
    if (!request) return 0;
    std::string content =
        xmlText(request->service + request->job_name.value_or("") + request->user.value_or(""));
    if (request->subscribe) content += xmlText(request->subscribe->expires);
    durationInSeconds(content);
    for (const std::string& text : {writeServiceAnswer(*request, "urn:answer", "<a>" + content + "</a>"),
                                    writeServiceFault(*request, unknown_action)})
        if (!readXml(text, {})) std::abort();
    return 0;
}
