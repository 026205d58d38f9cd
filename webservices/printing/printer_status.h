#pragma once

// The printer and its jobs as WS-Print tells them: on request, and as events. A task of its own follows the printer.

#include "webservices/data/document.h"
#include "webservices/printing/event_source.h"
#include "webservices/printing/job_submission.h"

#include <array>
#include <optional>
#include <string>
#include <vector>

namespace vireo {

inline constexpr char print_schema[] = "http://schemas.microsoft.com/windows/2006/08/wdp/print";

class PrinterStatus {
public:
    explicit PrinterStatus(EventSource& events) : events_(events) {}
    int launch();
    void onJob(const JobReport& report); // (any task)

    // The elements of that name; nothing when there is none.
    std::optional<Element> printerElement(std::string_view name) const;
    std::optional<Element> jobElement(uint32_t id, std::string_view name) const;
    bool hasJob(uint32_t id) const;
    Element activeJobs() const;
    Element jobHistory() const;

private:
    struct Job {
        uint32_t id;
        std::string state, reason, name, user;
        uint32_t kilobytes = 0, pages = 0, documents = 0;
    };
    struct Level {
        bool is_active = false;
        const char *state = "Idle", *reason = "None";
    };
    struct Condition {
        bool is_active = false;
        int id = 0;
        const char *name, *group, *component, *severity;
    };

    void run();
    void onChange(const Notification& change);
    void offerEvents(bool are_offered);
    void setTrouble(Key key, uint32_t value);
    void clearTrouble(Key key);
    int highestCondition() const;
    void sendSummary();
    void sendJobStatus();
    void notify(const char* event, const std::string& text);
    static Element summaryOf(const Job& job);
    const Level& level() const { return levels_[static_cast<size_t>(current_level_)]; }

    EventSource& events_;
    std::array<Level, 7> levels_{Level{true}};
    std::array<Condition, 6> conditions_{};
    int current_level_ = 0, current_condition_ = -1;
    int condition_id_ = 100, next_condition_id_ = 256;
    std::vector<Job> jobs_;      // that go on
    std::optional<Job> history_; // the last that ended
    std::optional<Job> changed_; // since the last event
    bool is_summary_changed_ = false, is_colour_ = false, has_events_ = false;
    uint64_t next_period_ = 0;
};

} // namespace vireo
