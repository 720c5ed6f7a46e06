// Model names and descriptions by PCI ids.
#pragma once

#include "RmTypes.h"

struct AdapterModelDesc {
    uint32_t deviceId;
    uint32_t vendorId;
    uint32_t subDeviceId;
    uint32_t subVendorId;
    uint32_t modelSize;  // capacities: at least 256 each
    uint32_t familyDescSize;
    uint32_t modelDescSize;
    uint32_t baseModelSize;
    uint32_t dualPort;
    char model[256];
    char familyDesc[256];
    char modelDesc[256];
    char baseModel[256];
};
static_assert(sizeof(AdapterModelDesc) == 1060);

// 0 when a family matched and the texts were written; 1: the record is untouched.
uint8_t GetAdapterModelAndDesc(AdapterModelDesc* desc);
