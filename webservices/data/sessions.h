#pragma once

// Who has signed in to the device's web services. A session lasts five minutes, however busy it is.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vireo {

std::string_view roleName(uint32_t role);
uint32_t roleOf(std::string_view name); // that of a default user for a name that is none

class ServiceSessions {
public:
    enum Refusal { none, wrong_password, busy };

    void addPlace(); // for one session more, up to two

    // Only administrators need the right password, and they take the place of others. Among equals, who has asked nothing for a
    // while gives way: scripts may end without a word. On success `id` and `role` are set.
    Refusal start(const char* password, std::string_view requested_role, std::string* id, uint32_t* role);
    bool end(std::string_view id);
    std::optional<uint32_t> role(std::string_view id); // nothing when there is no such session

private:
    struct Session {
        std::string id; // "": free
        uint32_t role;
        uint64_t since, last_used; // ticks
    };
    Session* find(std::string_view id);
    Session* findPlace(uint32_t role);

    Session sessions_[2];
    int places_ = 0;
};

} // namespace vireo
