#pragma once

// Settings that the line interface changes by one word although they are more than one value: the switches of
// the protocol stacks, and the list of extra ports for raw printing. All of them stage their values in the
// caller's session.

#include "datastore/tm.h"

namespace vireo {

// A stack is named by the key that tells its state. 0 or the refusal's code; -1 for another key.
int qvUtilChangeVrStackState(TmSession session, Key stack, bool on);
int qvUtilGetVrStackState(TmSession session, Key stack, uint32_t* on);

// "0" clears the list, another number is added to it: two at most. 0, or the refusal's code.
int qvUtilProcess9100RawPortList(TmSession session, Key key, const char* text, int index);

} // namespace vireo
