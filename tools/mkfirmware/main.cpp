// mkfirmware: packs the firmware of this build into one file that its cards take.
//
//     mkfirmware OUT KEY SHORT-STACK CODE-IMAGE [MM/DD/YYYY]
//
// KEY signs the images (PEM). The languages come from the build itself. Without a date it is that of its programs; a card that goes back
// to an earlier one forgets its settings.

#include "platform/build_info.h"
#include "texts/tables.h"
#include "tools/mkfirmware/firmware_writer.h"

#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <stdexcept>

using namespace vireo;

namespace {

std::string contentsOf(const char* path) {
    std::ifstream file(path, std::ios::binary);
    std::ostringstream contents;
    contents << file.rdbuf();
    if (!file || contents.str().empty()) throw std::runtime_error(std::string(path) + " cannot be read");
    return contents.str();
}

void write(const char* path, const std::string& contents) {
    std::ofstream file(path, std::ios::binary);
    file << contents;
    file.close();
    if (!file) throw std::runtime_error(std::string(path) + " cannot be written");
}

} // namespace

int main(int count, char** arguments) {
    if (count < 5 || count > 6 || (count == 6 && std::strlen(arguments[5]) != 10)) {
        std::fprintf(stderr, "usage: mkfirmware OUT KEY SHORT-STACK CODE-IMAGE [MM/DD/YYYY]\n");
        return 2;
    }
    try {
        const std::string date = count == 6 ? arguments[5] : get_build_date(), key = contentsOf(arguments[2]);
        const firmware_file::FileFacts facts{
            .products = "VR2600", .hardware = 0x8D, .date = date.substr(0, 6) + date.substr(8)};
        // The short stack and the languages share a partition, and the last one written stays.
        write(arguments[1], firmware_file::fileHeader(facts) +
                                image(firmware_file::short_stack, facts, contentsOf(arguments[3]), key) +
                                image(firmware_file::code_image, facts, contentsOf(arguments[4]), key) +
                                image(firmware_file::languages, facts, language_partition, key));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "mkfirmware: %s\n", error.what());
        return 1;
    }
}
