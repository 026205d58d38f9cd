// A print service as the reactor's users build it: one descriptor on a printer channel, data in buffer chains.

#include "older_api/file_descriptor.h"
#include "older_api/zbuffer.h"
#include "printerlink/test_printer.h"

namespace vireo {
namespace {

class PrintingApplication final : public Application, public CallBack {
public:
    explicit PrintingApplication(const std::vector<std::string>& pieces) {
        for (const std::string& piece : pieces) {
            to_print_.emplace_back(piece.data(), int(piece.size()));
            to_print_.back().setSize(int(piece.size()));
        }
        to_print_.emplace_back();
        to_print_.back().setIocReq(hlio_end_of_job);
    }

    void run() override {
        EXPECT_GT(printer_.openbp("/dev/hlio/tcpip.%d", 0, open_read_write | hlio_zero_copy), 0);
        while (printer_ == eFdState::open)
            dispatcher_.handleEvents();
    }
    std::string heard;

private:
    void fd_ready(FileDescriptor*) override {
        if (printer_ == eReadState::ready) hear();
        if (printer_ == eWriteState::ready && !to_print_.empty()) print();
    }
    void hear() {
        ZbufId chain = 0;
        const int length = printer_.read(chain);
        if (length < 0) {
            EXPECT_EQ(errno, error_job_finished);
            return printer_.close();
        }
        heard.resize(size_t(length));
        zbufExtractCopy(chain, nullptr, 0, heard.data(), length);
        zbufDelete(chain);
    }
    void print() {
        const ZBuffer next = to_print_.front();
        to_print_.erase(to_print_.begin());
        ZbufRequest request{next.getId(), next.getSize()};
        const int result = next.endOfJob()
                               ? printer_.ioctl_(hlio_end_of_job)
                               : printer_.ioctl_(hlio_write_chain, reinterpret_cast<intptr_t>(&request));
        EXPECT_GE(result, 0);
        printer_.changeState(eWriteState::waiting);
    }

    InitiationDispatcher dispatcher_{this};
    FileDescriptor printer_{dispatcher_, this};
    std::vector<ZBuffer> to_print_;
};

class ReactorPrinting : public PrinterTest {};

TEST_F(ReactorPrinting, MovesBufferChainsBothWays) {
    PrintingApplication application({"one ", "two ", "three"});
    taskSpawn(
        "talks", 150, 0, 0, +[](printer::Printer* printer) { printer->command("say tcpip hello"); }, printer_);
    application.run();
    EXPECT_EQ(application.heard, "hello");
    ASSERT_TRUE(finished(1));
    EXPECT_EQ(printed("0001-tcpip.prn"), "one two three");
}

} // namespace
} // namespace vireo
