#pragma once

// The keys that describe the printer (settings/printer.h), one value for each printer port.

#include "settings/key.h"

#include <cstdint>
#include <string_view>

namespace vireo {

class BpDataMgr {
public:
    explicit BpDataMgr(int ports) : ports_(ports) {}
    int ports() const { return ports_; }
    void Register(uint32_t backplane_type) const; // creates the keys

    static int validateBinUint32Func(Key key, const void* value);       // 0 or 1
    static int validateAtalkNameStringFunc(Key key, const void* value); // `isAtalkName`

private:
    int ports_;
};
extern BpDataMgr* BpDataMgrPtr;

// What can be a printer's name on AppleTalk networks, in Mac Roman characters; "" stands for none.
bool isAtalkName(std::string_view name);

// Those that exist once a printer has identified itself. Their saved values come back then.
void createIdentifiedPrinterKeys();

// What the printer tells the card about itself: false for an unknown keyword.
bool setPrinterConfiguration(const char* keyword, const char* value);

// What page formats the printer takes: the languages (bits as in `key_languages`), PJL, PostScript. Zeros
// before start-up.
void bpGetPeriphFormatValues(int port, uint32_t* languages, uint32_t* pjl, uint32_t* postscript);

} // namespace vireo
