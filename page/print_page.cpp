#include "page/print_page.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "datastore/waiter.h"
#include "platform/io.h"
#include "platform/task.h"
#include "printerlink/hlio_control.h"
#include "settings/printed_pages.h"
#include "settings/printer.h"
#include "settings/system.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr char channel_name[] = "/dev/hlio/print.0";

// One job on the card's own channel.
class PageJob {
public:
    bool open() {
        if (!linkIsUp()) return false;
        channel_ = vireo::open(channel_name, open_read_write);
        return channel_ >= 0;
    }
    ~PageJob() {
        if (channel_ < 0) return;
        if (!ended_) ioctl(channel_, hlio_break_off);
        close(channel_);
    }

    // A channel takes no more at once than its largest write.
    bool send(std::string_view data) {
        while (!data.empty()) {
            waiter_.toWrite(channel_);
            if (!wait()) return false;
            if (!waiter_.canWrite(channel_)) continue;
            const int taken = write(channel_, data.data(), int(data.size()));
            if (taken < 0) return false;
            data.remove_prefix(size_t(taken));
        }
        return true;
    }

    // While the printer waits for a person, the time stands.
    bool waitForConfirmation() {
        const uint64_t patience = 300 * uint64_t(sysClkRateGet());
        if (ioctl(channel_, hlio_end_of_job) < 0) return false;
        ended_ = true;
        for (uint64_t deadline = tick64Get() + patience; tick64Get() < deadline;) {
            waiter_.until(std::min(deadline, tickIn(1)));
            if (!wait()) return finished_;
            if (dmGetUint32D(key_printer_needs_intervention, 0)) deadline = tick64Get() + patience;
        }
        logError(report_unconfirmed, "the printer has not confirmed a page: no more of them are printed");
        return false;
    }

private:
    static constexpr int report_unconfirmed = 0x48410001;

    static bool linkIsUp() { return dmGetUint32D(key_link_state, 0) == link_ready; }

    // False when the job is over. What the printer says meanwhile is of no interest.
    bool wait() {
        waiter_.toRead(channel_);
        waiter_.wait();
        for (Notification change; waiter_.next(&change);)
            if (change.key == key_shutdown_applications || !linkIsUp()) return false;
        char answer[64];
        if (!waiter_.canRead(channel_) || read(channel_, answer, sizeof answer) >= 0) return true;
        finished_ = errno == error_job_finished;
        return false;
    }

    int channel_ = -1;
    bool ended_ = false, finished_ = false;
    Waiter waiter_{key_link_state, key_shutdown_applications};
};

} // namespace

PageLanguage pageLanguage() {
    return PageLanguage(dmGetUint32D(key_page_language, page_text));
}

int printPage(const PrintedText& text) {
    constexpr size_t good_piece = 8192;
    PageJob job;
    if (!job.open()) return -1;
    std::string waiting;
    const auto take = [&](std::string_view piece) {
        waiting += piece;
        if (waiting.size() < good_piece) return true;
        const bool sent = job.send(waiting);
        waiting.clear();
        return sent;
    };
    const bool sent = renderPage(text, pageLanguage(), dmGetUint32D(key_speaks_pjl, 0), take) &&
                      job.send(waiting) && job.waitForConfirmation();
    return sent ? 0 : -1;
}

} // namespace vireo
