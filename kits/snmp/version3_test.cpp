/*
 * Tests version 3 against a toy agent, from the bytes of a message to the answer. Question plays
 * the manager: it lets the agent's own engine encode a request, toy.ask() returns the raw answer,
 * and readMessage() unwraps it. The tests of the tables send version 2c requests through the MIBs
 * and look at status, content and hooks. Those of notifications gather what would be sent in the
 * globals `sent` and `failed`, which the fixture clears, and in one test carry messages by hand
 * between two agents.
 */
#include "kits/snmp/test_client.h"
#include "tests/snmp_toy/secure_agent.h"

#include <gtest/gtest.h>

using namespace snmp;
using namespace snmp::test;

namespace {

Bytes bytes(std::string_view text) {
    // Nothing is copied, so the text must outlive the result.
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string hex(Bytes octets) {
    std::string text;
    // There is room for two digits and the closing zero.
    char digits[3];
    for (uint8_t octet : octets)
        text += (snprintf(digits, sizeof digits, "%02x", octet), digits);
    return text;
}

// What a manager sends. The agent's own engine secures it: both sides have the same keys.
struct Question {
    // The defaults make a signed GET that succeeds, so a test names only what it changes.
    // Designated initializers must keep the order of these members.
    std::string user = "des";
    uint8_t level = auth_no_priv;
    uint8_t type = pdu_get;
    std::vector<Asked> asked = {{".1.0"}};
    std::string context;

    std::vector<uint8_t> encode(toy::SecureAgent& toy) const {
        // The packet points into the list, which must therefore live until the message is encoded.
        BindingList list(toy.engine);
        for (const Asked& binding : asked)
            add(list, binding);
        Packet packet;
        packet.engine = &toy.engine;
        packet.version = version_3;
        packet.type = type;
        packet.request_id = packet.message_id = 4711;
        packet.security_name = bytes(user);
        packet.security_level = level;
        packet.context_name = bytes(context);
        // With the agent's own ID as the authority, write() takes the keys from the agent's table
        // and its present time, so a fresh message is always within the time window.
        packet.authoritative_engine_id = packet.context_engine_id = toy.version3.engineId();
        packet.bindings = list.bindings().data();
        packet.binding_count = list.bindings().size();
        std::vector<uint8_t> datagram(largest_message);
        int length = toy.engine.snmpd_encode(&packet, datagram.data(), largest_message);
        EXPECT_GT(length, 0);
        // The buffer has the largest size at first and is cut to what was written.
        datagram.resize(static_cast<size_t>(length));
        return datagram;
    }
};

// The PDU of a message that is not encrypted.
Reply readMessage(const std::vector<uint8_t>& answer) {
    // No answer gives an empty Reply, whose status and bindings the caller can still compare.
    if (answer.empty()) return {};
    Reader message = Reader(answer).open(tag_sequence);
    message.integer();
    // The header and the security parameters are skipped. An encrypted answer could not be opened
    // below, since an octet string stands there in place of the sequence.
    message.element(tag_sequence);
    message.element(tag_octets);
    Reader scoped = message.open(tag_sequence);
    scoped.element(tag_octets);
    scoped.element(tag_octets);
    return readPdu(scoped);
}

Reply ask(toy::SecureAgent& toy, const Question& question) {
    return readMessage(toy.ask(question.encode(toy)));
}

TEST(SnmpKeys, AreThoseOfTheStandard) { // RFC 3414, A.3
    // The engine ID of the example is eleven zero bytes and a 2.
    std::vector<uint8_t> engine(12);
    engine[11] = 2;
    uint8_t key[longest_key];
    ASSERT_TRUE(password_to_key_md5(bytes("maplesyrup"), engine, key));
    EXPECT_EQ(hex({key, 16}), "526f5eed9fcce26f8964c2930787d82b");
    ASSERT_TRUE(password_to_key_sha(bytes("maplesyrup"), engine, key));
    EXPECT_EQ(hex({key, 20}), "6695febc9288e36282235fc7151f128497b38f3f");
    // Fewer than eight characters are refused; the second phrase has exactly seven.
    EXPECT_FALSE(password_to_key_md5(bytes(""), engine, key));
    EXPECT_FALSE(password_to_key_sha(bytes("7 chars"), engine, key));
}

TEST(SnmpVersion3, ServesAndRefusesByGroup) {
    toy::SecureAgent toy;
    EXPECT_EQ(ask(toy, {}).all(), ".1.0=i1");
    EXPECT_EQ(ask(toy, {.user = "guest", .level = no_auth}).all(), ".1.0=i1");
    // The user exists, but the access row of its group asks for authentication, so the answer is
    // an error status and not a report.
    EXPECT_EQ(ask(toy, {.user = "des", .level = no_auth}).status, authorization_error);
    // The context is named here, while the questions above use the empty one.
    Question write{.type = pdu_set, .asked = {{".1.0", "i5"}}, .context = "toy"};
    EXPECT_EQ(ask(toy, write).status, no_error);
    write.user = "guest";
    write.level = no_auth;
    EXPECT_EQ(ask(toy, write).status, authorization_error);
    EXPECT_EQ(toy.numbers[toy::number], 5);
}

TEST(SnmpVersion3, TheSenderOfAnEncryptedSetIsJudgedToo) {
    struct Strict : toy::SecureAgent {
        // Anything but 0 refuses the message. This hook sees the kind of a signed message at its
        // first call, but that of an encrypted one only at the second, after decryption.
        int snmpIoAddressValidate(Packet* packet, const uint8_t*, const uint8_t*) override {
            return packet->type == pdu_set;
        }
    } toy;
    // A refused sender gets no answer at all, not even an error.
    for (uint8_t level : {auth_no_priv, auth_priv})
        EXPECT_TRUE(
            toy.ask(Question{.level = level, .type = pdu_set, .asked = {{".1.0", "i5"}}}.encode(toy)).empty());
    EXPECT_NE(toy.numbers[toy::number], 5);
    // An encrypted GET is still answered, so it was the kind that was refused and not the
    // encryption.
    EXPECT_FALSE(toy.ask(Question{.level = auth_priv}.encode(toy)).empty());
}

TEST(SnmpVersion3, TheMoreParticularAccessCounts) {
    toy::SecureAgent toy;
    // Rows are removed by their index, so only the columns that form it need to be filled in.
    toy.version3.tables.access.remove(
        AccessRow{.group = "guests", .security_model = 3, .security_level = 1}.index());
    auto add = [&](const char* context, uint8_t model, uint8_t level, const char* view) {
        // All these rows match by prefix and differ in context, model and level. The name of the
        // view tells which of them was chosen.
        AccessRow row{.status = row_active,
                      .group = "owners",
                      .context = context,
                      .security_model = model,
                      .security_level = level,
                      .context_match = match_prefix,
                      .read_view = view};
        EXPECT_TRUE(toy.version3.tables.access.install(row));
    };
    add("to", any_model, auth_priv, "any model");
    toy.version3.tables.access.remove(
        AccessRow{.group = "owners", .security_model = 3, .security_level = 2}.index());
    add("t", model_usm, no_auth, "longer");
    add("", model_usm, auth_no_priv, "level");
    struct Case {
        const char* context;
        int32_t level;
        const char* view;
    };
    // For "toy" at level 3 all three rows fit, with ranks 65553 for "t", 65538 for the empty
    // context and 35 for "to". The context "x" fits the empty prefix alone. At level 1 the "t" row
    // is the only one that does not ask for more.
    for (const Case& test :
         {Case{"toy", auth_priv, "longer"}, {"x", auth_no_priv, "level"}, {"toy", no_auth, "longer"}}) {
        Packet packet{.security_name = bytes("des"),
                      .security_model = model_usm,
                      .security_level = test.level,
                      .context_name = bytes(test.context)};
        AccessRow access;
        ASSERT_TRUE(toy.version3.findAccess(packet, &access)) << test.context;
        EXPECT_EQ(std::string(access.read_view.bytes, access.read_view.bytes + access.read_view.length),
                  test.view)
            << test.context << test.level;
    }
    // A user who is in no group has no access, whatever the level.
    Packet stranger{
        .security_name = bytes("stranger"), .security_model = model_usm, .security_level = auth_priv};
    AccessRow access;
    EXPECT_FALSE(toy.version3.findAccess(stranger, &access));
}

// What is wrong with a message is reported and counted.
TEST(SnmpVersion3, ReportsWhatItCannotServe) {
    toy::SecureAgent toy;
    // The bytes are overwritten in place, so both texts must be equally long for the encoded
    // lengths to stay right. The first occurrence is the one that changes.
    auto changed = [&](const Question& question, const std::string& from, const std::string& to) {
        std::vector<uint8_t> message = question.encode(toy);
        auto place = std::search(message.begin(), message.end(), from.begin(), from.end());
        EXPECT_NE(place, message.end());
        std::copy(to.begin(), to.end(), place);
        return message;
    };
    // This message is encoded before the clock is moved, and sent again and again below.
    std::vector<uint8_t> late = Question().encode(toy), encrypted = Question{.level = auth_priv}.encode(toy);
    std::vector<uint8_t> wrong_digest = Question().encode(toy);
    // The last byte belongs to the PDU, so the frame stays readable and only the digest is wrong.
    wrong_digest.back() ^= 1;
    struct Case {
        const char* what;
        std::vector<uint8_t> message;
        std::string report;
    };
    const std::string usm = "1.3.6.1.6.3.15.1.1.";
    // The order of the checks in admit() matters here. Changing a user or an engine also spoils
    // the digest, but those two are looked at earlier and give their own report. In the first case
    // the flags go from 4 to 5, which claims authentication for a user who has none.
    const Case cases[] = {
        {"level",
         changed({.user = "guest", .level = no_auth}, std::string("\x04\x01\x04\x02\x01\x03", 6),
                 std::string("\x04\x01\x05\x02\x01\x03", 6)),
         usm + "1.0=c1"},
        {"user", changed({}, "des", "dex"), usm + "3.0=c1"},
        {"engine", changed({}, "toy", "tox"), usm + "4.0=c1"},
        {"digest", wrong_digest, usm + "5.0=c1"},
        {"context", Question{.context = "nowhere"}.encode(toy), "1.3.6.1.6.3.12.1.5.0=c1"},
        {"kind", Question{.type = pdu_inform}.encode(toy), "1.3.6.1.6.3.11.2.1.3.0=c1"},
    };
    // Each case raises a counter that no other case raises, so all of them report 1.
    for (const Case& test : cases) {
        Reply reply = readMessage(toy.ask(test.message));
        EXPECT_EQ(reply.type, pdu_report) << test.what;
        EXPECT_EQ(reply.all(), test.report) << test.what;
    }

    EXPECT_EQ(readMessage(toy.ask(late)).all(), ".1.0=i1");
    // The window is 150 seconds: 149 still pass and 152 do not. The distance on either side leaves
    // room for the rounding to whole seconds.
    toy.milliseconds_ahead = 149000;
    EXPECT_EQ(readMessage(toy.ask(late)).all(), ".1.0=i1");
    toy.milliseconds_ahead = 152000;
    EXPECT_EQ(readMessage(toy.ask(late)).all(), usm + "2.0=c1") << "a message that was recorded earlier";
    EXPECT_TRUE(toy.ask(Question{.type = pdu_trap}.encode(toy)).empty()) << "nobody wants a report for a trap";
}

TEST(SnmpVersion3, AnswersNoMoreThanTheManagerTakes) {
    toy::SecureAgent toy;
    std::vector<Asked> many(50, Asked{".2.0"});
    // The guest sends without a digest, so the message can be altered below and still be accepted.
    std::vector<uint8_t> message = Question{.user = "guest", .level = no_auth, .asked = many}.encode(toy);
    EXPECT_EQ(readMessage(toy.ask(message)).status, no_error);
    // The limit is searched in its encoded form: tag, length 2, high byte, low byte. This works as
    // long as the low byte of largest_message is 0.
    const uint8_t largest[] = {tag_integer, 2, largest_message >> 8, 0};
    auto place = std::search(message.begin(), message.end(), std::begin(largest), std::end(largest));
    ASSERT_NE(place, message.end());
    // 512 is above the smallest limit of 484, so the request is accepted, but its fifty values do
    // not fit into the answer.
    place[2] = 2; // 512 bytes
    EXPECT_EQ(readMessage(toy.ask(message)).status, too_big);
    // 256 is below 484, and parse() drops the message without a report.
    place[2] = 1; // nobody may take so little
    EXPECT_TRUE(toy.ask(message).empty());
}

TEST(SnmpVersion3, NoTwoMessagesAreEncryptedAlike) {
    for (const char* user : {"des", "aes"}) {
        toy::SecureAgent toy;
        Question question{.user = user, .level = auth_priv, .asked = {{".2.0"}}};
        // Both have the same content and the same IDs. The salt, which counts up with each
        // message, is what must make them differ.
        std::vector<uint8_t> first = question.encode(toy), second = question.encode(toy);
        EXPECT_NE(first, second);
        // A piece of a readable object name must not be found in the message. The - 1 leaves out
        // the closing zero of the literal.
        EXPECT_EQ(
            std::search(first.begin(), first.end(), std::begin("\x06\x01\x04"), std::end("\x06\x01\x04") - 1),
            first.end());
        // The agent must also be able to decrypt it, which shows that the salt in the message is
        // the one that was used.
        EXPECT_FALSE(toy.ask(first).empty());
    }
}

// --- the tables through their MIBs

const std::string users = "1.3.6.1.6.3.15.1.2.2.1.", ours = ".8.128.0.126.217.4.116.111.121.",
                  views = "1.3.6.1.6.3.16.1.5.2.1.", notify = "1.3.6.1.6.3.13.1.1.1.",
                  targets = "1.3.6.1.6.3.12.1.2.1.", filters = "1.3.6.1.6.3.13.1.3.1.",
                  groups = "1.3.6.1.6.3.16.1.2.1.";

TEST(SnmpTables, FollowRowStatus) {
    toy::SecureAgent toy;
    // The index is the two octets 1 and 97, without a length in front. One row is used throughout,
    // and each case starts from what the one before it left.
    const std::string row = ".1.97", status = notify + "5" + row, tag = notify + "2" + row;
    struct Case {
        std::vector<Asked> asked;
        int32_t answer;
        const char* then; // the row's status and tag
    };
    // The numbers of the status are 1 active, 2 not in service, 3 not ready, 4 create and go, 5
    // create and wait, 6 destroy. The binding .12.0 = 14 makes the commit fail, so the cases with
    // it check that a change, a deletion and a creation are each taken back.
    const Case cases[] = {
        {{{tag, "sx"}}, inconsistent_name, "noSuchInstance"},
        {{{status, "i1"}}, inconsistent_value, "noSuchInstance"},
        {{{status, "i3"}}, inconsistent_value, "noSuchInstance"},
        {{{status, "i6"}}, no_error, "noSuchInstance"},
        {{{tag, "sx"}, {status, "i5"}}, no_error, "i2 sx"},
        {{{status, "i4"}}, inconsistent_value, "i2 sx"},
        {{{status, "i1"}, {tag, "sy"}}, no_error, "i1 sy"},
        {{{tag, "s123456789"}}, wrong_length, "i1 sy"},
        {{{tag, "sz"}, {".12.0", "i14"}}, commit_failed, "i1 sy"},
        {{{status, "i6"}, {".12.0", "i14"}}, commit_failed, "i1 sy"},
        {{{notify + "4" + row, "i4"}}, wrong_value, "i1 sy"},
        {{{status, "i6"}}, no_error, "noSuchInstance"},
        {{{status, "i4"}, {".12.0", "i14"}}, commit_failed, "noSuchInstance"},
    };
    for (const Case& test : cases) {
        Reply reply = test::ask(toy, version_2c, pdu_set, test.asked);
        EXPECT_EQ(reply.status, test.answer) << test.asked[0].name << test.asked[0].value;
        // The row is read by a separate request, so that it shows what holds after the SET and not
        // what the SET echoes.
        Reply now = test::ask(toy, version_2c, pdu_get, {{status}, {tag}});
        std::string expected = test.then;
        // Without a space the same word is expected for both columns, as when the row does not
        // exist.
        size_t space = expected.find(' ');
        std::string first = expected.substr(0, space),
                    second = space == std::string::npos ? first : expected.substr(space + 1);
        EXPECT_EQ(now.all(), status + "=" + first + " " + tag + "=" + second);
    }
    // Four cases are answered with no_error, the deletion of a row that is not there among them.
    EXPECT_EQ(toy.changed.size(), 4u) << "only changes that hold are told";
    // A fresh agent gives the number to compare with: rows that were created, taken back or
    // deleted must leave no memory behind.
    EXPECT_EQ(toy.blocks, toy::SecureAgent().blocks);
}

// Rows that the device needs: some cannot be deleted, others not even changed (RFC 2579).
TEST(SnmpTables, ProtectWhatIsPermanent) {
    toy::SecureAgent toy;
    // The rows are installed directly, with "p" for the permanent and "r" for the read-only one.
    // Their indexes are the character codes 112 and 114.
    for (const uint8_t storage : {storage_permanent, storage_read_only}) {
        NotifyRow row;
        row.status = row_active;
        row.type = notify_trap;
        row.storage = storage;
        row.name = storage == storage_permanent ? "p" : "r";
        // The tag starts as the name, so a change that should have been refused would show.
        row.tag.set(row.name.get());
        ASSERT_TRUE(toy.version3.tables.notify.install(row));
    }
    const std::string permanent = ".112", read_only = ".114";
    const struct {
        Asked asked;
        int32_t answer;
    } cases[] = {
        {{notify + "5" + permanent, "i6"}, inconsistent_value},
        {{notify + "4" + permanent, "i3"}, inconsistent_value},
        {{notify + "2" + permanent, "snew"}, no_error},
        {{notify + "5" + read_only, "i6"}, inconsistent_value},
        {{notify + "4" + read_only, "i3"}, not_writable},
        {{notify + "2" + read_only, "snew"}, not_writable},
    };
    // A permanent row lets its tag change but neither its storage type nor its existence. A
    // read-only row refuses all three.
    for (const auto& test : cases)
        EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {test.asked}).status, test.answer) << test.asked.name;
    // The storage type is still 4, permanent, and the tag of the read-only row still "r".
    EXPECT_EQ(
        test::ask(toy, version_2c, pdu_get, {{notify + "4" + permanent}, {notify + "2" + read_only}}).all(),
        notify + "4" + permanent + "=i4 " + notify + "2" + read_only + "=sr");
}

