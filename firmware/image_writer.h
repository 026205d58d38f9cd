#pragma once

// One image on its way into the flash.

#include "firmware/file_format.h"

namespace vireo {

class ImageWriter {
public:
    ~ImageWriter() { close(); }

    // False: the flash cannot be written. What was there before is gone from here on.
    bool open(const firmware_file::fl_pheader& header);
    bool write(const void* blocks, size_t bytes); // whole blocks; false when they do not fit
    void close();

    void erase(uint32_t type); // an image that must not stay

private:
    int file_ = -1;
};

} // namespace vireo
