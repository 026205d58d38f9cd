#include "net/ipv6config/parameters.h"

#include "datastore/setting_facts.h"
#include "datastore/tm.h"
#include "net/ipconfig/addresses.h"
#include "net/ipv6config/address_kinds.h"
#include "net/ipv6config/address_table.h"
#include "net/ipv6config/leases.h"
#include "platform/errors.h"
#include "settings/names.h"
#include "texts/texts.h"

namespace vireo {

namespace {

constexpr size_t longest_full_name = 256;

template<class Record>
Record recordOf(const SettingValue& value) {
    Record record;
    std::memcpy(static_cast<void*>(&record), value.data(), sizeof record);
    return record;
}

// Free entries and "no address any more" are all zeros.
bool isAddressRecord(const SettingValue& value) {
    const auto record = recordOf<qvIPv6AddrInfo_t>(value);
    const Ipv6Bytes address = ipv6Bytes(record.address);
    if (record.state < 0 || record.state > 1 || record.type < ipv6_free || record.type > ipv6_manual ||
        record.prefixLength > 128)
        return false;
    if (isUnspecified(address)) return true;
    return !isLoopback(address) && !isMulticast(address) && !isMappedIpv4(address) &&
           (!isLinkLocal(address) || record.type == ipv6_link_local);
}

// Why it cannot be asked for, as a text; 0 when it can.
int obstacle(const SettingValue& value) {
    const auto request = recordOf<qvIPv6AddrInfo_t>(value);
    const Ipv6Bytes address = ipv6Bytes(request.address);
    // With 0 every host would be a neighbour.
    if (request.prefixLength > 128 || (request.prefixLength == 0 && !isUnspecified(address)))
        return text_web_prefix_bad;
    if (!isAddressRecord(value)) return text_web_ipv6_bad;
    return request.type == ipv6_manual && isAutomaticAddress(address) ? text_web_ipv6_known : 0;
}
bool isRequest(const SettingValue& value) {
    return obstacle(value) == 0;
}

bool isDnsServer(const SettingValue& value) {
    const auto address = recordOf<Ipv6Bytes>(value);
    return !isLoopback(address) && !isMulticast(address) && !isMappedIpv4(address) && !isLinkLocal(address);
}

bool isLease(const SettingValue& value) {
    const Ipv6Bytes address = ipv6Bytes(recordOf<Ipv6Lease>(value).address);
    return !isLoopback(address) && !isMulticast(address) && !isLinkLocal(address);
}

bool isDomainName(const SettingValue& value) {
    return tcpMgrValidateDomainName(value.text());
}

constexpr SettingFacts ipv6_settings[] = {
    {.key = key_dhcpv6_policy, .initial = dhcpv6_without_router, .most = dhcpv6_by_router},
    {.key = key_ipv6_autoconfiguration, .initial = 1},
    {.key = key_ipv6_addresses,
     .size = sizeof(qvIPv6AddrInfo_t),
     .count = most_ipv6_addresses,
     .accepts = isAddressRecord},
    {.key = key_ipv6_address_request, .size = sizeof(qvIPv6AddrInfo_t), .accepts = isRequest},
    {.key = key_dhcpv6_leases, .size = sizeof(Ipv6Lease), .count = most_ipv6_leases, .accepts = isLease},
    {.key = key_ipv6_domain_name, .size = 256, .accepts = isDomainName, .owned = true},
    {.key = key_ipv6_dns_servers, .size = 16, .count = 2, .accepts = isDnsServer, .owned = true},
    {.key = key_ipv6_manager_command, .size = 16},
    {.key = key_ipv6_app_registration},
    {.key = key_ipv6_app_acknowledgement},
    {.key = key_ipv6_address_updates},
};

// Together with the host name it makes the device's full name.
int ipv6MgrTmSetDomainName(TmSession session, tmSessionObject_t* object) {
    const auto* text = static_cast<const char*>(object->value);
    const std::string_view name(text, strnlen(text, static_cast<size_t>(object->length)));
    char host[33] = "";
    SessionValues(session).get(key_host_name, host, sizeof host, 0);
    if (name.size() + strnlen(host, sizeof host) > longest_full_name) return tm_names_too_long;
    return tcpMgrValidateDomainName(name) ? 0 : tm_bad_value;
}

int checkRequest(TmSession, tmSessionObject_t* object) {
    if (object->length != sizeof(qvIPv6AddrInfo_t)) return tm_bad_length;
    return obstacle(valueIn(*object));
}

} // namespace

int create_ipv6_keys() {
    return keepSettings(ipv6_settings);
}

void ipv6TransMgrRegDataObjects() {
    tmRegisterValidator(key_ipv6_domain_name, ipv6MgrTmSetDomainName);
    tmRegisterValidator(key_ipv6_address_request, checkRequest);
}

// Stations set address and switch one by one, in any order. Who takes an address away may leave its switch on.
int checkIpv6Session(TmSession session, int* result) {
    qvIPv6AddrInfo_t request;
    const int length = SessionValues(session).get(key_ipv6_address_request, &request, sizeof request, 0);
    if (length != sizeof request || request.type != ipv6_manual || request.state != 1 ||
        !isUnspecified(ipv6Bytes(request.address)) || findAddress(ipv6_manual))
        return 0;
    *result = text_ipv6_manual_missing;
    return tm_bad_value;
}

} // namespace vireo
