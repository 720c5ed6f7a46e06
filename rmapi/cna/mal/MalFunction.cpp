#include "rmapi/cna/mal/MalFunction.h"

#include "rmapi/cna/mal/MalActions.h"

RM_STATUS MAL_GetGroup_PCI(int32_t function, MAL_PciGroup* pci)
{
    // Each member receives the property that has the same name.
    return readProperties(MalNode(function) / "PCI",
                          {{MAL_HEX,
                            {MEMBERS(pci, DomainNumber, BusNumber, DeviceID, DeviceNumber, FunctionNumber,
                                     SubsysDeviceID, SubsysVendorID, VendorID)}}});
}

RM_STATUS MAL_GetGroup_Driver(int32_t function, MAL_DriverGroup* driver)
{
    return readProperties(MalNode(function) / "Driver", {{MAL_TEXTS, {MEMBERS(driver, DriverName, DriverVersion)}}});
}

RM_STATUS MAL_GetGroup_vNIC(int32_t parent, MAL_VnicGroup* vnic)
{
    *vnic = {};
    const MalNode node = MalNode(parent) / "vNIC";
    const RM_STATUS status = readProperties(node, {{MAL_FLAGS, {MEMBERS(vnic, vNICEnabled)}}});
    if (status || vnic->vNICEnabled == MAL_DISABLED)
        return status;
    return readProperties(node, {{MAL_TEXTS, {MEMBERS(vnic, vNICName)}},
                                 {MAL_INTEGERS, {MEMBERS(vnic, OuterVLANID, MinBandwidth, MaxBandwidth)}}});
}

RM_STATUS readLogicalLinkState(const MalNode& node, char link[MAL_TEXT_SIZE])
{
    std::string text;
    const RM_STATUS status = node.get("LogicalLinkStatus", text);
    // The text fits, because get() cuts it to the same size.
    strcpy(link, status == RM_STATUS_OK ? text.c_str() : "n/a");
    return status;
}

RM_STATUS MAL_GetLogicalLinkStatus(int32_t function, char link[MAL_TEXT_SIZE])
{
    return readLogicalLinkState(MalNode(function), link);
}

RM_STATUS MAL_Dump_PciConfigRegion(int32_t function, const char* action, uint8_t bytes[MAL_PCI_CONFIG_BYTES])
{
    constexpr int32_t BLOCK_SIZE = 64;  // the service returns the bytes as a text, which has no space for more bytes
    const MalAction dump(MalNode(function) / "PCI", action);
    for (int32_t offset = 0; offset < int32_t{MAL_PCI_CONFIG_BYTES}; offset += BLOCK_SIZE) {
        std::string text;
        if (const RM_STATUS failed = dump.runAndReadResultText({offset, BLOCK_SIZE}, text))
            return failed;
        parseHexNumberList(text, bytes + offset, BLOCK_SIZE);
    }
    return RM_STATUS_OK;
}

RM_STATUS readMacAddresses(const MalNode& node, uint8_t (&current)[6], uint8_t (&permanent)[6])
{
    // readProperties() also returns RM_STATUS_OK if it cannot read "MACAddress". In this case it fills `current` with
    // zeros, which are not a valid address.
    const bool isCurrentRead =
        readProperties(node, {{MAL_MACS, {{"MACAddress", current}}}}) == RM_STATUS_OK && isValidMacAddress(current);
    const RM_STATUS status = readProperties(node, {{MAL_MACS, {{"PermanentMACAddress", permanent}}}});
    if (status == RM_STATUS_OK || !isCurrentRead)
        return status;
    memcpy(permanent, current, sizeof permanent);
    return RM_STATUS_OK;
}
