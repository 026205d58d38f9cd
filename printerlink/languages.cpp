#include "printerlink/languages.h"

#include "printerlink/device_id.h"

#include <initializer_list>

namespace vireo {

static bool lists(int port, std::initializer_list<const char*> tokens) {
    for (const char* token : tokens)
        if (deviceIdCountToken(port, token) > 0) return true;
    return false;
}

bool is_pdl_postscript(int port) {
    return lists(port, {"POSTSCRIPT", "PS"});
}
bool is_pdl_pcl(int port) {
    return lists(port, {"PCL", "PCL3", "PCL5", "PCL5E", "PCL5e", "PCL5C", "PCL5c"});
}
bool is_pdl_pclxl(int port) {
    return lists(port, {"PCLXL", "PCL6"});
}
bool is_pdl_qv_gl(int port) {
    return lists(port, {"QV-GL/2"});
}
bool is_binary_ps(int port) {
    return lists(port, {"BCP"});
}
bool is_tbcp(int port) {
    return lists(port, {"TBCP"});
}

} // namespace vireo
