// The print server, with orders on its console for what no command of the product installs: trusted CA, identity, password.
// Files are in PEM, and of this machine.

#include "board/card/card.h"
#include "datastore/dm.h"
#include "platform/image.h"
#include "platform/io.h"
#include "platform/symbols.h"
#include "security/dot1x/log.h"
#include "security/sec_utils.h"
#include "service/shutdown.h"
#include "settings/dot1x.h"
#include "texts/tables.h"

#include <cstring>
#include <fstream>
#include <sstream>

static std::string contentOf(const char* path) {
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

static int trustCa(const char* path) {
    const std::string ca = vireo::secUtils_convertPEMToASN1(contentOf(path));
    return vireo::dmSetUniCode(vireo::key_trusted_ca, ca.data(), static_cast<int>(ca.size()));
}

static int takeIdentity(const char* path, const char* password) { // PKCS#12
    std::string key, certificate;
    if (vireo::secUtils_convertFromPKCS12(contentOf(path), password, &key, &certificate) != 0) return -1;
    return vireo::setSecStoreItems(
        {{vireo::SecureItem::device_private_key, key}, {vireo::SecureItem::device_certificate, certificate}});
}

static int setPassword(const char* password) {
    return vireo::dmSetUniCode(vireo::key_dot1x_password, password, static_cast<int>(strlen(password)) + 1);
}

static int setServer(const char* name, int exactly) {
    vireo::Dot1xServer server = {};
    strncpy(server.name, name, sizeof server.name - 1);
    server.matches_exactly = static_cast<uint32_t>(exactly);
    return vireo::key_dot1x_server.set(server);
}

// What the login looked like to the card.
static int dot1xLog() {
    for (const std::string& line : vireo::doxLogPrintInit())
        vireo::printf("802.1X: %s\n", line.c_str());
    return vireo::printf("802.1X: that was all\n");
}

static const vireo::ConsoleRoutine offers[] = {{"trustCa", trustCa},
                                               {"takeIdentity", takeIdentity},
                                               {"setPassword", setPassword},
                                               {"setServer", setServer},
                                               {"dot1xLog", dot1xLog}};

int main(int count, char** arguments) {
    return card::run({.name = "login_card",
                      .image = vireo::entry_points,
                      .shut_down = vireo::switchOff,
                      .languages = vireo::language_partition},
                     count, arguments);
}
