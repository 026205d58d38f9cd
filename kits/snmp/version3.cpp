/*
 * Takes version 3 messages apart, checks their sender and age, serves them and writes secured
 * ones. receive() parses the frame, leaves messages from other engines to the notifier, and sends
 * the rest through admit(), which finds the keys, verifies and decrypts, to serve(), which decides
 * by group and view. The keys that admit() finds stay with the packet, so that write() can secure
 * the answer with them. Refusals in admit() and serve() are mostly counted and reported through
 * answerProblem(). setDone() clears destroyed rows and tells the hooks. The engine ID must be set
 * first, because users and keys are bound to it.
 */
#include "kits/snmp/version3.h"

#include "kits/snmp/secure_message.h"

#include <cassert>

namespace snmp {

namespace {

enum MessageFlag : uint8_t { flag_auth = 1, flag_priv = 2, flag_reportable = 4 };
constexpr int32_t smallest_limit = 484; // every receiver takes so much
constexpr uint32_t last_boots = INT32_MAX;

constexpr uint32_t usm_stats[] = {1, 3, 6, 1, 6, 3, 15, 1, 1}, mpd_stats[] = {1, 3, 6, 1, 6, 3, 11, 2, 1},
                   target_stats[] = {1, 3, 6, 1, 6, 3, 12, 1};

// The first byte of the digest in a message that is being read or written.
Bytes upTo(Bytes whole, const uint8_t* place) {
    // The place must point into the whole, which holds because the digest is a piece of the
    // datagram and not a copy.
    return whole.first(static_cast<size_t>(place - whole.data()));
}

// Counts a problem and, if the sender wants reports, answers with the counter's new value.
void answerProblem(Request& request, uint8_t level, Oid group, uint32_t arc, std::atomic<uint32_t>& counter) {
    uint32_t count = ++counter;
    if (!request.packet.reportable) return;
    // The longest group has nine arcs; with the counter's arc and the instance 0 that makes
    // eleven. An unknown user gives 1.3.6.1.6.3.15.1.1.3.0.
    uint32_t name[12];
    std::ranges::copy(group, name);
    name[group.size()] = arc;
    name[group.size() + 1] = 0;
    // write() takes the security of the report from here. A report sent before the sender is
    // verified goes out unsigned.
    request.packet.security_level = level;
    // The counters are this engine's, whatever context engine the message named.
    request.packet.context_engine_id = request.packet.authoritative_engine_id;
    request.report({name, group.size() + 2}, count);
}

} // namespace

Version3::Version3(Engine& engine, Version3Hooks& hooks)
    : engine(engine), hooks(hooks), tables(engine.hooks), notifier_(*this) {
    // Two starts of the card must not use the same numbers: the count of starts may have been lost with the power.
    uint64_t salt;
    engine.hooks.randomBytes(reinterpret_cast<uint8_t*>(&salt), sizeof salt);
    salt_ = salt;
    registerPrivacy(v3_priv_des);
    engine.version3 = this;
}

Version3::~Version3() {
    // The engine holds a plain pointer to this object, so it must still exist here.
    engine.version3 = nullptr;
}

// The keys and rows of users are bound to the ID. After a change ownState() no longer finds the
// old rows, and the users must be given new keys and installed again.
void Version3::setEngineId(Bytes id, uint32_t boots) {
    // The call stands outside the assertion, because a build without assertions would drop it
    // along with the check.
    bool fits = engine_id_.set(id);
    assert(fits && id.size() >= 5);
    boots_ = boots;
}

uint32_t Version3::engineTime() const {
    return engine.hooks.secondsSinceStart();
}

bool Version3::registerPrivacy(const Privacy& privacy) {
    // The places fill from the front and are not emptied again, so a free one proves that the
    // protocol is not registered further on. A second registration of a protocol replaces the
    // first. The object is not copied and must live as long as this one.
    for (const Privacy*& place : privacies_)
        if (!place || place->protocol == privacy.protocol) return place = &privacy, true;
    return false;
}

const Privacy* Version3::privacy(uint8_t protocol) const {
    for (const Privacy* each : privacies_)
        if (each && each->protocol == protocol) return each;
    return nullptr;
}

const Privacy* Version3::privacy(Oid name) const {
    for (const Privacy* each : privacies_)
        if (each && equal(each->oid, name)) return each;
    return nullptr;
}

bool Version3::addContext(const char* name) {
    // The empty context needs no place here, since serve() accepts it without looking.
    if (context_count_ == std::size(contexts_)) return false;
    contexts_[context_count_++] = name;
    return true;
}

bool Version3::setPassPhrases(UserRow* user, Bytes auth_pass_phrase, Bytes priv_pass_phrase) const {
    // The work is done on a copy, so that a privacy pass phrase that is too short does not leave a
    // row with only its authentication key changed.
    UserRow changed = *user;
    uint8_t master[longest_key], key[longest_key];
    size_t size = keySize(user->auth_protocol);
    if (user->auth_protocol != auth_none) {
        if (!passPhraseKey(user->auth_protocol, auth_pass_phrase, master)) return false;
        localizeKey(user->auth_protocol, {master, size}, engineId(), key);
        // The master key does not depend on an engine. It is kept so that keys for the receivers
        // of informs can be derived later; the localized key serves this engine alone.
        changed.auth_master.set({master, size});
        changed.auth_key.set({key, size});
    }
    if (user->priv_protocol != priv_none) {
        // The privacy key is made with the hash of the authentication protocol too, so that
        // protocol must be set in the row before.
        if (!passPhraseKey(user->auth_protocol, priv_pass_phrase, master)) return false;
        localizeKey(user->auth_protocol, {master, size}, engineId(), key);
        changed.priv_master.set({master, size});
        // Only the first priv_key_size bytes are kept, however many the hash gives: MD5 makes 16,
        // SHA 20.
        changed.priv_key.set({key, priv_key_size});
    }
    *user = changed;
    return true;
}

bool Version3::removeUser(Bytes name) {
    UserRow user;
    // Only the name is compared, not the engine, and rows that are not active are not found.
    if (!tables.users.findActive([&](const UserRow& row) { return row.name == name; }, &user)) return false;
    hooks.SNMP_User_Deinstall(user);
    return tables.users.remove(user.index());
}

int Version3::snmpd_notify(const char* notify_name, const char* context, const BindingList& list,
                           NotifyRoutine complete, NotifyRoutine failed) {
    // The two names are temporaries that end with this statement, so what waits for an answer must
    // not refer to them.
    return notifier_.notify(Name(notify_name).get(), Name(context).get(), list, {complete, failed});
}

// --- receiving

bool SecureMessage::parse(Engine& engine, Bytes datagram, SecureMessage* message) {
    // A Reader remembers that it failed, so a run of reads needs one check at its end.
    Reader outer = Reader(datagram).open(tag_sequence);
    outer.integer(); // the version
    Reader header = outer.open(tag_sequence);
    message->id = header.integer();
    message->largest_answer = header.integer();
    Bytes flags = header.element(tag_octets);
    int32_t model = header.integer();
    Bytes parameters = outer.element(tag_octets);
    // This check comes before the model is judged, because a damaged header has no model that
    // could be believed.
    if (outer.failed() || header.failed() || flags.size() != 1 || message->largest_answer < smallest_limit) {
        engine.counters.snmp[snmpInASNParseErrs]++;
        return false;
    }
    if (model != model_usm) {
        engine.counters.mpd[snmpUnknownSecurityModels]++;
        return false;
    }
    // Privacy without authentication is not a level: flags 2 are refused, while 3 means both. The
    // reportable bit plays no part in this.
    if ((flags[0] & (flag_auth | flag_priv)) == flag_priv) {
        engine.counters.mpd[snmpInvalidMsgs]++;
        return false;
    }
    message->reportable = flags[0] & flag_reportable;
    // Flags 5, for example, are authentication and reportable, which gives auth_no_priv.
    message->level = flags[0] & flag_priv ? auth_priv : flags[0] & flag_auth ? auth_no_priv : no_auth;

    // The security parameters are a sequence packed into an octet string, so they need a Reader of
    // their own.
    Reader security = Reader(parameters).open(tag_sequence);
    message->engine_id = security.element(tag_octets);
    message->boots = security.integer();
    message->time = security.integer();
    message->user = security.element(tag_octets);
    message->digest = security.element(tag_octets);
    message->privacy_parameters = security.element(tag_octets);
    // What is left is a sequence or, when encrypted, an octet string. open() tells them apart by
    // the level.
    message->scoped = outer.rest();
    // Boots and time are cast to unsigned later, where a negative number would become a huge one.
    bool sizes = message->engine_id.size() <= EngineId::longest && message->user.size() <= Name::longest &&
                 message->boots >= 0 && message->time >= 0;
    if (security.failed() || !sizes) {
        engine.counters.snmp[snmpInASNParseErrs]++;
        return false;
    }
    // The digest covers the whole datagram with zeros in its own place. The parts before and after
    // it are kept so that authentic() can put zeros between them without changing the datagram.
    message->before_digest = upTo(datagram, message->digest.data());
    message->after_digest = datagram.subspan(message->before_digest.size() + message->digest.size());
    return true;
}

void Version3::receive(Request& request, Bytes datagram) {
    SecureMessage message;
    if (!SecureMessage::parse(engine, datagram, &message)) return;
    Packet& packet = request.packet;
    packet.message_id = message.id;
    packet.reportable = message.reportable;
    packet.security_model = model_usm;
    packet.security_level = message.level;
    packet.security_name = message.user;
    // An unencrypted message can be opened without keys. The result is not needed here: serve()
    // checks the PDU again and counts a damaged one.
    if (message.level != auth_priv)
        open(request, {}, message); // for the type, which the address check wants to know

    // Who is asked is the authority on keys and time. Only an answer comes with another engine's name.
    bool ours = std::ranges::equal(message.engine_id, engineId());
    // A reportable message with a foreign or empty engine ID goes on to admit(), whose report
    // carries our ID. That is how a manager discovers it.
    if (!ours && !message.reportable) return notifier_.receiveAnswer(request, message);
    packet.authoritative_engine_id = engineId();
    // A refusal by address is silent. It comes before admit(), so no report is sent and no counter
    // of the user model changes.
    if (request.hooks.snmpIoAddressValidate(&packet, request.source, request.local) != 0) return;
    if (!admit(request, message)) return;
    // Of an encrypted message the kind is only known now.
    if (message.level == auth_priv &&
        request.hooks.snmpIoAddressValidate(&packet, request.source, request.local) != 0)
        return;
    serve(request, message);
}

bool Version3::authentic(const SecurityState& state, const SecureMessage& message) const {
    static constexpr uint8_t zeros[digest_size] = {};
    uint8_t digest[digest_size];
    // The length is the sender's choice, and the comparison below reads digest_size bytes.
    if (message.digest.size() != digest_size) return false;
    messageDigest(state.auth_protocol, state.auth_key.get(),
                  {message.before_digest, zeros, message.after_digest}, digest);
    return sameDigest(digest, message.digest.data());
}

// The checks of RFC 3414, 3.2, in its order. False when the message is refused, with a report where one is due.
bool Version3::admit(Request& request, SecureMessage& message) {
    // Refusals go out unsigned unless a level is given, since until the digest is verified there
    // is nobody to share a key with.
    auto refuse = [&](UsmStats reason, uint8_t level = no_auth) {
        answerProblem(request, level, usm_stats, reason, engine.counters.usm[reason]);
        return false;
    };
    // The state lives in the request's arena because the packet keeps a pointer to it until the
    // answer is written, long after this function has returned.
    SecurityState* state = request.arena.make<SecurityState>(1);
    if (!state) return false;
    if (!std::ranges::equal(message.engine_id, engineId())) return refuse(usmStatsUnknownEngineIDs);
    if (!ownState(message.user, state)) return refuse(usmStatsUnknownUserNames);
    // The user must have a protocol for what the message claims. A user without authentication who
    // sends a signed message ends here, before any digest is computed.
    if ((message.level >= auth_no_priv && state->auth_protocol == auth_none) ||
        (message.level == auth_priv && !privacy(state->priv_protocol)))
        return refuse(usmStatsUnsupportedSecLevels);
    request.packet.security = state;
    if (message.level == no_auth) return true;
    // Time and encryption are looked at only after this, when boots and time are known to come
    // from a holder of the key.
    if (!authentic(*state, message)) return refuse(usmStatsWrongDigests);

    uint32_t now = engineTime(), then = static_cast<uint32_t>(message.time);
    // The smaller number is subtracted from the larger, because an unsigned difference would wrap:
    // now 100 and then 160 give 60, not four billion.
    bool in_time = (now > then ? now - then : then - now) <= time_window;
    // The boots must be equal, not merely close, and an engine whose count has reached its end
    // accepts nothing more. This report is signed, so that the manager can believe the boots and
    // time in it and set its clock by them.
    if (static_cast<uint32_t>(message.boots) != boots_ || boots_ >= last_boots || !in_time)
        return refuse(usmStatsNotInTimeWindows, auth_no_priv);
    state->boots = boots_;
    state->time = then;
    if (message.level == auth_priv && !open(request, *state, message)) return refuse(usmStatsDecryptionErrors);
    return true;
}

bool Version3::open(Request& request, const SecurityState& state, SecureMessage& message) {
    Bytes scoped = message.scoped;
    if (message.level == auth_priv) {
        Bytes encrypted = Reader(scoped).element(tag_octets);
        const Privacy* way = privacy(state.priv_protocol);
        // The plain text must outlast this call, since the context name and the PDU point into it
        // until the request is served.
        uint8_t* plain = static_cast<uint8_t*>(request.arena.allocate(encrypted.size()));
        // The size is checked before decode() is given the bare pointer.
        if (!plain || !way || message.privacy_parameters.size() != privacy_parameters_size) return false;
        if (!way->decode(state.priv_key.bytes, static_cast<uint32_t>(message.boots),
                         static_cast<uint32_t>(message.time), encrypted, plain,
                         message.privacy_parameters.data()))
            return false;
        scoped = {plain, encrypted.size()};
    }
    Packet& packet = request.packet;
    Reader fields = Reader(scoped).open(tag_sequence);
    packet.context_engine_id = fields.element(tag_octets);
    packet.context_name = fields.element(tag_octets);
    // The tag is read ahead and then used to open the PDU, so any kind is accepted here. serve()
    // decides which kinds are answered.
    packet.type = fields.nextTag();
    message.pdu = fields.open(packet.type);
    // The ID is read through a copy, which leaves message.pdu at its beginning for
    // request.decode().
    packet.request_id = Reader(message.pdu).integer();
    return !message.pdu.failed();
}

void Version3::serve(Request& request, SecureMessage& message) {
    Packet& packet = request.packet;
    bool asks = packet.type == pdu_get || packet.type == pdu_get_next || packet.type == pdu_get_bulk ||
                packet.type == pdu_set;
    // Only the kinds that this agent answers are decoded. Others merely need an intact PDU to get
    // their report.
    if (message.pdu.failed() || (asks && !request.decode(message.pdu))) {
        engine.counters.snmp[snmpInASNParseErrs]++;
        return;
    }
    // Informs, and requests for the context of another engine, are reported as having no handler.
    // A trap is counted too, but as it is not reportable nothing is sent.
    if (!asks || !std::ranges::equal(packet.context_engine_id, engineId()))
        return answerProblem(request, message.level, mpd_stats, snmpUnknownPDUHandlers,
                             engine.counters.mpd[snmpUnknownPDUHandlers]);
    bool known = packet.context_name.empty() ||
                 std::ranges::any_of(contexts(), [&](const Name& name) { return name == packet.context_name; });
    if (!known)
        return answerProblem(request, message.level, target_stats, snmpUnknownContexts,
                             engine.counters.target[snmpUnknownContexts]);

    // The cast is harmless because parse() refuses limits below 484, negative ones included.
    request.message_limit = static_cast<size_t>(message.largest_answer);
    AccessRow access;
    bool allowed = findAccess(packet, &access);
    request.read_view = access.read_view;
    request.write_view = access.write_view;
    // A SET needs a write view and the other kinds a read view. The refusal is an ordinary
    // response with an error status, not a report.
    if (!allowed || (packet.type == pdu_set ? access.write_view : access.read_view).empty())
        return request.refuse(authorization_error);
    request.serve();
}

// --- access

bool Version3::ownState(Bytes user, SecurityState* state) const {
    UserRow row;
    // The table can hold users of other engines, so the name alone does not decide.
    auto wanted = [&](const UserRow& other) { return other.name == user && other.engine_id == engineId(); };
    if (!tables.users.findActive(wanted, &row)) return false;
    *state = {row.auth_protocol, row.priv_protocol, row.auth_key, row.priv_key, boots_, engineTime()};
    return true;
}

// Of several rows that fit, the more particular one counts: its model, then its context, then its level (RFC 3415).
bool Version3::findAccess(const Packet& packet, AccessRow* access) const {
    GroupRow group;
    auto member = [&](const GroupRow& row) {
        // The group depends on the model as well as on the name: the same name under another model
        // may belong elsewhere.
        return row.security_model == packet.security_model && row.security_name == packet.security_name;
    };
    if (!tables.groups.findActive(member, &group)) return false;
    auto rank = [&](const AccessRow& row) {
        bool exact = row.context == packet.context_name;
        // Each criterion has bits above those of the next: level, length from bit 4, exact context
        // from bit 12, model from bit 16. A row for the user-based model with prefix "t" and level
        // 1 gets 65536 + 16 + 1 = 65553. It beats one for any model with prefix "to" and level 3,
        // which gets 32 + 3 = 35.
        return ((row.security_model != any_model) << 16) + (exact << 12) + (row.context.length << 4) +
               row.security_level;
    };
    bool found = false;
    tables.access.forEach([&](const AccessRow& row) {
        // The length is compared first, because taking more octets than the name has is undefined.
        // An empty prefix starts any name.
        bool starts = packet.context_name.size() >= row.context.length &&
                      row.context == packet.context_name.first(row.context.length);
        // The level of a row is the least it asks for, so a message with more security fits as
        // well.
        bool fits = row.group == group.group &&
                    (row.security_model == any_model || row.security_model == packet.security_model) &&
                    row.security_level <= packet.security_level &&
                    (row.context_match == match_prefix ? starts : row.context == packet.context_name);
        // Of two rows with equal rank the one met first stays.
        if (!fits || (found && rank(row) <= rank(*access))) return;
        *access = row;
        found = true;
    });
    return found;
}

void Version3::setDone(Packet& packet) {
    // Each table has one bit, at the position of its TableId. The shift binds more tightly than
    // the mask.
    auto changed = [&](TableId table) { return packet.changed_tables >> static_cast<int>(table) & 1; };
    // Destroyed rows stayed in their places until nothing could call them back any more.
    auto clear = [&](TableId id, auto& table, auto leave) {
        // A table that the request did not touch is neither cleared nor announced.
        if (!changed(id)) return;
        table.clearDestroyed(leave);
        hooks.tableChanged(id);
    };
    auto nothing = [](const auto&) {};
    clear(TableId::views, engine.views, nothing);
    clear(TableId::access, tables.access, nothing);
    clear(TableId::groups, tables.groups, nothing);
    // Users differ from the other rows: the hook hears of each one that leaves, as in
    // removeUser().
    clear(TableId::users, tables.users, [&](const UserRow& user) { hooks.SNMP_User_Deinstall(user); });
    clear(TableId::notify, tables.notify, nothing);
    clear(TableId::target_addresses, tables.target_addresses, nothing);
    clear(TableId::target_parameters, tables.target_parameters, nothing);
    clear(TableId::filters, tables.filters, nothing);
    clear(TableId::filter_profiles, tables.filter_profiles, nothing);
}

// --- sending

bool Version3::encrypt(Writer& out, const SecurityState& state, uint8_t* parameters) {
    const Privacy* way = privacy(state.priv_protocol);
    if (!way) return false;
    // The cipher may need more room than the plain text has, as DES does when it fills up its last
    // block.
    size_t size = way->size(out.size());
    uint8_t* encrypted = static_cast<uint8_t*>(engine.hooks.snmpdMemoryAlloc(size));
    if (!encrypted) return false;
    // Fetching and counting up is one atomic step, so two messages that are written at once do not
    // get the same salt.
    uint64_t salt = salt_++;
    // The salt is stored with its highest byte first: 258 ends in the bytes 1 and 2, after zeros.
    for (size_t i = privacy_parameters_size; i-- > 0; salt >>= 8)
        parameters[i] = static_cast<uint8_t>(salt);
    bool done = way->encode(state.priv_key.bytes, state.boots, state.time, out.bytes(), encrypted, parameters);
    // The cipher text is in its own buffer by now, so the plain text can be cleared and replaced
    // by one octet string.
    out.clear();
    out.octets({encrypted, size});
    // The buffer is given back whether or not encode() succeeded, which is why its result is kept
    // until the end.
    engine.hooks.snmpdMemoryFree(encrypted);
    return done;
}

bool Version3::write(Writer& out, const Packet& packet) {
    SecurityState state;
    bool ours = std::ranges::equal(packet.authoritative_engine_id, engineId());
    // An answer uses the keys that admit() found. Other messages look them up: among our users
    // when this engine is the authority, otherwise with the notifier, which knows the receiver.
    if (packet.security)
        state = *packet.security;
    else if (packet.security_level > no_auth &&
             !(ours ? ownState(packet.security_name, &state)
                    : notifier_.remoteState(packet.authoritative_engine_id, packet.security_name, &state)))
        return false;
    // As the authority we state our present boots and time, also in an answer. For a foreign
    // engine the values that came with its state must remain.
    if (ours) {
        state.boots = boots_;
        state.time = engineTime();
    }

    // The Writer fills its buffer from the back, so the PDU is already there and the fields follow
    // last one first. wrap() encloses what was written since the given size, and 0 stands for
    // everything.
    out.octets(packet.context_name);
    out.octets(packet.context_engine_id);
    out.wrap(tag_sequence, 0);
    uint8_t parameters[privacy_parameters_size];
    bool encrypted = packet.security_level == auth_priv, signed_ = packet.security_level >= auth_no_priv;
    // The scoped PDU must be complete here, because encrypt() replaces the whole content of the
    // Writer.
    if (encrypted && !encrypt(out, state, parameters)) return false;

    static constexpr uint8_t zeros[digest_size] = {};
    size_t before = out.size();
    out.octets(encrypted ? Bytes(parameters) : Bytes());
    size_t before_digest = out.size();
    // Zeros hold the place of the digest, as it must be computed over a message that has zeros
    // there.
    out.raw(signed_ ? Bytes(zeros) : Bytes());
    // This is the first byte of the zeros. The address stays valid because later fields are
    // written in front of it.
    uint8_t* digest = out.at();
    out.wrap(tag_octets, before_digest);
    out.octets(packet.security_name);
    out.integer(static_cast<int32_t>(state.time));
    out.integer(static_cast<int32_t>(state.boots));
    out.octets(packet.authoritative_engine_id);
    out.wrap(tag_sequence, before);
    out.wrap(tag_octets, before);

    before = out.size();
    // Only kinds that expect an answer ask for reports. Otherwise two engines could go on
    // reporting to each other.
    bool asks = packet.type != pdu_response && packet.type != pdu_report && packet.type != pdu_trap;
    const uint8_t flags = static_cast<uint8_t>((signed_ ? flag_auth : 0) | (encrypted ? flag_priv : 0) |
                                               (asks ? flag_reportable : 0));
    out.integer(model_usm);
    out.octets({&flags, 1});
    out.integer(largest_message);
    out.integer(packet.message_id);
    out.wrap(tag_sequence, before);
    out.integer(version_3);
    out.wrap(tag_sequence, 0);
    // After an overflow the place of the digest may not be in the buffer, so nothing is signed.
    if (out.failed()) return false;
    // This must come last, since the digest covers everything from the version on. It is written
    // over its zeros.
    if (signed_) messageDigest(state.auth_protocol, state.auth_key.get(), {out.bytes()}, digest);
    return true;
}

} // namespace snmp
