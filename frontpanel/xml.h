#pragma once

// XML for the menus: reports are written element by element, requests are read as a series of events.

#include <string>
#include <string_view>
#include <vector>

namespace vireo {

class XmlWriter {
public:
    void start(std::string_view name);
    void attrib(std::string_view name, std::string_view value); // of the element that was started last
    void text(std::string_view content);
    void end(); // of the innermost element
    void element(std::string_view name, std::string_view content) {
        start(name);
        text(content);
        end();
    }
    void literal(std::string_view written) { closeTag(">\n"), text_ += written; }
    void pi(std::string_view instruction) { text_.append("<?").append(instruction).append("?>\n"); }

    const std::string& written() const { return text_; }

private:
    void closeTag(std::string_view with);

    std::string text_;
    std::vector<std::string> open_;
    bool in_tag_ = false;
};

std::string entityEncode(std::string_view text);

// Calls for each element and its text; adjacent pieces of a text come joined. False for what is no well-formed document.
class XmlEvents {
public:
    virtual ~XmlEvents() = default;
    bool parse(std::string_view document);

protected:
    struct Attribute {
        std::string name, value;
    };
    virtual void startElement(const std::string& name, const std::vector<Attribute>& attributes) = 0;
    virtual void endElement(const std::string& name, const std::string& text) = 0; // the text that stood in it

private:
    friend struct XmlCallbacks;
    std::vector<std::string> texts_;
    void* parser_ = nullptr;
};

} // namespace vireo
