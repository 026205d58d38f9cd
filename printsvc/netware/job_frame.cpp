#include "printsvc/netware/job_frame.h"

#include "platform/bytes.h"
#include "printerlink/pjl_parser.h"
#include "printsvc/netware/banner_font.h"
#include "settings/netware.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace vireo {

namespace {

constexpr std::string_view new_language = "\x1B%-12345X", line_end = "\r\n";

// A quotation mark or a new line would end the command.
std::string quoted(std::string_view text) {
    std::string result = "\"";
    for (const char each : text)
        result += each == '"' || uint8_t(each) < ' ' ? ' ' : each;
    return result + '"';
}

std::string pjl(std::string_view command, std::string_view first, std::string_view second) {
    std::string text{new_language};
    text.append("@PJL USTATUS JOB=ON").append(line_end);
    text.append(command).append(quoted(first)).append(line_end);
    text.append(command).append(quoted(second)).append(line_end);
    return text.append(new_language);
}

std::string attributes(const QueueJob& job) {
    const std::pair<std::string_view, std::string> all[] = {
        {"SrcIO", "NetwareQServer"},
        {"SrcServerName", job.server_name},
        {"TimeSubmit", std::to_string(qmConvertTimeToSeconds(job.entry_time))},
        {"JobID", std::to_string(job.number)},
        {"JobFName", job.header_file},
        {"JobDesc", job.description},
        {"DocOwner", job.user},
        {"DocOwnerID", std::to_string(job.owner)},
        {"SrcQ", job.queue_name},
        {"DocSize", std::to_string(job.size)}};
    std::string text{new_language};
    for (const auto& [name, value] : all)
        text.append("@PJL SET JOBATTR=").append(quoted(std::string(name) + "=" + value)).append(line_end);
    return text.append(new_language);
}

// ------------------------------------------------------------------------------------------------------------ the banner

// A box of asterisks. What is written over its border is cut.
class Box {
public:
    explicit Box(size_t lines) : lines_(lines, '*' + std::string(width, ' ') + "*\r\n") {}
    void border(size_t line) { lines_[line].replace(1, width, width, '*'); }
    void write(size_t line, size_t column, std::string_view text) {
        if (column > width) return;
        const std::string_view fits = text.substr(0, width + 1 - column);
        lines_[line].replace(column, fits.size(), fits);
    }
    std::string text() const {
        std::string all;
        for (const std::string& line : lines_)
            all += line;
        return all;
    }

private:
    static constexpr size_t width = 78;
    std::vector<std::string> lines_;
};

std::string date(std::string_view time) {
    constexpr std::string_view months[] = {"?",       "January",  "February", "March",  "April",
                                           "May",     "June",     "July",     "August", "September",
                                           "October", "November", "December"};
    const int year = uint8_t(time[0]), month = uint8_t(time[1]);
    return std::string(months[month <= 12 ? month : 0]) + " " + std::to_string(uint8_t(time[2])) + ", " +
           std::to_string(year + (year < 70 ? 2000 : 1900));
}

std::string hour(std::string_view time) {
    const int hours = uint8_t(time[3]), minutes = uint8_t(time[4]);
    return std::to_string(hours > 12 ? hours - 12 : hours) + (minutes < 10 ? ":0" : ":") +
           std::to_string(minutes) + (hours < 12 ? "am" : "pm");
}

std::string header(const QueueJob& job, std::string_view unit) {
    constexpr size_t labels = 2, values = 15, right_labels = 43, right_values = 51;
    Box box(7);
    box.border(0);
    box.border(6);
    box.write(1, labels, "User name:");
    box.write(2, labels, "File name:");
    box.write(3, labels, "Directory:");
    box.write(4, labels, "Description:");
    box.write(1, right_labels, "Queue:");
    box.write(2, right_labels, "Server:");
    box.write(1, values, job.user + " (" + std::to_string(swap32(job.station)) + ")");
    box.write(2, values, job.header_file);
    box.write(3, values, job.path);
    box.write(4, values, job.description);
    box.write(5, values, date(job.entry_time));
    box.write(1, right_values, job.server_name + "/" + job.queue_name);
    box.write(2, right_values, unit);
    box.write(5, right_values, hour(job.entry_time));
    return box.text();
}

// Each letter is drawn with itself.
std::string bigName(std::string_view name) {
    constexpr size_t middle = 40;
    Box box(12);
    box.border(11);
    const std::string_view shown = name.substr(0, 2 * middle / banner_font::columns);
    for (size_t i = 0; i < shown.size(); ++i)
        for (size_t row = 0; row < banner_font::rows; ++row)
            for (size_t column = 0; column < banner_font::columns; ++column)
                if (banner_font::isSet(shown[i], row, column))
                    box.write(row + 1,
                              middle - shown.size() * banner_font::columns / 2 + i * banner_font::columns +
                                  column,
                              shown.substr(i, 1));
    return box.text();
}

} // namespace

std::string pjlJobName(int number) {
    char name[16];
    std::snprintf(name, sizeof name, "NWQS%04d", number % 10000);
    return name;
}

uint32_t qmConvertTimeToSeconds(std::string_view time) {
    constexpr int days_before[] = {0, 0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
    const auto field = [time](size_t at) { return int(uint8_t(time[at])); };
    const int year = field(0) + (field(0) < 71 ? 2000 : 1900), month = field(1);
    const int leap_days = (year - 1972 + 3) / 4 + (year % 4 == 0 && month > 2);
    const int64_t days =
        (year - 1970) * 365 + leap_days + (month <= 12 ? days_before[month] : 0) + field(2) - 1;
    return uint32_t(days * 86400 + field(3) * 3600 + field(4) * 60 + field(5));
}

std::string banner(const QueueJob& job, std::string_view unit) {
    return '\r' + header(job, unit) + bigName(job.user) + bigName(job.banner_file) + '\f';
}

std::string frameBegin(const JobFrame& frame, const QueueJob& job, std::string_view first_piece,
                       std::string_view unit) {
    std::string text;
    if (frame.pjl & (pjl_banner | pjl_end_of_job)) {
        text += pjl("@PJL JOB NAME=", pjlJobName(frame.number), job.description);
        if (frame.has_attributes) text += attributes(job);
    }
    if (!(job.flags & job_wants_banner)) return text;
    const bool changes_language = frame.pjl & pjl_banner;
    if (changes_language) {
        const char* bin = nullptr;
        int length = 0;
        text += new_language;
        if (pjlParseForSETOutbin(first_piece.data(), int(first_piece.size()), &bin, &length) == 1)
            text.append(bin, size_t(length));
        text.append("@PJL ENTER LANGUAGE=PCL").append(line_end);
    }
    text += banner(job, unit);
    if (changes_language) text += new_language;
    return text;
}

std::string frameEnd(const JobFrame& frame, const QueueJob& job) {
    std::string text(job.flags & job_has_no_form_feed ? 0 : 1, '\f');
    if (!(frame.pjl & (pjl_banner | pjl_end_of_job))) return text;
    text += pjl("@PJL EOJ NAME=", job.description, pjlJobName(frame.number));
    return text.append(new_language).append("@PJL INFO PAGECOUNT").append(line_end).append(new_language);
}

} // namespace vireo
