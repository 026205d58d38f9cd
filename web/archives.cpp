#include "web/archives.h"

#include "web/pages/main.h"

#include <cassert>

namespace vireo {

void installArchives() {
    [[maybe_unused]] const auto* installed = http::ewsDocumentInstallArchive(&ew_archive);
    assert(installed);
}

} // namespace vireo
