// Lets management stations that know only UDP ask the card over AppleTalk or LLC: snmprelay NETWORK.NODE or snmprelay STATION, and
// then ask 127.0.0.1.
#include <arpa/inet.h>
#include <linux/atalk.h>
#include <linux/llc.h>
#include <net/if_arp.h>
#include <poll.h>
#include <stdio.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

static int station(const char* text, unsigned char* m) {
    return text && sscanf(text, "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", m, m + 1, m + 2, m + 3, m + 4, m + 5) == 6;
}

int main(int count, char** arguments) {
    struct sockaddr_in here = {.sin_family = AF_INET, .sin_port = htons(161), .sin_addr.s_addr = htonl(INADDR_LOOPBACK)};
    struct sockaddr_at node = {.sat_family = AF_APPLETALK, .sat_port = 8}, any = {.sat_family = AF_APPLETALK};
    struct sockaddr_llc card = {.sllc_family = AF_LLC, .sllc_arphrd = ARPHRD_ETHER, .sllc_sap = 0xF8}, own = card;
    unsigned network, number;
    const int udp = socket(AF_INET, SOCK_DGRAM, 0);
    if (count != 2 || bind(udp, (struct sockaddr*)&here, sizeof here)) return perror("snmprelay"), 1;
    const int by_llc = station(arguments[1], card.sllc_mac);
    const int line = socket(by_llc ? AF_LLC : AF_APPLETALK, SOCK_DGRAM, 0);
    if (by_llc) {
        char text[32] = "";
        FILE* mine = fopen("/sys/class/net/vec0/address", "r");
        own.sllc_sap = 4;
        if (!mine || !fgets(text, sizeof text, mine) || !station(text, own.sllc_mac)) return 1;
        if (bind(line, (struct sockaddr*)&own, sizeof own)) return perror("no place on the cable"), 1;
    } else {
        if (sscanf(arguments[1], "%u.%u", &network, &number) != 2) return 2;
        node.sat_addr.s_net = htons((unsigned short)network);
        node.sat_addr.s_node = (unsigned char)number;
        if (bind(line, (struct sockaddr*)&any, sizeof any)) return perror("no place on the network"), 1;
    }
    struct sockaddr* to = by_llc ? (struct sockaddr*)&card : (struct sockaddr*)&node;
    const socklen_t to_size = by_llc ? sizeof card : sizeof node;
    const int type = by_llc ? 0 : 1; // bytes in front of AppleTalk's datagrams
    struct sockaddr_in asker = here;
    for (;;) {
        char data[2000] = {8};
        struct pollfd both[] = {{.fd = udp, .events = POLLIN}, {.fd = line, .events = POLLIN}};
        poll(both, 2, -1);
        if (both[0].revents) {
            socklen_t size = sizeof asker;
            const ssize_t length = recvfrom(udp, data + type, sizeof data - 1, 0, (struct sockaddr*)&asker, &size);
            if (length > 0 && sendto(line, data, (size_t)(length + type), 0, to, to_size) < 0) perror("not sent");
        }
        if (both[1].revents) {
            const ssize_t length = recv(line, data, sizeof data, 0);
            if (length > type) sendto(udp, data + type, (size_t)(length - type), 0, (struct sockaddr*)&asker, sizeof asker);
        }
    }
}
