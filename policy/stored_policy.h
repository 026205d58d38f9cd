#pragma once

namespace vireo {

// Start-up only: brings a policy that earlier firmware stored up to date, and registers the services that its templates use.
void updateStoredPolicy();

} // namespace vireo
