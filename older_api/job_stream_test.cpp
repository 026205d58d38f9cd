#include "older_api/job_stream.h"

#include "printerlink/test_printer.h"

namespace vireo {

TEST_F(PrinterTest, PrintsThroughJobStreams) {
    vireo_resource_t* job;
    ASSERT_EQ(qvJobStreamOpen(&job, job_stream_print), 0);
    EXPECT_EQ(qvJobStreamWrite(job, "x", 1), job_stream_not_ready);
    ASSERT_TRUE(ready(job->fd, SelectType::write));
    uint32_t size;
    EXPECT_EQ(qvJobStreamSetWriteSize(job, 1000), 0);
    EXPECT_EQ(qvJobStreamGetWriteSize(job, &size), 0);
    EXPECT_EQ(size, 1000u);
    char answer[10];
    EXPECT_EQ(qvJobStreamRead(job, answer, sizeof answer), job_stream_no_data);
    const ZbufId chain = zbufCreate();
    zbufInsertCopy(chain, nullptr, 0, "chained", 7);
    EXPECT_EQ(qvJobStreamWriteZbuf(job, chain, 7), 7);
    EXPECT_EQ(qvJobStreamWriteFlush(job), 0);
    EXPECT_EQ(qvJobStreamWriteEOJ(job, 3), job_stream_argument);
    EXPECT_EQ(qvJobStreamWriteEOJ(job, job_end), 0);
    ASSERT_TRUE(ready(job->fd, SelectType::read));
    EXPECT_EQ(qvJobStreamRead(job, answer, sizeof answer), job_stream_finished);
    EXPECT_EQ(qvJobStreamClose(&job), 0);
    EXPECT_EQ(job, nullptr);
    EXPECT_EQ(zbufLength(chain), -1) << "the chain was the printer link's";
    ASSERT_TRUE(finished(1));
    EXPECT_EQ(printed("0001-tcpip.prn"), "chained");

    EXPECT_EQ(qvNgJobStreamOpen(5), -1);
    EXPECT_EQ(errno, 22);
    EXPECT_EQ(qvJobStreamWrite(job, "x", 1), job_stream_bad);
}

} // namespace vireo
