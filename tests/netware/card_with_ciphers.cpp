// The print server with ciphers of its own in place of NetWare's, so that its logins can be tried: ciphers.py has the same.

#include "board/card/card.h"
#include "platform/image.h"
#include "printsvc/netware/ciphers.h"
#include "printsvc/netware/tree_keys.h"
#include "service/shutdown.h"
#include "texts/tables.h"

#include <algorithm>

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

// ------------------------------------------------------------------------------------------------------------------ trees

template<size_t size>
std::string text(const std::array<uint8_t, size>& bytes) {
    return {bytes.begin(), bytes.end()};
}

std::string mixed(std::string_view text, std::string_view with) {
    std::string mixed(text);
    for (size_t i = 0; i < text.size(); ++i)
        mixed[i] = char(text[i] ^ with[i % with.size()]);
    return mixed;
}

std::string loginForServer(const vireo::TreeLogin& login) {
    return text(login.secret) + std::string(login.question) + text(login.password);
}

std::string loginUnderSecret(const vireo::TreeLogin& login) {
    return mixed(vireo::partOfKey(login.own_key, vireo::public_rsa_key, "NN"), text(login.secret));
}

std::optional<vireo::TreeIdentity> identity(const vireo::TreeLogin& login, std::string_view answer) {
    const std::string plain = mixed(answer, text(login.secret));
    vireo::TreeIdentity identity;
    if (plain.size() < identity.ticket.size()) return {};
    identity.private_key = plain.substr(identity.ticket.size());
    std::copy_n(plain.begin(), identity.ticket.size(), identity.ticket.begin());
    return identity;
}

std::optional<vireo::TreeProof> proof(const vireo::TreeIdentity& identity, std::string_view credential,
                                      uint32_t random, std::string_view question) {
    const std::string_view prime = vireo::partOfKey(identity.private_key, vireo::private_rsa_key, "PN");
    vireo::TreeProof proof{
        .text =
            std::string(reinterpret_cast<const char*>(&random), sizeof random).append(question).append(prime)};
    proof.text.append(credential);
    if (prime.size() < proof.session.size() || question.size() != proof.question.size()) return {};
    std::copy_n(prime.begin(), proof.session.size(), proof.session.begin());
    std::ranges::copy(question, proof.question.begin());
    return proof;
}

constexpr vireo::NetwareCiphers ciphers{.hash = hash,
                                        .answer = answer,
                                        .change = change,
                                        .login_for_server = loginForServer,
                                        .login_under_secret = loginUnderSecret,
                                        .identity = identity,
                                        .proof = proof,
                                        .change_in_tree = change};

} // namespace

int main(int count, char** arguments) {
    vireo::netware_ciphers = &ciphers;
    return card::run({.name = "fwfull",
                      .image = vireo::entry_points,
                      .shut_down = vireo::switchOff,
                      .languages = vireo::language_partition},
                     count, arguments);
}
