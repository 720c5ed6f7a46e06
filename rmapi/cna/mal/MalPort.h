// Reads and changes a physical port of a converged adapter. `port` is the tag of the port, as MAL_EnumerateHbas() lists
// it.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

constexpr size_t MAL_TRANSCEIVER_WORDS = 64;  // in one page of a transceiver's data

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
    int32_t Beacon = MAL_UNCHANGED;     // 1 is on, and 0 is off; all other values mean "do not change"
    int32_t PortState = MAL_UNCHANGED;  // 1 is enabled, and 0 is disabled; all other values mean "do not change"
};

struct MalPhySpeedSettings {
    char ANSpeedsSupported[256];     // the speeds that the port can negotiate
    char ForceSpeedsSupported[256];  // the speeds that can be set without negotiation
    char ConfiguredSpeed[256];
    uint32_t mode;  // RM_PHY_SPEED_MODE; keeps its value if the service reports an unknown mode
    int32_t DACCableLength;
};

// Reads all properties except the two pages of the transceiver. Always returns RM_STATUS_OK: properties that cannot be
// read receive default values.
RM_API RM_STATUS MAL_GetGroup_PortDiscoveryAndConfiguration(int32_t port, MAL_PortProperties* properties);
// Reads all properties. Fails if the data of the transceiver cannot be read.
RM_API RM_STATUS MAL_GetPortPhysicalProperties(int32_t port, MAL_PortProperties* properties);
// Reads the page "A0" or "A2" of the transceiver's data. Words that the service does not return keep their values.
RM_API RM_STATUS MAL_Dump_Transceiver(int32_t port, const char* page, uint32_t words[MAL_TRANSCEIVER_WORDS]);
// Reads whether the port has a link and is enabled. `link` receives a text such as "Up", and `state` a MalState.
RM_API RM_STATUS MAL_GetPhysicalLinkStatus(int32_t port, char link[MAL_TEXT_SIZE], int32_t* state);
// Returns RM_STATUS_ERROR_BEACON_ONE_PORT if the beacon of another port of this adapter is already on.
RM_API RM_STATUS MAL_SetPortPhysicalProperties(int32_t port, const MAL_PortSettings* settings);

// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port has no speed settings.
RM_API RM_STATUS MAL_GetPhyPortSpeedSettings(int32_t port, MalPhySpeedSettings* settings);
// Sets the speed of a port. `mode` is an RM_PHY_SPEED_MODE. If the mode does not need them, `speed` can be null or
// empty, and `cableLength` negative. Returns
// - RM_STATUS_ERROR_INVALID_ARG: the mode is unknown.
// - RM_STATUS_ERROR_SPEED_REQUIRED, RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED: the mode needs this parameter.
// - RM_STATUS_ERROR_PHY_VALUES, RM_STATUS_ERROR_PORT_SPEED_NOT_SUPPORTED, RM_STATUS_ERROR_HW_NOT_SUPPORTED: the port
//   does not support these settings.
// - RM_STATUS_ERROR_SET_PORT_SPEED, RM_STATUS_ERROR_MAL: other failures.
RM_API RM_STATUS MAL_SetPhyPortSpeedSettings(int32_t port, const char* speed, int mode, int8_t cableLength);

RM_API RM_STATUS MAL_GetTxThrottle(int32_t port, int32_t* value);
RM_API RM_STATUS MAL_SetTxThrottle(int32_t port, int32_t value);

// VN-tags identify the virtual interfaces of a port. These functions return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the
// port has no VN-tags. MAL_SetVNTagState() returns RM_STATUS_ERROR_REBOOT_REQUIRED if it has changed the state.
RM_API RM_STATUS MAL_GetVNTagState(int32_t port, int32_t* enabled);
RM_API RM_STATUS MAL_SetVNTagState(int32_t port, int32_t enable);
// Configures the VN-tags of a function. `configuration` is the path of a file that the service reads. Returns
// RM_STATUS_ERROR_MAL if the port has VN-tag profiles, but no profile for this function.
RM_API RM_STATUS MAL_VNTagConfigProvisionInfo(int32_t port, int32_t function, const char* configuration);
