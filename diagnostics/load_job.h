#pragma once

// One of the tests that run for hours: a task of its own, which ends when it is asked to.

#include "platform/task.h"

#include <string>
#include <vector>

namespace vireo {

class LoadJob {
public:
    virtual ~LoadJob() = default;

    void start();                  // nothing when it runs
    void stop() { stops_ = true; } // it needs up to a few seconds
    bool running() const { return runs_; }

    virtual std::vector<std::string> statistics() const = 0; // lines of the page at the end

protected:
    explicit LoadJob(const char* task_name) : name_(task_name) {}
    virtual void run() = 0; // until `stopping`
    bool stopping() const { return stops_; }

private:
    const char* name_;
    bool runs_ = false, stops_ = false;
};

void randomDelay(int least, int most); // ticks
std::string countLine(const char* what, int count);

} // namespace vireo
