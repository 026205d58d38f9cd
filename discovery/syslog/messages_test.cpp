#include "discovery/syslog/messages.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace vireo {
namespace {

const std::string long_text(600, 'x'), thirty(30, 'x'), blanks(30, ' ');

TEST(SyslogMessages, BecomeOneLine) {
    const SyslogOrigin printer{6, 0, "printer"}, second{6, 2, "printer"};
    const struct {
        SyslogOrigin origin;
        uint16_t message;
        SyslogArguments arguments;
        std::string line;
    } cases[] = {
        {printer, syslog_powered_up, {}, "<52> printer: powered up"},
        {second, syslog_powered_up, {}, "<52> Port [2]: printer: powered up"},
        {{0, 0, "printer"}, syslog_paper_jam, {}, "< 3> printer: paper jam"},
        {{23, 0, "plotter"}, syslog_ready, {"plot"}, "<190> plotter: ready to plot"},
        {second, syslog_server_text, {"hello"}, "<55> Port [2]: server: hello"},
        {printer,
         syslog_dump_failed,
         {"10.0.0.1", 2, "no \"file\""},
         "<51> printer: image dump to 10.0.0.1 failed with TFTP error 2: \"no \"file\"\""},
        {printer, syslog_debug, {"a", nullptr, 3u}, "<55> printer: a  3 "},

        // What comes from the network is never a format, nor a second line.
        {printer,
         syslog_access_denied,
         {"%s%n%99d"},
         "<53> printer: connection from %s%n%99d denied due to access failure"},
        {printer, syslog_notice, {"a\n<0> b\x1B[2J\xC3\xA4"}, "<53> printer: a|<0> b|[2J||"},

        {printer, syslog_server_text, {long_text}, "<55> server: (Error: String too long) " + thirty + "..."},
        {printer,
         syslog_wins_registered,
         {"name", long_text},
         "<54> printer: registered system name %s with WINS server %s " + blanks.substr(4) + "name... " +
             thirty + "... " + blanks + "... " + blanks + "..."},
    };
    for (const auto& c : cases)
        EXPECT_EQ(composeSyslogLine(c.origin, c.message, c.arguments).text, c.line);
}

TEST(SyslogMessages, FitTheLongestLineWhateverTheyCarry) {
    for (uint16_t message = 0; message < syslog_message_count; ++message)
        for (size_t length : {0, 100, 126, 127, 128, 460, 490, 499, 500, 511, 512, 5000}) {
            const std::string text(length, '%');
            const SyslogLine line =
                composeSyslogLine({UINT32_MAX, 3, "instrument"}, message, {text, text, text, text});
            EXPECT_LE(line.text.size(), longest_syslog_line);
            EXPECT_LE(line.header, line.text.size());
        }
}

} // namespace
} // namespace vireo