// What a stored table has no room for would be gone after a restart.
TEST(SnmpTables, RefuseWhatCouldNotBeKept) {
    toy::SecureAgent toy;
    // Gives an index part with its length: name(2) is "2.97.97".
    auto name = [](size_t length) {
        std::string text = std::to_string(length);
        for (size_t i = 0; i < length; i++)
            text += ".97";
        return text;
    };
    // The same without the length, for the notify table, whose index is the bare name: bare(2) is
    // "97.97".
    auto bare = [&](size_t length) { return name(length).substr(name(length).find('.') + 1); };
    // The first arc is the length: 1.3 and the 32 arcs added below make 34. The filter case cuts
    // the 34 off, because its index has no such length.
    std::string long_subtree = "34.1.3";
    for (int i = 0; i < 32; i++)
        long_subtree += ".1";
    struct Case {
        const char* what;
        Asked asked;
        int32_t answer;
    };
    // Bad indexes get different answers: no_creation when the row could never exist here,
    // wrong_length when a part is too long to be stored, and resource_unavailable when the table
    // is full.
    const Case cases[] = {
        {"a fourth user", {users + "13" + ours + "1.97", "i5"}, resource_unavailable},
        {"a user of another engine", {users + "13.5.1.2.3.4.5.1.97", "i5"}, no_creation},
        {"a long view name", {views + "6." + name(33) + ".1.1", "i4"}, wrong_length},
        {"a long subtree", {views + "6.1.97." + long_subtree, "i4"}, wrong_length},
        {"a long subtree of a filter", {filters + "5.1.97" + long_subtree.substr(2), "i4"}, wrong_length},
        {"an index cut short", {views + "6.1.97.2.1", "i4"}, no_creation},
        {"a long notify name", {notify + "5." + bare(33), "i4"}, wrong_length},
        {"an unknown model", {groups + "5.9.1.97", "i5"}, no_creation},
        {"an unfinished target", {targets + "9.97", "i4"}, inconsistent_value},
    };
    for (const Case& test : cases)
        EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {test.asked}).status, test.answer) << test.what;
    // Eight more rows find a place, and the ninth is refused.
    for (int row = 0; row < 8; row++)
        EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {{notify + "5.9." + std::to_string(row), "i4"}}).status,
                  no_error);
    EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {{notify + "5.9.8", "i4"}}).status, resource_unavailable);
}

