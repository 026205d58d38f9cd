#pragma once

// The inside of the I/O system: the device names, and what is behind each descriptor.

#include "platform/device.h"

namespace vireo {

inline constexpr int most_devices = 500, most_descriptors = 1000;

// The newest device whose name begins the path; `rest` is what follows. Null when there is none.
VxwDevice* vxwIfaceDevFind(const char* path, const char** rest);
VxwDevice* findDeviceNamed(const char* name); // exactly
bool vxwIfaceAddDevice(VxwDevice* device);
void vxwIfaceRemoveDevice(VxwDevice* device); // descriptors that are open on it stay, and answer with an error
void vxwIfaceCloseAll(VxwDevice* device);     // before its end: it takes back what it gave to open descriptors

// Gives an open context the lowest free descriptor, or -1.
int attachDescriptor(VxwDevice* device, VxwDeviceContext* context, const char* name);

} // namespace vireo
