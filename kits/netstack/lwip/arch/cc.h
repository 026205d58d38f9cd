#pragma once

// What lwIP wants to know about compiler and host.

#include <errno.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

uint32_t netstackRandom(void);
void netstackFail(const char* message, const char* file, int line) __attribute__((noreturn));

#ifdef __cplusplus
}
#endif

#define LWIP_RAND() netstackRandom()
#define LWIP_PLATFORM_DIAG(x) // silent: what matters is counted
#define LWIP_PLATFORM_ASSERT(message) netstackFail(message, __FILE__, __LINE__)