TEST(SnmpTables, ALeavingUserIsAnnounced) {
    toy::SecureAgent toy;
    EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {{users + "13" + ours + "3.97.101.115", "i6"}}).status,
              no_error);
    EXPECT_EQ(toy.removed, std::vector<std::string>{"aes"});
    EXPECT_EQ(toy.version3.tables.users.count(), 2u);
    // Removal by the program calls the same hook as removal by a manager. The second attempt finds
    // nobody and calls nothing.
    EXPECT_TRUE(toy.version3.removeUser(bytes("des")));
    EXPECT_FALSE(toy.version3.removeUser(bytes("des")));
    EXPECT_EQ(toy.removed.size(), 2u);
}

TEST(SnmpTables, ASpinLockAdmitsOneManager) {
    toy::SecureAgent toy;
    const std::string lock = "1.3.6.1.6.3.16.1.5.1.0";
    // A SET must name the present value of the lock, which then counts up. So 0 succeeds once, and
    // the second manager who read 0 comes too late.
    EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {{lock, "i0"}}).status, no_error);
    EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {{lock, "i0"}}).status, inconsistent_value);
    // The right value is given, but another binding fails in the commit. The lock must go back to
    // 1, or managers would see a change that did not happen.
    EXPECT_EQ(test::ask(toy, version_2c, pdu_set, {{lock, "i1"}, {".12.0", "i14"}}).status, commit_failed);
    EXPECT_EQ(test::ask(toy, version_2c, pdu_get, {{lock}}).all(), lock + "=i1");
}

