// What a request costs in the engine, and how the toy agent does over UDP beside Debian's snmpd (which is left out where
// it is not installed): both are processes of their own, and get the same requests from the same client.

#include "kits/snmp/bench_server.h"
#include "tests/snmp_toy/secure_agent.h"

using namespace snmp;
using snmp::test::Datagram;
using snmp::test::SnmpdServer;
using snmp::test::SnmpUdpGet;
using snmp::test::SnmpUdpWalk700;
using snmp::test::ToyServer;

namespace {

// --- the engine alone

void serve(benchmark::State& state, toy::Agent& toy, const Datagram& datagram) {
    int replies = 0;
    toy.write = [&](uint32_t*, const uint8_t*, int length, const uint8_t*) { return replies++, length; };
    uint8_t address[longest_address] = {};
    uint32_t transport = udp_ipv4;
    for (auto _ : state)
        toy.engine.snmpdPktProcess(static_cast<int>(datagram.size()), datagram.data(), address, address,
                                   &transport);
    if (replies != state.iterations()) state.SkipWithError("unanswered");
    state.SetItemsProcessed(state.iterations());
}

void SnmpEngineGet(benchmark::State& state) {
    toy::Agent toy;
    serve(state, toy, test::request(toy, version_2c, pdu_get, "public", {{".1.0"}}));
}
BENCHMARK(SnmpEngineGet);

void SnmpEngineGetBulk100(benchmark::State& state) {
    toy::Agent toy;
    serve(state, toy, test::request(toy, version_2c, pdu_get_bulk, "public", {{".30"}}, 0, 100));
}
BENCHMARK(SnmpEngineGetBulk100);

void SnmpEngineGetSecured(benchmark::State& state, const char* user, uint8_t level) {
    toy::SecureAgent toy;
    BindingList list(toy.engine);
    test::add(list, {".1.0"});
    Packet packet;
    packet.engine = &toy.engine;
    packet.version = version_3;
    packet.type = pdu_get;
    packet.security_name = {reinterpret_cast<const uint8_t*>(user), strlen(user)};
    packet.security_level = level;
    packet.authoritative_engine_id = packet.context_engine_id = toy.version3.engineId();
    packet.bindings = list.bindings().data();
    packet.binding_count = 1;
    Datagram datagram(largest_message);
    datagram.resize(static_cast<size_t>(toy.engine.snmpd_encode(&packet, datagram.data(), largest_message)));
    serve(state, toy, datagram);
}
BENCHMARK_CAPTURE(SnmpEngineGetSecured, md5, "des", auth_no_priv);
BENCHMARK_CAPTURE(SnmpEngineGetSecured, md5_des, "des", auth_priv);
BENCHMARK_CAPTURE(SnmpEngineGetSecured, sha_aes, "aes", auth_priv);

// --- over UDP

BENCHMARK(SnmpUdpGet<ToyServer>)->UseRealTime();
BENCHMARK(SnmpUdpGet<SnmpdServer>)->UseRealTime();

BENCHMARK(SnmpUdpWalk700<ToyServer>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(SnmpUdpWalk700<SnmpdServer>)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
