#pragma once

// All sections of the configuration page, and which of them each product's pages have.

#include "page/section.h"

#include <span>

namespace vireo {

extern const PageSection section_general, section_usb_printer, section_statistics, section_tcp_ip, section_ipv4,
    section_ipv6;
extern const PageSection section_security_summary;
extern const PageSection section_ipx, section_netware, section_appletalk, section_dlc;
extern const PageSection section_security, section_id_certificate, section_8021x, section_local_addresses,
    section_ca_certificate, section_announcement_agent;
extern const PageSection section_8021x_log, section_multicast, section_firewall, section_services,
    section_active_rules;

} // namespace vireo
