// What people can tell the printer to do on the card's network.

#include "board/printer/printer.h"

#include <algorithm>
#include <charconv>

namespace printer {

namespace {

constexpr int patience = 60 * kernel::ticks_per_second; // a name server may take its time

std::string word(uint32_t value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

} // namespace

// The card's answer comes at once, once it has a network.
std::string Printer::listenAtCard(std::string_view rest) {
    constexpr int longest_answer = 10 * kernel::ticks_per_second;
    lock_.wait();
    std::string answer = bridge_.listen(rest);
    lock_.signal();
    called_.signal();
    if (rest.empty() || answer.starts_with('?')) return answer;
    for (int ticks = 0; ticks < longest_answer && !bridge_.settled(); ticks++)
        kernel::sleep(1);
    const std::string refusal = bridge_.refusal(rest);
    return refusal.empty() ? answer : "? " + refusal;
}

std::string Printer::networkAnswer(uint32_t code, std::string_view data, uint32_t* status) {
    struct Exchange {
        bool answered = false;
        uint32_t status = 0;
        std::string data;
    };
    auto exchange = std::make_shared<Exchange>();
    lock_.wait();
    const bool asked = network_.ask(code, data, [exchange](uint32_t result, std::string_view answer) {
        *exchange = {true, result, std::string(answer)};
    });
    lock_.signal();
    called_.signal();
    for (int ticks = 0; asked && ticks < patience && !exchange->answered; ticks++)
        kernel::sleep(1);
    *status = exchange->answered ? exchange->status : ~0u;
    return exchange->data;
}

std::string Printer::lookUp(std::string_view name) {
    constexpr uint32_t code = 0x2B, stream = 1, record_words = 5, address_area = 28, names_flag = 0;
    if (name.empty()) return "? which host?\n";
    std::string question;
    for (const uint32_t each : {uint32_t(name.size() + 1), 0u, names_flag, 0u, stream, 0u, 0u})
        question += word(each);
    question += std::string(name) + '\0';
    uint32_t status = 0;
    const std::string answer = networkAnswer(code, question, &status);
    if (status) return "? the card finds no such host, status " + std::to_string(status) + "\n";
    std::string text;
    for (size_t at = 0; at + record_words * 4 + address_area <= answer.size();
         at += record_words * 4 + address_area)
        text += socketHost(std::string_view(answer).substr(at + record_words * 4, address_area)) + "\n";
    return text;
}

// As text when it is one, in hexadecimal digits otherwise.
std::string Printer::networkFact(std::string_view text) {
    uint32_t code = 0, status = 0;
    if (text.starts_with("0x")) text.remove_prefix(2);
    if (std::from_chars(text.data(), text.data() + text.size(), code, 16).ec != std::errc())
        return "? a code, as \"info 6\"\n";
    const std::string answer = networkAnswer(code, "", &status);
    if (status) return "? status " + std::to_string(status) + "\n";
    const size_t end = answer.find('\0');
    const bool is_text = end + 1 == answer.size() && std::all_of(answer.begin(), answer.end() - 1,
                                                                 [](char c) { return c >= ' ' && c <= '~'; });
    if (is_text) return answer.substr(0, end) + "\n";
    std::string digits;
    for (const char byte : answer) {
        char pair[4];
        std::snprintf(pair, sizeof pair, "%02x", uint8_t(byte));
        digits += pair;
    }
    return digits + "\n";
}

} // namespace printer
