#pragma once

// What the card does not know of NetWare: how it hides passwords, and how a directory tree checks who logs in. Everything around that
// is there. Whoever learns it fills in `ciphers.cpp`; then the card logs in with its own password, signs its packets, and serves the
// queues of directory trees, too. Without it the card logs in to file servers without a password, and to no tree.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vireo {

using PasswordHash = std::array<uint8_t, 16>;
using LoginKey = std::array<uint8_t, 8>; // what a server asks with, new each time, and the answer

// One login to a tree
struct TreeLogin {
    PasswordHash password;
    std::string_view own_key;  // the print server's public one
    std::string_view question; // the server's answer to Begin Login
    LoginKey secret;           // made up for this login
};

// What a tree gives whoever has logged in: with it he proves to each server of the tree who he is.
struct TreeIdentity {
    std::string private_key; // as trees keep keys (tree_keys.h)
    LoginKey ticket;         // for the credential
};

struct TreeProof {
    std::string text;
    PasswordHash session; // these two make the key that signs packets
    LoginKey question;
};

struct NetwareCiphers {
    // Servers know a hash of the password, into which the object's number goes.
    PasswordHash (*hash)(uint32_t object, std::string_view password);
    LoginKey (*answer)(const PasswordHash& password, const LoginKey& question);
    // The end of a request to change the password: a byte that tells its length, and 16 that tell the new one.
    std::string (*change)(const PasswordHash& old_one, const PasswordHash& new_one, size_t length);

    // For trees. The card encrypts what is for the server's eyes with the server's public key, and sends the rest as it is.
    std::string (*login_for_server)(const TreeLogin& login);
    std::string (*login_under_secret)(const TreeLogin& login);
    std::optional<TreeIdentity> (*identity)(const TreeLogin& login, std::string_view answer); // to Finish Login
    // `question` is the answer to Begin Authentication, in which `random` was sent.
    std::optional<TreeProof> (*proof)(const TreeIdentity& identity, std::string_view credential,
                                      uint32_t random, std::string_view question);
    std::string (*change_in_tree)(const PasswordHash& old_one, const PasswordHash& new_one, size_t length);
};

extern const NetwareCiphers* netware_ciphers; // null while they are not known

} // namespace vireo
