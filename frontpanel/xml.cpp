#include "frontpanel/xml.h"

#include <utility>

namespace vireo {

void XmlWriter::closeTag(std::string_view with) {
    if (std::exchange(in_tag_, false)) text_ += with;
}

void XmlWriter::start(std::string_view name) {
    closeTag(">\n");
    text_.append("<").append(name);
    open_.emplace_back(name);
    in_tag_ = true;
}

void XmlWriter::attrib(std::string_view name, std::string_view value) {
    if (in_tag_) text_.append(" ").append(name).append("=\"").append(entityEncode(value)).append("\"");
}

void XmlWriter::text(std::string_view content) {
    closeTag(">");
    text_ += entityEncode(content);
}

void XmlWriter::end() {
    in_tag_ ? closeTag(" />\n") : void(text_.append("</").append(open_.back()).append(">\n"));
    open_.pop_back();
}

std::string entityEncode(std::string_view text) {
    constexpr std::pair<char, const char*> entities[] = {
        {'"', "&quot;"}, {'\'', "&apos;"}, {'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}};
    std::string result;
    for (const char c : text) {
        const char* entity = nullptr;
        for (const auto& [character, name] : entities)
            if (character == c) entity = name;
        entity ? void(result += entity) : result.push_back(c);
    }
    return result;
}

} // namespace vireo
