#pragma once

// "/dev/syslog": what is written to it goes to the syslog server as a text of its own. One task at a time can have it open.

#include "discovery/syslog/client.h"
#include "platform/device.h"

namespace vireo {

class TcpSyslogDevice final : public VxwDevice {
public:
    explicit TcpSyslogDevice(TcpSyslog& syslog) : VxwDevice("/dev/syslog"), syslog_(syslog) {}

    VxwDeviceContext* open(const char* rest, int flags, int mode) override;
    int close(VxwDeviceContext* context) override;

    // Up to the first null character. Returns the number of bytes sent.
    int write(VxwDeviceContext* context, const void* buffer, int length) override;

private:
    TcpSyslog& syslog_;
    VxwDeviceContext* user_ = nullptr;
};

} // namespace vireo
