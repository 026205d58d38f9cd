#pragma once

// The device behind "/dev/dld" (firmware/download.h tells how it is used). All work is done in the task that writes.

#include "firmware/receiver.h"
#include "platform/device.h"

#include <memory>

namespace vireo {

class DownloadManager final : public VxwDevice {
public:
    DownloadManager();

    VxwDeviceContext* open(const char* rest, int flags, int mode) override;
    int close(VxwDeviceContext* context) override;
    int write(VxwDeviceContext* context, const void* data, int length) override;
    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override;

private:
    bool beginFile();
    bool endFile();
    bool complete();
    bool restartsAtClose() const;
    void restart();

    bool is_open_ = false, restarts_at_end_ = true;
    std::string file_name_;
    std::unique_ptr<FirmwareReceiver> receiver_; // from the first data on
};

} // namespace vireo
