#pragma once

// The manufacturing record: who this card is, and the dates of its firmware and its configuration. All return
// 0, or -1 when the record cannot be read (or written), or when a size is not the field's.

namespace vireo {

int mfginfoInit(); // start-up only

int mfginfoGetMacAddr(void* address); // 6 bytes
int sysGetMacAddr(void* address);     // the same, for the network drivers
int sysGetRandomSeed(void* seed);     // 1,024 bytes
int sysSetRandomSeed(const void* seed);

int mfgId2Get(void* id);              // 1 byte
int mfgDateGet(void* date);           // 4 characters
int mfgRepairedDateGet(void* date);   // 4 characters
int mfgRepairedCountGet(void* count); // 1 byte

int ztiGetRepairedCount(void* count, int size);
int ztiGetManufactureId2(void* id, int size);
int ztiGetRepairedDate(void* date, int size);
int ztiGetCardInfo(void* information, int size);
int ztiGetManDate(void* date, int size);
int ztiGetConfigVersion(void* version, int size);
int ztiGetFwVersion(void* version, int size);
int ztiGetCardId(void* id, int size);
int ztiGetConfigDate(void* date, int size); // 8 characters, as the next
int ztiGetFwDate(void* date, int size);
int ztiGetZtiNumber(void* number, int size); // 6 characters
int ztiGetManufactureId(void* id, int size); // 12 characters
int ztiGetLayoutVersion(void* version, int size);
int ztiSetConfigDate(const void* date, int size);
int ztiSetFwDate(const void* date, int size);
int ztiSetZtiNumber(const void* number, int size);

// The firmware's date against the configuration's.
enum { dates_equal = 0, firmware_older = 1, firmware_newer = 2 };
int ztiCompareDates();
int ztiSyncDates(); // the configuration takes the firmware's date

int ztiReadNvram(void* destination, int count, int position);
int ztiWriteNvram(const void* source, int count, int position);
int ztiBspNvramInit(); // prints the record and checks these functions

} // namespace vireo
