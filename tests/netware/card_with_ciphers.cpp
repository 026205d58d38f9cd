// The print server with ciphers of its own in place of NetWare's, so that its logins can be tried: ciphers.py has the same.

#include "board/card/card.h"
#include "platform/image.h"
#include "printsvc/netware/ciphers.h"
#include "service/shutdown.h"
#include "texts/tables.h"

namespace {

vireo::PasswordHash hash(uint32_t object, std::string_view password) {
    vireo::PasswordHash hash;
    for (size_t i = 0; i < hash.size(); ++i) {
        const char letter = password.empty() ? '\0' : password[i % password.size()];
        hash[i] = uint8_t(uint8_t(letter) ^ object >> (24 - i % 4 * 8) ^ i);
    }
    return hash;
}

vireo::LoginKey answer(const vireo::PasswordHash& password, const vireo::LoginKey& question) {
    vireo::LoginKey answer;
    for (size_t i = 0; i < answer.size(); ++i)
        answer[i] = password[i] ^ password[i + 8] ^ question[i];
    return answer;
}

std::string change(const vireo::PasswordHash& old_one, const vireo::PasswordHash& new_one, size_t length) {
    std::string change(1, char(length));
    for (size_t i = 0; i < old_one.size(); ++i)
        change += char(old_one[i] ^ new_one[i]);
    return change;
}

constexpr vireo::NetwareCiphers ciphers{.hash = hash, .answer = answer, .change = change};

} // namespace

int main(int count, char** arguments) {
    vireo::netware_ciphers = &ciphers;
    return card::run({.name = "fwfull",
                      .image = vireo::entry_points,
                      .shut_down = vireo::switchOff,
                      .languages = vireo::language_partition},
                     count, arguments);
}
