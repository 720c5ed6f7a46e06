// The steps by which a CIM client would gather what a host tells. There is none, so each has a fixed result and looks
// at none of its arguments. An attribute block comes with its count, the bytes in use and its size.
#pragma once

#include "RmCim.h"
#include "RmStorage.h"

struct HBA_ATTRIBUTES;
struct LunInfo;

// Not supported: 2.
RM_STATUS UpdateNodeCount(CIMCredentials credentials, RM_NodeAddrList* list);
RM_STATUS GetHBAAttributes(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                           uint16_t size);
RM_STATUS GetPortAttributes(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                            uint16_t size);
RM_STATUS GetPortStatistics(CIMCredentials credentials, HBA_NAME port, void* block, uint32_t* count, uint16_t* used,
                            uint16_t size);
RM_STATUS FillCNAPortAttributes(const HBA_ATTRIBUTES& attributes, void* block, uint32_t* count, uint16_t* used,
                                uint16_t size);

// 0, and nothing is appended.
RM_STATUS FillLunAttributes(const LunInfo& lun, void* block, uint32_t* count, uint16_t* used, uint16_t size);

// For the threads of tests, which end at once.
void RunDiagTests(void* argument);
void RunDiagTrunkedTests(void* argument);
