#pragma once

// For tests: the flash behind the images, in memory.

#include "platform/device.h"

#include <map>
#include <string>

namespace vireo {

class ImageFlash final : public VxwDevice {
public:
    ImageFlash() : VxwDevice("/sfs/download") {}

    std::map<std::string, std::string> images; // by name
    size_t room = 1 << 20;

private:
    struct Open final : VxwDeviceContext {
        Open(VxwDevice* device, std::string& image) : VxwDeviceContext(device), image(image) {}
        std::string& image;
    };
    VxwDeviceContext* open(const char* rest, int, int) override {
        images[rest].clear();
        return new Open(this, images[rest]);
    }
    int close(VxwDeviceContext* context) override {
        delete context;
        return 0;
    }
    int write(VxwDeviceContext* context, const void* data, int length) override {
        std::string& image = static_cast<Open*>(context)->image;
        if (length % 512 || image.size() + static_cast<size_t>(length) > room) return -1;
        image.append(static_cast<const char*>(data), static_cast<size_t>(length));
        return length;
    }
};

} // namespace vireo
