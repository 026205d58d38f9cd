#include "board/card/state_folder.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace card {

std::string StateFolder::open(const std::string& path) {
    path_ = path;
    constexpr mode_t only_mine = 0700; // keys and passwords lie in it
    if (::mkdir(path.c_str(), only_mine) != 0 && errno != EEXIST) return std::strerror(errno);
    lock_ = ::open((path + "/lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (lock_ < 0) return std::strerror(errno);
    if (::flock(lock_, LOCK_EX | LOCK_NB) == 0) return "";
    return errno == EWOULDBLOCK ? "another print server runs on it" : std::strerror(errno);
}

int StateFolder::openConsoleLog() const {
    constexpr off_t long_log = 4 << 20;
    const std::string log = path_ + "/console.log";
    struct stat status;
    if (::stat(log.c_str(), &status) == 0 && status.st_size > long_log)
        std::rename(log.c_str(), (log + ".old").c_str());
    return ::open(log.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
}

} // namespace card