// --- notifications

struct Sent {
    int type;
    std::string user;
    std::vector<uint8_t> message;
};
// The callbacks capture nothing, so their results are global and must be cleared before each test.
std::vector<Sent> sent;
int failed;

void complete(Packet* packet, Bytes, Oid) {
    std::vector<uint8_t> message(largest_message);
    // The message is encoded during the callback, and the user's name is copied, because the
    // packet only points to its data.
    int length = packet->engine->snmpd_encode(packet, message.data(), largest_message);
    ASSERT_GT(length, 0);
    message.resize(static_cast<size_t>(length));
    sent.push_back({packet->type, {packet->security_name.begin(), packet->security_name.end()}, message});
}

class SnmpNotify : public testing::Test {
protected:
    SnmpNotify() {
        sent.clear();
        failed = 0;
        // The address is four octets of IP and two of port: 0 and 162 are port 162.
        toy.addTarget({127, 0, 0, 1, 0, 162}, "des", auth_no_priv);
        // snmpd_notify() wants the uptime and the kind of the notification as the first two
        // bindings. The object that filters and views can judge follows them.
        list.add(arcs("1.3.6.1.2.1.1.3.0"), uint32_t{1}, tag_timeticks);
        list.addObjectId(arcs("1.3.6.1.6.3.1.1.4.1.0"), arcs(".0.42"));
        list.add(arcs(".1.0"), 1);
    }
    int notify(const char* row) {
        return toy.version3.snmpd_notify(row, "toy", list, complete, [](Packet*, Bytes, Oid) { failed++; });
    }

