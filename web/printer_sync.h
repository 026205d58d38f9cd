#pragma once

// Keeps the administrator's password, and the certificate authority that is trusted, the same on card and printer.

namespace vireo {

int initPrinterSync();        // start-up only
void askPrinterForPassword(); // soon: somebody was refused, who may know a new one of the printer's

} // namespace vireo
