// What the management service knows of a NIC function and changes there. The function is named by the tag of its
// physical HBA; a MAC address that travels by value stands in the first six bytes of a name.
#pragma once

#include "rmapi/cna/mal/MalFunction.h"

struct MAL_NetworkBootGroup {
    char AvailableNetworkBootMethods[128];
    char NetworkBootMethod[16];
    int32_t NetworkBootState;  // MalState
    int32_t VLANId;            // all ones where it cannot be read; as the next two
    int32_t VLANPriority;
    uint8_t VolatileMACAddress[6];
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
    char LogicalLinkStatus[32];  // "Up" or another state
    uint8_t pciConfig[MAL_PCI_CONFIG_BYTES];
    char PortSpeed[32];
    int32_t SRIOVState;  // MalState; as the next three
    int32_t VEPAState;
    int32_t IsVF;
    int32_t IsRoCEEnabled;
    uint8_t FactoryDefaultMACAddress[6];  // all ones where it cannot be read
};

struct MAL_NicPhysicalSettings {
    int32_t unused = MAL_UNCHANGED;
    int32_t MaxBitsPerSecond = MAL_UNCHANGED;  // written when above 0
    uint8_t MACAddress[6] = {};                // all zeros or all ones: as it is
    int32_t SRIOVState = MAL_UNCHANGED;
    int32_t VEPAState = MAL_UNCHANGED;
};

struct MAL_MacAddress {
    uint8_t bytes[6];
};

struct MalSriovVfList {
    uint32_t count;  // room; then how many there are
    MAL_MacAddress entries[];
};

struct MalVfProperties {
    int32_t VLANID;
    uint8_t firstIndicator;
    char LinkStatus[32];
    uint8_t secondIndicator;
    uint32_t TxRate;  // Mbit/s
    uint8_t thirdIndicator;
};

RM_API RM_STATUS MAL_GetGroup_NetworkBootConfiguration(int32_t nic, MAL_NetworkBootGroup* boot);
RM_API RM_STATUS MAL_GetGroup_Cim(int32_t nic, MAL_CimGroup* cim);
// Both always 0, with defaults for what cannot be read. The first leaves the groups and pciConfig alone.
RM_API RM_STATUS MAL_GetGroup_NicPhysicalHBA(int32_t nic, MAL_NicPhysicalProperties* properties);
RM_API RM_STATUS MAL_GetNicPhysicalProperties(int32_t nic, MAL_NicPhysicalProperties* properties);
// Of the groups only pci, whose failure counts.
RM_API RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t nic, MAL_NicPhysicalProperties* properties);

RM_API RM_STATUS MAL_SetNicPhysicalProperties(int32_t nic, const MAL_NicPhysicalSettings* settings);
RM_API RM_STATUS MAL_SetNetbootParams(int32_t nic, const char* method, int enable);  // method null: none
RM_API RM_STATUS MAL_SetVLANProps(int32_t nic, uint32_t id, uint32_t priority);      // of the network boot
// 106 for all zeros and all ones.
RM_API RM_STATUS MAL_SetVolatileMACAddress(int32_t nic, HBA_NAME address);
RM_API RM_STATUS MAL_SetNonVolatileMACAddress(int32_t nic, HBA_NAME address);

// 7: there are more than the list has room for. 260: no virtual function has the address.
RM_API RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t nic, MalSriovVfList* list);
RM_API RM_STATUS MAL_GetNICLogicalHbaTag(int32_t nic, HBA_NAME address, int32_t* tag);
RM_API RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t nic, HBA_NAME address, MalVfProperties* properties);
RM_API RM_STATUS MAL_SetNIC_SRIOV_VFProps();  // 2
