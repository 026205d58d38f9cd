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

std::string textOf(std::string_view data) {
    if (data.size() <= text_at) return "";
    data.remove_prefix(text_at);
    return std::string(data.substr(0, data.find('\0')));
}

} // namespace

std::string Printer::panelAnswer(iioPktHdrType request, std::string_view text) {
    struct Exchange {
        bool answered = false;
        std::string data;
    };
    auto exchange = std::make_shared<Exchange>();
    request.packet_class = pgp_request;
    request.length = uint32_t(std::min<size_t>(text.size(), largest_gp_data));
    lock_.wait();
    if (introduced_) {
        request.address = link_.memory().allocate(buffer_size);
        link_.slot().printerWrite(request.address, text.data(), request.length);
        link_.post(request, [this, exchange, address = request.address](const iioPktHdrType& answer) {
            exchange->data.resize(answer.result == result_done ? std::min(answer.length, largest_gp_data) : 0);
            link_.slot().printerRead(exchange->data.data(), address, exchange->data.size());
            link_.memory().free(address, buffer_size);
            exchange->answered = true;
        });
    }
    lock_.signal();
    called_.signal();
    for (int ticks = 0; ticks < patience && !exchange->answered; ticks++)
        kernel::sleep(1);
    if (!exchange->answered) takeBackRequests();
    return exchange->data;
}

// A card whose menu task is not there keeps them for ever, and the ring has only so many.
void Printer::takeBackRequests() {
    constexpr uint8_t panel_requests = 2;
    lock_.wait();
    if (introduced_) tell(pgp_reclaim, panel_requests, "");
    lock_.signal();
    called_.signal();
}

// The page ends with an answer that has no text.
std::string Printer::configurationPage() {
    std::string page;
    for (uint32_t line = 0; line < most_lines; line++) {
        iioPktHdrType request;
        request.code = pgp_configuration_page;
        request.setSelector(line);
        request.job = 1; // the first page
        const std::string answer = panelAnswer(request, "");
        if (answer.size() <= text_at) break;
        page += textOf(answer) + "\n";
    }
    return page.empty() ? "? the card does not answer\n" : page;
}

std::string Printer::menu(std::string_view rest) {
    iioPktHdrType request;
    request.code = pgp_menu;
    const char* end = std::from_chars(rest.data(), rest.data() + rest.size(), request.sub_operation).ptr;
    rest.remove_prefix(size_t(end - rest.data()));
    if (rest.starts_with(' ')) rest.remove_prefix(1);
    const std::string answer = panelAnswer(request, rest);
    return answer.empty() ? "? refused, or no answer\n" : textOf(answer) + "\n";
}

} // namespace printer
