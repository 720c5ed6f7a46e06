// A physical port of a converged adapter, by the tag of its configuration node.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

constexpr size_t MAL_TRANSCEIVER_WORDS = 64;

struct MAL_PortProperties {
    int32_t BeaconState;  // MalState
    int32_t PortNumber;
    int32_t PortState;  // MalState
    char PhysicalLinkStatus[32];
    char PortName[32];
    uint32_t pageA0[MAL_TRANSCEIVER_WORDS];
    uint32_t pageA2[MAL_TRANSCEIVER_WORDS];
    char FCoEWWPN[32];
    char InterfaceType[32];
    uint32_t PHYType;
    char FCoELinkSpeed[32];
};

struct MAL_PortSettings {
    int32_t Beacon = MAL_UNCHANGED;  // 1, 0, or anything else for no change; as the next
    int32_t PortState = MAL_UNCHANGED;
};

struct MalPhySpeedSettings {
    char ANSpeedsSupported[256];  // with auto-negotiation
    char ForceSpeedsSupported[256];
    char ConfiguredSpeed[256];
    uint32_t mode;  // RM_PHY_SPEED_MODE; stays as it is when the service names another
    int32_t DACCableLength;
};

// Always 0, with defaults for what cannot be read; the transceiver's pages are left alone.
RM_API RM_STATUS MAL_GetGroup_PortDiscoveryAndConfiguration(int32_t port, MAL_PortProperties* properties);
RM_API RM_STATUS MAL_GetPortPhysicalProperties(int32_t port, MAL_PortProperties* properties);
RM_API RM_STATUS MAL_Dump_Transceiver(int32_t port, const char* page, uint32_t words[MAL_TRANSCEIVER_WORDS]);
RM_API RM_STATUS MAL_GetPhysicalLinkStatus(int32_t port, char link[MAL_TEXT_SIZE], int32_t* state);
// 147: another port of the adapter is beaconing.
RM_API RM_STATUS MAL_SetPortPhysicalProperties(int32_t port, const MAL_PortSettings* settings);

RM_API RM_STATUS MAL_GetPhyPortSpeedSettings(int32_t port, MalPhySpeedSettings* settings);  // 251: none to choose
// speed null or empty, cableLength negative: not given. 4 for an unknown mode; 248 and 430 to 434 from the adapter.
RM_API RM_STATUS MAL_SetPhyPortSpeedSettings(int32_t port, const char* speed, int mode, int8_t cableLength);

RM_API RM_STATUS MAL_GetTxThrottle(int32_t port, int32_t* value);
RM_API RM_STATUS MAL_SetTxThrottle(int32_t port, int32_t value);

// 251: the port has no VN-tags. A change of the state gives 247.
RM_API RM_STATUS MAL_GetVNTagState(int32_t port, int32_t* enabled);
RM_API RM_STATUS MAL_SetVNTagState(int32_t port, int32_t enable);
RM_API RM_STATUS MAL_VNTagConfigProvisionInfo(int32_t port, int32_t function, const char* configuration);
