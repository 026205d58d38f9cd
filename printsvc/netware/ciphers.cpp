#include "printsvc/netware/ciphers.h"

namespace vireo {

const NetwareCiphers* netware_ciphers = nullptr;

} // namespace vireo
