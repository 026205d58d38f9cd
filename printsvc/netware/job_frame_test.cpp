#include "printsvc/netware/job_frame.h"

#include "settings/netware.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

QueueJob job() {
    return {.queue = 1,
            .number = 7,
            .entry_time = {126, 2, 28, 0, 5, 9},
            .station = 0x05000000,
            .owner = 9,
            .description = "a \"letter\"\r\n",
            .user = "ANNA",
            .banner_file = "",
            .header_file = "LETTER.TXT",
            .path = std::string(79, 'x'),
            .flags = job_wants_banner | job_has_no_form_feed};
}

TEST(JobFrame, TimesCountFrom1970) {
    const struct {
        std::string time;
        uint32_t seconds;
    } times[] = {{{70, 1, 1, 0, 0, 0}, 3155760000},     {{71, 1, 1, 0, 0, 0}, 31536000},
                 {{72, 2, 29, 0, 0, 0}, 68169600},      {{72, 3, 1, 0, 0, 0}, 68256000},
                 {{73, 1, 1, 0, 0, 0}, 94694400},       {{100, 2, 29, 12, 30, 1}, 951827401},
                 {{126, 12, 23, 18, 0, 0}, 1798048800}, {{5, 1, 1, 0, 0, 0}, 1104537600}};
    for (const auto& [time, seconds] : times)
        EXPECT_EQ(qmConvertTimeToSeconds(time), seconds) << int(time[0]) << '-' << int(time[1]);
}

TEST(JobFrame, TheBannerIsABoxWhateverStandsInIt) {
    const std::string page = banner(job(), "UNIT");
    ASSERT_EQ(page.size(), 1 + 7 * 82 + 2 * 12 * 82 + 1u);
    for (size_t line = 0; line < 31; ++line) {
        EXPECT_EQ(page[1 + line * 82], '*') << line;
        EXPECT_EQ(page.substr(1 + line * 82 + 79, 3), "*\r\n") << line;
    }
    EXPECT_NE(page.find("0:05am"), std::string::npos);
    EXPECT_NE(page.find("February 28, 2026"), std::string::npos);
    // The name's first letter begins in column 40 - 3 * 4, with its top in the second line.
    EXPECT_EQ(page.substr(1 + 8 * 82 + 28, 6), "  A   ");
    EXPECT_EQ(page.substr(1 + 12 * 82 + 28, 6), "AAAAA ");
}

TEST(JobFrame, NamesCannotEndTheirCommand) {
    const JobFrame frame{.pjl = pjl_banner, .has_attributes = true, .number = 10007};
    const std::string begin = frameBegin(frame, job(), "@PJL SET OUTBIN=UPPER\r\n", "UNIT"),
                      end = frameEnd(frame, job());
    EXPECT_NE(begin.find("@PJL JOB NAME=\"NWQS0007\"\r\n@PJL JOB NAME=\"a  letter   \"\r\n"),
              std::string::npos);
    EXPECT_NE(begin.find("@PJL SET JOBATTR=\"JobID=7\"\r\n"), std::string::npos);
    EXPECT_NE(begin.find("@PJL SET OUTBIN=UPPER\r\n@PJL ENTER LANGUAGE=PCL\r\n\r***"), std::string::npos);
    EXPECT_EQ(end[0], '\x1B') << "no form feed";
    EXPECT_EQ(frameEnd({}, {}), "\f") << "nothing else without PJL";
}

} // namespace
} // namespace vireo
