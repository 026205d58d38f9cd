#include "net/ipconfig/line_values.h"

#include "settings/llc.h"
#include "settings/printing.h"
#include "settings/protocols.h"
#include "settings/system.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>

namespace vireo {

namespace {

constexpr int most_extra_ports = 2;

struct Stack {
    Key state;
    uint32_t bit;
};
constexpr Stack stacks[] = {{key_ipx_stack_state, stack_ipx},
                            {key_llc_state, stack_llc},
                            {key_tcp_ip_state, stack_tcp_ip},
                            {key_appletalk_state, stack_appletalk}};

uint32_t bitOf(Key state) {
    const auto* row = std::find_if(std::begin(stacks), std::end(stacks),
                                   [=](const Stack& stack) { return stack.state == state; });
    return row == std::end(stacks) ? 0 : row->bit;
}

} // namespace

int qvUtilChangeVrStackState(TmSession session, Key stack, bool on) {
    const uint32_t bit = bitOf(stack);
    if (bit == 0) return -1;
    SessionValues values(session);
    const uint32_t enabled = values.word(key_enabled_stacks);
    return values.set(key_enabled_stacks, on ? enabled | bit : enabled & ~bit);
}

int qvUtilGetVrStackState(TmSession session, Key stack, uint32_t* on) {
    const uint32_t bit = bitOf(stack);
    uint32_t enabled;
    if (bit == 0 || SessionValues(session).get(key_enabled_stacks, &enabled) < 0) return -1;
    *on = (enabled & bit) != 0;
    return 0;
}

int qvUtilProcess9100RawPortList(TmSession session, Key key, const char* text, int index) {
    uint32_t port;
    const char* end = text + std::strlen(text);
    const auto [stop, error] = std::from_chars(text, end, port);
    if (key != key_extra_port || error != std::errc() || stop != end) return tm_bad_request;
    if (index != 0) return tm_bad_index;

    SessionValues values(session);
    if (port == 0) {
        for (int i = 0; i < most_extra_ports; ++i)
            if (const int refusal = values.set(key_extra_port, 0u, i)) return refusal;
        return values.set(key_extra_port_count, 0u);
    }
    const auto count = static_cast<int>(values.word(key_extra_port_count));
    for (int i = 0; i < count; ++i)
        if (values.word(key_extra_port, 0, i) == port) return 0;
    if (count >= most_extra_ports) return tm_list_is_full;
    if (const int refusal = values.set(key_extra_port, port, count)) return refusal;
    return values.set(key_extra_port_count, static_cast<uint32_t>(count + 1));
}

} // namespace vireo
