// Placeholders for functions that read attributes from a CIM server, and run tests on its adapters. Management through
// a CIM server is not supported on Linux. So these functions ignore their arguments and do nothing, and no other code
// calls them. They only show which functions this management would need.
#pragma once

#include "RmCim.h"
#include "RmStorage.h"

struct HBA_ATTRIBUTES;
struct LunInfo;

// These five placeholders always return RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS UpdateNodeCount(CIMCredentials credentials, RM_NodeAddrList* list);
RM_STATUS GetHBAAttributes(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                           uint16_t size);
RM_STATUS GetPortAttributes(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                            uint16_t size);
RM_STATUS GetPortStatistics(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                            uint16_t size);
RM_STATUS FillCNAPortAttributes(const HBA_ATTRIBUTES& attributes, void* block, uint32_t* count, uint16_t* used,
                                uint16_t size);

// This placeholder always returns RM_STATUS_OK, but does not add any attributes to the block.
RM_STATUS FillLunAttributes(const LunInfo& lun, void* block, uint32_t* count, uint16_t* used, uint16_t size);

// These placeholders do nothing. With CIM servers, each would be the main function of a thread that tests an adapter.
void RunDiagTests(void* argument);
void RunDiagTrunkedTests(void* argument);
