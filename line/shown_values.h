#pragma once

// Settings as telnet's screens and its export show them. Secrets say only whether they are there, lists have a value for each
// entry, and what a terminal would obey is taken out.

#include "line/keywords.h"

#include <string>
#include <vector>

namespace vireo {

struct ShownValue {
    std::string label, text;
    bool is_read_only = false;
};
std::vector<ShownValue> shownValues(const qvLoamOpt& row, TmSession session);

// The lines of a parameter file that set the same again. What cannot be set, or must not, is a comment.
std::vector<std::string> exportedLines(const qvLoamOpt& row, TmSession session);

bool isSecret(Key key);

} // namespace vireo
