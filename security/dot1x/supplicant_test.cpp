#include "security/dot1x/supplicant.h"

#include "security/dot1x/port_guard.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

// What the state machine does, in letters: S start, L logoff, I identity, M method, N nobody asked.
class Machine : public SupplicantHost {
public:
    SupplicantPeriods periods() override { return settings; }
    void sendStart() override { said += 'S'; }
    void sendLogoff() override { said += 'L'; }
    void sendIdentity(uint8_t) override { said += 'I'; }
    void answer(const EapPacket&) override { said += 'M'; }
    void forgetMethods() override {}
    void nobodyAsked() override { said += 'N'; }

    // i, m: requests for the identity and of a method; +, -: success and failure; c: our method is complete; u, d: link up and
    // down; l: log off; numbers: seconds.
    void happens(const std::string& events) {
        for (size_t i = 0; i < events.size(); ++i) {
            switch (events[i]) {
            case 'i':
                supplicant.receive({eap_request, 1, eap_identity, {}});
                break;
            case 'm':
                supplicant.receive({eap_request, 2, eap_peap, {}});
                break;
            case '+':
                supplicant.receive({eap_success, 3, 0, {}});
                break;
            case '-':
                supplicant.receive({eap_failure, 3, 0, {}});
                break;
            case 'c':
                supplicant.methodCompleted();
                break;
            case 'u':
                supplicant.setLoggedOn(true);
                supplicant.enable(true);
                break;
            case 'd':
                supplicant.enable(false);
                break;
            case 'l':
                supplicant.setLoggedOn(false);
                break;
            case 'r':
                supplicant.initialise();
                break;
            default:
                int seconds = 0;
                for (; i < events.size() && isdigit(events[i]); ++i)
                    seconds = seconds * 10 + events[i] - '0';
                --i;
                while (seconds-- > 0)
                    supplicant.second();
            }
        }
    }

    SupplicantPeriods settings;
    std::string said;
    Supplicant supplicant{*this};
};

} // namespace

TEST(Supplicant, FollowsTheStandard) {
    const struct {
        const char *what, *events, *says;
        SupplicantState ends;
        bool authorised;
    } cases[] = {
        {"nothing without a link", "i+5", "", supplicant_disconnected, false},
        {"starts with the link", "u", "S", supplicant_connecting, false},
        {"three starts, then from the beginning, for ever", "u30,30,30,30", "SSSSS", supplicant_connecting,
         false},
        {"the identity", "ui", "SI", supplicant_acquired, false},
        {"asked twice", "uii", "SII", supplicant_acquired, false},
        {"a method", "uimm", "SIMM", supplicant_authenticating, false},
        {"its end", "uimmc+", "SIMM", supplicant_authenticated, true},
        {"a success before the end", "uimm+", "SIMM", supplicant_authenticating, false},
        {"a bare success, on a port that is open for all", "ui+", "SI", supplicant_authenticated, true},
        {"a refusal, and another try a minute later", "uim-59", "SIM", supplicant_held, false},
        {"a refusal, and another try a minute later", "uim-60", "SIMS", supplicant_connecting, false},
        {"asked again in the meantime", "uim-5i", "SIMI", supplicant_acquired, false},
        {"a server that falls silent", "uim29", "SIM", supplicant_authenticating, false},
        {"a server that falls silent", "uim30", "SIMS", supplicant_connecting, false},
        {"a login every hour", "uimc+3600im", "SIMIM", supplicant_authenticating, true},
        {"the next login must succeed itself", "uimc+im+", "SIMIM", supplicant_authenticating, true},
        {"a refusal later", "uimc+im-", "SIMIM", supplicant_held, false},
        {"the link goes", "uimc+d", "SIM", supplicant_disconnected, false},
        {"log off", "uimc+l", "SIML", supplicant_logoff, false},
        {"start anew", "uimc+r", "SIMS", supplicant_connecting, false},
    };
    for (const auto& c : cases) {
        Machine machine;
        std::string events = c.events;
        for (size_t comma; (comma = events.find(',')) != events.npos;) { // seconds that are counted in pieces
            machine.happens(events.substr(0, comma));
            events.erase(0, comma + 1);
        }
        machine.happens(events);
        EXPECT_EQ(machine.said, c.says) << c.what;
        EXPECT_EQ(machine.supplicant.state(), c.ends) << c.what;
        EXPECT_EQ(machine.supplicant.isAuthorised(), c.authorised) << c.what;
    }
}

