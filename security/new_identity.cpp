#include "security/new_identity.h"

#include "datastore/dm.h"
#include "platform/build_info.h"
#include "platform/letters.h"
#include "security/certificate_settings.h"
#include "security/sec_utils.h"
#include "settings/card.h"
#include "settings/network_port.h"

#include <chrono>
#include <cstdio>

namespace vireo {

// -------------------------------------------------------------------------------------------------------- defaults

std::string stationAddressDigits() {
    uint8_t station[6];
    if (dmGetStruct(key_port_factory_address, station, sizeof station) != sizeof station) return "";
    return hexadecimal(station);
}

template<size_t size>
static void fill(char (&field)[size], const std::string& text) {
    field[text.copy(field, size - 1)] = 0;
}

SubjectName defaultSubject() {
    SubjectName subject = {};
    const std::string station = stationAddressDigits(), product = dmGetText(cKeyVrPartNum);
    if (station.empty() || product.empty()) {
        fill(subject.common_name, "to work at startup");
        return subject;
    }
    fill(subject.common_name, "QV Orvane " + station.substr(4)); // the last four bytes
    fill(subject.organisation, "Tarvanor Co.");
    fill(subject.first_unit, station);
    fill(subject.second_unit, product);
    return subject;
}

static std::chrono::sys_days birthday() {
    int month = 0, day = 1, year = 0;
    if (sscanf(get_build_date(), "%2d/%2d/%4d", &month, &day, &year) != 3)
        sscanf(dmGetText(cKeyVrMfgDate).c_str(), "%2d/%4d", &month, &year);
    const std::chrono::year_month_day date{std::chrono::year(year),
                                           std::chrono::month(static_cast<unsigned>(month)),
                                           std::chrono::day(static_cast<unsigned>(day))};
    return std::chrono::sys_days(date.ok() ? date : std::chrono::year(2026) / std::chrono::January / 1);
}

static std::string midnightOf(std::chrono::year_month_day date) {
    char text[32];
    snprintf(text, sizeof text, "%04d-%02u-%02u 00:00 UTC", int(date.year()), unsigned(date.month()),
             unsigned(date.day()));
    return text;
}

// The build date is a local one, and east of Greenwich it may not have begun yet elsewhere.
std::string defaultValidFrom() {
    return midnightOf(birthday() - std::chrono::days(1));
}

std::string defaultValidUntil() {
    std::chrono::year_month_day later = std::chrono::year_month_day(birthday()) + std::chrono::years(5);
    if (!later.ok()) later = later.year() / std::chrono::March / 1; // it was 29 February
    return midnightOf(later);
}

// ------------------------------------------------------------------------------------------------- the one in force

void publishIdentity() {
    const CertificateOwner owner = ownerOf(storedItem(key_device_certificate));
    if (owner.subject.common_name[0]) key_subject.set(owner.subject);
    if (!owner.from.empty()) key_valid_from.set(owner.from);
    if (!owner.until.empty()) key_valid_until.set(owner.until);
    const int type = secUtils_getCertificateType(key_device_certificate);
    publishCertificateFacts(type < 0 ? certificate_none : CertificateType(type),
                            type > 0 ? std::max(secUtils_getRSAModulusSize(key_device_private_key), 0) : 0);
}

bool replaceIdentity(const std::string& private_key, const std::string& certificate, bool ends_request) {
    std::vector<SecureItemValue> items = {{SecureItem::device_private_key, private_key},
                                          {SecureItem::device_certificate, certificate}};
    if (ends_request)
        items.insert(items.end(), {{SecureItem::new_private_key, ""}, {SecureItem::new_certificate, ""}});
    if (setSecStoreItems(items) != 0) return false;
    publishIdentity();
    return true;
}

} // namespace vireo