    // The list uses the engine of the agent, so the agent must be declared first; members are
    // destroyed in reverse order.
    toy::SecureAgent toy;
    BindingList list{toy.engine};
};

TEST_F(SnmpNotify, GoesToTargetsThatMaySeeIt) {
    // A missing row is an error of the caller. A row whose targets may not see the notification
    // still gives 0, as the cases below show.
    EXPECT_EQ(notify("nothing"), -1);
    EXPECT_EQ(notify("trap"), 0);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].type, pdu_trap);
    EXPECT_EQ(sent[0].user, "des");

    // The profile ties the target's parameters to a filter that has no rows yet, and nothing is
    // included until one says so.
    FilterProfileRow profile{.status = row_active, .parameters = "des", .profile = "some"};
    toy.version3.tables.filter_profiles.install(profile);
    EXPECT_EQ(notify("trap"), 0);
    EXPECT_EQ(sent.size(), 1u) << "a filter that includes nothing";
    FilterRow filter{.status = row_active, .profile = "some"};
    filter.subtree.set(arcs(TOY_ENTERPRISE));
    toy.version3.tables.filters.install(filter);
    EXPECT_EQ(notify("trap"), 0);
    EXPECT_EQ(sent.size(), 2u);
    // The longer subtree outweighs the one that includes the whole enterprise, and one excluded
    // object is enough to hold back the notification.
    filter.subtree.set(arcs(".1"));
    filter.type = excluded;
    toy.version3.tables.filters.install(filter);
    EXPECT_EQ(notify("trap"), 0);
    EXPECT_EQ(sent.size(), 2u) << "one of its objects is excluded";
    // The filter goes first, so that the missing group is the only thing left that can stop the
    // trap.
    toy.version3.tables.filter_profiles.remove(profile.index());

    toy.version3.tables.groups.remove(GroupRow{.security_model = model_usm, .security_name = "des"}.index());
    EXPECT_EQ(notify("trap"), 0);
    EXPECT_EQ(sent.size(), 2u) << "a user without rights";
}

