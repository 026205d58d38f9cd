#include "board/kernel/scheduler.h"

#include <climits>
#include <csignal>
#include <fstream>
#include <iterator>
#include <linux/close_range.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

namespace kernel {

// Known in advance: a card that crashed must start again without any of the host's libraries, whose locks may
// be held.
static char program[PATH_MAX];
static std::string words; // each ended by a zero
static std::vector<char*> arguments;

void prepareRestart() {
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    words.assign(std::istreambuf_iterator<char>(file), {});
    for (size_t place = 0; place < words.size(); place = words.find('\0', place) + 1)
        arguments.push_back(&words[place]);
    arguments.push_back(nullptr);
    const ssize_t length = readlink("/proc/self/exe", program, sizeof program - 1);
    program[length > 0 ? length : 0] = 0;
}

bool canRestart() {
    return !arguments.empty();
}

// The new program inherits the blocked signals and the open files of the calling thread.
void restart() {
    ::alarm(0); // it would ring in the new program
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    constexpr unsigned first = STDERR_FILENO + 1, last = ~0u;
    syscall(SYS_close_range, first, last, CLOSE_RANGE_CLOEXEC);
    if (canRestart()) {
        execv(program, arguments.data());
        execv("/proc/self/exe", arguments.data()); // the file was replaced meanwhile
    }
    _exit(exit_crashed);
}

} // namespace kernel
