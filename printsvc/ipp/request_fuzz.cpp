#include "printsvc/ipp/answer.h"

// The first byte says how large the pieces are in which the rest comes.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo::ipp;
    if (size == 0) return 0;
    const size_t piece = data[0] + 1u;
    std::string_view rest(reinterpret_cast<const char*>(data + 1), size - 1);
    Request request;
    while (!rest.empty()) {
        request.add(rest.substr(0, piece));
        rest.remove_prefix(std::min(piece, rest.size()));
    }
    request.end();
    request.number("job-id", 0);
    Answer answer(request, request.status());
    answer.add("job-name", name, request.value("job-name"));
    answer.finish();
    request.takeDocument();
    return 0;
}
