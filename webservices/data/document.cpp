#include "webservices/data/document.h"

#include "texts/utf8.h"
#include "web/xml.h"
#include "webservices/data/schemas.h"

namespace vireo {

void Element::add(Element child) {
    const bool is_empty = child.text.empty() && child.attributes.empty() && child.children.empty();
    if (!is_empty || child.form != block) children.push_back(std::move(child));
}

void declareSchemas(Element& root) {
    for (const auto& [prefix, uri] : data_schemas)
        root.attributes.emplace_back("xmlns:" + std::string(prefix), uri);
}

// Characters of other sets and control characters come from printers, too.
std::string allowedText(std::string_view value) {
    std::string clean;
    uint16_t character;
    for (int length; (length = nlsConvertUnicodeUTF8ToUnicodeUCS2(value, &character)) > 0;) {
        const bool is_surrogate = character >= 0xD800 && character < 0xE000;
        const bool is_space = character == '\t' || character == '\n' || character == '\r';
        if ((character >= ' ' || is_space) && !is_surrogate && character < 0xFFFE)
            clean += nlsConvertUnicodeUCS2ToUnicodeUTF8(character);
        value.remove_prefix(static_cast<size_t>(length));
    }
    return clean;
}

std::string xmlText(std::string_view value) {
    return escapeXml(allowedText(value));
}

static void write(const Element& element, const std::string& line, std::string& text) {
    text += line + "<" + element.name;
    for (const auto& [name, value] : element.attributes)
        text += " " + name + "=\"" + xmlText(value) + "\"";
    if (element.form == Element::closed) {
        text += "/>";
        return;
    }
    text += ">" + xmlText(element.text);
    for (const Element& child : element.children)
        write(child, line + "\t", text);
    if (element.form == Element::block) text += line;
    text += "</" + element.name + ">";
}

std::string elementText(const Element& element) {
    std::string text;
    write(element, "\n", text);
    return text;
}

std::string documentText(const Element& root) {
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>";
    write(root, "\n", text);
    return text;
}

} // namespace vireo
