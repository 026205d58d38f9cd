#pragma once

// What all pages share: the frame around their content, texts in the reader's language, and what became of a form.
//
// A page's source is its content between two lines, and a row in the table of pages (web/page_table.cpp: title, menu item, tabs):
//
//     {{include page(ctx, "/tcp_param.htm")}}
//     <form data-form="TCPForm"> ... </form>
//     {{include "/frame_end.htm"}}
//
// Pages that another page leads to without a menu item of their own say whose they are in that table, too. An archive's
// archive.conf has `include web/page.h` and `translate ztwebGetNlsStr`. Functions for pages return std::string, a number or a
// bool, and never markup: the page escapes what it shows.

#include "kits/http/request.h"
#include "settings/web.h"
#include "texts/texts.h"

#include <string>
#include <string_view>

namespace vireo {

// The frame up to the content's heading. `topic` is the text that tells the page's title from that of others under the same heading.
const char* page(http::EwsContext* context, const char* path, int topic = 0);

// ------------------------------------------------------------------------------------------------------- texts

std::string ztwebGetNlsStr(http::EwsContext* context, int text); // {{t text_apply}}
// With %1 and %2 filled in
std::string ztwebGetNlsMessage(http::EwsContext* context, int text, std::string_view first,
                               std::string_view second = "");
int ewaGetLang(http::EwsContext* context); // the language (texts/language.h) that the reader gets

const char* ofRequest(http::EwsContext* context, std::string text); // kept until the request is over

// ------------------------------------------------------------------------------------------ what became of a form
//
// A submit callback says what came of it, line by line, and names the page that shows it. Every page begins with the lines of
// its own request, so the form's page itself can show refusals beside the values as they were typed:
//
//     if (!session) return answerBusy(context, "/tcp_param.htm");
//     refuse(context, "IP_IdleTimeout", text_idle_timeout, "0 to 3600 seconds");
//     if (hasRefusals(context)) return "/tcp_param.htm";
//     return answerApplied(context, "/tcp_param.htm");

enum class Outcome { good, warn, bad };

// A heading with a sentence of its own: "One value stays as it was", "Host name: it stays as DHCP has set it."
void addResult(http::EwsContext* context, Outcome outcome, std::string heading, std::string sentence = "");

// The value of this control cannot be used. `label` is the text of its label, `reason` says why, or what would do. The page comes back
// as it was typed.
void refuse(http::EwsContext* context, std::string_view control, int label, std::string reason);
bool hasRefusals(http::EwsContext* context);
void keepTyped(http::EwsContext* context); // for a page that comes back without a refusal
// What the reader has typed into a page that comes back to him; null for a page that he sees for the first time. A callback may leave
// its page a note there, too.
void noteTyped(http::EwsContext* context, const char* control, std::string text);
const std::string* typedText(http::EwsContext* context, const char* control);

// In pages, behind a control, which is then marked as invalid and described by it:
// {{if refusal(ctx, "HostName")}}<strong class="bad" id="HostName-hint">{{=refusal(ctx, "HostName")}}</strong>{{end}}
std::string refusal(http::EwsContext* context, std::string_view control);

// The result page, whose button leads to `next`. With the lines that were added, if any, behind the first.
const char* answerApplied(http::EwsContext* context, const char* next); // and notes who configured the card
bool hasApplied(http::EwsContext* context);                             // that was the answer
const char* answerResult(http::EwsContext* context, const char* next);  // only the lines that were added

// Somebody else configures the card, or it is still applying what was changed. The page comes back as it was typed, to try again.
const char* answerBusy(http::EwsContext* context, const char* page);
void tellBusy(http::EwsContext* context); // the same, for who leaves the page to others

void leadTo(http::EwsContext* context, std::string address); // the result page, when the card has moved

// ------------------------------------------------------------------------------------------------- who is asking

std::string getClientIPAddr(http::EwsContext* context);    // "192.0.2.7", also when it came over an IPv6 socket
uint32_t clientIpv4(http::EwsContext* context);            // in network order; 0 for an IPv6 client
std::string getAddrDetails(http::EwsContext* context);     // the card's address that the client has reached
std::string getContextHostName(http::EwsContext* context); // as the client calls the card

void setLastConfigIP(http::EwsContext* context); // this client has configured the card
void sysLogWebUI(http::EwsContext* context); // the same for changes of security settings, to the syslog server

} // namespace vireo
