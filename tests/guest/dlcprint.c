// Prints standard input over DLC, as the hosts of those days did: dlcprint STATION, as in 02:00:00:00:00:03. What the printer
// answers goes to standard output.
#include <linux/llc.h>
#include <net/if_arp.h>
#include <poll.h>
#include <stdio.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

int main(int count, char** arguments) {
    struct sockaddr_llc card = {.sllc_family = AF_LLC, .sllc_arphrd = ARPHRD_ETHER, .sllc_sap = 0xB4}, own = card;
    unsigned char* m = card.sllc_mac;
    if (count != 2 || sscanf(arguments[1], "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", m, m + 1, m + 2, m + 3, m + 4, m + 5) != 6)
        return fprintf(stderr, "usage: dlcprint STATION < FILE\n"), 2;
    own.sllc_sap = 0; // a free one
    const int line = socket(AF_LLC, SOCK_STREAM, 0);
    FILE* mine = fopen("/sys/class/net/vec0/address", "r");
    unsigned char* o = own.sllc_mac;
    if (!mine || fscanf(mine, "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", o, o + 1, o + 2, o + 3, o + 4, o + 5) != 6) return 1;
    if (bind(line, (struct sockaddr*)&own, sizeof own) || connect(line, (struct sockaddr*)&card, sizeof card))
        return perror("no connection"), 1;
    char data[1400];
    for (ssize_t length; (length = read(0, data, sizeof data)) > 0;)
        if (send(line, data, (size_t)length, 0) != length) return perror("cut off"), 1;
    struct pollfd answers = {.fd = line, .events = POLLIN};
    while (poll(&answers, 1, 1000) > 0) {
        const ssize_t length = recv(line, data, sizeof data, 0);
        if (length <= 0 || write(1, data, (size_t)length) != length) break;
    }
    return close(line);
}
