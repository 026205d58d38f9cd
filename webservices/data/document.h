#pragma once

// XML documents that we write: a tree of elements, and its text. Values may be anything; what XML cannot hold is left out.

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace vireo {

struct Element {
    enum Form { block, leaf, closed }; // on lines of its own, "<a>text</a>" on one, "<a/>"

    std::string name;
    std::string text = {};
    std::vector<std::pair<std::string, std::string>> attributes = {};
    std::vector<Element> children = {};
    Form form = block;

    // Blocks in which there is nothing are left out.
    void add(Element child);
    void add(std::string_view child, std::string_view value) {
        add({.name = std::string(child), .text = std::string(value)});
    }
    void addValue(std::string_view child, std::string_view value) { // on one line
        if (!value.empty()) add({.name = std::string(child), .text = std::string(value), .form = leaf});
    }
};

void declareSchemas(Element& root);
std::string documentText(const Element& root);
std::string elementText(const Element& element); // for a document of somebody else
std::string allowedText(std::string_view value); // without what no XML document may hold
std::string xmlText(std::string_view value);     // and escaped

} // namespace vireo
