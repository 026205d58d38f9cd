#include "net/ipconfig/applications.h"

#include "datastore/log/log.h"
#include "net/ipconfig/manager.h"
#include "platform/io.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr size_t most_applications = 11;
constexpr uint32_t command_bits = 0xFF;
constexpr LogCode report_too_many = 0x27010100, report_silent = 0x27010101;

} // namespace

Applications::Application* Applications::find(uint32_t id) {
    const auto found =
        std::find_if(applications_.begin(), applications_.end(), [&](auto& a) { return a.id == id; });
    return found == applications_.end() ? nullptr : &*found;
}

void Applications::changeRegistration(uint32_t word) {
    const uint32_t id = word & ~command_bits, command = word & command_bits;
    Application* application = find(id);
    if (command == app_register) {
        if (application) {
            ++application->registrations;
        } else if (applications_.size() < most_applications) {
            applications_.push_back({id, 1, 0});
        } else {
            logError(report_too_many, "service 0x%x is one too many: it will not hear of address changes", id);
        }
    } else if (command == app_unregister && application && application->registrations > 0) {
        --application->registrations;
        application->owed = std::min(application->owed, application->registrations); // leaving is an answer
    }
}

void Applications::acknowledge(uint32_t word, bool running) {
    const bool says_running = word & 1;
    Application* application = find(word & ~command_bits);
    // Services that say nothing of the state leave the bit clear; one that says "running" after a stop is late.
    if (!application || application->owed == 0 || (says_running && !running)) return;
    --application->owed;
}

void Applications::expectAll() {
    for (Application& application : applications_)
        application.owed = application.registrations;
}

void Applications::expectNothing() {
    for (Application& application : applications_) {
        if (application.owed > 0)
            logError(report_silent, "service 0x%x did not answer in time; the address change goes on",
                     application.id);
        application.owed = 0;
    }
}

void Applications::show() const {
    for (const Application& application : applications_)
        printf("service 0x%03x: %d registered, %d to answer\n", application.id, application.registrations,
               application.owed);
}

bool Applications::settled() const {
    return std::all_of(applications_.begin(), applications_.end(), [](auto& a) { return a.owed == 0; });
}

} // namespace vireo
