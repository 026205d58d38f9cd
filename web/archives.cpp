#include "web/archives.h"

#include "web/pages/help.h"
#include "web/pages/main.h"
#include "web/pages/websecurity.h"

#include <cassert>

namespace vireo {

void installArchives() {
    for (const auto* archive : {&ew_archive, &security_archive, &help_archive}) {
        [[maybe_unused]] const auto* installed = http::ewsDocumentInstallArchive(archive);
        assert(installed);
    }
}

} // namespace vireo
