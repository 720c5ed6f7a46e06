// Builders of the attribute blocks of local ports.
//
// A builder gets the block behind its 32-bit entry count, the count and the used size to maintain, and the size of the
// whole block. Entries whose source fails are left out. The statuses of the port, statistics and server builders
// travel as one byte: compare the low byte (191 is 0xBF, 251 is 0xFB).
#pragma once

#include "RmAttributes.h"
#include "rmapi/adapters/HbaApi.h"

RM_STATUS buildServerAttributes(const HBA_NAME* unused, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS buildHbaAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS buildPortAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS buildPortStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                              int extended);
RM_STATUS buildHbaAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS buildPortAttributes2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS buildPortStatistics2(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size,
                               int extended);
RM_STATUS buildDiscoveryAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);
RM_STATUS RizCNAGetPortState(HBA_NAME port, void* entries, uint32_t* count, uint16_t size);
RM_STATUS LocalSetAdapterAttribute(const HBA_NAME* port, uint32_t tag, const void* value, uint32_t size);
int GetLinuxDistribution(char* text, uint32_t size);  // 0; 1 and an empty text when there is none

// What the firmware tells beyond the HBA API.
struct AddlHbaAttributes {
    uint32_t deviceId;
    char smFirmwareText[32];
    char sli1Revision[32];
    char sli2Revision[32];
    char sli3Revision[32];
    uint8_t ieeeAddress[8];
    int32_t bootBiosState;  // 0 disabled, 1 enabled, 2 not present
    char bootBiosVersion[64];
    char opFirmwareRevision[64];
    char kernelRevision[64];
};
static_assert(sizeof(AddlHbaAttributes) == 336);

struct AddlHbaAttributesSLI4 {
    char spRevisionText[32];
    char spName[32];
    char ulpRevisionText[32];
    char ulpName[32];
    uint8_t ieeeAddress[8];
    char flashFwVersion[32];
    char activeFwVersion[32];
    int32_t secureFwState;  // -1 not supported, 0 disabled, 1 enabled, 2 unreadable
};
static_assert(sizeof(AddlHbaAttributesSLI4) == 204);

struct ControllerBootAttributes {
    uint8_t reserved[352];
    char universalVersion[32];
    char x86BiosVersion[32];
    char efiVersion[32];
    char fcodeVersion[32];
    char iplFileName[16];
};
static_assert(sizeof(ControllerBootAttributes) == 496);

struct AddlHbaStatistics {
    uint32_t exchangesOriginated;
    uint32_t exchangesResponded;
    uint32_t sequencesSent;
    uint32_t sequencesReceived;
    uint32_t reserved[4];
    uint32_t linkTransitions;
    uint16_t activeRpis;
    uint16_t activeXris;
    uint32_t pBsyReceived;
    uint32_t fBsyReceived;
    uint32_t primitiveSeqTimeouts;
    uint32_t elasticBufOverruns;
    uint32_t arbitrationTimeouts;
    uint32_t linkStatusCount84;
    uint32_t linkStatusCount88;
    uint8_t remainder[76];
};
static_assert(sizeof(AddlHbaStatistics) == 144);

RM_STATUS getAddlHbaAttributes(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributes* record, const void* unused);
RM_STATUS getAddlHbaAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaAttributesSLI4* record,
                                   const void* unused, int functionType);
RM_STATUS getBootAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, ControllerBootAttributes* record,
                                uint8_t* bootState);
RM_STATUS getAddlHbaStatistics(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaStatistics* record, int semaphoreHeld);
RM_STATUS RizGetFECRegisters(HBA_NAME port, uint8_t registers[144]);

// Port state and link speed.
enum FcPortState : uint32_t {
    FC_PORT_ONLINE_PERSIST_DOWN = 20,
    FC_PORT_DOWN_PERSIST_DOWN = 21,
    FC_PORT_HELD_DOWN = 22,
};
RM_STATUS updateFCPortState(HBA_NAME port, uint32_t* state);
RM_STATUS getAddlPortAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, int32_t* fecState, const void* unused,
                                    int unused2);
RM_STATUS getFCLinkSpeedAttrs(const HBA_NAME* port, HBA_HANDLE handle, int32_t* capability, char* text, uint32_t size);
RM_STATUS setFCLinkSpeedAttr(HBA_NAME port, const char* text, uint32_t size);
RM_STATUS initLinkCodeToSpeedValString(uint32_t code, char* text, uint32_t size);
RM_STATUS strSpeedValToInitLinkCode(uint16_t* code, const char* text, uint32_t size);
