#include "printsvc/netware/notices.h"

#include "datastore/dm.h"
#include "platform/bytes.h"
#include "settings/netware.h"
#include "settings/printer.h"

#include <algorithm>
#include <cstdio>
#include <initializer_list>

namespace vireo {

namespace {

constexpr size_t longest = 58;

// In the printer's language, which is Japanese or not.
bool isJapanese() {
    const uint32_t language = dmGetUint32D(key_printer_language, 0);
    return language == 10 || (language >= 14 && language <= 16) || (language >= 20 && language <= 26);
}

// A Japanese character of two bytes (Shift-JIS) is not cut in half.
std::string joined(std::initializer_list<std::string_view> pieces) {
    std::string text;
    for (const std::string_view piece : pieces)
        text += piece;
    if (text.size() <= longest) return text;
    size_t end = 0;
    while (end < longest) {
        const auto byte = uint8_t(text[end]);
        const size_t size =
            isJapanese() && ((byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC)) ? 2 : 1;
        if (end + size > longest) break;
        end += size;
    }
    text.resize(end);
    return text;
}

} // namespace

std::string noticeOfEnd(std::string_view job, std::string_view unit) {
    constexpr std::string_view japanese = " \x88\xF3\x8D\xFC\x8D\xCF\x82\xDD ";
    return joined({job, isJapanese() ? japanese : " printed on ", unit});
}

std::string noticeOfTrouble(std::string_view unit, PrinterTrouble trouble) {
    constexpr std::string_view no_paper =
                                   " \x97\x70\x8E\x86\x82\xAA\x90\xD8\x82\xEA\x82\xC4\x82\xA2\x82\xDC\x82\xB7",
                               not_ready = " \xB5\xCC\xD7\xB2\xDD\x82\xC5\x82\xB7";
    constexpr struct {
        PrinterTrouble trouble;
        std::string_view text, japanese;
    } texts[] = {{PrinterTrouble::out_of_paper, " is out of paper", no_paper},
                 {PrinterTrouble::paper_jam, " paper jam", no_paper},
                 {PrinterTrouble::output_full, " output is full", not_ready},
                 {PrinterTrouble::toner_low, " toner is low", not_ready},
                 {PrinterTrouble::manual_feed, " needs manual paper feed", no_paper},
                 {PrinterTrouble::warms_up, " is warming up", " is warming up"}};
    for (const auto& each : texts)
        if (each.trouble == trouble) return joined({unit, isJapanese() ? each.japanese : each.text});
    return joined({unit, isJapanese() ? not_ready : " is offline"});
}

// Of several troubles the last one in this order counts.
PrinterTrouble qmGetPeriphState() {
    const auto is = [](Key key) { return dmGetUint32D(key, 0); };
    const bool tells_toner_low = key_pjl_toner_low.find().value_or(false);
    if (!is(key_printer_needs_intervention))
        return is(key_printer_toner_low) && tells_toner_low ? PrinterTrouble::toner_low : PrinterTrouble::none;
    PrinterTrouble trouble = PrinterTrouble::offline;
    if (is(key_printer_toner_low)) trouble = PrinterTrouble::toner_low;
    if (is(key_printer_paper_out) == 1) trouble = PrinterTrouble::out_of_paper;
    if (is(key_printer_paper_out) == 2) trouble = PrinterTrouble::manual_feed;
    if (is(key_printer_paper_jam)) trouble = PrinterTrouble::paper_jam;
    if (is(key_printer_output_full)) trouble = PrinterTrouble::output_full;
    const uint32_t warms_up = is(key_printer_warms_up);
    if (warms_up == 2) trouble = PrinterTrouble::warms_up;
    if (is(key_printer_not_ready) && warms_up != 0 && warms_up != 2) trouble = PrinterTrouble::offline;
    const bool only_toner = is(key_printer_toner_low) && !is(key_printer_not_ready) && !tells_toner_low;
    return only_toner ? PrinterTrouble::none : trouble;
}

// -------------------------------------------------------------------------------------------------------- who is to be told

std::vector<NoticeReader> readNoticeFile(FileServer& server, uint32_t own_id) {
    constexpr uint8_t open_file = 76, read_file = 72, close_file = 66;
    constexpr uint8_t any_file = 6, to_read = 0x11;
    constexpr size_t record_size = 54, name_size = 48, largest_file = 2048, most_readers = 64;
    char path[40];
    std::snprintf(path, sizeof path, "SYS:SYSTEM/%08x/NOTIFY.000", own_id);
    const auto opened = server.ask(open_file, RequestBytes().byte(0).byte(any_file).byte(to_read).text(path));
    if (!opened || server.completion() != 0) return {};
    const std::string handle(opened->bytes(8, 6));
    const size_t size = std::min<size_t>(opened->number(32), largest_file);
    std::string file;
    while (file.size() < size && handle.size() == 6) {
        const size_t count = std::min(size - file.size(), size_t(server.readSize()));
        const auto piece = server.ask(
            read_file,
            RequestBytes().byte(0).bytes(handle).number(uint32_t(file.size())).word(uint32_t(count)));
        if (!piece || server.completion() != 0 || piece->word(8) == 0) break;
        file += piece->bytes(10 + file.size() % 2, std::min<size_t>(piece->word(8), count));
    }
    server.ask(close_file, RequestBytes().byte(0).bytes(handle));

    std::vector<NoticeReader> readers;
    const ReplyBytes bytes{file};
    const size_t end = std::min<size_t>(2 + bytes.word(0), file.size());
    const auto little = [&](size_t at) { return swap16(bytes.word(at)); };
    for (size_t at = 2; at + record_size <= end && readers.size() < most_readers; at += record_size)
        readers.push_back({.name = bytes.text(at, name_size),
                           .kind = NoticeReader::Kind(little(at + name_size)),
                           .first_seconds = little(at + name_size + 2),
                           .next_seconds = little(at + name_size + 4)});
    return readers;
}

static void tellUser(FileServer& server, std::string_view name, std::string_view text) {
    constexpr uint8_t bindery = 23, connections_of = 0x1B;
    const auto list =
        server.ask(bindery, connections_of, RequestBytes().number(0).word(object_user).text(name));
    std::vector<uint32_t> stations;
    if (list && server.completion() == 0)
        for (size_t i = 0; i < list->byte(8) && 9 + i * 4 + 4 <= list->size(); ++i)
            stations.push_back(list->number(9 + i * 4));
    server.sendMessage(stations, text);
}

void tellReader(FileServer& server, const NoticeReader& reader, const QueueJob* job, std::string_view text) {
    constexpr size_t most_members = 32;
    if (reader.kind == NoticeReader::user) return tellUser(server, reader.name, text);
    if (reader.kind == NoticeReader::job_owner) {
        if (job) tellOwner(server, *job, text);
        return;
    }
    if (reader.kind != NoticeReader::group) return;
    const std::string members = server.property(object_group, reader.name, "GROUP_MEMBERS");
    for (size_t i = 0; i < std::min(members.size() / 4, most_members); ++i) {
        const uint32_t member = ReplyBytes(members).number(i * 4);
        if (member == 0) return;
        const std::string name = server.nameOf(member);
        if (!server.isConnected()) return;
        if (!name.empty()) tellUser(server, name, text);
    }
}

} // namespace vireo
