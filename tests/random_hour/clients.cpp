#include "tests/random_hour/clients.h"

#include "platform/task.h"
#include "tests/support/network/test_client.h"

namespace vireo {

namespace {

class Client {
public:
    Client(Crowd& crowd, uint32_t seed) : crowd_(crowd), random_(seed) {}
    void run();

private:
    using Behaviour = void (Client::*)(TestClient&, const std::string& job);
    static const struct Habit {
        int weight;
        Behaviour behaviour;
    } habits[];

    uint32_t upTo(uint32_t most) { return random_() % (most + 1); }
    void pause(uint32_t most_ticks) { taskDelay(static_cast<int>(upTo(most_ticks))); }
    bool send(TestClient& client, const std::string& job, size_t length);

    void printWhole(TestClient& client, const std::string& job);
    void printAndGo(TestClient& client, const std::string& job);
    void giveUp(TestClient& client, const std::string& job);
    void breakOff(TestClient& client, const std::string& job);
    void fallSilent(TestClient& client, const std::string& job);
    void look(TestClient&, const std::string&) {}
    void ask(TestClient& client, const std::string& job);
    void askAndNotListen(TestClient& client, const std::string& job);

    Crowd& crowd_;
    std::mt19937 random_;
    uint32_t number_ = 0;
};

const Client::Habit Client::habits[] = {
    {60, &Client::printWhole}, {8, &Client::printAndGo}, {5, &Client::giveUp}, {8, &Client::breakOff},
    {2, &Client::fallSilent},  {5, &Client::look},       {10, &Client::ask},   {2, &Client::askAndNotListen},
};

// In pieces, as programs write; now and then the client has to think.
bool Client::send(TestClient& client, const std::string& job, size_t length) {
    for (size_t sent = 0; sent < length;) {
        const size_t piece = std::min<size_t>(1 + upTo(1 << upTo(18)), length - sent);
        if (!client.send({job.data() + sent, piece})) return false;
        sent += piece;
        if (upTo(9) == 0) pause(500);
    }
    return true;
}

void Client::printWhole(TestClient& client, const std::string& job) {
    if (!send(client, job, job.size())) return;
    client.end();
    client.answer();
    if (client.wasReset()) return;
    crowd_.ledger.accepted[number_] = true;
    ++crowd_.ledger.clients_served;
}

void Client::printAndGo(TestClient& client, const std::string& job) {
    send(client, job, job.size());
}

void Client::giveUp(TestClient& client, const std::string& job) {
    send(client, job, upTo(static_cast<uint32_t>(job.size())));
}

void Client::breakOff(TestClient& client, const std::string& job) {
    send(client, job, upTo(static_cast<uint32_t>(job.size())));
    client.reset();
}

void Client::fallSilent(TestClient& client, const std::string& job) {
    send(client, job, upTo(static_cast<uint32_t>(job.size())));
    client.answer();
}

void Client::ask(TestClient& client, const std::string&) {
    const std::string question = "@PJL ECHO " + std::to_string(number_) + "\r\n";
    client.send("\x1B%-12345X" + question + "\x1B%-12345X");
    client.end();
    const std::string answer = client.answer();
    if (!client.wasReset() && answer != question + "\f") {
        std::snprintf(crowd_.ledger.failure, sizeof crowd_.ledger.failure,
                      "question %u was answered with \"%s\"", number_, answer.c_str());
    }
}

void Client::askAndNotListen(TestClient& client, const std::string&) {
    std::string questions = "\x1B%-12345X";
    for (int i = 0; i < 20'000; ++i)
        questions += "@PJL ECHO does anybody hear me?\r\n";
    client.send(questions);
    pause(200'000);
}

void Client::run() {
    int all = 0;
    for (const Habit& habit : habits)
        all += habit.weight;
    while (!crowd_.stops) {
        pause(2000);
        number_ = ++crowd_.ledger.last_job;
        TestClient client(upTo(9) ? 9100 : 3000);
        if (!client.connected()) continue;
        int chosen = static_cast<int>(upTo(static_cast<uint32_t>(all - 1)));
        const Habit* habit = habits;
        while ((chosen -= habit->weight) >= 0)
            ++habit;
        (this->*habit->behaviour)(client, jobText(number_));
    }
    --crowd_.present;
}

} // namespace

void startClients(Crowd& crowd, int count, uint32_t seed) {
    for (int i = 0; i < count; ++i) {
        ++crowd.present;
        taskSpawn(
            "client", 150, 0, 0x8000, +[](Crowd* whose, uint32_t own_seed) { Client(*whose, own_seed).run(); },
            &crowd, seed + static_cast<uint32_t>(i));
    }
}

} // namespace vireo
