#include "diagnostics/settings.h"

#include "datastore/setting_facts.h"
#include "datastore/tm.h"
#include "net/ipconfig/addresses.h"
#include "net/sockets/address_text.h"
#include "net/sockets/socket_address.h"
#include "platform/task.h"

#include <algorithm>
#include <cerrno>

namespace vireo {

namespace {

constexpr uint32_t most_ipv6_size = 1460, most_ipv4_size = 2048, usual_size = 64;

int ping_task = 0;

int addBits(void* context, const void* value, Key key, int length, int index) {
    const uint32_t bits = SettingValue(key, value).word(), all = bits ? bits | dmGetUint32D(key, 0) : 0;
    return dmSetDefault(context, &all, key, length, index);
}

int setResult(void* context, const void* value, Key key, int length, int index) {
    return ping_task == 0 || taskIdSelf() == ping_task ? dmSetDefault(context, value, key, length, index) : 0;
}

int refuse() {
    errno = error_dm_value;
    return -1;
}

// A refused size leaves the usual one.
int setPingSize(void* context, const void* value, Key key, int length, int index) {
    const uint32_t size = SettingValue(key, value).word(),
                   most = dmGetUint32D(key_ping_uses_ipv6, 0) ? most_ipv6_size : most_ipv4_size;
    const bool good = size >= usual_size && size <= most;
    const uint32_t stored = good ? size : usual_size;
    dmSetDefault(context, &stored, key, length, index);
    return good ? 0 : refuse();
}

// IPv6 takes shorter packets: who chooses it gets the usual size in place of a longer one.
int validatePingTarget(TmSession session, tmSessionObject_t* object) {
    const uint32_t uses_ipv6 = valueIn(*object).word();
    if (uses_ipv6 > 1) return tm_bad_value;
    SessionValues values(session);
    const bool is_too_long = uses_ipv6 && values.word(key_ping_size) > most_ipv6_size;
    return is_too_long ? values.set(key_ping_size, usual_size) : 0;
}

bool isPingTarget(const SettingValue& value) {
    return value.word() == loopback_ipv4 || tcpMgrValidateIP2(value.word(), 0, 0);
}

std::string trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(' ');
    return first == text.npos ? "" : std::string(text.substr(first, text.find_last_not_of(' ') - first + 1));
}

bool isIpv6Host(const SettingValue& value) {
    uint8_t address[16] = {};
    return inet_pton(family_ipv6, trimmed(value.text()).c_str(), address) == 1 &&
           std::any_of(std::begin(address), std::end(address), [](uint8_t byte) { return byte; });
}

int setTrimmed(void* context, const void* value, Key key, int, int index) {
    const std::string text = trimmed(SettingValue(key, value).text());
    return dmSetDefault(context, text.c_str(), key, int(text.size()) + 1, index);
}

constexpr uint32_t most_bits = INT32_MAX;

constexpr SettingFacts settings[] = {
    {.key = key_diagnostics_command, .initial = diagnostics_stop, .most = diagnostics_stop},
    {.key = key_diagnostics_tasks, .most = most_bits, .set = addBits},
    {.key = key_diagnostics_task_state, .most = most_bits, .set = addBits},
    {.key = key_diagnostics_state, .initial = diagnostics_idle, .most = diagnostics_ping},
    {.key = key_ping_address, .initial = loopback_ipv4, .accepts = isPingTarget},
    {.key = key_ping_ipv6_address,
     .size = 48,
     .initial_bytes = "::1",
     .accepts = isIpv6Host,
     .set = setTrimmed},
    {.key = key_ping_uses_ipv6},
    {.key = key_ping_size, .initial = usual_size, .set = setPingSize},
    {.key = key_ping_timeout, .initial = 1, .least = 1, .most = 100},
    {.key = key_ping_count, .initial = 4, .most = 100},
    {.key = key_ping_keeps_quiet, .initial = 1},
    {.key = key_ping_sent, .most = 65535, .set = setResult},
    {.key = key_ping_received, .most = 65535, .set = setResult},
    {.key = key_ping_lost, .most = 100, .set = setResult},
    {.key = key_ping_shortest, .most = 4096, .set = setResult},
    {.key = key_ping_longest, .most = 4096, .set = setResult},
    {.key = key_ping_average, .most = 4096, .set = setResult},
    {.key = key_test_hours, .initial = 1, .most = 24},
    {.key = key_saved_dot1x, .initial = dot1x_nothing_saved},
};

} // namespace

int createDiagAppKeys() {
    tmRegisterValidator(key_ping_uses_ipv6, validatePingTarget);
    return keepSettings(settings);
}

void setPingTask(int task) {
    ping_task = task;
}

} // namespace vireo
