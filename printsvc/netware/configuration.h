#pragma once

// NetWare's settings, and the task that starts and stops the services that need them. A service is stopped before the settings that it
// was started with are replaced.

#include "datastore/waiter.h"
#include "printerlink/print_job.h"
#include "settings/netware.h"

#include <list>

namespace vireo {

struct NetwareRecord { // as the card keeps it over a restart
    uint32_t kind;
    uint32_t mode; // NetwareMode
    char unit_name[32];
    uint32_t reserved;
    uint32_t sap_interval, job_poll; // seconds
    uint32_t pjl;                    // `pjl_banner` and its kin
    uint32_t tells_toner_low;
    char servers[most_file_servers][48];
    char print_server[48]; // of the remote printer
    uint32_t printer_number;
    char tree[36];
    uint32_t nds_name_length; // in bytes
    uint16_t nds_name[256];
    uint32_t packet_burst;
};
static_assert(sizeof(NetwareRecord) == 1436);
const NetwareRecord& netwareRecord();
void keepNetwareRecord(const NetwareRecord& record);

enum SwitchPosition : uint32_t { service_runs = 1, service_ends_after_job = 2, service_ends = 3 };

class ServiceSwitch {
public:
    constexpr ServiceSwitch(Key request, Key answer) : request_(request), answer_(answer) {}
    Key key() const { return request_; }
    void create() const;
    void done() const;
    void turn(SwitchPosition position) const;
    Key answer() const { return answer_; }

private:
    Key request_, answer_;
};
inline constexpr ServiceSwitch queue_server_switch{0x48030002, 0x48030003},
    remote_printer_switch{0x48030004, 0x48030005}, direct_mode_switch{0x48030006, 0x48030007},
    sap_switch{0x4803000C, 0x4803000D};

// The frame of such a service: its own task runs it.
class SwitchedService {
public:
    virtual ~SwitchedService() = default;
    void run();

protected:
    SwitchedService(const ServiceSwitch& own, std::initializer_list<Key> followed);
    virtual void start() = 0;
    virtual void serve() = 0; // waits once, and does what there is to do
    virtual void stop() = 0;
    virtual void onChange(const Notification&) {} // of what is followed
    virtual bool runs() const { return position_ == service_runs; }
    void wait();                     // for `changes_`
    void finishWhole(PrintJob& job); // takes it over when it is, and prints it whether the service runs or not

    Waiter changes_;
    SwitchPosition position_ = service_ends;

private:
    const ServiceSwitch switch_;
    std::list<PrintJob> last_jobs_; // of those who have left
    bool is_told_ = false;          // and has not answered
};
int startService(const char* task, SwitchedService* service); // 0 or -1

int nwCfgMgrInit(); // creates the settings: 0 or -1
int nwCfgMgrActv(); // the task

} // namespace vireo
