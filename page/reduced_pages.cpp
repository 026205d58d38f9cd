#include "page/pages.h"
#include "page/sections.h"

namespace vireo {

static constexpr const PageSection* configuration[] = {&section_general,          &section_usb_printer,
                                                       &section_security_summary, &section_statistics,
                                                       &section_tcp_ip,           &section_ipv4};

const PageSet reduced_pages{.configuration = configuration};

} // namespace vireo
