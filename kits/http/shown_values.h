#pragma once

// A browser posts a whole form, also what its reader has not touched, and what others may have changed since the page was shown. So a
// form with a hidden field `Shown` takes along a short sum of each value that its page has shown: what comes back the same was not
// touched, and nobody takes back what others have set. Such a page shows what is in force; what was typed, but has yet to be applied,
// only where the form itself comes back.
//
// Texts that differ by the number behind their names, `Port1` and `Port2`, are one list. Its entries may have moved meanwhile: who
// touches one means them all.

#include "kits/http/form_record.h"

namespace http {

// Before a page is rendered. `posted` is the form of this request, or null: when the page shows it once more, with what was refused,
// what was typed into it still counts as touched.
void noteShownValues(EwsContext& context, FormRecord& form, FormRecord* posted);

// Before the submit callback: gives it the present value of each field that was not touched.
void followPresentValues(EwsContext& context, FormRecord& posted);

} // namespace http
