// Checks whether a firmware file fits a port. The port can belong to this host or to a remote host.
#pragma once

#include <functional>

#include "RmAttributes.h"

// The functions that read the properties of a port. The caller of verifyFirmwareFile() provides them, because local and
// remote ports are read in different ways.
struct PortQueries {
    // The first check of verifyFirmwareFile(), for ports of CIM hosts, or an empty function.
    // RM_STATUS_ERROR_HW_NOT_SUPPORTED means that the port needs no check, and is no failure.
    std::function<RM_STATUS()> checkPortFirst;
    std::function<RM_STATUS(uint32_t tag, uint32_t* value)> readFeature;
    std::function<RM_STATUS(RM_AttributeBlock* block, uint32_t* size)> readAttributes;
    // If false, functions of converged adapters are checked like Fibre Channel ports. Only VerifyFirmwareA() does this.
    bool usesCheckForConvergedAdapters;
    const char* sraFailureTrace;  // the start of the line in the trace if GetSra() fails
};

// Checks whether the firmware file can be written to the adapter of the port. Returns the status codes of
// RM_VerifyFirmwareA().
RM_STATUS verifyFirmwareFile(const HBA_NAME& port, const char* path, const PortQueries& queries);
