/*
 * Builds notifications against the toy agent and checks them from outside. The first test decodes
 * a version 2c inform and compares its bindings as text; the second gives the builders too little
 * buffer or memory and expects -1, no count and no block left behind.
 */
#include "kits/snmp/test_client.h"

#include <gtest/gtest.h>

using namespace snmp;
using namespace snmp::test;

namespace {

constexpr uint8_t community[] = {'t', 'r', 'a', 'p'};

// Makes 25 bindings, five of different kinds and 20 gauges, so the list's array grows from 8 to 16
// to 32. The text is a local array, which works because the list copies it.
void fill(BindingList& list) {
    const uint8_t text[] = {'h', 'i'};
    list.add(arcs("1.3.6.1.2.1.1.3.0"), uint32_t{500}, tag_timeticks);
    list.addObjectId(arcs("1.3.6.1.6.3.1.1.4.1.0"), arcs(".0.42"));
    list.add(arcs(".1.0"), -7);
    list.addString(arcs(".2.0"), text);
    list.addIpAddress(arcs(".3.0"), 0);
    for (uint32_t i = 0; i < 20; i++)
        list.add(arcs(".5.0"), i, tag_gauge32); // more than it has room for at first
}

TEST(SnmpNotification, CarriesItsBindings) {
    toy::Agent toy;
    BindingList list(toy.engine);
    fill(list);
    uint8_t message[1500];
    int length = snmpd_build_v2(message, sizeof message, community, pdu_inform, 99, list);
    ASSERT_GT(length, 0);
    Reader reader = Reader({message, static_cast<size_t>(length)}).open(tag_sequence);
    EXPECT_EQ(reader.integer(), version_2c);
    EXPECT_TRUE(std::ranges::equal(reader.element(tag_octets), community));
    Reply pdu = readPdu(reader);
    EXPECT_EQ(pdu.type, pdu_inform);
    EXPECT_EQ(pdu.request_id, 99);
    ASSERT_EQ(pdu.bindings.size(), 25u);
    EXPECT_EQ(pdu.bindings.back(), ".5.0=u19");
    // The last gauge has been checked, so the text below needs the first five alone.
    pdu.bindings.resize(5);
    EXPECT_EQ(pdu.all(), "1.3.6.1.2.1.1.3.0=t 1.3.6.1.6.3.1.1.4.1.0=o.0.42 .1.0=i-7 .2.0=shi .3.0=a0.0.0.0.");
    EXPECT_EQ(toy.engine.counters.snmp[snmpOutTraps], 1u);
}

TEST(SnmpNotification, IsNotMadeWithoutRoom) {
    toy::Agent toy;
    int blocks = toy.blocks;
    uint8_t message[1500];
    {
        // The list gets a scope of its own because its arena holds blocks until it is destroyed,
        // and they would upset the count of blocks at the end.
        BindingList list(toy.engine);
        fill(list);
        int length = snmpd_build_trap_v1(message, sizeof message, community, arcs(TOY_ENTERPRISE), 0,
                                         trap_cold_start, 0, 500, list);
        ASSERT_GT(length, 0);
        // The last size is one byte short of what the same trap needs.
        for (int size : {0, 10, length - 1})
            EXPECT_EQ(snmpd_build_trap_v1(message, size, community, arcs(TOY_ENTERPRISE), 0, 0, 0, 500, list),
                      -1);
        EXPECT_EQ(snmpd_build_v2(message, 10, community, pdu_trap, 1, list), -1);
        // One message was built and four attempts failed, so the counter stands at 1.
        EXPECT_EQ(toy.engine.counters.snmp[snmpOutTraps], 1u);
    }
    for (int allocations = 0; allocations < 2; allocations++) {
        toy.allocations_left = allocations;
        BindingList list(toy.engine);
        fill(list);
        EXPECT_FALSE(list.complete());
        EXPECT_EQ(snmpd_build_v2(message, sizeof message, community, pdu_trap, 1, list), -1);
    }
    // Lifts the limit again.
    toy.allocations_left = -1;
    EXPECT_EQ(toy.blocks, blocks);
}

} // namespace