TEST(Supplicant, MayTakeASilentSwitchForAnOpenOne) {
    Machine machine;
    machine.settings.needs_authentication = false;
    machine.happens("u89");
    EXPECT_FALSE(machine.supplicant.isAuthorised());
    machine.happens("1");
    EXPECT_TRUE(machine.supplicant.isAuthorised());

    Machine told;
    told.happens("u");
    told.supplicant.tellWhenNobodyAsks(true);
    told.happens("9");
    EXPECT_EQ(told.said, "SS");
    told.happens("1");
    EXPECT_EQ(told.said, "SSN");
    EXPECT_EQ(told.supplicant.state(), supplicant_connecting) << "somebody may ask later";
}

namespace {

// O and S: the port opens and shuts; L logs in, F forgets it, X logs off; W and w: the warning comes and goes.
struct Door : PortGuardHost {
    void openPort() override { did += 'O'; }
    void shutPort() override { did += 'S'; }
    void logIn() override { did += 'L'; }
    void logOff() override { did += 'X'; }
    void forgetLogin() override { did += 'F'; }
    void warn(bool on) override { did += on ? 'W' : 'w'; }
    void tellWhenNobodyAsks(bool) override {}
    std::string did;
    PortGuard guard{*this};
};

} // namespace

TEST(PortGuard, OpensForThoseWhoMayCome) {
    using State = PortGuard::State;
    const struct {
        const char* what;
        bool on;
        Dot1xFailure action;
        const char*
            events; // u: link up, guarded; o: open; d: down; a: authorised; f: failed; n: nobody asks; s: switched over
        const char* does;
        State ends;
    } cases[] = {
        {"802.1X is off", false, dot1x_stay_shut, "uo", "Ow", State::open},
        {"a login", true, dot1x_stay_shut, "uao", "WLOw", State::open},
        {"a refusal", true, dot1x_stay_shut, "uf", "WLSW", State::shut},
        {"the echo of the shut port is no new link", true, dot1x_stay_shut, "ufu", "WLSWW", State::shut},
        {"a later success", true, dot1x_stay_shut, "ufao", "WLSWOw", State::open},
        {"a refusal that does not matter", true, dot1x_open_port, "ufo", "WLO", State::open_all_the_same},
        {"nobody asks", true, dot1x_open_port, "uno", "WLO", State::open_all_the_same},
        {"nobody asks, and it matters", true, dot1x_stay_shut, "un", "WL", State::logging_in},
        {"the link goes and comes", true, dot1x_stay_shut, "uaodu", "WLOwFWL", State::logging_in},
        {"another link without the end of the first", true, dot1x_stay_shut, "uaou", "WLOwWL",
         State::logging_in},
        {"switched off after a refusal", true, dot1x_stay_shut, "ufs", "WLSWXwO", State::opening},
        {"switched on", false, dot1x_stay_shut, "uos", "OwSWL", State::logging_in},
        {"switched without a link", false, dot1x_stay_shut, "s", "", State::link_down},
    };
    for (const auto& c : cases) {
        Door door;
        door.guard.setUp(c.on, c.action);
        for (const char event : std::string(c.events)) {
            if (event == 'u') door.guard.linkShut();
            if (event == 'o') door.guard.linkOpen();
            if (event == 'd') door.guard.linkDown();
            if (event == 'a') door.guard.authorised();
            if (event == 'f') door.guard.failed();
            if (event == 'n') door.guard.nobodyAsks();
            if (event == 's') door.guard.settingsChanged(!c.on, c.action);
        }
        EXPECT_EQ(door.did, c.does) << c.what;
        EXPECT_EQ(door.guard.state(), c.ends) << c.what;
    }
}

} // namespace vireo
