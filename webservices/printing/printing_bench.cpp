// Whole jobs from a client on the card itself: by web services, and through the raw port to compare with.

#include "datastore/dm.h"
#include "printsvc/bench_card.h"
#include "settings/system.h"
#include "settings/web_services.h"
#include "tests/support/network/test_client.h"
#include "webservices/printing/printing.h"

#include <benchmark/benchmark.h>

namespace vireo {
namespace {

void startWebPrinting() {
    [[maybe_unused]] static const bool started = [] {
        benchCard();
        dmKeepUint32(key_shutdown_applications, 0);
        web_printing_is_held_off = false;
        initWebPrinting();
        launchWebPrinting();
        key_ws_print_enabled.set(true);
        while (!TestClient(3910).connected())
            taskDelay(1);
        return true;
    }();
}

std::string request(const char* operation, const std::string& body) {
    const std::string schema = "http://schemas.microsoft.com/windows/2006/08/wdp/print";
    return "<e:Envelope xmlns:e='http://www.w3.org/2003/05/soap-envelope' "
           "xmlns:a='http://schemas.xmlsoap.org/ws/2004/08/addressing' xmlns='" +
           schema + "'><e:Header><a:Action>" + schema + "/" + operation + "</a:Action></e:Header><e:Body><" +
           operation + "Request>" + body + "</" + operation + "Request></e:Body></e:Envelope>";
}

std::string post(const std::string& type, const std::string& begin, const std::string& data = "",
                 const std::string& end = "") {
    TestClient client(3910);
    client.send("POST / HTTP/1.1\r\nHost: card\r\nContent-Type: " + type + "\r\nContent-Length: " +
                std::to_string(begin.size() + data.size() + end.size()) + "\r\n\r\n" + begin);
    client.send(data);
    client.send(end);
    return client.answer();
}

void RawPortJobsOnTheCard(benchmark::State& state) {
    benchCard();
    const std::string data(static_cast<size_t>(state.range(0)), 'x');
    for (auto _ : state) {
        TestClient client;
        if (!client.send(data)) return state.SkipWithError("the job was not taken");
        client.end();
        client.answer();
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(RawPortJobsOnTheCard)->Arg(256 << 20)->UseRealTime();

void WebServiceJobsOnTheCard(benchmark::State& state) {
    startWebPrinting();
    const std::string data(static_cast<size_t>(state.range(0)), 'x');
    for (auto _ : state) {
        const std::string made = post("application/soap+xml", request("CreatePrintJob", ""));
        const size_t id = made.find("<wprt:JobId>");
        if (id == made.npos) return state.SkipWithError("no job was made");
        const std::string job = made.substr(id + 12, made.find('<', id + 12) - id - 12);
        const std::string answer =
            post("multipart/related; boundary=cut",
                 "--cut\r\n\r\n" +
                     request("SendDocument",
                             "<JobId>" + job +
                                 "</JobId><DocumentDescription><Compression>None</Compression><Format>x"
                                 "</Format></DocumentDescription><LastDocument>true</LastDocument>") +
                     "\r\n--cut\r\n\r\n",
                 data, "\r\n--cut--\r\n");
        if (answer.find("SendDocumentResponse") == answer.npos)
            return state.SkipWithError("the job was not taken");
        while (post("application/soap+xml", request("GetActiveJobs", "")).find("JobSummary") !=
               std::string::npos)
            taskDelay(1);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(WebServiceJobsOnTheCard)->Arg(256 << 20)->UseRealTime();

} // namespace
} // namespace vireo
