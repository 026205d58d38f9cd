// The demo program with a real client: curl.

#include <gmock/gmock.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

using testing::EndsWith;
using testing::HasSubstr;

namespace {

// The demo program on a free port.
class Server {
public:
    explicit Server(const std::string& printer_port = "0") {
        int out[2];
        EXPECT_EQ(pipe(out), 0);
        process = fork();
        if (process == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL); // whatever becomes of the test
            dup2(out[1], STDOUT_FILENO);
            close(out[0]);
            close(out[1]);
            execl(DEMO_PROGRAM, DEMO_PROGRAM, "--printer", printer_port.c_str(), nullptr);
            _exit(127);
        }
        close(out[1]);
        for (char c; read(out[0], &c, 1) == 1 && c != '\n';)
            url += c;
        close(out[0]);
        if (!url.empty()) url.pop_back(); // its slash
    }

    ~Server() {
        kill(process, SIGTERM);
        int status = -1;
        waitpid(process, &status, 0);
        EXPECT_EQ(status, 0);
    }

    std::string port() const { return url.substr(url.rfind(':') + 1); }

    // Runs curl; "URL" in its arguments stands for the server's address.
    std::string curl(std::string arguments) const {
        for (size_t at; (at = arguments.find("URL")) != arguments.npos;)
            arguments.replace(at, 3, url);
        std::string out;
        std::FILE* pipe = popen(("curl -s --no-progress-meter -m 20 " + arguments).c_str(), "r");
        char buffer[4096];
        while (size_t count = std::fread(buffer, 1, sizeof buffer, pipe))
            out.append(buffer, count);
        pclose(pipe);
        return out;
    }

private:
    pid_t process;
    std::string url;
};

double secondsOf(const std::function<void()>& work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

TEST(Clients, PagesLoginAndForms) {
    Server server;
    EXPECT_THAT(server.curl("-H 'Accept-Language: fr' URL/"), HasSubstr("<h1>Bienvenue "));
    const std::string status = "-o /dev/null -w '%{http_code} ' ";
    EXPECT_EQ(server.curl(status + "URL/settings.html"), "401 ");
    EXPECT_EQ(server.curl(status + "-u admin:secret URL/settings.html"), "200 ");
    EXPECT_EQ(server.curl(status + "-I URL/style.css"), "200 ");
    EXPECT_EQ(server.curl("-L -o /dev/null -w '%{http_code} %{num_redirects}' URL/old.html"), "200 1");
    EXPECT_THAT(
        server.curl("-u admin:secret --data-urlencode 'remark=a=b&c' -d Apply=1 URL/settings.html/config"),
        HasSubstr("remark=a=b&amp;c\n"));
    EXPECT_EQ(
        server.curl(
            "-o /dev/null -o /dev/null -o /dev/null -w '%{num_connects} ' URL/ URL/style.css URL/nowhere"),
        "1 0 0 ")
        << "one connection for all";
}

TEST(Clients, UploadsInEveryFraming) {
    Server server;
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("http_demo." + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const std::string sent = folder / "sent", back = folder / "back";
    {
        std::ofstream file(sent, std::ios::binary);
        for (int i = 0; i < 3'000'000; ++i)
            file.put(static_cast<char>(i % 251 + i / 4096));
    }
    // curl waits for "100 Continue" before it sends so much.
    for (const char* framing : {"", "-H 'Transfer-Encoding: chunked' ", "-0 "}) {
        server.curl(std::string(framing) + "--data-binary '@" + sent + "' -o " + back + " URL/files/echo");
        EXPECT_EQ(std::system(("cmp " + sent + " " + back).c_str()), 0) << framing;
    }
    EXPECT_THAT(server.curl("-u admin:secret -F 'image=@" + sent + "' -F remark=x URL/upload.html/config"),
                HasSubstr("3000000 bytes, "));
    std::filesystem::remove_all(folder);
}

TEST(Clients, SlowOnesHoldNobodyUp) {
    Server server;
    std::string both;
    double waited = secondsOf([&] {
        both = server.curl(
            "-Z -o /dev/null -o /dev/null --limit-rate 500K -w '%{size_download} ' 'URL/files/big?2' "
            "'URL/files/slow?4000' & sleep 0.2; curl -s -o /dev/null -w '%{time_total} ' URL/style.css; wait");
    });
    constexpr double longest_time = 100; // the page's time comes first, and no size
    EXPECT_LT(std::stod(both), longest_time) << both;
    EXPECT_GT(waited, 3.9);
    EXPECT_THAT(both, HasSubstr(" 2097152 "));
    EXPECT_THAT(both, HasSubstr(" 9 "));
}

TEST(Clients, AServerBehindTheServer) {
    Server printer, server(printer.port());
    EXPECT_EQ(server.curl("URL/printer/engl/main.htm"), printer.curl("URL/engl/main.htm"));
    EXPECT_EQ(server.curl("-d hello URL/printer/files/echo"), "hello");
    EXPECT_EQ(
        server.curl("-Z 'URL/printer/files/slow?50' 'URL/printer/files/slow?50' 'URL/printer/files/slow?50'"),
        "At last.\nAt last.\nAt last.\n");
    EXPECT_EQ(server.curl("'URL/printer/files/big?20'").size(), 20u << 20);
}