TEST_F(SnmpNotify, AnInformWaitsForItsReceiverButNotForEver) {
    EXPECT_EQ(notify("inform"), 0);
    // Nobody answers, so the seconds are counted by hand. After the first question and three
    // repetitions the inform is given up and `failed` is called once.
    for (int second = 0; second < 20; second++) {
        toy.milliseconds_ahead += 1000;
        toy.version3.secondPassed();
    }
    EXPECT_EQ(sent.size(), 4u) << "one question, and three repetitions";
    EXPECT_EQ(sent[0].type, pdu_get);
    EXPECT_EQ(failed, 1);
    // The table of waiting informs is empty again, so thirteen of the fourteen are taken and the
    // last one fails at once.
    for (int i = 0; i < 14; i++)
        notify("inform");
    EXPECT_EQ(failed, 2) << "thirteen wait at the most";
}

// The receiver is an agent itself, of another engine, where the same user has other keys.
TEST_F(SnmpNotify, AnInformIsSecuredWithTheKeysOfItsReceiver) {
    toy::SecureAgent receiver;
    const uint8_t id[] = {0x80, 0, 0, 1, 4, 'r', 'e', 'c', 'v'};
    // Boots and clock differ widely from those of the sender, so an inform that was secured with
    // the sender's own time would be refused.
    receiver.version3.setEngineId(id, 77);
    receiver.milliseconds_ahead = 5000000;
    UserRow user;
    ASSERT_TRUE(receiver.version3.tables.users.first(&user));
    // The search stops with a failure when the table ends without the user.
    while (!(user.name == Name("des")))
        ASSERT_TRUE(receiver.version3.tables.users.next(user.index(), &user));
    // The engine ID is part of the index, so the old row must be removed before the ID in the copy
    // changes.
    receiver.version3.tables.users.remove(user.index());
    user.engine_id.set(id);
    // The keys are derived for the engine's present ID, so setEngineId() has to come before this.
    ASSERT_TRUE(receiver.version3.setPassPhrases(&user, bytes("des-secret"), bytes("des-private")));
    ASSERT_TRUE(receiver.version3.tables.users.install(user));

    EXPECT_EQ(notify("inform"), 0);
    // Two rounds are needed before the inform: the receiver's engine ID must be learned first, and
    // then its boots and time. The sender takes in the reports without answering them.
    for (size_t question = 0; question < 2; question++) {
        ASSERT_EQ(sent.size(), question + 1);
        EXPECT_EQ(sent[question].type, pdu_get);
        EXPECT_TRUE(toy.ask(receiver.ask(sent[question].message)).empty());
    }
    ASSERT_EQ(sent.size(), 3u);
    EXPECT_EQ(sent[2].type, pdu_inform);
    // An agent has no use for an inform, and says so only to senders it believes.
    EXPECT_EQ(readMessage(receiver.ask(sent[2].message)).all(), "1.3.6.1.6.3.11.2.1.3.0=c1");
    // What was learned is kept, so the second inform goes out without questions.
    EXPECT_EQ(notify("inform"), 0);
    ASSERT_EQ(sent.size(), 4u) << "the receiver is known now";

    // Another device takes the address: it is asked for everything again.
    const uint8_t other_id[] = {0x80, 0, 0, 1, 4, 'n', 'e', 'x', 't'};
    receiver.version3.tables.users.remove(user.index());
    receiver.version3.setEngineId(other_id, 1);
    user.engine_id.set(other_id);
    ASSERT_TRUE(receiver.version3.setPassPhrases(&user, bytes("des-secret"), bytes("des-private")));
    ASSERT_TRUE(receiver.version3.tables.users.install(user));
    // The inform was secured for the old engine ID. The receiver's report makes the sender forget
    // what it knew of this address.
    EXPECT_TRUE(toy.ask(receiver.ask(sent[3].message)).empty()); // "unknown engine"
    sent.clear();
    EXPECT_EQ(notify("inform"), 0);
    for (size_t question = 0; question < 2; question++) {
        ASSERT_EQ(sent.size(), question + 1);
        EXPECT_TRUE(toy.ask(receiver.ask(sent[question].message)).empty());
    }
    ASSERT_EQ(sent.size(), 3u);
    // It is the same counter of the same agent as before, so the second inform that arrives makes
    // it 2.
    EXPECT_EQ(readMessage(receiver.ask(sent[2].message)).all(), "1.3.6.1.6.3.11.2.1.3.0=c2");

    // The row is changed in the sender's table, not in the receiver's.
    toy.version3.tables.users.findActive([](const UserRow& row) { return row.name == Name("des"); }, &user);
    user.auth_master = {}; // as after a restart, when only the keys for this engine were stored
    toy.version3.tables.users.install(user);
    // Keys for the receiver's engine can only be derived from the master key. Without it the
    // inform fails, although the user's keys for its own engine are still there.
    EXPECT_EQ(notify("inform"), 0);
    EXPECT_EQ(failed, 1);
}

} // namespace
