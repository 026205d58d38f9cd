// A printer that has lost its mind: posts packets of any content, writes its registers at any time, and lets
// tasks print meanwhile.

#include "board/kernel/kernel.h"
#include "platform/device.h"
#include "platform/watchdog.h"
#include "printerlink/hlio.h"
#include "printerlink/test_link.h"
#include "tests/support/end_of_tests.h"

#include <algorithm>

namespace vireo {

namespace {

BareLink& startedLink() {
    static BareLink* link = [] {
        kernel::start({.clock = kernel::Clock::jumping});
        vxwIfaceInit();
        vxwDriverIfaceInit();
        vxwInit();
        taskLibInit();
        wdLibInit();
        endAsTestsDo();
        auto* link = new BareLink;
        link->introduce();
        return link;
    }();
    return *link;
}

class Input {
public:
    Input(const uint8_t* data, size_t size) : data_(data), left_(size) {}
    bool empty() const { return left_ == 0; }
    void take(void* to, size_t size) {
        size = std::min(size, left_);
        std::memcpy(to, data_, size);
        data_ += size;
        left_ -= size;
    }
    uint8_t byte() {
        uint8_t value = 0;
        take(&value, 1);
        return value;
    }

private:
    const uint8_t* data_;
    size_t left_;
};

constexpr const char* channels[] = {"tcpip.0",      "novell.0",  "atalk1.0", "pmlRequest.0",
                                    "pmlTrap.0",    "menu.0",    "config.0", "lookupByName.0",
                                    "lookupById.0", "generic.0", "scan.0",   "genst51.0"};
constexpr int commands[] = {hlio_flush,        hlio_end_of_job,    hlio_break_off,     hlio_start_accepted,
                            hlio_job_type,     hlio_coalesce,      hlio_coalesce_size, hlio_bind_channel,
                            hlio_hold_channel, hlio_set_read_size, hlio_saved_error,   hlio_job_value,
                            hlio_get_read_size};

void actAsTask(Input& input) {
    static int descriptors[4] = {-1, -1, -1, -1};
    int& descriptor = descriptors[input.byte() % std::size(descriptors)];
    char buffer[2048] = "SCAN";
    switch (input.byte() % 6) {
    case 0:
        if (descriptor < 0)
            descriptor =
                open((std::string("/dev/hlio/") + channels[input.byte() % std::size(channels)]).c_str(),
                     input.byte() & (hlio_zero_copy | hlio_exclusive));
        break;
    case 1: {
        fd_set set;
        FD_SET(descriptor, &set);
        const timeval at_once{};
        if (descriptor >= 0) select(descriptor + 1, nullptr, &set, nullptr, &at_once);
        break;
    }
    case 2:
        write(descriptor, buffer, input.byte() * 8);
        break;
    case 3:
        read(descriptor, buffer, input.byte() * 7);
        break;
    case 4:
        ioctl(descriptor, commands[input.byte() % std::size(commands)], intptr_t(input.byte()));
        break;
    case 5:
        close(std::exchange(descriptor, -1));
        break;
    }
}

} // namespace

} // namespace vireo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    BareLink& link = startedLink();
    Input input(data, size);
    while (!input.empty()) {
        switch (input.byte() % 8) {
        case 0: {
            const auto which = backplane::Register(input.byte() % backplane::register_block_size & ~1);
            uint16_t value = 0;
            input.take(&value, sizeof value);
            if (which != backplane::Register::card_task) link.slot.write(which, value);
            break;
        }
        case 1:
        case 2:
        case 3:
            actAsTask(input);
            break;
        case 4: {
            uint8_t text[64] = {};
            input.take(text, sizeof text);
            link.slot.printerWrite(BareLink::data, text, sizeof text);
            break;
        }
        default: {
            iioPktHdrType header;
            input.take(&header, sizeof header);
            if (input.byte() & 1) header.address = BareLink::data; // else nearly nothing would get through
            link.post(header);
        }
        }
        link.answers();
    }
    link.repairRegisters();
    return 0;
}
