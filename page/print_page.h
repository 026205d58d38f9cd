#pragma once

// Puts a text on paper, from any task.

#include "page/printed_page.h"

namespace vireo {

PageLanguage pageLanguage(); // that the next page will be printed in

// Waits until the printer has confirmed it: 0. -1 when the printer link was lost or is not ready, the card switches off, or the
// printer neither confirms the page nor reports any trouble for five minutes.
int printPage(const PrintedText& text);

} // namespace vireo
