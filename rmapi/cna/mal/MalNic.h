// Reads and changes NIC functions of a converged adapter. `nic` is a tag that MAL_EnumerateHbas() has returned.
// `address` contains a MAC address in its first six bytes.
#pragma once

#include "rmapi/cna/mal/MalFunction.h"

struct MAL_NetworkBootGroup {
    char AvailableNetworkBootMethods[128];
    char NetworkBootMethod[16];
    int32_t NetworkBootState;       // MalState
    int32_t VLANId;                 // all bits are set if it cannot be read
    int32_t VLANPriority;           // all bits are set if it cannot be read
    uint8_t VolatileMACAddress[6];  // all bits are set if it cannot be read
};

struct MAL_CimGroup {
    uint8_t IPv4Address[4];
    uint8_t SubnetMask[4];
    uint8_t GateWay[4];
    MAL_Ipv6Address IPv6Address;
    MAL_Ipv6Address IPv6Gateway;
    char AddressOrigin[256];
    char IPProtocolEndPointName[256];
    char IPProtocolIfType[256];
    char Capabilities[256];
    char EnabledCapabilities[256];
    char LinkTechnology[256];
    char ProtocolIfType[256];
};

struct MAL_NicPhysicalProperties {
    MAL_PciGroup pci;
    uint8_t MACAddress[6];
    uint8_t PermanentMACAddress[6];
    MAL_DriverGroup driver;
    MAL_CimGroup cim;
    MAL_VnicGroup vnic;
    MAL_NetworkBootGroup boot;
    int32_t PortNumber;
    int32_t MinBitsPerSecond;
    int32_t MaxBitsPerSecond;
    int32_t MaxMTUSize;
    int32_t MTUSize;
    char IfName[32];
    char LogicalLinkStatus[32];  // "Up", "Down" or "n/a", for example
    uint8_t pciConfig[MAL_PCI_CONFIG_BYTES];
    char PortSpeed[32];
    int32_t SRIOVState;                   // MalState
    int32_t VEPAState;                    // MalState
    int32_t IsVF;                         // MalState
    int32_t IsRoCEEnabled;                // MalState
    uint8_t FactoryDefaultMACAddress[6];  // all bits are set if it cannot be read
};

struct MAL_NicPhysicalSettings {
    int32_t unused = MAL_UNCHANGED;
    int32_t MaxBitsPerSecond = MAL_UNCHANGED;  // not written if this is 0 or negative
    uint8_t MACAddress[6] = {};                // not written if its bits are all 0 or all 1
    int32_t SRIOVState = MAL_UNCHANGED;
    int32_t VEPAState = MAL_UNCHANGED;
};

struct MAL_MacAddress {
    uint8_t bytes[6];
};

struct MalSriovVfList {
    uint32_t count;  // capacity of `entries`; after the call, the number of virtual functions
    MAL_MacAddress entries[];
};

struct MalVfProperties {
    int32_t VLANID;
    uint8_t firstIndicator;  // the meaning of the three indicators is not known; they are always 0
    char LinkStatus[32];
    uint8_t secondIndicator;
    uint32_t TxRate;  // Mbit/s
    uint8_t thirdIndicator;
};

// Reads the settings for booting from the network. Fails only if `VolatileMACAddress` cannot be read.
RM_API RM_STATUS MAL_GetGroup_NetworkBootConfiguration(int32_t nic, MAL_NetworkBootGroup* boot);
RM_API RM_STATUS MAL_GetGroup_Cim(int32_t nic, MAL_CimGroup* cim);
// Reads the properties of the node `nic` itself. `pci`, `driver`, `cim`, `vnic`, `boot` and `pciConfig` keep their
// values. Always returns RM_STATUS_OK: properties that cannot be read receive default values.
RM_API RM_STATUS MAL_GetGroup_NicPhysicalHBA(int32_t nic, MAL_NicPhysicalProperties* properties);
// Reads all properties. Always returns RM_STATUS_OK.
RM_API RM_STATUS MAL_GetNicPhysicalProperties(int32_t nic, MAL_NicPhysicalProperties* properties);
// Reads only what discovery needs: the properties of the node `nic` itself, and the PCI properties (`properties->pci`).
// Returns a failure only if the PCI properties cannot be read.
RM_API RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t nic, MAL_NicPhysicalProperties* properties);

RM_API RM_STATUS MAL_SetNicPhysicalProperties(int32_t nic, const MAL_NicPhysicalSettings* settings);
// Enables or disables booting from the network. `method` is the boot method, for example "PXE". If it is null, the
// service receives no method.
RM_API RM_STATUS MAL_SetNetbootParams(int32_t nic, const char* method, int enable);
// Sets the VLAN that is used for booting from the network.
RM_API RM_STATUS MAL_SetVLANProps(int32_t nic, uint32_t id, uint32_t priority);
// The next two functions return RM_STATUS_ERROR_ILLEGAL_MAC if the bits of the address are all 0 or all 1.
RM_API RM_STATUS MAL_SetVolatileMACAddress(int32_t nic, HBA_NAME address);
RM_API RM_STATUS MAL_SetNonVolatileMACAddress(int32_t nic, HBA_NAME address);

// Lists the MAC addresses of all virtual functions. Returns RM_STATUS_ERROR_MORE_DATA if the list is too small.
RM_API RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t nic, MalSriovVfList* list);
// The next two functions find a virtual function by its MAC address. They return RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION if
// no function has this address.
RM_API RM_STATUS MAL_GetNICLogicalHbaTag(int32_t nic, HBA_NAME address, int32_t* tag);
RM_API RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t nic, HBA_NAME address, MalVfProperties* properties);
// Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_API RM_STATUS MAL_SetNIC_SRIOV_VFProps();
