/* Types that every header of the management library needs. Public headers compile as C and as C++. */
#ifndef RM_TYPES_H
#define RM_TYPES_H

#include <assert.h>
#include <stddef.h>
#include <stdint.h>

#include "RmStatus.h"

/* RM_API marks what a library exports; which marked names it really exports is said by its export list. */
#ifdef __cplusplus
#define RM_API extern "C" __attribute__((visibility("default")))
#define RM_API_DATA RM_API
#else
#define RM_API __attribute__((visibility("default")))
#define RM_API_DATA extern __attribute__((visibility("default")))
#endif

/* A world-wide name of a Fibre Channel port or node, most significant byte first. The same type carries the
 * address of a host (RmHost.h). */
typedef struct HBA_NAME {
    uint8_t wwn[8];
} HBA_NAME;

static_assert(sizeof(HBA_NAME) == 8, "travels by value and on the wire");

#ifdef __cplusplus
constexpr bool operator==(const HBA_NAME& a, const HBA_NAME& b)
{
    for (int i = 0; i < 8; ++i)
        if (a.wwn[i] != b.wwn[i])
            return false;
    return true;
}

constexpr bool operator<(const HBA_NAME& a, const HBA_NAME& b)
{
    for (int i = 0; i < 8; ++i)
        if (a.wwn[i] != b.wwn[i])
            return a.wwn[i] < b.wwn[i];
    return false;
}
#endif

#endif
