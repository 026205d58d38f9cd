/*
 * Runs each datagram through a Request built in one block from the hooks, encodes packets, and
 * adds rows to the view table. The work of receiving is the hooks' own: snmpdInit starts a task
 * that stays in snmpIoMain, and a second one that passes the seconds on to version 3.
 */
#include "kits/snmp/engine.h"

#include "kits/snmp/request.h"

#include <cstring>

namespace snmp {

namespace {

void receiveTask(Engine* engine) {
    engine->snmpdMain();
}

void timerTask(Engine* engine) {
    for (;;) {
        // Without version 3 the task only wakes once a minute to look again, so a Version3 made
        // later may wait up to 60 seconds for its first tick.
        engine->hooks.sleepSeconds(engine->version3 ? 1 : 60);
        if (engine->version3) engine->version3->secondPassed();
    }
}

} // namespace

void Engine::snmpdInit(int, int, int, int) {
    if (!hooks.startTask("tSnmpd", 69, 5000, receiveTask, this) ||
        !hooks.startTask("tSnmpTmr", 200, 4096, timerTask, this))
        hooks.snmpdLog(LogLevel::error, "Cannot start the SNMP tasks");
}

void Engine::snmpdMain() {
    hooks.snmpIoMain();
}

void Engine::snmpdShutdown() {
    hooks.snmpIoClose();
}

void Engine::snmpdPktProcess(int length, const uint8_t* packet, const uint8_t* source, uint8_t* local,
                             uint32_t* transport) {
    // The test comes before the cast to size_t below, where a length of -1 would become a huge
    // size.
    void* block = length > 0 ? hooks.snmpdMemoryAlloc(sizeof(Request)) : nullptr;
    if (!block) return;
    Request* request = new (block) Request(*this, source, local, transport);
    request->receive({packet, static_cast<size_t>(length)});
    // Placement new leaves the destructor to us, and it must run before the block goes back.
    request->~Request();
    hooks.snmpdMemoryFree(block);
}

int Engine::snmpd_encode(const Packet* packet, uint8_t* buffer, int size) {
    Writer out(buffer, static_cast<size_t>(size));
    // The writer fills the buffer from its end, so the last binding goes first and the message's
    // head last. The result then moves to the front, over bytes it may overlap.
    for (size_t i = packet->binding_count; i-- > 0;)
        writeBinding(out, packet->bindings[i]);
    writePdu(out, *packet);
    if (!writeMessage(out, *packet) || out.failed()) return -1;
    memmove(buffer, out.at(), out.size());
    return static_cast<int>(out.size());
}

int Engine::snmpdViewEntrySet(const uint32_t* arcs, int count, int view, const uint8_t* mask, int mask_length,
                              int type) {
    auto refuse = [&](const char* text) {
        hooks.snmpdLog(LogLevel::error, text);
        return -1;
    };
    ViewRow row;
    row.status = row_active;
    row.view = numberedView(view);
    row.type = static_cast<uint8_t>(type);
    bool valid = count > 0 && (type == included || type == excluded);
    if (!valid || !row.subtree.set({arcs, static_cast<size_t>(count)})) return refuse("View create failed");
    if (mask_length < 0 || !row.subtree.setMask({mask, static_cast<size_t>(mask_length)}))
        return refuse("View set mask failed");
    return views.install(row) ? 0 : refuse("View install failed");
}

} // namespace snmp
