#pragma once

// The services that are told when IPv4 stops and starts, and the answers that they owe.

#include <cstdint>
#include <vector>

namespace vireo {

class Applications {
public:
    // A word written to key_app_registration or key_app_acknowledgement: the service's id and a command bit.
    void changeRegistration(uint32_t word);
    void acknowledge(uint32_t word, bool running);

    void expectAll();     // each registration owes one acknowledgement
    void expectNothing(); // gives up on those who did not answer, with a line in the log
    bool settled() const; // nobody owes anything
    void show() const;    // for the console

private:
    struct Application {
        uint32_t id;
        int registrations, owed;
    };
    Application* find(uint32_t id);
    std::vector<Application> applications_;
};

} // namespace vireo
