// Lets a whole card live through a number of minutes of its own time, with everything that can happen to a print server at random.
// It is switched off and on, and its power is cut. What a client was told to be done must be printed, whole and once.
//
//     random_hour MINUTES [SEED]

#include "tests/random_hour/card_life.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <new>
#include <set>
#include <sstream>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

Ledger& shareLedger() {
    void* memory = mmap(nullptr, sizeof(Ledger), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) std::perror("random_hour"), std::exit(2);
    return *new (memory) Ledger;
}

// Returns what is wrong with the jobs that were printed since the last time, and takes them out of the folder.
std::string checkPrinted(const std::string& folder, const Ledger& ledger, std::set<uint32_t>& missing) {
    std::string problem;
    for (const fs::path& path : fs::directory_iterator(folder)) {
        const std::string name = path.filename();
        if (name[0] == '.') continue; // it was being printed when the power went
        std::ostringstream content;
        content << std::ifstream(path, std::ios::binary).rdbuf();
        fs::remove(path);
        if (name.find("broken-off") != name.npos) continue;

        const std::string text = content.str();
        if (text.find('\n') == text.npos) continue; // whose client soon gave up
        unsigned number = 0;
        std::sscanf(text.c_str(), "job %u\n", &number);
        const std::string job = jobText(number);
        if (!job.starts_with(text)) problem = name + " mixes jobs";
        if (number < Ledger::most_jobs && ledger.accepted[number]) {
            if (text != job) problem = name + " is not all of job " + std::to_string(number);
            if (!missing.erase(number)) problem = "job " + std::to_string(number) + " was printed twice";
        }
    }
    if (!missing.empty())
        problem = "job " + std::to_string(*missing.begin()) + " was accepted, but not printed";
    return problem;
}

std::string liveAndCheck(const std::string& folder, uint32_t seed, Ledger& ledger) {
    constexpr int patience = 300; // seconds of the host
    const uint32_t first = ledger.last_job + 1;
    const pid_t card = fork();
    if (card == 0) {
        alarm(patience);
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        liveOnce(folder, seed, ledger);
    }
    int status;
    waitpid(card, &status, 0);
    if (ledger.failure[0]) return ledger.failure;
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGALRM) return "the card hangs";
    if (!(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) && status != 0)
        return "the card ended with status " + std::to_string(status);
    std::set<uint32_t> missing;
    for (uint32_t job = first; job <= ledger.last_job; ++job)
        if (ledger.accepted[job]) missing.insert(job);
    return checkPrinted(folder + "/printed", ledger, missing);
}

} // namespace

int main(int count, char** arguments) {
    if (count < 2) return std::puts("random_hour MINUTES [SEED]"), 2;
    constexpr uint64_t ticks_per_minute = 6000;
    const uint64_t length = std::strtoull(arguments[1], nullptr, 0) * ticks_per_minute;
    const uint32_t seed = count > 2 ? uint32_t(std::strtoul(arguments[2], nullptr, 0)) : std::random_device{}();
    char name[] = "/tmp/vireo-hour-XXXXXX";
    const std::string folder = mkdtemp(name);
    fs::create_directory(folder + "/state");

    Ledger& ledger = shareLedger();
    std::string problem;
    uint32_t life = 0;
    while (problem.empty() && ledger.ticks < length)
        problem = liveAndCheck(folder, seed + life++, ledger);
    std::printf(
        "%u lives, %u power cuts, %lu minutes, %u connections, %u jobs accepted, at most %.1f MiB resident\n",
        life, ledger.power_cuts, static_cast<unsigned long>(ledger.ticks / ticks_per_minute), ledger.last_job,
        ledger.clients_served, ledger.resident / (1 << 20));
    if (problem.empty()) return fs::remove_all(folder), 0;
    std::printf("FAILED in life %u: %s\nAgain: random_hour %s %u    The card's console: %s/console.log\n", life,
                problem.c_str(), arguments[1], seed, folder.c_str());
    return 1;
}
