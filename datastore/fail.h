#pragma once

// For the store's own files: the way out of a function that answers -1 with a reason.

#include "platform/errors.h"

namespace vireo {

inline int fail(int error) {
    errno = error;
    return -1;
}

} // namespace vireo
