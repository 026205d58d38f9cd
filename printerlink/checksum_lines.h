#pragma once

// Some printers send a checksum of each page on the back channel, in a line of its own. The last one of each
// printer port is kept in the data store, for tests of the printer.

namespace vireo {

// Looks for lines that begin with the marker ("Page" when it is null). A line may come in pieces, over several
// calls.
void bpParseBackchannelForCrc(const char* buffer, int length, int channel, int port, const char* marker);

} // namespace vireo
