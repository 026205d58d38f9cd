// Whole connections to the demo site: two requests' worth of anything, cut into pieces, with a client that sometimes
// does not read and a printer that answers with the rest.

#include "tests/http_demo/memory_host.h"

#include <cstdlib>

using namespace demo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static bool started = false;
    if (!started) {
        startKit();
        http::ewsAuthRealmDisable("Master"); // the forms are what is interesting
        started = true;
    }
    if (size < 2) return 0;
    std::string_view text(reinterpret_cast<const char*>(data + 2), size - 2);
    {
        Client client;
        client.record.reads = data[0] & 1;
        size_t half = data[0] & 2 ? text.size() / 2 : text.size();
        client.send(text.substr(0, half), 1 + data[1] * 16u);
        client.setReads(true);
        if (half < text.size() && printer.open) printer.answer(text.substr(half));
        if (data[0] & 4 && printer.open) printer.close();
    }
    if (buffersInUse() != 0) std::abort();
    return 0;
}
