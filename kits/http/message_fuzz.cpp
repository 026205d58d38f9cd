// Heads of requests and replies, dates, paths, and chunked bodies cut in two.

#include "kits/http/message.h"
#include "kits/http/url.h"

#include <cstdlib>

using namespace http;

static std::string bodyOf(std::string_view first, std::string_view second) {
    BodyReader reader({Framing::chunked});
    std::string text;
    for (std::string_view part : {first, second})
        while (!part.empty() && !reader.complete() && !reader.malformed()) {
            part.remove_prefix(reader.skipFraming(part));
            std::string_view piece = part.substr(0, reader.ahead());
            text += piece;
            reader.took(piece.size());
            part.remove_prefix(piece.size());
        }
    return text + (reader.complete() ? "." : reader.malformed() ? "!" : "");
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);
    if (size_t end = findHeadEnd(text)) {
        RequestHead request;
        if (request.parse(std::string(text.substr(0, end))) == 0)
            if (auto path = normalisePath(request.path))
                if (normalisePath(*path) != path) std::abort(); // a normal form stays as it is
        ReplyHead reply;
        reply.parse(std::string(text.substr(0, end)), false);
    }
    parseDate(text);
    if (size > 0) {
        std::string_view body = text.substr(1);
        size_t cut = data[0] % (body.size() + 1);
        if (bodyOf(body, {}) != bodyOf(body.substr(0, cut), body.substr(cut))) std::abort();
    }
    return 0;
}
