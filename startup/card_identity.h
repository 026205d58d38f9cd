#pragma once

// Who this card is: its model, its firmware, when it was made. Read-only keys that pages, menus and management show.

#include "settings/card.h"

#include <string>

namespace vireo {

void createVrObjects(int start_type, PartitionType partition); // start-up only

// Texts from the manufacturing record. `failed`: it could not be read.
struct ManufacturingFacts {
    char made[5] = "", repaired[5] = ""; // two digits of the year (40 more from 2004 on), two of the week
    char second_id = 0;
    char repair_count = 0;
};
std::string formatMfgInfo(const ManufacturingFacts& facts, bool failed);
std::string formatMfgDate(const ManufacturingFacts& facts); // MM/YYYY

} // namespace vireo
