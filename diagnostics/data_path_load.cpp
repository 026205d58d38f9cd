// Sends large jobs the way that jobs from the network go; the printer itself looks whether they come whole.

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "diagnostics/data_path_program.h"
#include "diagnostics/embedded_tests.h"
#include "platform/io.h"
#include "printerlink/hlio_control.h"
#include "settings/diagnostics.h"
#include "settings/printer.h"

#include <string_view>

namespace vireo {

namespace {

constexpr int report_no_postscript = key_ping_count;

class DataPathTest final : public LoadJob {
public:
    DataPathTest() : LoadJob("tBombJobTask") {}

    std::vector<std::string> statistics() const override {
        return {"DATA PATH TEST:", countLine("Number of Integrity Checks performed", checks_),
                countLine("Number of Integrity Checks failed", failures_)};
    }

private:
    void run() override {
        checks_ = failures_ = 0;
        if (!dmGetUint32D(key_speaks_postscript, 0)) {
            logError(report_no_postscript, "no data path test: the printer does not speak PostScript");
            return;
        }
        while (!stopping()) {
            randomDelay(100, 200);
            const int job = open("/dev/hlio/tcpip.0", open_read_write);
            if (job < 0) continue;
            ++checks_;
            const bool sent = sendBombJob(job);
            failures_ += !sent && !stopping();
            ioctl(job, sent ? hlio_end_of_job : hlio_break_off);
            close(job);
        }
    }

    bool sendBombJob(int job) {
        constexpr int lines_at_once = 1000;
        std::string lines;
        for (int i = 0; i < lines_at_once; ++i)
            lines += data_path_line;
        if (!send(job, data_path_program)) return false;
        for (int sent = 0; sent < data_path_lines; sent += lines_at_once)
            if (!send(job, lines)) return false;
        return true;
    }

    bool send(int job, std::string_view data) {
        while (!data.empty()) {
            fd_set writable;
            FD_SET(job, &writable);
            constexpr timeval step{1, 0};
            const int ready = select(job + 1, nullptr, &writable, nullptr, &step);
            if (ready < 0 || stopping()) return false;
            const int taken = ready ? write(job, data.data(), int(data.size())) : 0;
            if (taken < 0) return false;
            data.remove_prefix(size_t(taken));
        }
        return true;
    }

    int checks_ = 0, failures_ = 0;
};

} // namespace

std::unique_ptr<LoadJob> dataPathTest() {
    return std::make_unique<DataPathTest>();
}

} // namespace vireo
