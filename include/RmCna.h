/* Settings and state of converged adapters. */
#ifndef RM_CNA_H
#define RM_CNA_H

#include "RmTypes.h"

/* Bandwidth ceiling of a NIC function, in units of 100 Mbit/s. */
typedef struct RM_NicQoS {
    uint16_t version; /* 1 */
    uint16_t kind;
    uint16_t MaxBitsPerSecond;
} RM_NicQoS;

/* Virtual functions of a NIC port: each entry is a MAC address and two zero bytes. */
typedef struct RM_VF_LIST {
    uint32_t count;
    HBA_NAME entries[];
} RM_VF_LIST;

typedef struct RM_VF_PROPERTIES {
    uint8_t version; /* 1 */
    uint8_t reserved[3];
    uint32_t flags;
    int32_t vlanId;
    int32_t linkStatus; /* 1 up, 0 down, -1 neither */
    char transmitRate[32];
} RM_VF_PROPERTIES;

static_assert(sizeof(RM_NicQoS) == 6 && offsetof(RM_VF_LIST, entries) == 4, "a caller's format");
static_assert(sizeof(RM_VF_PROPERTIES) == 48, "a caller's format");

/* Statistics of a COMSTAR target port. */
typedef struct RM_ComstarPortStats {
    uint8_t first;
    uint8_t reserved[7];
    uint64_t groupOne[16];
    uint64_t groupTwo[16];
    uint64_t totals[7];
    uint32_t counters[16];
} RM_ComstarPortStats;

static_assert(sizeof(RM_ComstarPortStats) == 384, "travels between hosts");

#endif
