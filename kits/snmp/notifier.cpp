/*
 * Chooses the targets of a notification and hands each of them a packet through the caller's
 * routines. Traps, and all messages of version 1 and 2c, go out at once; a version 3 inform is
 * first copied into a block, and waits while its receiver is asked for its engine id and, when
 * secured, its time. One task owns an Inform at a time: advance, ask, send, giveUp and learn take
 * it over, so a caller must not touch it afterwards. The waiting list, the known engines and the
 * recent message ids are shared between tasks and used under the Guard, while routines and hooks
 * run outside it.
 */
#include "kits/snmp/notifier.h"

#include "kits/snmp/secure_message.h"

#include <cstdio>

namespace snmp {

namespace {

constexpr size_t most_waiting = 13;
constexpr uint32_t remembered = 3600; // seconds without use
constexpr size_t shortest_engine_id = 5;
constexpr uint32_t most_answers = 4; // it takes two, and two more when the receiver has been replaced
constexpr size_t trap_oid_place = 1; // among the bindings, after sysUpTime.0

} // namespace

// Holds copies of the rows, context and bindings, because the answer comes long after notify has
// returned. A binding that could not be copied shows in list.complete().
struct Notifier::Inform {
    Inform(const TargetAddressRow& target, const TargetParametersRow& parameters, Bytes context,
           const BindingList& copied, NotifyRoutines routines)
        : target(target), parameters(parameters), context(context), list(copied.engine), routines(routines) {
        for (const Binding& binding : copied.bindings())
            list.add(binding.name, binding.value);
    }

