// Questions from anybody, and answers that repeat what stood in them.

#include "web/xml.h"
#include "webservices/discovery/discovery.h"

#include <cstdlib>

using namespace vireo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto question = readDiscoveryQuestion({reinterpret_cast<const char*>(data), size});
    if (!question) return 0;
    isForUs(*question, "uuid:us");
    const std::string answer = writeDiscoveryMessage({.says = DiscoverySays::it_is_me,
                                                      .to = question->to,
                                                      .id = "uuid:answer",
                                                      .relates_to = question->id,
                                                      .sequence = {},
                                                      .endpoint = "uuid:us",
                                                      .metadata_version = 1,
                                                      .details = {}});
    if (!readXml(answer, {}) || readDiscoveryQuestion(answer)) std::abort();
    return 0;
}
