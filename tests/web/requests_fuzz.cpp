// Requests to the web server of a whole card: what it lets through, what leads where, and all the pages behind. The first byte
// says whether the client has the password, whether the pages are switched off, and whether he sends a form.

#include "board/ethernet/test_wire.h"
#include "board/ethernet/umac.h"
#include "board/kernel/console.h"
#include "board/kernel/kernel.h"
#include "board/printer/printer.h"
#include "platform/image.h"
#include "settings/names.h"
#include "settings/web.h"
#include "tests/support/network/test_client.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>

using namespace vireo;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    char folder[] = "/tmp/vireo-requests-fuzz-XXXXXX";
    if (!mkdtemp(folder)) std::abort();
    static kernel::DeviceFiles files(folder);
    if (!files.prepare().empty()) std::abort();
    kernel::start({.clock = kernel::Clock::jumping});
    std::atexit([] { kernel::halt(0); }); // with all tasks where they are, so what they own is no leak
    kernel::connectConsole(-1, ::open("/dev/null", O_WRONLY));
    static ethernet::Umac controller(10);
    static ethernet::TestWire wire(controller.jack);
    kernel::plugPciDevice(controller);
    static backplane::Slot slot;
    static printer::Printer printer(slot, {.printed_folder = folder, .state_folder = folder});
    backplane::plug(&slot);
    printer.start();
    constexpr int patience = 600 * kernel::ticks_per_second;
    if (!kernel::runImage(entry_points, files) || !kernel::waitForStart(patience)) std::abort();
    while (!key_web_started.get())
        taskDelay(1);
    key_admin_password.set("secret");
    return 0;
}

static std::string ask(std::string_view request) {
    taskDelay(1); // or all of the client's ports would soon wait for the end of their last connections
    TestClient client(80);
    if (!client.connected()) std::abort();
    client.send(request);
    client.end();
    return client.answer();
}

// Of a page with tables. The data begins in `Shown`, which is else as the page has it, and may go on with other fields.
static std::string form(std::string_view data) {
    constexpr std::string_view password = "\r\nAuthorization: Basic OnNlY3JldA==\r\n",
                               mark = "name=\"Shown\" value=\"";
    const std::string page = ask("GET /lpd_queues.htm HTTP/1.0" + std::string(password) + "\r\n");
    const size_t at = page.find(mark);
    if (at == page.npos) std::abort();
    std::string shown = page.substr(at + mark.size(), page.find('"', at + mark.size()) - at - mark.size());
    const size_t typed = std::min(data.find('&'), data.size());
    shown.replace(0, typed, data.substr(0, typed));
    const std::string body = "Apply=1&qName5.1=&String1.1=&Shown=" + shown + std::string(data.substr(typed));
    return "POST /lpd_queues.htm/config HTTP/1.0" + std::string(password) +
           "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    std::string request(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] & 4)
        request = form(request);
    else if (data[0] & 1)
        request = "GET /" + request + "\r\nAuthorization: Basic OnNlY3JldA==\r\n\r\n";
    key_web_enabled.set(!(data[0] & 2));
    constexpr std::string_view own = "<script>history.replaceState(null, \"\")</script>"; // behind a form
    std::string page = ask(request);
    if (const size_t at = page.find(own); at != page.npos) page.erase(at, own.size());
    if (page.find("<script") != page.npos) std::abort();
    key_web_enabled.set(true);
    if (!ask("GET /support.htm HTTP/1.0\r\n\r\n").starts_with("HTTP/1.1 200")) std::abort();
    return 0;
}
