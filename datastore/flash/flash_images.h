#pragma once

// The three fixed images that the flash file system shows beside its files.

#include <string_view>

namespace vireo {

struct FlashImage;

FlashImage* findImage(std::string_view path); // below "/sfs"; null when it is none

// Reads the image's place from the data store: call it without the file system's mutex.
struct ImagePlace {
    unsigned address = 0;
    int size = -1;
};
ImagePlace placeOf(const FlashImage& image);

// All return -1 and set `errno` when they fail.
int openImage(FlashImage& image, const ImagePlace& place, int flags);
int closeImage(FlashImage& image);
int readImage(FlashImage& image, void* buffer, int count);
int writeImage(FlashImage& image, const void* buffer, int count);
int seekImage(FlashImage& image, int position);
int positionInImage(const FlashImage& image);
int sizeOfImage(const FlashImage& image);
const char* nameOfImage(const FlashImage& image);
int eraseImage(FlashImage& image); // the secure storage at once, the others when they are written next

} // namespace vireo
