// GET, GETNEXT and GETBULK.

#include "kits/snmp/request.h"

#include "kits/snmp/oid.h"

#include <algorithm>
#include <cstdio>

namespace snmp {

void Request::get() {
    packet.error_status = packet.error_index = 0;
    std::span bindings(packet.bindings, packet.binding_count);
    for (Binding& binding : bindings)
        locate(binding); // all at once, for group_by_getproc_and_instance
    for (Binding& binding : bindings) {
        if (!binding.reported) getOne(binding);
        if (!settle(binding)) return;
    }
}

void Request::getOne(Binding& binding) {
    static constexpr uint32_t only_instance = 0;
    const Leaf* leaf = binding.leaf;
    if (!leaf || !(leaf->access & access_read) || !inView(*leaf, binding.name, false))
        null_get_async(0, 0, nullptr, &packet, &binding);
    else if (leaf->scalar() && !equal(binding.instance, {&only_instance, 1}))
        getproc_nosuchins(&packet, &binding);
    else
        callGet(binding);
}

void Request::callGet(Binding& binding) {
    binding.leaf->get(binding.last_match, static_cast<int>(binding.instance.size()), binding.instance.data(),
                      &packet, &binding);
    if (binding.status == no_error && binding.value.tag == tag_none) getproc_error(&packet, &binding, gen_err);
}

// True when a value cannot be given to this manager: there is none, or version 1 has no type for it.
bool Request::unanswered(const Binding& binding) const {
    return binding.value.tag >= tag_no_such_object ||
           (packet.version == version_1 && binding.value.tag == tag_counter64);
}

bool Request::settle(Binding& binding) {
    if (binding.status == no_error && packet.version == version_1 && unanswered(binding))
        binding.status = no_such_name;
    if (binding.status != no_error) return fail(binding.status, &binding), false;
    if (!append(binding)) return fail(too_big, nullptr), false;
    releaseValue(hooks, binding.value);
    return true;
}

void Request::getNext() {
    packet.error_status = packet.error_index = 0;
    for (Binding& binding : std::span(packet.bindings, packet.binding_count)) {
        nextOne(binding);
        if (!settle(binding)) return;
    }
}

void Request::nextOne(Binding& binding) {
    const Leaf* leaf = engine.tree.firstAfter(binding.name);
    for (; leaf; leaf = leaf->successor) {
        // A whole object outside the view costs no routine: some of them ask the printer.
        bool meets = all_visible || viewMeets(engine.views, read_view.get(), leaf->name);
        if (!meets || !(leaf->access & access_read) || !maskAdmits(leaf->view_mask)) continue;
        if (nextIn(*leaf, binding)) return;
    }
    binding.value.tag = tag_end_of_mib_view;
}

bool Request::nextIn(const Leaf& leaf, Binding& binding) {
    binding.leaf = &leaf;
    binding.last_match = leaf.name.back();
    binding.instance = startsWith(binding.name, leaf.name) ? binding.name.subspan(leaf.name.size()) : Oid();
    for (;;) {
        uint32_t arcs_before[longest_oid];
        Oid before(arcs_before, binding.name.size());
        std::ranges::copy(binding.name, arcs_before);
        binding.reported = binding.has_next = binding.no_next = false;

        leaf.next(binding.last_match, static_cast<int>(binding.instance.size()), binding.instance.data(),
                  &packet, &binding);
        if (binding.status != no_error) return true;
        if (binding.no_next) {
            releaseValue(hooks, binding.value);
            return false;
        }
        // A routine that does not move on would keep the manager walking in a circle.
        if (!binding.has_next || compare(binding.name, before) <= 0) {
            char line[96];
            snprintf(line, sizeof line, "The next routine of %s does not move on", leaf.text);
            hooks.snmpdLog(LogLevel::error, line);
            getproc_error(&packet, &binding, gen_err);
            return true;
        }
        if (binding.value.tag == tag_none) callGet(binding);
        bool gone = binding.status == no_such_name; // between the two calls
        if (binding.status != no_error && !gone) return true;
        if (!gone && !unanswered(binding) && inView(leaf, binding.name, false)) return true;
        releaseValue(hooks, binding.value);
        binding.status = no_error;
        if (packet.version == version_1 && leaf.tag == tag_counter64) return false;
    }
}

// Repetitions go on until the reply is full, or the manager would give up waiting: some objects ask the printer. What is
// left out is the manager's to ask for again.
void Request::getBulk() {
    auto clamp = [](int32_t asked, size_t most) {
        return std::min(static_cast<size_t>(std::max(asked, 0)), most);
    };
    size_t single = clamp(packet.error_status, packet.binding_count);
    size_t repetitions = clamp(packet.error_index, largest_message);
    packet.error_status = packet.error_index = 0;

    Binding *repeated = packet.bindings + single, *end = packet.bindings + packet.binding_count;
    bool ended = false;
    if (!settleRow(packet.bindings, repeated, false, &ended)) return;
    ended = repeated == end;
    constexpr uint64_t longest_work = 500; // milliseconds
    uint64_t start = hooks.millisecondsSinceStart();
    for (size_t row = 0; row < repetitions && !ended; row++) {
        if (!settleRow(repeated, end, row > 0, &ended)) return;
        if (hooks.millisecondsSinceStart() - start > longest_work) return;
    }
}

// `ended` tells whether all of them have reached the end of what there is. After the first repetition a failure only ends
// the reply: what came before is worth having, and the manager meets the failure as the first of its next request.
bool Request::settleRow(Binding* first, Binding* end, bool repetition, bool* ended) {
    *ended = true;
    for (Binding* binding = first; binding != end; binding++) {
        nextOne(*binding);
        if (binding->status != no_error) {
            if (!repetition) fail(binding->status, binding);
            return false;
        }
        *ended = *ended && binding->value.tag == tag_end_of_mib_view;
        bool fits = append(*binding);
        releaseValue(hooks, binding->value);
        if (fits) continue;
        if (used_ == 0) fail(too_big, nullptr);
        return false;
    }
    return true;
}

} // namespace snmp
