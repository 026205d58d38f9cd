/*
 * Passes each event, its number cut to 16 bits, to the one client that was set, or returns 0
 * without one; errno is restored so that reporting an error cannot change it.
 */
#include "datastore/log/syslog.h"

#include <cerrno>

namespace vireo {

static SyslogClient syslog_client;

void setSyslogClient(SyslogClient client) {
    syslog_client = client;
}

int tcpSyslogFormatC(unsigned printer_port, uint32_t message, const SyslogArgument& first,
                     const SyslogArgument& second, const SyslogArgument& third, const SyslogArgument& fourth) {
    if (!syslog_client) return 0;
    const int saved_errno = errno;
    const int sent =
        syslog_client(printer_port, static_cast<uint16_t>(message), {first, second, third, fourth});
    errno = saved_errno;
    return sent;
}

} // namespace vireo