    Inform* next = nullptr;
    TargetAddressRow target;
    TargetParametersRow parameters;
    Name context;
    BindingList list;
    NotifyRoutines routines;
    int32_t request_id = 0;
    int32_t question = 0; // the message that asked the receiver
    // Tells the two questions apart: true for the engine id, false for the time.
    bool asked_name = false;
    uint32_t asked = 0, questions = 0; // without an answer
    // Unlike questions, this is not set back by an answer, so it bounds the whole exchange.
    uint32_t answers = 0;
};

Notifier::Notifier(Version3& version3)
    : version3_(version3), engine_(version3.engine), hooks_(version3.engine.hooks) {
    uint32_t start;
    hooks_.randomBytes(reinterpret_cast<uint8_t*>(&start), sizeof start);
    // The start lies below 2^30, so the ids are positive and at least 2^30 more can follow before
    // the type's limit.
    next_id_ = static_cast<int32_t>(start >> 2);
}

Notifier::~Notifier() {
    // Informs that still wait are dropped without a log entry or a call of the failed routine.
    while (Inform* inform = take([](const Inform&) { return true; }))
        destroy(inform);
}

// --- to whom

int Notifier::notify(Bytes notify_name, Bytes context, const BindingList& list, NotifyRoutines routines) {
    SecurityTables& tables = version3_.tables;
    NotifyRow row;
    // Later steps read the binding at trap_oid_place unasked, so at least two are required here.
    if (!list.complete() || list.bindings().size() <= trap_oid_place) return -1;
    if (!tables.notify.findActive([&](const NotifyRow& other) { return other.name == notify_name; }, &row))
        return -1;
    uint8_t type = row.type == notify_inform ? pdu_inform : pdu_trap;
    TargetAddressRow target;
    // The walk works on a copy of each row and goes on from its index, since sendTo calls out to
    // routines on the way. That no target fits is not an error: the result is still 0.
    for (bool more = tables.target_addresses.first(&target); more;
         more = tables.target_addresses.next(target.index(), &target)) {
        TargetParametersRow parameters;
        auto wanted = [&](const TargetParametersRow& other) { return other.name == target.parameters; };
        if (target.status != row_active || !target.hasTag(row.tag.get()) ||
            !tables.target_parameters.findActive(wanted, &parameters))
            continue;
        if (passesFilter(parameters, list) && mayReceive(parameters, context, list))
            sendTo(target, parameters, type, context, list, routines);
    }
    return 0;
}

// The filter must include the notification, and exclude none of its objects.
bool Notifier::passesFilter(const TargetParametersRow& parameters, const BindingList& list) const {
    FilterProfileRow profile;
    auto wanted = [&](const FilterProfileRow& other) { return other.parameters == parameters.name; };
    // Parameters without an active profile have no filter, and everything passes.
    if (!version3_.tables.filter_profiles.findActive(wanted, &profile)) return true;
    auto type = [&](Oid name) {
        return familyType(version3_.tables.filters, name,
                          [&](const FilterRow& row) { return row.profile == profile.profile; });
    };
    // The notification's own OID must be included, so one that no filter row covers fails. The
    // objects after it need merely not be excluded, so an uncovered object passes.
    if (type(list.bindings()[trap_oid_place].value.oid) != included) return false;
    return std::ranges::none_of(list.bindings().subspan(trap_oid_place + 1),
                                [&](const Binding& binding) { return type(binding.name) == excluded; });
}

bool Notifier::mayReceive(const TargetParametersRow& parameters, Bytes context, const BindingList& list) const {
    // A packet made up from the receiver's security data lets findAccess be asked as it is for a
    // request.
    Packet packet;
    packet.security_model = parameters.security_model;
    packet.security_level = parameters.security_level;
    packet.security_name = parameters.security_name.get();
    packet.context_name = context;
    AccessRow access;
    if (!version3_.findAccess(packet, &access)) return false;
    auto shows = [&](Oid name) { return viewShows(engine_.views, access.notify_view.get(), name); };
    // One binding outside the notify view withholds the whole notification; it is not sent with
    // that binding left out. sysUpTime.0 and snmpTrapOID.0 count as well.
    return shows(list.bindings()[trap_oid_place].value.oid) &&
           std::ranges::all_of(list.bindings(), [&](const Binding& binding) { return shows(binding.name); });
}

void Notifier::sendTo(const TargetAddressRow& target, const TargetParametersRow& parameters, uint8_t type,
                      Bytes context, const BindingList& list, NotifyRoutines routines) {
    if (parameters.message_model == version_3 && type == pdu_inform) {
        void* block = hooks_.snmpdMemoryAlloc(sizeof(Inform));
        if (!block) return hooks_.snmpdLog(LogLevel::error, "No inform: no memory");
        Inform* inform = new (block) Inform(target, parameters, context, list, routines);
        inform->request_id = next_id_++;
        return inform->list.complete() ? advance(inform) : giveUp(inform, "no memory");
    }
    Packet packet;
    packet.engine = &engine_;
    packet.version = parameters.message_model;
    packet.type = type;
    packet.request_id = packet.message_id = next_id_++;
    // One name serves both ways: as the community in version 1 and 2c, as the user in version 3.
    packet.community = packet.security_name = parameters.security_name.get();
    packet.security_model = parameters.security_model;
    packet.security_level = parameters.security_level;
    // For a trap the sender is the authoritative engine, so our own id is used and nothing has to
    // be asked.
    packet.authoritative_engine_id = packet.context_engine_id = version3_.engineId();
    packet.context_name = context;
    packet.bindings = list.bindings().data();
    packet.binding_count = list.bindings().size();
    engine_.counters.snmp[snmpOutTraps]++;
    // The packet points into the list and the rows on this stack, so it is good for the length of
    // this call.
    routines.complete(&packet, target.address.get(), domainOid(target.domain));
}

// --- informs, whose receivers must be known

void Notifier::advance(Inform* inform) {
    RemoteEngine remote;
    // Picks the next step from what is known by now. An unknown receiver is asked for its engine
    // id, a known one without a time for its time when the inform is secured, and otherwise the
    // inform is sent. Each answer leads back here.
    bool known = findAt(inform->target, &remote), secured = inform->parameters.security_level > no_auth;
    SecurityState state;
    if (known && secured && !remoteState(remote.id.get(), inform->parameters.security_name.get(), &state))
        return giveUp(inform, "the user's pass phrases are not known any more");
    if (known && (!secured || remote.synchronized)) return send(inform, remote);
    ask(inform, known ? &remote : nullptr);
}

// Without a name the receiver answers with its own; with a time that cannot be right, with the right one.
void Notifier::ask(Inform* inform, const RemoteEngine* remote) {
    Packet question;
    question.engine = &engine_;
    question.version = version_3;
    question.type = pdu_get;
    question.message_id = question.request_id = next_id_++;
    // A copy, because the question is handed over after the inform has joined the list, when
    // another task may already have destroyed it.
    Name user = inform->parameters.security_name;
    if (remote) {
        question.authoritative_engine_id = question.context_engine_id = remote->id.get();
        question.security_name = user.get();
        // Authentication is enough to learn the time, even when the inform itself will be
        // encrypted.
        question.security_level = auth_no_priv;
    }
    // Set before the inform joins the list, because take compares these fields as soon as it is
    // there.
    inform->question = question.message_id;
    inform->asked_name = !remote;
    inform->asked = hooks_.secondsSinceStart();
    inform->questions++;
    // Once it waits, another task may take it.
    Octets<18> address = inform->target.address;
    uint8_t domain = inform->target.domain;
    NotifyRoutines routines = inform->routines;
    {
        Guard guard(hooks_);
        if (waiting_count_ < most_waiting) {
            inform->next = waiting_;
            waiting_ = inform;
            waiting_count_++;
            // Null means that the list has it now. When the list was full, the inform is still
            // ours and is given up below.
            inform = nullptr;
        }
    }
    if (inform) return giveUp(inform, "too many informs wait");
    // Sent after the inform is in the list; the other way round, a quick answer would find nobody
    // waiting for it.
    routines.complete(&question, address.get(), domainOid(domain));
}

void Notifier::send(Inform* inform, const RemoteEngine& remote) {
    Packet packet;
    packet.engine = &engine_;
    packet.version = version_3;
    packet.type = pdu_inform;
    // The request id stays the one given in sendTo, while the message gets a fresh id, by which
    // receiveAnswer finds its entry in sent_.
    packet.request_id = inform->request_id;
    packet.message_id = next_id_++;
    packet.security_name = inform->parameters.security_name.get();
    packet.security_model = model_usm;
    packet.security_level = inform->parameters.security_level;
    // For an inform the receiver is the authoritative engine, so its id goes here, while the
    // context remains ours.
    packet.authoritative_engine_id = remote.id.get();
    packet.context_engine_id = version3_.engineId();
    packet.context_name = inform->context.get();
    packet.bindings = inform->list.bindings().data();
    packet.binding_count = inform->list.bindings().size();
    {
        Guard guard(hooks_);
        // A ring, so the newest entry replaces the oldest, and an answer to a replaced one is
        // ignored. It is filled before the message leaves, as the answer may come at once.
        sent_[next_sent_++ % std::size(sent_)] = {packet.message_id, inform->parameters.security_level,
                                                  remote.id};
    }
    engine_.counters.snmp[snmpOutTraps]++;
    inform->routines.complete(&packet, inform->target.address.get(), domainOid(inform->target.domain));
    destroy(inform);
}

void Notifier::giveUp(Inform* inform, const char* reason) {
    char line[160];
    Bytes name = inform->target.name.get();
    // The name has no terminating zero, hence the explicit length. A long line is cut to fit.
    snprintf(line, sizeof line, "No inform to target %.*s: %s", static_cast<int>(name.size()), name.data(),
             reason);
    hooks_.snmpdLog(LogLevel::error, line);
    if (inform->routines.failed) {
        // The failed routine gets no bindings, just the request id to recognise the inform by.
        Packet packet;
        packet.engine = &engine_;
        packet.version = version_3;
        packet.type = pdu_inform;
        packet.request_id = inform->request_id;
        inform->routines.failed(&packet, inform->target.address.get(), domainOid(inform->target.domain));
    }
    destroy(inform);
}

void Notifier::destroy(Inform* inform) {
    inform->~Inform();
    hooks_.snmpdMemoryFree(inform);
}

// Unlinks the first inform that fits and makes the caller its owner; of two tasks after the same
// one, the second gets null. The test runs with the lock held, so it must not call a hook.
template<class Wanted>
Notifier::Inform* Notifier::take(Wanted wanted) {
    Guard guard(hooks_);
    for (Inform** link = &waiting_; *link; link = &(*link)->next) {
        Inform* inform = *link;
        if (!wanted(*inform)) continue;
        *link = inform->next;
        waiting_count_--;
        return inform;
    }
    return nullptr;
}

void Notifier::secondPassed() {
    uint32_t now = hooks_.secondsSinceStart();
    // The timeout is in hundredths of a second: 1500 gives 15, and the inform is late once 16
    // whole seconds are counted.
    auto late = [&](const Inform& inform) { return now - inform.asked > inform.target.timeout / 100; };
    // With 3 retries a silent receiver gets four questions: the count is 1 after the first, and
    // giving up needs a count of 4.
    while (Inform* inform = take(late))
        inform->questions > inform->target.retries ? giveUp(inform, "no answer") : advance(inform);
    Guard guard(hooks_);
    // A domain of 0 marks a free place, which is what a fresh RemoteEngine leaves here.
    for (RemoteEngine& remote : remotes_)
        if (remote.domain && now - remote.used > remembered) remote = RemoteEngine();
}

// --- answers

void Notifier::receiveAnswer(Request& request, SecureMessage& message) {
    // Answers to questions come first, matched by message id. Taking the inform out of the list
    // means that a second copy of the answer does not find it.
    if (Inform* inform = take([&](const Inform& each) { return each.question == message.id; }))
        return learn(message, inform);

    // Copied out under the lock. Its level stays 0 when no entry has that message id.
    Sent question;
    {
        Guard guard(hooks_);
        for (const Sent& sent : sent_)
            if (sent.message_id == message.id) question = sent;
    }
    if (question.level == 0) return; // to nothing that we sent
    SecurityState state;
    bool trusted = message.level == no_auth || (remoteState(message.engine_id, message.user, &state) &&
                                                version3_.authentic(state, message));
    // Decryption waits for the authentication check, and comes before the PDU is looked at.
    if (trusted && message.level == auth_priv) trusted = version3_.open(request, state, message);
    if (!trusted || message.pdu.failed()) return;
    // A receiver that has restarted, or been replaced, reports it: the next inform begins with the questions.
    if (request.packet.type == pdu_report) return forget(question.engine_id.get());
    // The response must have the level the inform was sent with; one without authentication does
    // not confirm an authenticated inform.
    if (request.packet.type != pdu_response || message.level != question.level) return;
    if (hooks_.snmpIoAddressValidate(&request.packet, request.source, request.local) != 0) return;
    if (request.decode(message.pdu)) request.answered();
}

void Notifier::learn(SecureMessage& message, Inform* inform) {
    if (++inform->answers > most_answers) return giveUp(inform, "its answers lead nowhere");
    // The receiver is alive, so its retries begin anew.
    inform->questions = 0;
    RemoteEngine remote;
    bool known = findAt(inform->target, &remote);
    // The engine id was stored while this answer was on its way, so there is nothing left to take
    // from it.
    if (known && inform->asked_name) return advance(inform); // another inform was quicker
    if (!known) {
        if (message.engine_id.size() < shortest_engine_id) return giveUp(inform, "its answer names no engine");
        remote.domain = inform->target.domain;
        remote.address = inform->target.address;
        remote.id.set(message.engine_id);
        remote.used = hooks_.secondsSinceStart();
        keep(remote);
        // The engine is known now, so this leads to the inform itself without security, and to the
        // question for the time with it.
        return advance(inform);
    }
    if (!(remote.id == message.engine_id)) { // another device has that address now
        forget(remote.id.get());
        return advance(inform);
    }
    SecurityState state;
    // The time is accepted only from a message authenticated with this user's key, since later
    // messages to this engine are built on it.
    bool trusted = message.level >= auth_no_priv && remoteState(message.engine_id, message.user, &state) &&
                   version3_.authentic(state, message);
    if (!trusted) return giveUp(inform, "it does not know the user, or has another key");
    remote.synchronized = true;
    remote.boots = static_cast<uint32_t>(message.boots);
    remote.time = static_cast<uint32_t>(message.time);
    // Our own clock at this moment, from which remoteState works out the receiver's time later.
    remote.read = hooks_.secondsSinceStart();
    keep(remote);
    advance(inform);
}

// Makes the keys and clock for talking to one engine as one user. It is false when the user is not
// active or a master key it needs is missing: a key localized for one engine does not fit another,
// so it has to be derived anew from the master.
bool Notifier::remoteState(Bytes engine_id, Bytes user, SecurityState* state) const {
    UserRow row;
    if (!version3_.tables.users.findActive([&](const UserRow& other) { return other.name == user; }, &row))
        return false;
    if (row.auth_protocol != auth_none && row.auth_master.empty()) return false;
    if (row.priv_protocol != priv_none && row.priv_master.empty()) return false;
    *state = SecurityState();
    state->auth_protocol = row.auth_protocol;
    state->priv_protocol = row.priv_protocol;
    uint8_t key[longest_key];
    if (row.auth_protocol != auth_none) {
        localizeKey(row.auth_protocol, row.auth_master.get(), engine_id, key);
        state->auth_key.set({key, keySize(row.auth_protocol)});
    }
    if (row.priv_protocol != priv_none) {
        // The privacy key is localized with the authentication protocol's hash too, and then cut
        // to the size the cipher takes.
        localizeKey(row.auth_protocol, row.priv_master.get(), engine_id, key);
        state->priv_key.set({key, priv_key_size});
    }
    // Read before the Guard, under which no other hook may run.
    uint32_t now = hooks_.secondsSinceStart();
    Guard guard(hooks_);
    for (const RemoteEngine& remote : remotes_) {
        if (!remote.domain || !(remote.id == engine_id) || !remote.synchronized) continue;
        state->boots = remote.boots;
        // A time of 1000 read at our second 50 has become 1030 at our second 80. Without a
        // synchronized entry, boots and time keep their initial values and the result is still
        // true.
        state->time = remote.time + now - remote.read;
    }
    return true;
}

bool Notifier::findAt(const TargetAddressRow& target, RemoteEngine* remote) {
    uint32_t now = hooks_.secondsSinceStart();
    Guard guard(hooks_);
    for (RemoteEngine& each : remotes_) {
        if (each.domain != target.domain || !(each.address == target.address)) continue;
        // Looking an engine up counts as use and puts off its removal. The caller gets a copy,
        // which stays valid after the lock is released.
        each.used = now;
        *remote = each;
        return true;
    }
    return false;
}

void Notifier::keep(const RemoteEngine& remote) {
    Guard guard(hooks_);
    auto same = [&](const RemoteEngine& each) {
        return each.domain == remote.domain && each.address == remote.address;
    };
    // An entry with the same address is replaced first, so two informs that learn the same
    // receiver do not fill two places. Then a free place is taken, and at last the one unused for
    // longest.
    RemoteEngine* place = std::ranges::find_if(remotes_, same);
    if (place == std::end(remotes_)) place = std::ranges::find(remotes_, 0, &RemoteEngine::domain);
    if (place == std::end(remotes_)) place = std::ranges::min_element(remotes_, {}, &RemoteEngine::used);
    *place = remote;
}

// Clears all entries with this id, so the next inform there asks for the name again. The id must
// not point into remotes_, or clearing an entry would change what the rest are compared with; both
// callers pass a copy.
void Notifier::forget(Bytes engine_id) {
    Guard guard(hooks_);
    for (RemoteEngine& each : remotes_)
        if (each.id == engine_id) each = RemoteEngine();
}

} // namespace snmp
