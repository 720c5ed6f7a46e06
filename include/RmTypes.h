/**
 * @file
 * Definitions that all headers of the management API need. The headers compile as C99 and as C++.
 */
#ifndef RM_TYPES_H
#define RM_TYPES_H

#include <assert.h>
#include <stddef.h>
#include <stdint.h>

#include "RmStatus.h"

#if !defined __cplusplus && !defined static_assert && __STDC_VERSION__ < 201112L
#define static_assert __extension__ _Static_assert /* from C11 on, assert.h defines it */
#endif

/* RM_API marks functions that a library can export, and RM_API_DATA marks data. Not every library exports all of them:
 * the export lists of a library decide. */
#ifdef __cplusplus
#define RM_API extern "C" __attribute__((visibility("default")))
#define RM_API_DATA RM_API
#else
#define RM_API __attribute__((visibility("default")))
#define RM_API_DATA extern __attribute__((visibility("default")))
#endif

/* The world-wide name (WWN) of a Fibre Channel port or node, most significant byte first. The name of a port is called
 * WWPN, and that of a node WWNN. The same type also holds the address of a host (see RmHost.h). */
typedef struct HBA_NAME {
    uint8_t wwn[8];
} HBA_NAME;

static_assert(sizeof(HBA_NAME) == 8, "travels by value and on the wire");

#ifdef __cplusplus
/* These two functions compare each byte separately, because C++11 does not allow loops in a constexpr function. */
constexpr bool operator==(const HBA_NAME& a, const HBA_NAME& b)
{
    return a.wwn[0] == b.wwn[0] && a.wwn[1] == b.wwn[1] && a.wwn[2] == b.wwn[2] && a.wwn[3] == b.wwn[3] &&
           a.wwn[4] == b.wwn[4] && a.wwn[5] == b.wwn[5] && a.wwn[6] == b.wwn[6] && a.wwn[7] == b.wwn[7];
}

constexpr bool operator<(const HBA_NAME& a, const HBA_NAME& b)
{
    return a.wwn[0] != b.wwn[0]   ? a.wwn[0] < b.wwn[0]
           : a.wwn[1] != b.wwn[1] ? a.wwn[1] < b.wwn[1]
           : a.wwn[2] != b.wwn[2] ? a.wwn[2] < b.wwn[2]
           : a.wwn[3] != b.wwn[3] ? a.wwn[3] < b.wwn[3]
           : a.wwn[4] != b.wwn[4] ? a.wwn[4] < b.wwn[4]
           : a.wwn[5] != b.wwn[5] ? a.wwn[5] < b.wwn[5]
           : a.wwn[6] != b.wwn[6] ? a.wwn[6] < b.wwn[6]
                                  : a.wwn[7] < b.wwn[7];
}
#endif

#endif
