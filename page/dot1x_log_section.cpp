#include "page/sections.h"

#include "security/dot1x/log.h"

namespace vireo {

static void section8021XErrorLog(SectionText& lines) {
    for (const std::string& line : doxLogPrintInit())
        lines.addText(line);
}

static bool anythingHappened() {
    return !doxLogPrintInit().empty();
}

const PageSection section_8021x_log{text_dot1x_error_log, section8021XErrorLog, 512, true, 0, anythingHappened};

} // namespace vireo
