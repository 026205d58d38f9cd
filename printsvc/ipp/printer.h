#pragma once

// The printer as IPP clients see it, with its jobs: what each operation answers.

#include "printsvc/ipp/answer.h"
#include "printsvc/ipp/job.h"

#include <list>
#include <memory>
#include <string>

namespace vireo::ipp {

class Printer {
public:
    Printer();

    // The answer; "" for a Print-Job that was accepted: its job is `*job`, which takes the document, and `printed` has the answer
    // when it is over. `address` is that of the card which the client asked.
    std::string obey(const Request& request, const std::string& address, std::shared_ptr<Job>* job);
    std::string printed(const Request& request, const Job& job) const;

    const std::list<std::shared_ptr<Job>>& jobs() const { return jobs_; } // oldest first

private:
    struct Refusal {
        Status status = successful;
        std::string attribute = "", value = ""; // that is to blame
        Tag tag = keyword;
    };
    using Names = std::set<std::string_view>;

    Refusal check(const Request& request) const;
    Refusal checkJob(const Request& request) const;
    std::shared_ptr<Job> find(const Request& request, Refusal* refusal) const;
    std::string printJob(const Request& request, const std::string& address, std::shared_ptr<Job>* job);
    std::string cancelJob(const Request& request);
    std::string getJobs(const Request& request) const;
    std::string getJobAttributes(const Request& request) const;
    std::string getPrinterAttributes(const Request& request, const std::string& address) const;
    void describe(const Job& job, Answer& answer) const;
    bool isBusy() const;
    int32_t seconds(int64_t tick) const; // since the printer is there, as all times are told

    const int64_t since_;
    int last_id_ = 0;
    std::list<std::shared_ptr<Job>> jobs_;
};

} // namespace vireo::ipp
