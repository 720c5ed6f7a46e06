// Finds the model name and the descriptions of an adapter by its PCI ids.
#pragma once

#include "RmTypes.h"

struct AdapterModelDesc {
    uint32_t deviceId;
    uint32_t vendorId;
    uint32_t subDeviceId;
    uint32_t subVendorId;
    uint32_t modelSize;  // sizes of the texts below; each one is at least 256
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

// Fills the texts of the record. The caller sets the ids, the sizes and dualPort. Returns 0, or 1 if the adapter
// belongs to none of the families that have texts, or if a member is missing. Then the record does not change.
uint8_t GetAdapterModelAndDesc(AdapterModelDesc* desc);
