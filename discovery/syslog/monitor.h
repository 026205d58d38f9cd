#pragma once

// Watches the printer, the network and the device's secrets, and reports what happens to them.

#include "datastore/nm.h"
#include "discovery/syslog/client.h"

namespace vireo {

class SyslogMonitor {
public:
    explicit SyslogMonitor(TcpSyslog& syslog) : syslog_(syslog) {}

    bool open(); // from here on no change is missed
    void run();  // does not return while the changes can be read

private:
    void tcpSyslogProcess(const Notification& change);
    void onPrinterStatus(const Notification& change);
    void onLinkState(unsigned port, uint32_t state);
    void onStackSwitch(bool on);
    void recordActivity(unsigned port);

    TcpSyslog& syslog_;
    int changes_ = -1;
};

} // namespace vireo
