#pragma once

// Jobs that come by web services, on their way to the printer, one at a time. A job is made first, gets its one document, and ends
// when the printer says so. Clients' tasks call this; a task of its own does all that waits for the printer.

#include "platform/semaphore.h"
#include "printerlink/print_job.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace vireo {

struct JobReport {
    enum Step { created, in_progress, ended_early, completed } step;
    uint32_t id;
    std::string name, user, reason; // why it ended early
    uint32_t pages, bytes, documents;
};

class JobSubmission {
public:
    enum Refusal { none, printer_busy, has_another_job, no_such_job, had_document };

    JobSubmission();
    int launch();
    void setListener(std::function<void(const JobReport&)> listener) { listener_ = std::move(listener); }

    Refusal create(std::string name, std::string user, uint32_t* id); // "": a name of ours
    bool hasJob() const { return current_ != nullptr; }
    bool isCurrent(uint32_t id) const { return current_ && current_->id == id; }

    Refusal beginDocument(uint32_t id);
    bool write(uint32_t id, std::string data); // waits for the printer. False: the job is over
    bool finish(uint32_t id);                  // the document is whole

    void cancelAny() {
        if (current_) cancel(current_->id);
    }
    bool cancel(uint32_t id, std::string reason = ""); // "": the client's wish. False: no such job

private:
    struct Job {
        uint32_t id;
        std::string name, user;
        bool speaks_pjl; // the printer
        enum Phase { created, has_document, finished } phase = created;
        uint64_t document_due;
        PrintJob print = {};
        std::string said = {}; // by the printer, and not understood yet
        uint32_t pages = 0, bytes = 0, documents = 0;
        int seconds_waited = 0; // for its end
    };
    enum class Outcome { goes_on, completed, cancelled, broken_off };

    void run();
    void serveCurrent(const Waiter& waiter);
    void serveEnding(const Waiter& waiter);
    Outcome listen(Job& job, const Waiter& waiter);
    void drop(std::string reason);
    void report(JobReport::Step step, const Job& job, std::string reason = "") const;
    void ring() const;
    static std::string jobName(const Job& job);

    std::unique_ptr<Job> current_;
    std::vector<std::unique_ptr<Job>> ending_; // sent, and not printed yet
    std::string offered_;                      // to the printer, by the client's task
    bool is_offered_ = false, is_over_ = false;
    std::string reason_;
    Semaphore* taken_;
    int bell_ = -1;
    uint32_t next_id_ = 100;
    std::function<void(const JobReport&)> listener_;
};

} // namespace vireo
