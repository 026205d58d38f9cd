#pragma once

// Whose firmware this card takes. CMakeLists.txt tells where the certificate comes from.

#include <string_view>

namespace vireo {

extern const std::string_view digitalcert; // PEM, with an RSA key

} // namespace vireo
