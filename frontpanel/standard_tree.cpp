#include "frontpanel/common_small_rows.h"

namespace vireo {

static constexpr StandardRow full[] = {
    gate,
    protocol(text_menu_tcp_ip, key_tcp_ip_state),
    protocol(text_menu_ipx, key_ipx_stack_state, has_ipx),
    protocol(text_small_appletalk, key_appletalk_state, has_appletalk),
    protocol(text_menu_dlc, key_llc_state, has_llc),
    branch(tcp_branch),
    branch(ipx_branch, has_ipx),
    value(choiceRow(text_small_web, key_https_state, https, {readHttps, writeHttps, httpsIsUnknown})),
    value(choiceRow(text_menu_security, 0, keep_reset, {showNothing, resetSecurity})),
    value(choiceRow(text_menu_firewall, 0, keep_disable, {readFirewall, disableFirewall})),
    print,
    branch(link_branch, hasEthernet)};

const StandardMenuFacts full_small_menu{full};

} // namespace vireo
