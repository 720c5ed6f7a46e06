// Functions that would read attributes from a CIM server, and run tests on it. This is not supported on Linux. The
// functions are exported, so they must exist. They ignore their arguments.
#pragma once

#include "RmCim.h"
#include "RmStorage.h"

struct HBA_ATTRIBUTES;
struct LunInfo;

// The next functions always return RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS UpdateNodeCount(CIMCredentials credentials, RM_NodeAddrList* list);
RM_STATUS GetHBAAttributes(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                           uint16_t size);
RM_STATUS GetPortAttributes(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                            uint16_t size);
RM_STATUS GetPortStatistics(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                            uint16_t size);
RM_STATUS FillCNAPortAttributes(const HBA_ATTRIBUTES& attributes, void* block, uint32_t* count, uint16_t* used,
                                uint16_t size);

// Always returns RM_STATUS_OK, and does not add any attributes to the block.
RM_STATUS FillLunAttributes(const LunInfo& lun, void* block, uint32_t* count, uint16_t* used, uint16_t size);

// Main functions of threads that would run a test. They return at once.
void RunDiagTests(void* argument);
void RunDiagTrunkedTests(void* argument);
