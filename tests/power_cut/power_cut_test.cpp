// Kills a card at any moment, some hundred times, and looks at its settings after each new start.

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace {

struct Life {
    long found = -1; // at the start
    std::string text, certificate;
    long last = -1;  // about to be written when the power went
    long stored = 0; // the certificate that was reported as stored
};

// The power goes a little after the card has begun that many changes; or, with `during_start`, a little after it came on.
constexpr int during_start = -1;
Life liveFor(const std::string& folder, int changes, int microseconds) {
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    const pid_t card = fork();
    if (card == 0) {
        dup2(ends[1], STDOUT_FILENO);
        close(ends[0]);
        execl(SETTINGS_WRITER, SETTINGS_WRITER, folder.c_str(), nullptr);
        _exit(127);
    }
    close(ends[1]);
    FILE* said = fdopen(ends[0], "r");
    Life life;
    int begun = 0;
    char line[6000], text[3000], certificate[3000];
    const auto read_line = [&] {
        if (!fgets(line, sizeof line, said)) return false;
        if (sscanf(line, "start %ld %2999s %2999s", &life.found, text, certificate) == 3) {
            life.text = text;
            life.certificate = certificate;
            life.stored = atol(certificate);
        }
        sscanf(line, "stored %ld", &life.stored);
        begun += sscanf(line, "next %ld", &life.last) == 1;
        return true;
    };
    while (begun < changes && read_line()) {
    }
    usleep(microseconds);
    kill(card, SIGKILL);
    waitpid(card, nullptr, 0);
    while (read_line()) {
    }
    fclose(said);
    return life;
}

// Made of one number, repeated.
bool isWhole(const std::string& text, long number) {
    const std::string part = std::to_string(number);
    size_t at = 0;
    for (; text.compare(at, part.size() + 1, part + "-") == 0; at += part.size() + 1) {
    }
    return text.substr(at) == part;
}

} // namespace

TEST(PowerCut, LeavesEachSettingAtItsOldOrItsNewValue) {
    char name[] = "/tmp/vireo-power-XXXXXX";
    const std::string folder = mkdtemp(name);
    const std::unique_ptr<const std::string, void (*)(const std::string*)> removed_at_the_end(
        &folder, [](const std::string* path) { std::filesystem::remove_all(*path); });
    std::mt19937 random(std::random_device{}());
    Life before{.found = 0, .text = "0", .certificate = "0", .last = 0};
    int progress = 0;
    for (int round = 0; round < 60; ++round) {
        const bool starts = round % 4 == 3;
        const Life now = starts ? liveFor(folder, during_start, random() % 30000)
                                : liveFor(folder, 1 + random() % 10, random() % 3000);
        if (starts && now.found < 0) continue;
        ASSERT_GE(now.found, before.found) << "round " << round << ": " << now.text;
        ASSERT_LE(now.found, before.last) << "round " << round;
        const long text_number = atol(now.text.c_str());
        ASSERT_TRUE(isWhole(now.text, text_number)) << now.text;
        ASSERT_GE(text_number, atol(before.text.c_str())) << "round " << round;
        ASSERT_LE(text_number, before.last) << "round " << round;
        const long certificate_number = atol(now.certificate.c_str());
        ASSERT_TRUE(isWhole(now.certificate, certificate_number)) << now.certificate;
        ASSERT_GE(certificate_number, before.stored) << "round " << round;
        ASSERT_LE(certificate_number, before.last) << "round " << round;
        progress += now.found > before.found;
        before = {now.found, now.text, now.certificate, std::max({now.found, now.last, now.stored}),
                  now.stored};
    }
    EXPECT_GT(progress, 10); // most lives were long enough to save something
}
