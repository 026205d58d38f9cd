#include "datastore/log/diagnostic_pages.h"

#include "datastore/dm.h"
#include "datastore/log/log_record.h"
#include "platform/attempt.h"
#include "platform/build_info.h"
#include "platform/errors.h"
#include "platform/exceptions.h"
#include "platform/heap.h"
#include "platform/io.h"
#include "platform/manufacturing.h"
#include "settings/card.h"
#include "settings/network_port.h"
#include "settings/system.h"

#include <string>

namespace vireo {

static LogOutlets outlets;

void setLogOutlets(const LogOutlets& bound) {
    outlets = bound;
}
const LogOutlets& logOutlets() {
    return outlets;
}

namespace {

#define ESC "\x1B"
#define UEL ESC "%-12345X"

constexpr int message_page = 0x3000, message_wireless_page = 0x3300;
constexpr uint32_t network_wireless = 12;
constexpr int stdout_descriptor = 1, stderr_descriptor = 2;

struct IdentityRow {
    const char* label;
    Key key;
    uint32_t value = 0;
    char text[56] = "";
} basicDmInfo[] = {
    {"MAC Addr", key_mac_address}, {"Card Id", cKeyVrCardId},    {"FW Rev", cKeyVrFwRev},
    {"Card name", cKeyVrCardName}, {"Part Num.", cKeyVrPartNum}, {"Bios Rev", cKeyVrBiosRev},
    {"Mfgr Id", cKeyVrMfgId},
};
const char* const mac_text = basicDmInfo[0].text;
const char* const firmware_text = basicDmInfo[2].text;

void readMacAddress(char* text, size_t size) {
    uint8_t mac[6];
    if (mfginfoGetMacAddr(mac) == 0)
        std::snprintf(text, size, "%2.2X%2.2X%2.2X %2.2X%2.2X%2.2X", mac[0], mac[1], mac[2], mac[3], mac[4],
                      mac[5]);
    else
        std::snprintf(text, size, "[Unavailable:0x%x]", static_cast<unsigned>(errno));
}

PageFormat pageFormat() {
    constexpr int languages = 5;
    PageFormat format = logOutlets().page_format ? logOutlets().page_format() : PageFormat{};
    if (!format.pcl || format.language < 0 || format.language >= languages) format.language = 0;
    return format;
}

const char* explanation(int message, int language) {
    const char* text = logOutlets().text ? logOutlets().text(message, language) : nullptr;
    return text ? text : "";
}

} // namespace

void readCardIdentity() {
    for (IdentityRow& row : basicDmInfo) {
        if (row.key == key_mac_address)
            readMacAddress(row.text, sizeof row.text);
        else if (isType(type_string, row.key))
            dmGetString(row.key, row.text, sizeof row.text);
        else
            dmGetUint32(row.key, &row.value);
    }
}

void lmAddDiagPgHeader(BoundedText& page, const PageFormat& format, Spacing spacing) {
    if (!format.pcl) {
        page.add("\r\nQV Orvane ASCII");
        return;
    }
    if (format.pjl)
        page.add(UEL ESC "*z50X" UEL "@PJL DEFAULT DIAGNOSTICS=OFF\n"
                         "@PJL DEFAULT JOBCRCMODE=OFF\n"
                         "@PJL DEFAULT JOBMEDIA=ON\n"
                         "@PJL SET SERVICEMODE=EXIT\n" UEL "@PJL JOB\n"
                         "@PJL RESET\n"
                         "@PJL ENTER LANGUAGE=PCL\n");
    else
        page.add(ESC "E");
    const bool compact = spacing == Spacing::compact;
    page.add(ESC "*rB" ESC "E" ESC "&l0O" ESC "(8U" ESC "&k0G");
    page.add(compact ? ESC "&l8D" : ESC "&l6D").add(ESC "&s0C").add(compact ? ESC "(s14H" : ESC "(s10H");
}

void lmAddDiagPgTrailer(BoundedText& page, const PageFormat& format) {
    if (!format.pcl)
        page.add("\f");
    else
        page.add(format.pjl ? ESC "E" UEL "@PJL EOJ\n" UEL : ESC "E");
}

void lmGenerateDefaultDiagPageData(BoundedText& page, uint32_t error_word, uint32_t code_word) {
    const PageFormat format = pageFormat();
    const bool wireless = dmGetUint32D(key_port_type, 0) == network_wireless;
    page.clear();
    lmAddDiagPgHeader(page, format, Spacing::normal);
    page.add(explanation(wireless ? message_wireless_page : message_page, format.language));
    page.print("\n\r\n\rHA: %s\n\rFWvers: %s\n\r%4.4x %8.8x\n\r", mac_text, firmware_text, error_word,
               code_word);
    lmAddDiagPgTrailer(page, format);
}

// ------------------------------------------------------------------------------------------------- the full page

std::string failedCalls(TaskId task) {
    static constexpr struct {
        const char* last_of_ours;
        int lines;
    } beginnings[] = {{"<kernel::onCrash", 2}, // the host's way into it is one more
                      {"<vireo::lmcLogV", 1}};
    std::string calls = callsOf(task);
    for (const auto& [name, lines] : beginnings) {
        size_t end = calls.find(name);
        for (int line = 0; line < lines && end != calls.npos; ++line)
            end = calls.find('\n', end + 1);
        if (end != calls.npos) calls.erase(0, end + 1);
    }
    return calls;
}

namespace {

// Whatever the task prints goes to a descriptor for the life of this.
class Redirected {
public:
    explicit Redirected(int descriptor)
        : output_(ioTaskStdGet(0, stdout_descriptor)), errors_(ioTaskStdGet(0, stderr_descriptor)) {
        ioTaskStdSet(0, stdout_descriptor, descriptor);
        ioTaskStdSet(0, stderr_descriptor, descriptor);
    }
    ~Redirected() {
        ioTaskStdSet(0, stdout_descriptor, output_);
        ioTaskStdSet(0, stderr_descriptor, errors_);
    }
    Redirected(const Redirected&) = delete;

private:
    int output_, errors_;
};

void heading(const char* title) {
    printf("%s\n%s", std::string(80, '_').c_str(), title);
}

void showCard() {
    for (const IdentityRow& row : basicDmInfo) {
        if (row.text[0] || !isType(type_uint32, row.key))
            printf("%.50s: %.50s\n", row.label, row.text);
        else
            printf("%.50s: %u\n", row.label, row.value);
    }
    printf("\nBuild view: %.50s\nBuild time: %.25s %.25s\nBuild options: %.50s\nBuild comment: %.50s\n",
           get_build_view(), get_build_date(), get_build_time(), get_build_options(), get_build_comment());
}

void showCalls(TaskId task) {
    const std::string calls = failedCalls(task);
    printf("\n%s",
           calls.empty() ? "---- SORRY, stack trace not available on this platform ----\n" : calls.c_str());
}

// The failed task may hold the network's lock for ever.
void showNetwork(int descriptor, void (*show)()) {
    if (show)
        attempt(1, [=] {
            const Redirected redirected(descriptor);
            show();
        });
}

void showStackMemory(TaskId task) {
    constexpr int amount = 300;
    const void* pointer = stackPointerOf(task);
    char dump[2000];
    BoundedText text(dump, sizeof dump);
    formatMem(text, pointer, amount);
    printf("***** STACK MEMORY (SP=0x%x) *****  \n%s",
           static_cast<unsigned>(reinterpret_cast<uintptr_t>(pointer)), text.text());
}

} // namespace

void lmGenerateFullDiagPageData(int descriptor, TaskId failed, const char* last_error) {
    const Redirected redirected(descriptor);
    const PageFormat format = pageFormat();
    constexpr size_t line_size = 1000, word = 2;
    char line[line_size];
    BoundedText frame(line, sizeof line);
    lmAddDiagPgHeader(frame, format, Spacing::compact);
    printf("%s", frame.text());

    showCard();
    heading(last_error);
    showCalls(failed);
    heading("");
    printf("***** INFORMATION FOR TID 0x%x ***** \n", static_cast<unsigned>(failed));
    taskShow(failed, 1);
    heading("***** INFORMATION FOR ALL TASKS ***** \n");
    taskShow(failed, 2);
    heading("***** IFSHOW *****  \n");
    showNetwork(descriptor, logOutlets().show_interfaces);
    const HeapUse heap = heapUse();
    heading("***** MEMORY USAGE *****  \n");
    printf("Words Allocted: %zu\nWords Free    : %zu\n", heap.allocated / word,
           (heap.total - heap.allocated) / word);
    heading("***** MEMORY USAGE HISTORY *****  \n\n");
    heading("");
    showStackMemory(failed);
    heading("***** Memory at function arguments *****\n");
    heading("***** netStackDataPoolShow *****  \n");
    showNetwork(descriptor, logOutlets().show_data_pool);
    heading("***** netStackSysPoolShow *****  \n");
    showNetwork(descriptor, logOutlets().show_system_pool);
    heading("***** ERROR HISTORY *****  \n");

    frame.clear();
    lmAddDiagPgTrailer(frame, format);
    printf("%s", frame.text());
}

} // namespace vireo
