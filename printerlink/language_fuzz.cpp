// What a printer may answer, in both of its languages. A management message that is understood must survive a
// round trip.

#include "printerlink/pjl_parser.h"
#include "printerlink/pml.h"

#include <cassert>
#include <cstring>
#include <memory>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    static PmlMessage reply;
    if (pmlDecode(data, int(size), reply) == 0 && reply.count) {
        static uint8_t again[4096];
        reply.command = pml_set;
        const int length = pmlEncode(reply, again, sizeof again);
        assert(length > 0);
        static PmlMessage second;
        std::memmove(again + 2, again + 1, size_t(length - 1)); // a reply has its outcome behind the command
        again[0] = pml_reply | pml_set;
        again[1] = 1;
        const int result = pmlDecode(again, length + 1, second);
        assert(result == 0 && second.count == reply.count && second.length == reply.length);
    }

    const std::unique_ptr<char[]> exact(new char[size]); // so that a byte too far is seen
    std::memcpy(exact.get(), data, size);
    const char *text = exact.get(), *position;
    const int length = int(size);
    char name[20];
    int number;
    unsigned total, colour;
    pjlParseForEOJName(text, length, "PJL TEST");
    pjlParseForAnyEOJName(text, length, name, sizeof name, &number, &position);
    pjlParseForINFOPagecnt(text, length, &total, &colour, &position);
    pjlParseForSETOutbin(text, length, &position, &number);
    pjlParseForAnyKeyword(text, length, &position, &number);
    pjlParseForKeyword(text, "END", length, &position);
    return 0;
}
