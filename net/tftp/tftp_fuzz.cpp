// A server's packets and its text, whatever they hold.

#include "net/tftp/tftp_packet.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    const std::span<const uint8_t> bytes(data, size);
    readTftpPacket(bytes);

    // Split anywhere, the text stays the same; and what we send as text can be read back.
    const size_t half = size / 2;
    ztAsciiToFile whole, halves;
    std::string one = whole.take(bytes),
                two = halves.take(bytes.first(half)) + halves.take(bytes.subspan(half));
    if (one + whole.rest() != two + halves.rest()) std::abort();
    const std::string local(bytes.begin(), bytes.end()), sent = ztFileToAscii(local);
    ztAsciiToFile back;
    const std::string again =
        back.take({reinterpret_cast<const uint8_t*>(sent.data()), sent.size()}) + back.rest();
    if (again != local) std::abort();
    return 0;
}
