#pragma once

// What the board says about how it was started. Nothing of it comes from outside on these boards.

namespace vireo {

struct BootRecord {
    char device[20] = ""; // the port that the stack attaches to
    char host_name[20] = "";
    char target_name[20] = "";
    char user[20] = "";
    char other[80] = ""; // a device and unit to fall back on
    int unit = 0;
};
extern BootRecord sysBootParams;

// Fills the record with the board's names. Returns the end of the text, none of which is looked at.
const char* bootStringToStruct(const char* text, BootRecord* record);

int usrBootLineParse(const char* text); // into `sysBootParams`, with names where the board gives none: always 0

} // namespace vireo
