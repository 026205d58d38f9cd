#pragma once

// A browser posts a whole form, also what its reader has not touched, and what others may have changed since the page was shown. So
// every form of a page takes along, in the hidden field `Shown`, a short sum of each value that was in force then: what comes back the
// same was not touched. Repeated rows are one value, with what the page says in them: their entries may have moved meanwhile.
//
// Texts that differ by the number behind their names, `Port1` and `Port2`, are one list, too: who touches one means them all.

#include "kits/http/form_record.h"

namespace http {

// The hidden fields that a form begins with, in HTML: `Shown`, and the program's own.
std::string hiddenFields(EwsContext& context, FormRecord& form);

} // namespace http
