#include "discovery/syslog/device.h"

#include "datastore/log/log.h"
#include "platform/errors.h"

#include <cstring>
#include <utility>

namespace vireo {

static constexpr LogCode report_busy = 0x8B030001, report_not_open = 0x8B030002;

VxwDeviceContext* TcpSyslogDevice::open(const char*, int, int) {
    if (user_) {
        logError(report_busy, "%s is open already, in task %s", name(), user_->creatorName());
        errno = error_busy;
        return nullptr;
    }
    return user_ = new VxwDeviceContext(this);
}

int TcpSyslogDevice::close(VxwDeviceContext* context) {
    if (!context || context != user_) {
        logError(report_not_open, "%s is not open", name());
        errno = error_bad_descriptor;
        return -1;
    }
    delete std::exchange(user_, nullptr);
    return 0;
}

int TcpSyslogDevice::write(VxwDeviceContext*, const void* buffer, int length) {
    const auto* characters = static_cast<const char*>(buffer);
    const std::string text(characters, strnlen(characters, static_cast<size_t>(length)));
    return syslog_.tcpSyslogFormat(0, syslog_server_text, {text});
}

} // namespace vireo
