#pragma once

// What the reply of a DHCP or BOOTP server means for the settings, and what this device tells a DHCP server
// about itself.

#include "datastore/tm.h"
#include "net/ipconfig/dhcp_client.h"

namespace vireo {

enum class ReplyKind {
    dhcp,
    bootp,
    parameters_only // the address is set by hand, and DHCP was only asked for the rest
};

// Opens a session of the method's source, stages what the reply holds and commits. False when the address was
// refused or another session writes; other refused values are left out. A renewal that brings the same changes no
// setting.
bool saveReply(const DhcpMessage& reply, ReplyKind kind);

// The address that the device had last, if a server lent it: people's queues lead there, and others may ask for one, too. Or 0.
uint32_t tcpDhcpWantedAddress();

// The options that go into every DISCOVER and REQUEST.
void tcpDhcpSetOptions(DhcpWriter& message, const DhcpLease* lease);
void addClientId(DhcpWriter& message);

// The server's word on the device's name counts, but it gave none that will do.
bool serverNameIsUnused(const DhcpMessage& reply);

// A method's session has to wait for a person's. False when the time was not enough.
bool waitForOtherSessions(int seconds);

// Whether `offer` replaces the best one so far. An address other than the stored one is taken only from the
// third offer on.
bool tcpDhcpCheckOffer(const DhcpMessage* best, const DhcpMessage& offer);

// The user class, "Mfg=...;Typ=...;Mod=...;Ser=...;", from what the printer says of itself.
std::string userClass(const std::string& type, const std::string& model, const std::string& serial);
bool validateUserClassData(const std::string& user_class);

} // namespace vireo
