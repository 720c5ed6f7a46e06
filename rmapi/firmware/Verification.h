// Whether a file fits a port, of this host or of another one.
#pragma once

#include <functional>

#include "RmAttributes.h"

// How a verification learns of the port.
struct PortQueries {
    std::function<RM_STATUS()> first;  // anything but 0 ends it; 248 with 0
    std::function<RM_STATUS(uint32_t tag, uint32_t* value)> readFeature;
    std::function<RM_STATUS(RM_AttributeBlock* block, uint32_t* size)> readAttributes;
    bool distinguishesConverged;       // functions of converged adapters are told apart
    const char* sraFailedText;  // for the trace
};

// As RM_VerifyFirmwareA.
RM_STATUS verifyFirmware(const HBA_NAME& port, const char* path, const PortQueries& queries);
