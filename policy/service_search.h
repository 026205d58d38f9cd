#pragma once

#include "policy/rows.h"

namespace vireo {

// The first row of a table of services from `start` on that has a name and fulfils the condition, or -1.
template<class Condition>
int findService(TmSession session, Key key, int start, Condition fulfils) {
    const int rows = dmNumObjects(key);
    for (int row = start < 0 ? 0 : start; row < rows; ++row) {
        PmService service;
        if (!readRow(session, key, row, &service)) return -1;
        if (service.name[0] && fulfils(service)) return row;
    }
    return -1;
}

} // namespace vireo
