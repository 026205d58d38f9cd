#include "web/printer_documents.h"

#include "web/xml.h"

#include <cstring>

namespace vireo {

// ------------------------------------------------------------------------------------------------------------ password

std::string passwordRequest(const PasswordChange& change) {
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<synchronize>\r\n<password user=\"" +
           escapeXml(change.user) + "\" old=\"" + escapeXml(change.old_password) + "\" new=\"" +
           escapeXml(change.new_password) + "\"/>\r\n</synchronize>\r\n";
}

std::optional<PasswordChange> passwordSyncXMLParse(std::string_view document) {
    constexpr size_t longest = 255;
    std::optional<PasswordChange> change;
    bool is_inside = false;
    const XmlReader reader{.begins =
                               [&](std::string_view element, const XmlAttributes& attributes) {
                                   if (element == "synchronize") is_inside = true;
                                   if (element != "password" || !is_inside) return;
                                   const char *user = attributes.value("user"), *old = attributes.value("old"),
                                              *fresh = attributes.value("new");
                                   if (user && old && fresh && std::strlen(old) <= longest &&
                                       std::strlen(fresh) <= longest)
                                       change = {user, old, fresh};
                               },
                           .ends = [&](std::string_view element) { is_inside &= element != "synchronize"; }};
    return readXml(document, reader) ? change : std::nullopt;
}

std::string passwordAnswer(PasswordStatus status) {
    constexpr const char* words[] = {"SUCCESS", "ERROR_ERROR", "ERROR_AUTH", "ERROR_INVALID_PWD"};
    return std::string("<?xml version=\"1.0\" encoding=\"UTF-8\"?><response><responseinfo status=\"") +
           words[static_cast<int>(status)] + "\" name=\"password\" key=\"admin\"/></response>";
}

bool isPasswordConfirmed(std::string_view answer) {
    bool is_inside = false, is_confirmed = false;
    const XmlReader reader{.begins =
                               [&](std::string_view element, const XmlAttributes& attributes) {
                                   is_inside |= element == "response";
                                   const char *name = attributes.value("name"),
                                              *status = attributes.value("status");
                                   is_confirmed |= is_inside && element == "responseinfo" && name && status &&
                                                   !std::strcmp(name, "password") &&
                                                   !std::strcmp(status, "SUCCESS");
                               },
                           .ends = [&](std::string_view element) { is_inside &= element != "response"; }};
    return readXml(answer.substr(std::min(answer.find("<?xml"), answer.size())), reader) && is_confirmed;
}

// ---------------------------------------------------------------------------------------------------------------- tabs

std::vector<PrinterTab> parseTabs(std::string_view document) {
    constexpr size_t most_tabs = 5;
    std::vector<PrinterTab> tabs;
    std::string* field = nullptr;
    bool is_extra = false;
    const XmlReader reader{.begins =
                               [&](std::string_view element, const XmlAttributes& attributes) {
                                   field = nullptr;
                                   if (element == "Tab") {
                                       is_extra = tabs.size() == most_tabs;
                                       const char* id = attributes.value("id");
                                       if (!is_extra)
                                           tabs.push_back({.is_ours = id && !std::strcmp(id, "Networking")});
                                   }
                                   if (tabs.empty() || is_extra) return;
                                   if (element == "TabName") field = &tabs.back().name;
                                   if (element == "TabLink") field = &tabs.back().link;
                                   if (element == "TabLinkTitle") field = &tabs.back().title;
                                   if (field) field->clear();
                               },
                           .ends = [&](std::string_view) { field = nullptr; },
                           .text =
                               [&](std::string_view text) {
                                   constexpr size_t longest = 255;
                                   if (field && field->size() + text.size() <= longest) field->append(text);
                               },
                           .is_mostly_latin = true};
    if (!readXml(document, reader)) return {};
    for (PrinterTab& tab : tabs) { // a link leads to a page, and runs nothing
        const bool is_good =
            tab.link.starts_with('/') || tab.link.starts_with("http://") || tab.link.starts_with("https://");
        if (!is_good) tab.link = "/";
    }
    return tabs;
}

// -------------------------------------------------------------------------------------------------------- certificates

static std::string envelope(const char* action, std::string_view content) {
    return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<soap:Envelope "
           "xmlns:soap=\"http://schemas.xmlsoap.org/soap/envelope/\"><soap:Body><" +
           std::string(action) + " xmlns=\"" + certificate_namespace + "\"><storeName></storeName>" +
           std::string(content) + "</" + action + "></soap:Body></soap:Envelope>\r\n";
}

std::string certificateToAdd(std::string_view base64) {
    return envelope("Add", "<certString>" + std::string(base64) + "</certString>");
}
std::string certificateToRemove(std::string_view thumbprint) {
    return envelope("Remove",
                    "<certString></certString><thumbprint>" + escapeXml(thumbprint) + "</thumbprint>");
}

bool parseSoapResponse(std::string_view document) {
    std::string result;
    bool is_result = false;
    const auto localName = [](std::string_view element) { return element.substr(element.find(':') + 1); };
    const XmlReader reader{.begins =
                               [&](std::string_view element, const XmlAttributes&) {
                                   is_result = localName(element) == "AddResult" ||
                                               localName(element) == "RemoveResult";
                               },
                           .ends = [&](std::string_view) { is_result = false; },
                           .text =
                               [&](std::string_view text) {
                                   if (is_result) result += text;
                               }};
    return readXml(document, reader) && result == "true";
}

} // namespace vireo
