#include "frontpanel/common_small_rows.h"

namespace vireo {

static constexpr StandardRow reduced[] = {gate,
                                          protocol(text_menu_tcp_ip, key_tcp_ip_state),
                                          protocol(text_menu_ipx, key_ipx_stack_state, has_ipx),
                                          protocol(text_small_appletalk, key_appletalk_state, has_appletalk),
                                          protocol(text_menu_dlc, key_llc_state, has_llc),
                                          branch(reduced_tcp_branch),
                                          branch(ipx_branch, has_ipx),
                                          print,
                                          branch(link_branch, hasEthernet)};

const StandardMenuFacts reduced_small_menu{reduced};

} // namespace vireo
