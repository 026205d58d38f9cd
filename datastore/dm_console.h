#pragma once

// The data store at the card's console. Besides these, `dmSetFromString` and `dmIncrement` can be called there.

#include "settings/key.h"

namespace vireo {

int dmNew(Key key, const char* text); // creates a key that the store keeps, with that value or none
int dmPrint(Key key, int index);      // its value
void dmKeys(uint32_t group);          // all keys of a group, or for 0 of every group
void dmSaved();                       // every value that survives a restart
int dmWatch(Key key);                 // prints each change of it from now on, or of a whole group

} // namespace vireo
