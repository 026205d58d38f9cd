#include "firmware/image_writer.h"

#include "datastore/log/log.h"
#include "firmware/download.h"
#include "platform/board_port.h"
#include "platform/io.h"

#include <utility>

namespace vireo {

namespace {

constexpr LogCode report_not_erased = 0x2E010101;

struct Target {
    const char* path;
    Setting<uint32_t> place, size;
    ImagePartition partition;
};
constexpr Target code{"/sfs/download/codeimage", key_code_image_place, key_code_image_size, code_image},
    others{"/sfs/download/shortstack", key_short_stack_place, key_short_stack_size, short_stack_image};

const Target& targetOf(uint32_t type) {
    return type == firmware_file::code_image ? code : others;
}

} // namespace

bool ImageWriter::open(const firmware_file::fl_pheader& header) {
    const Target& target = targetOf(header.type);
    close();
    target.place.set(header.location);
    target.size.set(header.length);
    file_ = vireo::open(target.path, open_write_only);
    return file_ >= 0;
}

bool ImageWriter::write(const void* blocks, size_t bytes) {
    return vireo::write(file_, blocks, static_cast<int>(bytes)) == static_cast<int>(bytes);
}

void ImageWriter::close() {
    if (file_ >= 0) vireo::close(std::exchange(file_, -1));
}

void ImageWriter::erase(uint32_t type) {
    const Target& target = targetOf(type);
    close();
    target.place.set(0);
    target.size.set(0);
    if (eztImageErase(target.partition) != 0)
        logError(report_not_erased, "%s cannot be erased (error %d)", target.path, errno);
}

} // namespace vireo
