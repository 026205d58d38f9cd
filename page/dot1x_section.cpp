#include "page/sections.h"
#include "security/dot1x/log.h"
#include "settings/dot1x.h"

namespace vireo {

// The last login, step by step.
static void sectionLog(SectionText& lines) {
    for (const std::string& line : doxLogPrintInit())
        lines.addText(line);
}

static constexpr int most_lines = 600; // a hundred entries, the longest of them in six lines
const PageSection section_8021x_log{text_dot1x_error_log, sectionLog, most_lines, true, key_dot1x_ready};

} // namespace vireo
