// Reads the properties that both the NIC functions and the iSCSI functions have. `function` is the tag of such a PCI
// function. Each group of properties belongs to a node below this function.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

constexpr size_t MAL_PCI_CONFIG_BYTES = 256;

struct MAL_PciGroup {
    uint32_t VendorID;
    uint32_t DeviceID;
    uint32_t SubsysDeviceID;
    uint32_t SubsysVendorID;
    uint32_t DomainNumber;
    uint32_t BusNumber;
    uint32_t DeviceNumber;
    uint32_t FunctionNumber;
};

struct MAL_DriverGroup {
    char DriverName[32];
    char DriverVersion[32];
};

struct MAL_VnicGroup {
    int32_t vNICEnabled;  // MalState; if it is MAL_DISABLED, the other members are 0
    char vNICName[32];
    int32_t OuterVLANID;
    int32_t MinBandwidth;
    int32_t MaxBandwidth;
};

RM_API RM_STATUS MAL_GetGroup_PCI(int32_t function, MAL_PciGroup* pci);
RM_API RM_STATUS MAL_GetGroup_Driver(int32_t function, MAL_DriverGroup* driver);
RM_API RM_STATUS MAL_GetGroup_vNIC(int32_t parent, MAL_VnicGroup* vnic);
// Sets `link` to "n/a" if the link status cannot be read.
RM_API RM_STATUS MAL_GetLogicalLinkStatus(int32_t function, char link[MAL_TEXT_SIZE]);
// Reads the PCI configuration space. `action` is the name of the action, which depends on the kind of the function.
// Bytes that the service does not return keep their values.
RM_API RM_STATUS MAL_Dump_PciConfigRegion(int32_t function, const char* action, uint8_t bytes[MAL_PCI_CONFIG_BYTES]);

// Reads the property "LogicalLinkStatus" of a node. If this fails, `link` is "n/a".
RM_STATUS readLogicalLinkState(const MalNode& node, char link[MAL_TEXT_SIZE]);
// Reads the current and the permanent MAC address of a node. If only the current address can be read, `permanent` also
// receives it. Returns RM_STATUS_OK in this case.
RM_STATUS readMacAddresses(const MalNode& node, uint8_t (&current)[6], uint8_t (&permanent)[6]);
