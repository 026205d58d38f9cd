#pragma once

// The folder in which a card lives while it is switched off. Only one process may have it.

#include <string>

namespace card {

class StateFolder {
public:
    // Makes the folder if need be, and takes it for this process. Returns why that cannot be done, in words.
    std::string open(const std::string& path);

    const std::string& path() const { return path_; }
    int openConsoleLog() const; // a host's descriptor, or -1; an old log that has grown long is put aside

private:
    std::string path_;
    int lock_ = -1; // held until the process ends
};

} // namespace card
