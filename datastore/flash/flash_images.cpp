#include "datastore/flash/flash_images.h"

#include "datastore/dm.h"
#include "datastore/flash/flash_driver.h"
#include "datastore/flash/secure_storage_file.h"
#include "platform/board_port.h"
#include "platform/errors.h"
#include "platform/io.h"
#include "settings/firmware.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr Key no_key = 0;

int writeSecureStorage(int offset, const void* buffer, int count) {
    // Written whole, it takes the place of the old one at once: a power cut must not cost keys and certificates.
    if (offset == 0 && count == secure_storage_size)
        return sysFLASHSectorReplace(flash_security_address, buffer);
    return sysFLASHWrite(flash_security_address + static_cast<uint32_t>(offset), buffer, count);
}

} // namespace

struct FlashImage {
    std::string_view path;
    const char* name;
    Key address_key, size_key;
    int (*write)(int offset, const void* buffer, int count);

    bool is_open = false;
    int mode = 0, position = 0;
    ImagePlace place = {};
};

static FlashImage images[] = {
    {"/download/codeimage", "codeimage", key_code_image_place, key_code_image_size, sysFLASHCIWrite},
    {"/download/shortstack", "shortstack", key_short_stack_place, key_short_stack_size, sysFLASHSSWrite},
    {"/security/storage", "secstorage", no_key, no_key, writeSecureStorage},
};

static bool isSecureStorage(const FlashImage& image) {
    return image.address_key == no_key;
}

FlashImage* findImage(std::string_view path) {
    auto* image =
        std::find_if(std::begin(images), std::end(images), [&](const FlashImage& i) { return i.path == path; });
    return image == std::end(images) ? nullptr : image;
}

ImagePlace placeOf(const FlashImage& image) {
    if (isSecureStorage(image)) return {flash_security_address, secure_storage_size};
    uint32_t address = 0, size = 0;
    if (dmGetUint32(image.address_key, &address) < 0 || dmGetUint32(image.size_key, &size) < 0) return {};
    return {address, static_cast<int>(size)};
}

int openImage(FlashImage& image, const ImagePlace& place, int flags) {
    if (image.is_open) return fail(error_flash_image_open);
    if (place.size < 0) return fail(error_flash_image_missing);
    image.is_open = true;
    image.place = place;
    image.position = 0;
    image.mode = isSecureStorage(image) ? flags & 3 : open_write_only;
    return 0;
}

int closeImage(FlashImage& image) {
    image.is_open = false;
    return 0;
}

int readImage(FlashImage& image, void* buffer, int count) {
    if (image.mode == open_write_only) return fail(error_access);
    count = std::min(count, image.place.size - image.position);
    if (count <= 0) return 0;
    if (sysFLASHRead(image.place.address + static_cast<uint32_t>(image.position), buffer, count) != 0)
        return fail(error_io);
    image.position += count;
    return count;
}

int writeImage(FlashImage& image, const void* buffer, int count) {
    if (image.mode == open_read_only) return fail(error_access);
    if (count < 0 || image.position % sysFLASHPageSize() != 0 || count % sysFLASHPageSize() != 0)
        return fail(error_flash_image_alignment);
    if (isSecureStorage(image) && count > image.place.size - image.position) return fail(error_no_space);
    if (image.write(image.position, buffer, count) != 0) return fail(error_io);
    image.position += count;
    return count;
}

int seekImage(FlashImage& image, int position) {
    if (position < 0 || position > image.place.size) return fail(error_invalid);
    image.position = position;
    return 0;
}

int positionInImage(const FlashImage& image) {
    return image.position;
}
int sizeOfImage(const FlashImage& image) {
    return image.place.size;
}
const char* nameOfImage(const FlashImage& image) {
    return image.name;
}

int eraseImage(FlashImage& image) {
    if (image.is_open) return fail(error_busy);
    image.place = {};
    return isSecureStorage(image) ? sysFLASHSectorErase(flash_security_address) : 0;
}

} // namespace vireo
