#pragma once

// For the pages of forms.

#include "kits/http/archive.h"
#include "texts/texts.h"
#include "web/page.h"

namespace vireo {

std::string hint(http::EwsContext* context, int text, Key key); // "0 to 3600 seconds", in the reader's language
int longest(Key key);                                           // characters of a text
bool hasSetting(Key key);                                       // in this image

} // namespace vireo
