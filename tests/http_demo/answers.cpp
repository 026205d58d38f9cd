#include "tests/http_demo/answers.h"

#include "tests/http_demo/site.h"

#include <cstring>
#include <string>

using namespace http;

namespace demo {

namespace {

long served = 0;
std::string last_result = "Nothing was sent yet.";

enum Language { english, german, french };

constexpr const char* texts[][3] = {
    {"en", "de", "fr"},
    {"A small site", "Eine kleine Seite", "Un petit site"},
    {"Welcome to the printer's \"demo\"", "Willkommen beim Drucker", "Bienvenue à l'imprimante"},
    {"Requests so far:", "Anfragen bisher:", "Requêtes jusqu'ici :"},
};

Language languageOf(EwsContext* context) {
    const char* accepted = ewsContextAcceptLanguage(context);
    if (accepted && std::strncmp(accepted, "de", 2) == 0) return german;
    if (accepted && std::strncmp(accepted, "fr", 2) == 0) return french;
    return english;
}

constexpr struct {
    const char* path;
    const char* title;
} pages[] = {{"/settings.html", "Settings"},
             {"/upload.html", "Upload <a file>"},
             {"/result.html", "Result"},
             {"/engl/main.htm", "Manual"}};

template<typename Value>
void serveValue(Value& value, uint8_t& status, Value wanted) {
    value = wanted;
    status |= field_served;
}

void report(const char* name, const std::string& value, uint8_t status) {
    last_result += std::string(name) + "=" + value + (status & field_posted ? "" : " (not sent)") + "\n";
}

} // namespace

const char* translate(EwsContext* context, int number) {
    return texts[number][languageOf(context)];
}

const char* languageCookie(EwsContext* context) {
    return texts[0][languageOf(context)];
}

int isSecure(EwsContext* context) {
    return ewsContextIsSecure(context);
}

const char* page(EwsContext* context) {
    size_t round = static_cast<size_t>(ewsContextIteratorN(context));
    return round <= std::size(pages) ? pages[round - 1].path : nullptr;
}

const char* pageTitle(EwsContext* context) {
    return pages[ewsContextIteratorN(context) - 1].title;
}

long requests() {
    return served;
}
int hostRows() {
    return 3;
}
const char* result() {
    return last_result.c_str();
}

void countRequest() {
    ++served;
}
void forgetRequests() {
    served = 0;
}

// --------------------------------------------------------------------------------------------------- settings

int ewaFormServe_SettingsForm(EwsContext*, SettingsForm* form) {
    serveValue(form->address, form->status.address, "192.168.0.17");
    serveValue(form->method, form->status.method, option::Manual);
    serveValue(form->energy, form->status.energy, 1);
    serveValue(form->remark, form->status.remark, "</textarea><b>no markup</b>");
    for (size_t row = 0; row < 2; ++row) {
        auto& host = form->hosts.row[row];
        serveValue(host.ip, host.status.ip, row ? "10.0.0.2" : "10.0.0.1");
        serveValue(host.allow, host.status.allow, static_cast<int32_t>(row));
        serveValue(host.row_speed, host.status.row_speed, option::slow);
    }
    return 0;
}

const char* ewaFormSubmit_SettingsForm(EwsContext* context, SettingsForm* form) {
    if (form->status.Cancel & field_posted) return "/index.html";
    if (!(form->status.Apply & field_posted)) return nullptr;
    const auto& status = form->status;
    last_result.clear();
    report("Hide", form->Hide, status.Hide);
    report("host_name", form->host_name, status.host_name);
    report("secret", form->secret, status.secret);
    report("method", std::to_string(form->method), status.method);
    report("address", form->address, status.address);
    report("speed", std::to_string(form->speed), status.speed);
    report("zone", form->zone, status.zone);
    report("tray", std::to_string(form->tray), status.tray);
    report("announce", std::to_string(form->announce), status.announce);
    report("energy", std::to_string(form->energy), status.energy);
    report("remark", form->remark, status.remark);
    for (int32_t row = 0; row < form->hosts.posted; ++row) {
        const auto& host = form->hosts.row[static_cast<size_t>(row)];
        last_result += "row " + std::to_string(row + 1) + ": " + host.ip + "/" + host.mask + " " +
                       std::to_string(host.allow) + " " + std::to_string(host.row_speed) + "\n";
    }
    ewsContextSendReply(context, "result.html");
    return nullptr;
}

void* ewaFormSelect_zone(EwsContext*, EwsOption* option, void* iteration) {
    static const char* const zones[] = {"First floor", "R&D", "*"};
    auto* next = iteration ? static_cast<const char* const*>(iteration) + 1 : zones;
    if (next == std::end(zones)) return nullptr;
    option->value = *next;
    option->selected = next == zones + 1;
    return const_cast<const char**>(next);
}

void* ewaFormSelect_tray(EwsContext*, EwsOption* option, void* iteration) {
    static const int32_t trays[] = {1, 2};
    static const char* const names[] = {"Top", "Bottom"};
    auto* next = iteration ? static_cast<const int32_t*>(iteration) + 1 : trays;
    if (next == std::end(trays)) return nullptr;
    option->value = next;
    option->text = names[next - trays];
    return const_cast<int32_t*>(next);
}

// ----------------------------------------------------------------------------------------------------- upload

int ewaFormServe_UploadForm(EwsContext*, UploadForm*) {
    return 0;
}

const char* ewaFormSubmit_UploadForm(EwsContext*, UploadForm* form) {
    last_result.clear();
    report("image", form->image, form->status.image);
    report("remark", form->remark, form->status.remark);
    if (form->image_handle) last_result += uploadSummary();
    return "/result.html";
}

} // namespace demo
