// Prints standard input over DLC, as the hosts of those days did: dlcprint STATION, as in 02:00:00:00:00:03. What the printer
// answers goes to standard output.
#include <linux/llc.h>
#include <net/if_arp.h>
#include <poll.h>
#include <stdio.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

// What the card has not taken yet. The kernel would drop it with the connection.
static int bytesLeft(int line) {
    struct sockaddr_llc own;
    socklen_t size = sizeof own;
    char text[200];
    int left = 0, bytes;
    unsigned sap;
    FILE* all = fopen("/proc/net/llc/socket", "r");
    if (!all || getsockname(line, (struct sockaddr*)&own, &size)) return 0;
    while (fgets(text, sizeof text, all))
        if (sscanf(text, "%*s %*s %*17[^@]@%x %*s %d", &sap, &bytes) == 2 && sap == own.sllc_sap) left += bytes;
    fclose(all);
    return left;
}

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
    for (;;) {
        const int is_there = poll(&answers, 1, 1000);
        if (is_there == 0 && bytesLeft(line) > 0) continue;
        if (is_there <= 0) break;
        const ssize_t length = recv(line, data, sizeof data, 0);
        if (length <= 0 || write(1, data, (size_t)length) != length) break;
    }
    return close(line);
}
