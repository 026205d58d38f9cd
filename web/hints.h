#pragma once

// For the pages of forms.

#include "kits/http/archive.h"
#include "settings/system.h"
#include "texts/texts.h"
#include "web/page.h"

namespace vireo {

std::string hint(http::EwsContext* context, int text, Key key); // "0 to 3600 seconds", in the reader's language
int longest(Key key);                                           // characters of a text
bool hasSetting(Key key);                                       // in this image
bool hasStack(uint32_t stacks); // one of these protocol stacks (settings/system.h)

bool isOfManagement(http::EwsContext* context); // the page of SNMP, which has two places in the menu

// "true" for a cell of this {{repeat}} that was refused, else "false": aria-invalid="{{=isBadCell(ctx, "ip")}}"
std::string isBadCell(http::EwsContext* context, const char* field);

// The LPD queues that every device has, for an {{each}}
bool builtInQueue(http::EwsContext* context);
std::string queueName(http::EwsContext* context);
std::string queueType(http::EwsContext* context);

// Who decides when several configure the device, for an {{each}}
bool precedenceRow(http::EwsContext* context);
std::string precedenceName(http::EwsContext* context);
std::string precedenceDigit(http::EwsContext* context);

bool hasSuffixes(); // of DNS

bool hasZones(); // of AppleTalk

// DLC/LLC
std::string dlcStatus(http::EwsContext* context);
std::string dlcHost(); // the hardware address of who prints; "" for nobody

// The ciphers that TLS knows, for an {{each}}, and the strengths that allow them
bool tlsCipherRow(http::EwsContext* context);
std::string tlsCipherName(http::EwsContext* context);
std::string tlsCipherIsIn(http::EwsContext* context, char strength); // 'L', 'M' or 'H'

} // namespace vireo
