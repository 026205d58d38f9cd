#pragma once

namespace vireo {

void installArchives(); // all pages

} // namespace vireo
