#pragma once

// Who this card is: its model, its firmware, when it was made. Read-only keys that pages, menus and management show.

#include "datastore/key.h"

#include <string>

namespace vireo {

inline constexpr Key cKeyVrPartitionPtr = 0x0809000E, cKeyVrPartitionType = 0x0809000F,
                     cKeyVrProtocols = 0x08090010, cKeyVrCardId = 0x08090011, cKeyVrStartType = 0x08090012,
                     cKeyVrHwType = 0x08090013, cKeyVrFwRev = 0x18090014, cKeyVrCardName = 0x18090015,
                     cKeyVrPartNum = 0x18090016, cKeyVrMfgId = 0x18090017, cKeyVrConnBits = 0x08090018,
                     cKeyVrCardType = 0x18090019, cKeyVrBiosRev = 0x1809001A, cKeyVrMfgDate = 0x1809001B,
                     cKeyVrProdName = 0x18090038;
inline constexpr Key cKeyVrInitComplete = 0x08090031; // 1 when all services are started

enum PartitionType : uint32_t { partition_reduced = 2, partition_full = 4 }; // which image runs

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
