#pragma once

// The device's data for management stations: SOAP over HTTPS at /qv/xdm/orvane/xdm.qvs. tests/webservices/device_data shows
// how to use it.

namespace vireo {

int initDataService();   // settings
int launchDataService(); // the task

} // namespace vireo
