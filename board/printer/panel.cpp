// The card's part of the front panel: its menu and its configuration page, which the printer asks for line by
// line.

#include "board/printer/printer.h"

#include <charconv>

namespace printer {

using namespace backplane;

namespace {

constexpr uint32_t buffer_size = 512;
constexpr int patience = 30 * kernel::ticks_per_second;
constexpr size_t text_at = 4; // behind two words of flags
constexpr uint32_t most_lines = 500;
constexpr uint16_t menu_failed = 8; // a flag

// The card writes in Roman-8; its upper half as Unicode, from 0xA1 on.
constexpr uint16_t roman8[] = {
    0xC0, 0xC2, 0xC8, 0xCA, 0xCB, 0xCE,   0xCF, 0xB4, 0x60, 0x2C6, 0xA8,  0x2DC,  0xD9, 0xDB,  0x20A4, 0xAF,
    0xDD, 0xFD, 0xB0, 0xC7, 0xE7, 0xD1,   0xF1, 0xA1, 0xBF, 0xA4,  0xA3,  0xA5,   0xA7, 0x192, 0xA2,   0xE2,
    0xEA, 0xF4, 0xFB, 0xE1, 0xE9, 0xF3,   0xFA, 0xE0, 0xE8, 0xF2,  0xF9,  0xE4,   0xEB, 0xF6,  0xFC,   0xC5,
    0xEE, 0xD8, 0xC6, 0xE5, 0xED, 0xF8,   0xE6, 0xC4, 0xEC, 0xD6,  0xDC,  0xC9,   0xEF, 0xDF,  0xD4,   0xC1,
    0xC3, 0xE3, 0xD0, 0xF0, 0xCD, 0xCC,   0xD3, 0xD2, 0xD5, 0xF5,  0x160, 0x161,  0xDA, 0x178, 0xFF,   0xDE,
    0xFE, 0xB7, 0xB5, 0xB6, 0xBE, 0x2014, 0xBC, 0xBD, 0xAA, 0xBA,  0xAB,  0x25A0, 0xBB, 0xB1};

std::string fromRoman8(std::string_view text) {
    constexpr uint8_t first = 0xA1;
    std::string result;
    for (const char c : text) {
        const uint16_t code = uint8_t(c) < first                            ? uint8_t(c)
                              : uint8_t(c) - first < int(std::size(roman8)) ? roman8[uint8_t(c) - first]
                                                                            : ' ';
        if (code < 0x80)
            result += char(code);
        else if (code < 0x800)
            result.append(1, char(0xC0 | code >> 6)).append(1, char(0x80 | (code & 0x3F)));
        else
            result.append(1, char(0xE0 | code >> 12))
                .append(1, char(0x80 | (code >> 6 & 0x3F)))
                .append(1, char(0x80 | (code & 0x3F)));
    }
    return result;
}

} // namespace

PanelReply Printer::panelAnswer(iioPktHdrType request, std::string_view text) {
    struct Exchange {
        bool answered = false;
        PanelReply reply;
    };
    auto exchange = std::make_shared<Exchange>();
    request.packet_class = pgp_request;
    request.length = uint32_t(std::min<size_t>(text.size(), largest_gp_data));
    lock_.wait();
    if (introduced_) {
        request.address = link_.memory().allocate(buffer_size);
        link_.slot().printerWrite(request.address, text.data(), request.length);
        link_.post(request, [this, exchange, address = request.address](const iioPktHdrType& answer) {
            std::string data(std::min(answer.length, largest_gp_data), '\0');
            link_.slot().printerRead(data.data(), address, data.size());
            PanelReply& reply = exchange->reply;
            reply.served = answer.result == result_done;
            reply.ends = data.size() <= text_at;
            if (!reply.ends) {
                reply.flags = uint16_t(uint8_t(data[0]) | uint8_t(data[1]) << 8);
                const std::string_view text = std::string_view(data).substr(text_at);
                reply.text = fromRoman8(text.substr(0, text.find('\0')));
            }
            link_.memory().free(address, buffer_size);
            exchange->answered = true;
        });
    }
    lock_.signal();
    called_.signal();
    for (int ticks = 0; ticks < patience && !exchange->answered; ticks++)
        kernel::sleep(1);
    if (!exchange->answered) takeBackRequests();
    return exchange->reply;
}

// A card whose menu task is not there keeps them for ever, and the ring has only so many.
void Printer::takeBackRequests() {
    constexpr uint8_t panel_requests = 2;
    lock_.wait();
    if (introduced_) tell(pgp_reclaim, panel_requests, "");
    lock_.signal();
    called_.signal();
}

// Both pages, one line after the other. A page ends with an answer that has no text.
std::string Printer::configurationPage() {
    std::string pages;
    for (uint32_t page : {1, 2})
        for (uint32_t line = 0; line < most_lines; line++) {
            iioPktHdrType request;
            request.code = pgp_configuration_page;
            request.setSelector(line);
            request.job = page;
            const PanelReply reply = panelAnswer(request, "");
            if (!reply.served || reply.ends) break;
            pages += reply.text + "\n";
        }
    return pages.empty() ? "? the card does not answer\n" : pages;
}

std::string Printer::printPanelPage() {
    std::string pages = configurationPage();
    if (pages.starts_with('?')) return "the card does not answer";
    Working working(lock_);
    own_pages_.push_back(std::move(pages));
    printOwnPages();
    return own_pages_.empty() ? "printed" : "it comes as soon as the printer can print";
}

void Printer::printOwnPages() {
    while (!own_pages_.empty() && !engine_.condition.stopped()) {
        if (!writing_page_)
            writing_page_ = folder_disk_.begin([this, pages = own_pages_.front()] {
                JobFile job(folder_, "panel");
                job.append(pages.data(), pages.size());
                job.begin();
                return job.finish(true);
            });
        if (!writing_page_->result) return;
        if (!*std::exchange(writing_page_, nullptr)->result) return;
        own_pages_.pop_front();
    }
}

std::string Printer::menu(std::string_view rest) {
    iioPktHdrType request;
    request.code = pgp_menu;
    const char* end = std::from_chars(rest.data(), rest.data() + rest.size(), request.sub_operation).ptr;
    rest.remove_prefix(size_t(end - rest.data()));
    if (rest.starts_with(' ')) rest.remove_prefix(1);
    const PanelReply reply = panelAnswer(request, rest);
    return !reply.served               ? "? refused, or no answer\n"
           : reply.flags & menu_failed ? "? that did not work\n"
                                       : reply.text + "\n";
}

// Panels differ. The card learns which one this is when it offers its menu.
std::string Printer::setMenuModel(uint32_t model) {
    menu_model_ = model;
    reintroduce();
    return "ok\n";
}

std::string Printer::setLanguage(uint8_t language) {
    language_ = language;
    iioPktHdrType header;
    header.code = pgp_set_language;
    header.kind = language;
    ask({header, "", nullptr});
    return "ok\n";
}

} // namespace printer
