#pragma once

// The tests of the network hardware and of the card's own services. While they run, the network is away as with a pulled cable:
// what the port sends comes back to it.

#include "diagnostics/load_job.h"

#include <array>
#include <cstdint>
#include <memory>

namespace vireo {

class EmbeddedTests {
public:
    EmbeddedTests();

    bool start(uint32_t tasks); // those that are chosen; false when nothing runs
    void stop();                // waits until all have ended and the network is back, and prints the results
    bool running() const { return runs_; }
    uint64_t end() const { return end_; } // the tick when it is time to stop; 0: only when somebody says so

private:
    struct Test {
        uint32_t task;
        std::unique_ptr<LoadJob> job;
    };
    void printStatistics() const;

    std::array<Test, 4> tests_;
    bool runs_ = false;
    uint64_t end_ = 0;
    uint32_t hours_ = 0;
};

void restoreDot1x(); // after a restart in the middle of a test

std::unique_ptr<LoadJob> lanTest();
std::unique_ptr<LoadJob> httpTest();
std::unique_ptr<LoadJob> snmpTest();
std::unique_ptr<LoadJob> dataPathTest();

} // namespace vireo
