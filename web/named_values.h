#pragma once

// Names and values that a page lists, as many as there are:
//
//     <dl>{{each hasLine(ctx, statusLines)}}<dt>{{=lineName(ctx)}}</dt><dd>{{=lineValue(ctx)}}</dd>{{end}}</dl>

#include "kits/http/request.h"

#include <string>
#include <vector>

namespace vireo {

struct NamedLine {
    int name; // text
    std::string value;
};
using NamedValues = std::vector<NamedLine>;

bool hasLine(http::EwsContext* context, NamedValues (*make)(http::EwsContext* context)); // made for the first
std::string lineName(http::EwsContext* context);
std::string lineValue(http::EwsContext* context);

} // namespace vireo
