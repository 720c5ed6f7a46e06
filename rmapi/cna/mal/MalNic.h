// What the management service knows of a NIC function and changes there. The function is named by the tag of its
// physical HBA.
#pragma once

#include "RmTypes.h"

enum MalState : int32_t { MAL_DISABLED = 0, MAL_ENABLED = 1, MAL_STATE_UNKNOWN = 2, MAL_UNCHANGED = -1 };

// As far as anything asks for them.
struct MAL_NicPhysicalProperties {
    char NetworkBootMethod[16];
    int32_t NetworkBootState;
    int32_t MaxBitsPerSecond;
    int32_t SRIOVState;
    int32_t VEPAState;
    uint8_t MACAddress[6];
    char IfName[32];
    char LogicalLinkStatus[32];  // "Up" or another state
};

struct MAL_NicPhysicalSettings {
    int32_t unused = MAL_UNCHANGED;
    int32_t MaxBitsPerSecond = MAL_UNCHANGED;
    uint8_t MACAddress[6] = {};  // zeros: as it is
    int32_t SRIOVState = MAL_UNCHANGED;
    int32_t VEPAState = MAL_UNCHANGED;
};

struct MAL_MacAddress {
    uint8_t bytes[6];
};

struct MAL_MacList {
    uint32_t count;  // room; then how many there are
    MAL_MacAddress entries[];
};

struct MAL_VirtualFunction {
    int32_t VLANID;
    uint8_t firstIndicator;
    char LinkStatus[32];
    uint8_t secondIndicator;
    int32_t TxRate;  // Mbit/s
    uint32_t thirdIndicator;
};

// The tags of all adapters, and of the functions of one. The lists have room for at least MAL_MAX_INSTANCES (else 29);
// count is the room, then how many there are.
RM_STATUS MAL_EnumerateBandcores(uint32_t* count, uint32_t* adapters);
enum MalFunctionKind { MAL_PORT_CONFIGURATIONS = 0, MAL_NIC_FUNCTIONS = 1, MAL_ISCSI_FUNCTIONS = 2, MAL_LOGICAL = 3 };
RM_STATUS MAL_EnumerateHbas(int32_t adapter, int kind, uint32_t* count, uint32_t* functions);
int MAL_isControllerAlive(int32_t adapter);  // also when nothing is known of it

RM_STATUS MAL_GetNicPhysicalProperties(int32_t tag, MAL_NicPhysicalProperties* properties);
// Only address, interface name and link state.
RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t tag, MAL_NicPhysicalProperties* properties);
RM_STATUS MAL_SetNicPhysicalProperties(int32_t tag, const MAL_NicPhysicalSettings* settings);
RM_STATUS MAL_SetNetbootParams(int32_t tag, const char* method, int enable);  // method null: none
// 7: there are more than the list has room for. 260: no virtual function has the address.
RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t tag, MAL_MacList* list);
RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t tag, HBA_NAME address, MAL_VirtualFunction* function);

// By the configuration tag of a port: nominal velocity of propagation in its cable, and its PHY's counters.
RM_STATUS MAL_10GBaseT_SetCableNVP(int32_t tag, int nvp);
RM_STATUS MAL_10GBaseT_ClearCounters(int32_t tag);
