#pragma once

// Who this card is, and which program runs on it: its model, its identity, when both were made. Nobody sets these.

#include "settings/setting.h"

namespace vireo {

// The card
inline constexpr Setting<uint32_t> cKeyVrPartitionPtr{0x0809000E}, cKeyVrPartitionType{0x0809000F},
    cKeyVrProtocols{0x08090010}, cKeyVrCardId{0x08090011}, cKeyVrStartType{0x08090012},
    cKeyVrHwType{0x08090013}, cKeyVrConnBits{0x08090018};
inline constexpr Setting<std::string> cKeyVrFwRev{0x18090014}, cKeyVrCardName{0x18090015},
    cKeyVrPartNum{0x18090016}, cKeyVrMfgId{0x18090017}, cKeyVrCardType{0x18090019}, cKeyVrBiosRev{0x1809001A},
    cKeyVrMfgDate{0x1809001B}, cKeyVrProdName{0x18090038};
// What this kind of card can do, in bits, for management stations
inline constexpr Setting<uint32_t> cKeyVrCardServices1{0x08090032}, cKeyVrCardServices2{0x08090033},
    cKeyVrCardServices3{0x08090034};
enum PartitionType : uint32_t { partition_reduced = 2, partition_full = 4 }; // which image runs
inline constexpr Setting<bool> cKeyVrInitComplete{0x08090031};               // 1 when all services are started

// The firmware: how it was built, and how much of the card's heap it uses, in bytes
inline constexpr Setting<std::string> key_build_date{0x18420001}, key_build_time{0x18420002},
    key_build_view{0x18420003}, key_build_options{0x18420004}, key_build_comment{0x18420005};
inline constexpr Setting<uint32_t> key_heap_ever_allocated{0x08090029}, key_heap_allocated{0x0809002F},
    key_heap_free{0x08090030};

} // namespace vireo
