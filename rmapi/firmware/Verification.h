// Checks whether a firmware file fits a port. The port can belong to this host or to a remote host.
#pragma once

#include <functional>

#include "RmAttributes.h"

// The functions by which verifyFirmware() reads the properties of a port. Local and remote ports need different ones.
struct PortQueries {
    // Called before all others, may be empty. The verification ends if this returns a failure, and reports RM_STATUS_OK
    // if the failure is RM_STATUS_ERROR_HW_NOT_SUPPORTED.
    std::function<RM_STATUS()> first;
    std::function<RM_STATUS(uint32_t tag, uint32_t* value)> readFeature;
    std::function<RM_STATUS(RM_AttributeBlock* block, uint32_t* size)> readAttributes;
    bool distinguishesConverged;  // true if functions of converged adapters are checked by their own rules
    const char* sraFailedText;    // begins the trace line of a file that does not fit
};

// Does the work of RM_VerifyFirmwareA(), and returns the same status codes.
RM_STATUS verifyFirmware(const HBA_NAME& port, const char* path, const PortQueries& queries);
