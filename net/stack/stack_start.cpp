#include "net/stack/stack_start.h"

#include "net/drivers/mux.h"
#include "net/sockets/ip_sockets.h"
#include "net/sockets/names.h"
#include "net/sockets/socket_core.h"
#include "net/stack/boot_record.h"
#include "net/stack/network_lock.h"
#include "net/stack/network_task.h"
#include "net/stack/stack.h"
#include "net/stack/stack_events.h"
#include "platform/io.h"

namespace vireo {

int g_endLoad = 0;
int installedDriverIndex = 0;

namespace {

NetworkKind started_as = NetworkKind::full;

void startSockets(NetworkKind kind) {
    if (sockLibInit() < 0) printf("usrNetBsdSocket: no driver is left for sockets\n");
    if (sockLibAdd(ipSockLibInit(), family_ipv4, family_ipv4) < 0) {
        printf("usrNetBsdSocket: failed sockLibAdd for AF_INET\n");
    } else if (kind == NetworkKind::full && sockLibAdd(ipSockLibInit(), family_ipv6, family_ipv6) < 0) {
        printf("usrNetBsdSocket: failed sockLibAdd for AF_INET6\n");
    }
}

} // namespace

NetworkKind networkKind() {
    return started_as;
}

int usrNetInit(NetworkKind kind) {
    started_as = kind;
    usrBootLineParse(nullptr);
    splSemInit();
    printf("Attaching interface lo0... ");
    stackStart();
    printf("done\n");
    if (netTaskStart() < 0) printf("usrNetGtfInit: netTaskSemId not initialized\n");
    if (eventTaskStart() < 0) printf("usrNetGtfInit: no task for the stack's events\n");
    startSockets(kind);
    hostTblInit();
    hostTblSetup(sysBootParams.host_name, any_ipv4, sysBootParams.target_name, any_ipv4);
    muxLibInit();
    return 0;
}

} // namespace vireo
