// Settings of iSCSI functions.
#pragma once

#include "RmTypes.h"

struct CRM_iSCSI_QoS {
    uint16_t valid;             // 1
    uint16_t kind;              // 2
    uint16_t MinBitsPerSecond;  // both in units of 100 Mbit/s
    uint16_t MaxBitsPerSecond;
    uint16_t MaxBytesPerSecond;
    uint16_t MaxIosPerSecond;
};
static_assert(sizeof(CRM_iSCSI_QoS) == 12);

RM_STATUS CRM_iSCSI_GetQoS(HBA_NAME function, CRM_iSCSI_QoS* qos);
RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME function, uint32_t enabled);
