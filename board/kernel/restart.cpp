#include "board/kernel/scheduler.h"

#include <climits>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <linux/close_range.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

namespace kernel {

// The new program inherits the processor, the blocked signals and the open files of the calling thread.
void restart() {
    pin(false);
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
    constexpr unsigned first = STDERR_FILENO + 1, last = ~0u;
    syscall(SYS_close_range, first, last, CLOSE_RANGE_CLOEXEC);

    std::ifstream file("/proc/self/cmdline", std::ios::binary); // words that each end with a zero
    std::string words{std::istreambuf_iterator<char>(file), {}};
    std::vector<char*> arguments;
    for (size_t place = 0; place < words.size(); place = words.find('\0', place) + 1)
        arguments.push_back(&words[place]);
    arguments.push_back(nullptr);

    // By its own path, so that it keeps its name among the host's processes; the link is there when the file no longer is.
    const char link[] = "/proc/self/exe";
    char program[PATH_MAX] = "";
    [[maybe_unused]] const ssize_t length = readlink(link, program, sizeof program - 1);
    execv(program, arguments.data());
    execv(link, arguments.data());
    std::perror("the card cannot start again");
    _exit(exit_crashed);
}

} // namespace kernel
