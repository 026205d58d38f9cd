// Multipart bodies, which must read the same in one piece and in small ones, and urlencoded ones.

#include "kits/http/multipart.h"

#include <cstdint>
#include <cstdlib>

using namespace http;

namespace {

struct Notes : MultipartReader::Receiver {
    std::string text;
    bool partBegins(const FormPart& part) override {
        text += "[" + part.name + "|" + part.file_name + "|" + part.type + ":";
        return true;
    }
    size_t partData(std::string_view data) override {
        text += data;
        return data.size();
    }
    bool partEnds() override {
        text += "]";
        return true;
    }
};

std::string read(std::string_view body, size_t piece, MultipartReader::Kind kind) {
    MultipartReader reader("b", kind);
    Notes notes;
    while (!body.empty()) {
        size_t taken = reader.take(body.substr(0, piece), notes);
        if (taken == 0) std::abort();
        body.remove_prefix(taken);
    }
    reader.flush(notes);
    return reader.malformed() ? "malformed" : notes.text + (reader.complete() ? "." : "");
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);
    multipartBoundary(text);
    forEachField(text, [](std::string_view, std::string) {});
    for (const auto kind : {MultipartReader::form, MultipartReader::related})
        if (size > 0 && read(text, SIZE_MAX, kind) != read(text, 1 + data[0] % 16, kind)) std::abort();
    return 0;
}
