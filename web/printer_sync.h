#pragma once

// Keeps the administrator's password, and the certificate authority that is trusted, the same on card and printer.

namespace vireo {

int initPrinterSync(); // start-up only

} // namespace vireo
