#pragma once

// Brings the printer link up and down, and tells the printer when the card has failed.

#include <cstdint>

namespace backplane {
class Slot;
}

namespace vireo {

class Transport;
extern Transport* TransportPtr; // null: this card has no backplane

// Start-up only, after the device "/dev/hlio" and the data store. Without a backplane the link stays down, and
// start-up waits for a printer for ever.
void BpInit();
void bsxInit(backplane::Slot* registers);
void iioInit();

// Ends the printer link and with it the card: it starts anew. Does not return.
[[noreturn]] void bpShutdown(int mode);
[[noreturn]] void iioShutdown(int mode);

// After a fatal exception, and after the 90 seconds that the printer needs to see it. The system goes on with
// the first and the last of these; the second one stops the processor.
enum ExceptionAction { exception_report = 0, exception_stop = 1, exception_mark = 2 };
int bpHandleException(int code, int action);

// Prints a text from outside any job: 0, or -1 when the printer takes none.
int bpPrintException(const char* text, int length, int port, int form_feed);

int bpGetBackchannelCrcParsing();
int bpSetBackchannelCrcParsing(int on); // stays over a restart

void iioShow(); // all channels and what they carry, on the console

} // namespace vireo
