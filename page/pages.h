#pragma once

// Which sections each product's pages have. A product starts with its set:
//
//     {"configuration page", startPages<full_pages>},

#include "page/section.h"

#include <span>

namespace vireo {

struct PageSet {
    using Sections = std::span<const PageSection* const>;
    Sections configuration, protocols; // both together are the page for screens
    // The security pages. Lists that need a whole line for each entry stand alone.
    Sections security = {}, dot1x_log = {}, firewall = {}, services = {}, rules = {};
};
extern const PageSet full_pages, reduced_pages;

int vireo_pageInit(const PageSet& pages); // start-up only

template<const PageSet& pages>
int startPages() {
    return vireo_pageInit(pages);
}

} // namespace vireo
