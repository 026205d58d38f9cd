#include "webservices/data/sessions.h"

#include "datastore/tm.h"
#include "platform/task.h"
#include "settings/names.h"
#include "webservices/identifier.h"

#include <algorithm>
#include <span>

namespace vireo {

static constexpr std::string_view role_names[] = {"Default", "ServiceAdmin", "Admin",
                                                  "Guest",   "Monitor",      "Other"};
static constexpr uint64_t longest_session = 300, longest_silence = 10; // seconds

static bool isPast(uint64_t start, uint64_t seconds) {
    return tick64Get() - start >= ticksOf(seconds);
}

std::string_view roleName(uint32_t role) {
    return role_names[role];
}

uint32_t roleOf(std::string_view name) {
    const auto found = std::ranges::find(role_names, name);
    return found == std::end(role_names) ? 0 : static_cast<uint32_t>(found - role_names);
}

void ServiceSessions::addPlace() {
    places_ = std::min<int>(places_ + 1, std::size(sessions_));
}

ServiceSessions::Session* ServiceSessions::find(std::string_view id) {
    for (Session& session : sessions_)
        if (isPast(session.since, longest_session)) session.id.clear();
    const auto found = std::ranges::find(sessions_, id, &Session::id);
    return id.empty() || found == std::end(sessions_) ? nullptr : found;
}

ServiceSessions::Session* ServiceSessions::findPlace(uint32_t role) {
    const std::span places(sessions_, static_cast<size_t>(places_));
    auto place = std::ranges::find_if(places, [](const Session& session) { return session.id.empty(); });
    if (place == places.end())
        place = std::ranges::find_if(places, [role](const Session& session) {
            const bool is_admins = session.role == role_default, asks_admin = role == role_default;
            return is_admins == asks_admin ? isPast(session.last_used, longest_silence) : asks_admin;
        });
    return place == places.end() ? nullptr : &*place;
}

ServiceSessions::Refusal ServiceSessions::start(const char* password, std::string_view requested_role,
                                                std::string* id, uint32_t* role) {
    *role = roleOf(requested_role);
    if (!password || (*role == role_default && key_admin_password.get() != password)) return wrong_password;
    find(""); // ends what is too old
    Session* place = findPlace(*role);
    if (!place) return busy;
    *id = newIdentifier();
    *place = {*id, *role, tick64Get(), tick64Get()};
    return none;
}

bool ServiceSessions::end(std::string_view id) {
    Session* session = find(id);
    if (session) session->id.clear();
    return session;
}

std::optional<uint32_t> ServiceSessions::role(std::string_view id) {
    Session* session = find(id);
    if (!session) return std::nullopt;
    session->last_used = tick64Get();
    return session->role;
}

} // namespace vireo
