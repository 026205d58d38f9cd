#include "page/print_manager.h"

#include "datastore/setting_facts.h"
#include "datastore/waiter.h"
#include "page/print_page.h"
#include "platform/bytes.h"
#include "platform/task.h"
#include "service/shutdown.h"
#include "settings/printed_pages.h"
#include "settings/printer.h"
#include "settings/system.h"
#include "texts/texts.h"

#include <cerrno>
#include <cstring>
#include <utility>

namespace vireo {

namespace {

// What the settings' functions and the task tell each other. One processor: nothing comes between.
uint32_t asked_for = request_nothing; // not begun yet
bool is_printing = false;
int manager_task = 0; // 0: the settings are still being created

bool printerIsReady() {
    return dmGetUint32D(key_link_state, 0) == link_ready;
}

// ----------------------------------------------------------------------------------------------------------- the settings

// The task itself writes here which page it prints.
int setCfgPrintMgrRequestKey(void* context, const void* value, Key key, int length, int index) {
    const uint32_t request = SettingValue(key, value, length).word();
    const bool own = manager_task == 0 || taskIdSelf() == manager_task;
    const bool ready = printerIsReady();
    if (!own && (is_printing || !ready || asked_for)) {
        if (!ready && !is_printing) asked_for = request; // the latest one, for later
        errno = error_dm_argument;
        return -1;
    }
    if (!own) asked_for = request;
    return dmSetDefault(context, value, key, length, index);
}

uint32_t evaluateAvailPdls() {
    constexpr uint32_t speaks_lidil = 0x10;
    constexpr std::pair<uint32_t, PageLanguage> in_order[] = {{allow_pcl, page_pcl},
                                                              {allow_plotter, page_plotter},
                                                              {allow_postscript, page_postscript},
                                                              {allow_text, page_text}};
    const uint32_t allowed = key_page_languages_allowed.get(), spoken = dmGetUint32D(key_languages, 0);
    if (spoken & speaks_lidil) return page_lidil;
    const uint32_t common = allowed & spoken ? allowed & spoken : allowed;
    for (const auto& [bit, language] : in_order)
        if (common & bit) return language;
    return page_text;
}

int getCfgPrintMgrCurrPdlKey(void*, void* buffer, Key, int, int) {
    const uint32_t chosen = key_page_language_chosen.get(), language = chosen ? chosen : evaluateAvailPdls();
    std::memcpy(buffer, &language, sizeof language);
    return 0;
}

constexpr ValueName page_languages[] = {
    {"AUTO", 0}, {"PCL", page_pcl}, {"ASCII", page_text}, {"PS", page_postscript}, {"QVGL2", page_plotter}};

constexpr SettingFacts settings[] = {
    {.key = key_page_request, .set = setCfgPrintMgrRequestKey},
    {.key = key_page_port, .most = 4},
    {.key = key_page_language_chosen, .most = page_plotter, .names = page_languages},
    {.key = key_page_languages_allowed, .initial = 15, .least = 1, .most = 15},
    {.key = key_pcl_form, .initial = pcl_text, .least = pcl_text, .most = pcl_raster},
};

// -------------------------------------------------------------------------------------------------------------- the pages

constexpr int security_pages = 3;

struct PrintedPageKind {
    PageRequest request, next;
    PageKind kind;
    int page; // of the security pages
};
constexpr PrintedPageKind printed_pages[] = {
    {request_configuration, request_protocols, PageKind::configuration, 0},
    {request_protocols, request_security, PageKind::protocols, 0},
    {request_protocols_alone, request_nothing, PageKind::protocols, 0},
    {request_security, request_services, PageKind::security, 1},
    {request_services, request_rules, PageKind::services, 2},
    {request_rules, request_nothing, PageKind::rules, 3},
};

const PrintedPageKind* pageOf(uint32_t request) {
    for (const PrintedPageKind& page : printed_pages)
        if (page.request == request) return &page;
    return nullptr;
}

// Security pages are in English: half of their texts are no others.
PrintedText textOf(const PrintedPageKind& page) {
    const int gap = pageLanguage() == page_text ? one_column : 10;
    PrintedText text{.language = page.page || gap == one_column ? int(language_english) : int(language_printer),
                     .page = page.page,
                     .pages = security_pages};
    for (int line = 0; auto next = configPageGetLine(page.kind, line, gap, text.language); ++line)
        line == 0 ? text.heading = std::move(next->text), void() : text.lines.push_back(std::move(*next));
    return text;
}

constexpr char several_languages_heading[] = "QV Network Configuration Page";

// For whoever reads no English: one after the other on the same page.
PrintedText inFiveLanguages(const PrintedPageKind& page) {
    PrintedText all{.heading = several_languages_heading, .names_language = false};
    for (const int language : {0, 1, 2, 3, 4}) {
        all.lines.push_back(
            {.text = nlsGetString(text_native_name, language), .is_heading = true, .starts_section = true});
        for (int line = 1; auto next = configPageGetLine(page.kind, line, 10, language); ++line)
            all.lines.push_back(std::move(*next));
    }
    return all;
}

bool print(const PrintedPageKind& page) {
    const uint32_t form = key_pcl_form.get();
    if (pageLanguage() != page_pcl || form == pcl_text) return printPage(textOf(page)) == 0;
    return printPage(form == pcl_five_languages
                         ? inFiveLanguages(page)
                         : PrintedText{.heading = several_languages_heading, .names_language = false}) == 0;
}

// A page is followed by the next one only when the printer has confirmed it.
void printFrom(uint32_t request) {
    is_printing = true;
    for (const PrintedPageKind* page = pageOf(request); page; page = pageOf(page->next)) {
        key_page_request.set(page->request);
        if (!print(*page)) break;
    }
    is_printing = false;
}

void cfgPrintMgrAppTask() {
    Waiter waiter{key_page_request, key_link_state, key_shutdown_applications};
    for (;;) {
        const Notification change = waiter.nextChange();
        if (change.key == key_shutdown_applications) dmIncrement(key_applications_stopped, 1);
        if (asked_for && printerIsReady()) printFrom(std::exchange(asked_for, request_nothing));
    }
}

} // namespace

int cfgPrintMgrAppInit() {
    constexpr int priority = 70, stack_size = 0x4000;
    if (keepSettings(settings) < 0 ||
        dmCreateUint32(key_page_language, getCfgPrintMgrCurrPdlKey, nullptr, nullptr, 0, nullptr) < 0)
        return -1;
    manager_task = taskSpawn("tCfgPrntMgr", priority, 0, stack_size, cfgPrintMgrAppTask);
    return manager_task < 0 ? -1 : 0;
}

} // namespace vireo
