#pragma once

// What the printer's web server and ours write to each other.

#include "web/printer_server.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

struct PasswordChange {
    std::string user, old_password, new_password;
};
std::string passwordRequest(const PasswordChange& change);
std::optional<PasswordChange> passwordSyncXMLParse(std::string_view document); // nothing when it is none

enum class PasswordStatus { success, error, wrong_password, bad_new_password };
std::string passwordAnswer(PasswordStatus status);
bool isPasswordConfirmed(std::string_view answer);

std::vector<PrinterTab> parseTabs(std::string_view document); // at most five

// Its trusted CA certificate: a new one in Base64, or the old one by its thumbprint.
std::string certificateToAdd(std::string_view base64);
std::string certificateToRemove(std::string_view thumbprint);
bool parseSoapResponse(std::string_view document); // true when it was done
inline constexpr char certificate_namespace[] = "urn:vireo:certificate-sync";

} // namespace vireo
