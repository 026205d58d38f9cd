#pragma once

namespace vireo {

void bindLogOutlets(); // gives the log (datastore/log_outlets.h) its ways to the printer, the network and the texts

} // namespace vireo
