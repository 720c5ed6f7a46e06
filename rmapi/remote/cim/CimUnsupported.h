// Placeholders that show which functions management through a CIM server would need. Linux does not support this
// management. So the placeholders do nothing, and no other code calls them.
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
