#include "web/posted_form.h"

#include "datastore/crypto.h"
#include "kits/http/archive.h"
#include "platform/task.h"
#include "web/access.h"
#include "web/page_state.h"
#include "web/wizard.h"

#include <string>

namespace vireo {

using namespace http;

namespace {

struct Answer {
    size_t click = 0; // what was posted
    std::string page, next;
    std::vector<ResultLine> results;
    std::map<std::string, std::string> typed;
    std::string wizard;   // number of the one that goes on, or ""
    uint64_t ends_at = 0; // a tick
};
// Outside of wizards, and in one. Who has pressed something else since does not click twice.
Answer last_answers[2];
constexpr uint32_t seconds_for_second_click = 60; // he may have to sign in with a new password first

// The same for two clicks on one page, and never for two pages. 0: no page was posted.
size_t clickOf(EwsContext* context) {
    const char* page = ewsPostedHidden(context, "Page");
    if (!page || !*page) return 0;
    std::string all = page;
    for (const auto& [control, text] : ewsPostedTexts(context))
        all += '\n' + control + '=' + text;
    return std::hash<std::string>()(all);
}

bool isStep(EwsContext* context) {
    const char* wizard = ewsPostedHidden(context, "Hide");
    return wizard && *wizard;
}

// Who was refused may choose another file of the same name, and press the same button.
void noteAnswer(EwsContext* context, const char* page) {
    const PageState& state = pageState(context);
    if (!state.click || state.forgets || hasRefusals(context)) return;
    const uint64_t end = tickIn(seconds_for_second_click);
    last_answers[isStep(context)] = {state.click,           page, state.next, state.results, state.typed,
                                     wizardNumber(context), end};
}

// What the first click on this page was answered; null: this is the first.
const char* firstAnswer(EwsContext* context) {
    PageState& state = pageState(context);
    const Answer& first = last_answers[isStep(context)];
    if (!state.click || state.click != first.click || hasCome(first.ends_at)) return nullptr;
    if (!first.wizard.empty() && !continueWizard(context, first.wizard.c_str())) return nullptr;
    state.next = first.next;
    state.results = first.results;
    state.typed = first.typed;
    return ofRequest(context, first.page);
}

// Nobody can guess it: what a page was answered is for those who have seen it.
std::string newPageNumber() {
    uint64_t number = 0;
    return randomBytes(&number, sizeof number) ? std::to_string(number) : "";
}

} // namespace

bool warnsFirst(EwsContext* context, std::string heading, int how_to_go_on) {
    const char* warned = ewsPostedHidden(context, "Warned");
    if (warned && *warned) return false;
    keepTyped(context);
    noteTyped(context, "Warned", "1");
    addResult(context, Outcome::warn, std::move(heading), ztwebGetNlsStr(context, how_to_go_on));
    return true;
}

bool isTouched(EwsContext* context, const char* control) {
    return ewsPostedTexts(context).contains(control);
}

void tellOutdated(EwsContext* context) {
    addResult(context, Outcome::bad, ztwebGetNlsStr(context, text_web_outdated),
              ztwebGetNlsStr(context, text_web_outdated_why));
}

void forgetAnswer(EwsContext* context) {
    pageState(context).forgets = true;
}

std::map<std::string, std::string> formFields(EwsContext* context) {
    std::map<std::string, std::string> fields{{"Page", newPageNumber()}};
    if (inWizard(context)) fields["Hide"] = wizardNumber(context);
    if (typedText(context, "Warned")) fields.emplace("Warned", "1");
    return fields;
}

const char* formPosted(EwsContext* context, const char* page) {
    pageState(context).click = clickOf(context);
    if (isStep(context)) // or it would go one step too far
        if (const char* first = firstAnswer(context)) return first;
    if (const char* answer = answerLostStep(context, page)) return answer;
    if (const char* answer = answerLostToHttps(context, page)) return answer;
    const auto untouched = makesSomethingNew(page) ? Untouched::is_meant_as_shown : Untouched::stays_as_it_is;
    if (ewsKeepUntouched(context, untouched)) return nullptr;
    tellOutdated(context);
    return ofRequest(context, page);
}

void formAnswered(EwsContext* context, const char* page) {
    const auto hasFailed = [&] { return !pageState(context).results.empty() && !hasApplied(context); };
    // Unless it is for what he has typed, his first click may be the reason: it is being applied, or has changed what the page showed.
    if (hasFailed() && !hasRefusals(context))
        if (const char* first = firstAnswer(context)) page = first;
    noteAnswer(context, page);
    if (const char* address = stepAddress(context, page))
        ewsContextSendRedirect(context, address);
    else // scripts look at the status alone
        ewsContextSendReply(context, page, hasFailed() ? ews_http_status_422 : 200);
}

} // namespace vireo
