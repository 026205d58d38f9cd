// The Flex Menu Protocol: a header of 16 bytes, then a request or a report in XML.

#include "frontpanel/loopback_server.h"
#include "platform/bytes.h"

namespace vireo {

namespace {

constexpr size_t header_size = 16, session_at = 4, type_at = 8, status_at = 9, flags_at = 11, length_at = 12;
constexpr uint32_t longest_text = 16383;
enum Type : uint8_t { create, commit, destroy, xml_locale = 4, xml_menu, xml_element, xml_set };
enum Status : char { done, failed, unknown_type };
constexpr char menu_is_busy = 2;

struct Reply {
    Status status = done;
    char flags = 0;
    uint32_t session;
    std::string text;
};

Reply answerXml(FlexMenuSession& session, uint8_t type, std::string_view request) {
    constexpr FlexMenuCmd commands[] = {FlexMenuCmd::xml_locale, FlexMenuCmd::xml_menu,
                                        FlexMenuCmd::xml_element, FlexMenuCmd::xml_set};
    const auto report = session.commandXML(commands[type - xml_locale], request);
    if (!report) return {.status = failed};
    if (report->empty()) return {};
    return {.text = report->substr(0, longest_text) + '\0'};
}

Reply processPacket(MenuSessions& sessions, uint8_t type, uint32_t handle, std::string_view request) {
    if (type == create) {
        if (handle) return {.status = failed, .session = handle};
        const uint32_t opened = sessions.open();
        if (!opened) return {.status = failed, .session = 0};
        return {.flags = sessions.find(opened)->isBusyMenu() ? menu_is_busy : char(0), .session = opened};
    }
    if (type == destroy && handle == 0) {
        sessions.closeAll();
        return {.session = handle};
    }
    if (type == 3 || type > xml_set) return {.status = unknown_type, .session = handle};
    FlexMenuSession* session = sessions.find(handle);
    const bool changes = type == commit || type == xml_set;
    if (!session || (changes && session->isBusyMenu())) return {.status = failed, .session = handle};
    Reply reply;
    if (type == commit)
        reply.status = session->commit() ? done : failed;
    else if (type == destroy)
        sessions.close(handle);
    else
        reply = answerXml(*session, type, request);
    reply.session = handle;
    return reply;
}

} // namespace

// Of a longer text the first part counts; the rest is read and dropped.
bool serveFmp(MenuSessions& sessions, std::string& received, std::string& answers) {
    constexpr uint32_t impossible_length = 0x80000000;
    while (received.size() >= header_size) {
        const uint32_t length = loadBig32(&received[length_at]);
        if (length >= impossible_length) return false;
        const size_t kept = std::min(length, longest_text);
        if (received.size() < header_size + length) {
            constexpr size_t much = header_size + longest_text + 1;
            if (received.size() <= much) return true;
            const size_t dropped = received.size() - much; // and the header tells of so many fewer
            received.resize(much);
            storeBig32(&received[length_at], uint32_t(length - dropped));
            return true;
        }
        std::string header = received.substr(0, header_size);
        const std::string_view text = std::string_view(received).substr(header_size, kept);
        const Reply reply = processPacket(sessions, uint8_t(header[type_at]), loadBig32(&header[session_at]),
                                          text.substr(0, text.find('\0')));
        storeBig32(&header[session_at], reply.session);
        header[status_at] = reply.status;
        header[flags_at] = reply.flags;
        storeBig32(&header[length_at], uint32_t(reply.text.size()));
        answers += header + reply.text;
        received.erase(0, header_size + length);
    }
    return true;
}

} // namespace vireo
