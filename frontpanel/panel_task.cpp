#include "frontpanel/panel.h"

#include "datastore/log/log.h"
#include "datastore/setting_facts.h"
#include "datastore/waiter.h"
#include "frontpanel/loopback_server.h"
#include "page/page.h"
#include "platform/io.h"
#include "platform/task.h"
#include "settings/device.h"
#include "settings/printer.h"

#include <utility>

namespace vireo {

namespace {

constexpr Setting<std::string> key_custom_ssid{0x98320002}; // a wireless network's name, kept for the menus

constexpr SettingFacts settings[] = {{.key = key_fmp_enabled, .initial = 1},
                                     {.key = key_custom_ssid, .size = 33}};

// One of the printer's channels: a request is read, and the next write is its answer.
class PrinterChannel {
public:
    using Answer = void (PrinterRequests::*)(PanelPacket&);
    PrinterChannel(const char* path, Answer answer) : path_(path), answer_(answer) {}

    void open() {
        if (channel_ < 0) channel_ = vireo::open(path_, open_read_write);
    }
    bool isOpen() const { return channel_ >= 0; }

    void addTo(Waiter& waiter) const {
        if (!isOpen()) return;
        has_answer_ ? waiter.toWrite(channel_) : waiter.toRead(channel_);
    }

    // True when there was a request.
    bool serve(const Waiter& waiter, PrinterRequests& requests) {
        if (!isOpen()) return false;
        if (has_answer_ && waiter.canWrite(channel_)) {
            has_answer_ = false;
            if (write(channel_, &packet_, sizeof packet_) < 0) close();
        } else if (!has_answer_ && waiter.canRead(channel_)) {
            packet_ = {};
            if (read(channel_, &packet_, sizeof packet_) < int(sizeof packet_.header)) {
                close();
                return false;
            }
            (requests.*answer_)(packet_);
            return has_answer_ = true;
        }
        return false;
    }

    void close() {
        if (isOpen()) vireo::close(std::exchange(channel_, -1));
        has_answer_ = false;
    }

private:
    const char* path_;
    Answer answer_;
    int channel_ = -1;
    bool has_answer_ = false;
    PanelPacket packet_;
};

class PanelTask {
public:
    explicit PanelTask(const PanelFacts& facts)
        : requests_(facts.menu, facts.small_menu), loopback_(facts.menu) {}

    void run() {
        for (;;) {
            if (dmGetUint32D(key_link_state, 0) == link_ready) {
                menu_.open();
                page_.open();
            }
            menu_.addTo(waiter_);
            page_.addTo(waiter_);
            loopback_.addTo(waiter_);
            if (requests_.hasSession()) waiter_.until(session_ends_);
            waiter_.wait();
            for (Notification change; waiter_.next(&change);)
                if (change.value != link_ready) linkIsGone();
            if (menu_.serve(waiter_, requests_)) session_ends_ = tick64Get() + patience();
            page_.serve(waiter_, requests_);
            loopback_.serve(waiter_);
            if (requests_.hasSession() && tick64Get() >= session_ends_) requests_.closeSessions();
        }
    }

private:
    // Only one session may write: whoever walks away from the panel must not keep all others out.
    static uint64_t patience() { return ticksOf(session_patience); }

    void linkIsGone() {
        menu_.close();
        page_.close();
        requests_.closeSessions();
    }

    PrinterRequests requests_;
    PrinterChannel menu_{"/dev/hlio/menu.0", &PrinterRequests::answerMenu},
        page_{"/dev/hlio/config.0", &PrinterRequests::answerConfigurationPage};
    LoopbackServer loopback_;
    Waiter waiter_{key_link_state};
    uint64_t session_ends_ = 0;
};

} // namespace

static void pruiConfigPageModTestEntry() {
    for (int line = 0; configPageGetLine(PageKind::all, line, one_column); ++line) {
    }
}

int vireo_pruiInit() {
    static uint32_t modules[3];
    qvLogModuleRegister(&modules[0], "Control Panel");
    qvLogModuleRegister(&modules[1], "Configuration Page", pruiConfigPageModTestEntry);
    qvLogModuleRegister(&modules[2], "PRUI - Printer UI Asset");
    return keepSettings(settings);
}

int startPanelTask(const PanelFacts& facts) {
    constexpr int priority = 51, stack_size = 0x8000;
    const int task =
        taskSpawn("loamprui", priority, 0, stack_size, [&facts] { (new PanelTask(facts))->run(); });
    return task < 0 ? -1 : 0;
}

} // namespace vireo
