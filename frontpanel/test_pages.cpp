// The menu as pages, for whoever works on it: the reports are the same that programs get.

#include "frontpanel/loopback_server.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace vireo {

namespace {

constexpr char home_page[] =
    "<html><head><title>Flex Menus</title></head><body><b>Flex Menus</b><br>\n"
    "<a href=\"/menu/all\">Display all menu content</a><br>\n"
    "<a href=\"/menu/top\">Display top-level menu</a><br>\n"
    "<a href=\"/menu/sessionId=0x0\">Create a new active session</a><br>\n"
    "<pre>\n/menu/sessionId=0x0               create a session\n/menu/sessionId=0x1               save it\n"
    "/menu/sessionId=0x2               delete it\n/menu/sessionId=ID                its whole menu\n"
    "/menu/sessionId=ID/elementId=ID   one element of it\n/menu/top, /menu/all              without a "
    "session\n</pre></body></html>\n";
constexpr char error_page[] =
    "<html><head><title>Flex Menus - ERROR</title></head><body>"
    "Flex Menus Error - last command did not work<br><a href=\"/menu/home\">Home</a></body></html>\n";

uint32_t active = 0; // the session that the pages work on

std::string answer(const char* status, const std::string& more, std::string_view text) {
    return std::string("HTTP/1.1 ") + status + "\r\n" + more +
           "Cache-Control: no-cache\r\nContent-Length: " + std::to_string(text.size()) +
           "\r\nPragma: no-cache\r\n\r\n" + std::string(text);
}
std::string redirect(const std::string& to) {
    return answer("301 Resource Moved", "Location: " + to + "\r\n", "");
}
std::string show(const std::optional<std::string>& report) {
    return answer("200 OK", "", report ? *report : error_page);
}

std::string address(uint32_t session) {
    char text[40];
    std::snprintf(text, sizeof text, "/menu/sessionId=0x%x", session);
    return text;
}

std::string answerSession(MenuSessions& sessions, std::string_view path) {
    enum { create = 0, save = 1, remove = 2 };
    uint32_t id = 0;
    FlexMenuSession* session = active ? sessions.find(active) : nullptr;
    const std::string text(path);
    const char* at = text.c_str();
    char* end;
    id = uint32_t(std::strtoul(at, &end, 16));
    constexpr std::string_view element = "/elementId=";
    if (std::string_view(end).starts_with(element))
        return show(session && id == active
                        ? session->commandXML(FlexMenuCmd::xml_element, end + element.size())
                        : std::nullopt);
    if (end == at || *end) return show({});
    if (session && id == active) return show(session->commandXML(FlexMenuCmd::xml_menu, ""));
    if (id == create) {
        if (active) sessions.close(active);
        active = sessions.open();
        return active ? redirect(address(active)) : show({});
    }
    if (session && id == save) return session->commit() ? redirect(address(active)) : show({});
    if (session && id == remove) {
        sessions.close(std::exchange(active, 0));
        return redirect("/menu/home");
    }
    return show({});
}

// Without a session a new one is asked, and forgotten.
std::string answerOnce(MenuSessions& sessions, FlexMenuCmd command) {
    const uint32_t temporary = sessions.open();
    const auto report = temporary ? sessions.find(temporary)->commandXML(command, "0x0") : std::nullopt;
    sessions.close(temporary);
    return show(report);
}

std::string answerPath(MenuSessions& sessions, std::string_view path) {
    constexpr std::string_view session = "menu/sessionId=";
    const bool has_session = active && sessions.find(active);
    if (path.starts_with(session)) return answerSession(sessions, path.substr(session.size()));
    if (path == "menu/home") return answer("200 OK", "", home_page);
    if (path == "menu/top")
        return has_session ? redirect(address(active) + "/elementId=0x0")
                           : answerOnce(sessions, FlexMenuCmd::xml_element);
    if (path == "menu/all")
        return has_session ? redirect(address(active)) : answerOnce(sessions, FlexMenuCmd::xml_menu);
    return redirect("/menu/home");
}

} // namespace

bool serveTestPages(MenuSessions& sessions, std::string& received, std::string& answers) {
    constexpr std::string_view get = "GET /", end_of_head = "\r\n\r\n";
    constexpr size_t longest_head = 10239, longest_path = 100;
    for (size_t end; (end = received.find(end_of_head)) != received.npos;
         received.erase(0, end + end_of_head.size())) {
        std::string_view path = std::string_view(received).substr(0, end + 1);
        path = path.starts_with(get) ? path.substr(get.size(), longest_path) : std::string_view();
        answers += answerPath(sessions, path.substr(0, std::min(path.find_first_of(" \r"), path.size())));
    }
    return received.size() <= longest_head;
}

} // namespace vireo
