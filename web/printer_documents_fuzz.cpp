// What the printer's web server may say: its tabs, a new password, and what came of ours. The first byte chooses.

#include "web/printer_documents.h"

#include <algorithm>
#include <cstdlib>

using namespace vireo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    switch (data[0] % 4) {
    case 0:
        if (parseTabs(text).size() > 5) std::abort();
        break;
    case 1:
        if (const auto change = passwordSyncXMLParse(text)) {
            // As we would write it, it says the same. Line ends and tabs are blanks in an attribute.
            const auto again = passwordSyncXMLParse(passwordRequest(*change));
            const auto is_plain = [](unsigned char c) { return c >= ' '; };
            if (!again || (std::ranges::all_of(change->new_password, is_plain) &&
                           again->new_password != change->new_password))
                std::abort();
        }
        break;
    case 2:
        isPasswordConfirmed(text);
        break;
    case 3:
        parseSoapResponse(text);
    }
    return 0;
}
