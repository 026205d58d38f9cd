// What a card or a job may say to the printer.

#include "board/printer/job_language.h"
#include "board/printer/objects.h"

#include <cassert>

namespace {

struct Host : printer::JobLanguageHost {
    void answer(std::string_view) override {}
    const printer::Condition& condition() const override { return state; }
    unsigned pagesPrinted() const override { return 0; }
    void showReadyText(std::string text) override { state.setReadyText(std::move(text)); }
    printer::Settings& settings() override { return kept; }
    printer::Condition state;
    printer::Settings kept;
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    static printer::ObjectTree objects;
    objects.answer(text);

    // However a job is cut into pieces, it is the same job.
    Host first_host, second_host;
    printer::JobLanguage whole(first_host), pieces(second_host);
    whole.add(text);
    for (size_t at = 0; at < size; at += 3)
        pieces.add(text.substr(at, 3));
    assert(whole.pages() == pieces.pages() && whole.hasPages() == pieces.hasPages());
    return 0;
}
