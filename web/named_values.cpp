#include "web/named_values.h"

#include "web/page.h"

namespace vireo {

using namespace http;

static NamedValues lines; // of the list that is being rendered

bool hasLine(EwsContext* context, NamedValues (*make)(EwsContext* context)) {
    const auto line = static_cast<size_t>(ewsContextIteratorN(context));
    if (line == 1) lines = make(context);
    return line <= lines.size();
}

static const NamedLine& present(EwsContext* context) {
    return lines[static_cast<size_t>(ewsContextIteratorN(context)) - 1];
}
std::string lineName(EwsContext* context) {
    return ztwebGetNlsStr(context, present(context).name);
}
std::string lineValue(EwsContext* context) {
    return present(context).value;
}

} // namespace vireo
