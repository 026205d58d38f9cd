#pragma once

#include <string>

// For tests that need the board's storage (its manufacturing record with the MAC address, flash, NVRAM): serves the kernel's
// files as it does for the whole image, from a new folder that goes with this object. One in each test program.
class BoardFiles {
public:
    BoardFiles();
    ~BoardFiles();
    BoardFiles(const BoardFiles&) = delete;

private:
    std::string folder_;
};
