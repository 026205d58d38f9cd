#pragma once

// What a parameter file may ask for besides settings: new firmware for the card ("upgrade"), a file for the printer ("parm-file"),
// and new firmware for the printer ("peripheral-upgrade").

namespace vireo {

void followUpFile(); // after its settings are stored. Returns at once: the printer may be off for days

} // namespace vireo
