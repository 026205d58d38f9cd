#include "page/pages.h"
#include "page/sections.h"

namespace vireo {

static constexpr const PageSection* configuration[] = {
    &section_general, &section_usb_printer, &section_security_summary, &section_statistics, &section_tcp_ip,
    &section_ipv4,    &section_ipv6};
static constexpr const PageSection* protocols[] = {&section_ipx, &section_netware, &section_appletalk,
                                                   &section_dlc};
static constexpr const PageSection* security[] = {&section_security,       &section_id_certificate,
                                                  &section_8021x,          &section_local_addresses,
                                                  &section_ca_certificate, &section_announcement_agent};
static constexpr const PageSection* dot1x_log[] = {&section_8021x_log};
static constexpr const PageSection* firewall[] = {&section_multicast, &section_firewall};
static constexpr const PageSection* services[] = {&section_services};
static constexpr const PageSection* rules[] = {&section_active_rules};

const PageSet full_pages{.configuration = configuration,
                         .protocols = protocols,
                         .security = security,
                         .dot1x_log = dot1x_log,
                         .firewall = firewall,
                         .services = services,
                         .rules = rules};

} // namespace vireo
