#include "net/ipconfig/line_values.h"

#include "datastore/lists.h"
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
    if (port == 0) return clearList(values, key);
    const int refusal = addToList(values, key, &port, sizeof port);
    return refusal == tm_known_already ? 0 : refusal;
}

} // namespace vireo
