// Finds the model name and the descriptions of an adapter by its PCI ids.
#pragma once

#include "RmTypes.h"

struct AdapterModelDesc {
    uint32_t deviceId;
    uint32_t vendorId;
    uint32_t subDeviceId;
    uint32_t subVendorId;
    // The caller sets these four members to the sizes of the texts below, which are always 256. The record is invalid
    // if one of them is smaller. Larger numbers have no effect.
    uint32_t modelSize;
    uint32_t familyDescSize;
    uint32_t modelDescSize;
    uint32_t baseModelSize;
    uint32_t dualPort;  // not 0 if the adapter has two ports
    char model[256];
    char familyDesc[256];
    char modelDesc[256];
    char baseModel[256];
};
static_assert(sizeof(AdapterModelDesc) == 1060);

// Fills the texts of the record. The caller sets the ids, the sizes and dualPort. Returns 0, or 1 if a size or an id is
// missing, or if the family has no texts.
uint8_t GetAdapterModelAndDesc(AdapterModelDesc* desc);
