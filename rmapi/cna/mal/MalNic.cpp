#include "rmapi/cna/mal/MalNic.h"

#include "common/Bytes.h"
#include "rmapi/cna/mal/MalActions.h"

static MalNode findNetworkBootNode(int32_t nic)
{
    return MalNode(nic) / "NetworkBootConfiguration";
}

// ---- Read

// Reads as much as possible. Only a failure for the MAC address is returned.
RM_STATUS MAL_GetGroup_NetworkBootConfiguration(int32_t nic, MAL_NetworkBootGroup* boot)
{
    return readPropertiesOrDefaults(
        findNetworkBootNode(nic),
        {{MAL_FLAGS, {MEMBERS(boot, NetworkBootState)}, MAL_IGNORE_FAILURE},
         {MAL_TEXTS, {MEMBERS(boot, AvailableNetworkBootMethods, NetworkBootMethod)}, MAL_IGNORE_FAILURE},
         {MAL_INTEGERS, {MEMBERS(boot, VLANId, VLANPriority)}, MAL_IGNORE_FAILURE, MAL_FILL_WITH_ONES},
         {MAL_MACS, {MEMBERS(boot, VolatileMACAddress)}, MAL_RETURN_FIRST_FAILURE, MAL_FILL_WITH_ONES}});
}

RM_STATUS MAL_GetGroup_Cim(int32_t nic, MAL_CimGroup* cim)
{
    // Each member receives the property that has the same name. The function fails only if an address cannot be read. A
    // text that cannot be read is empty.
    return readProperties(MalNode(nic) / "CIM",
                          {{MAL_TEXTS,
                            {MEMBERS(cim, Capabilities, EnabledCapabilities, LinkTechnology, ProtocolIfType,
                                     AddressOrigin, IPProtocolEndPointName, IPProtocolIfType)},
                            MAL_IGNORE_FAILURE},
                           {MAL_IPV4S, {MEMBERS(cim, IPv4Address, SubnetMask, GateWay)}},
                           {MAL_IPV6S, {MEMBERS(cim, IPv6Address, IPv6Gateway)}}});
}

RM_STATUS MAL_GetGroup_NicPhysicalHBA(int32_t tag, MAL_NicPhysicalProperties* properties)
{
    const MalNode nic(tag);
    // Read as much as possible, even after a failure.
    const RM_STATUS textStatus =
        readProperties(nic, {{MAL_TEXTS, {MEMBERS(properties, IfName, LogicalLinkStatus, PortSpeed)}}});
    // If LogicalLinkStatus cannot be read, readProperties() stores "n/a". But if the adapter is busy, readProperties()
    // stops before it does this.
    if (textStatus != RM_STATUS_OK && !properties->LogicalLinkStatus[0])
        copyText(properties->LogicalLinkStatus, "n/a");
    readProperties(nic, {{MAL_INTEGERS,
                          {MEMBERS(properties, MinBitsPerSecond, MaxBitsPerSecond, MTUSize, PortNumber, MaxMTUSize)}}});
    readMacAddresses(nic, properties->MACAddress, properties->PermanentMACAddress);
    return readProperties(
        nic, {{MAL_MACS, {MEMBERS(properties, FactoryDefaultMACAddress)}, MAL_IGNORE_FAILURE, MAL_FILL_WITH_ONES},
              {MAL_FLAGS, {MEMBERS(properties, VEPAState, SRIOVState, IsVF, IsRoCEEnabled)}, MAL_IGNORE_FAILURE}});
}

RM_STATUS MAL_GetNicPhysicalProperties(int32_t nic, MAL_NicPhysicalProperties* properties)
{
    // Read as much as possible. The function also succeeds if some properties cannot be read.
    MAL_GetGroup_NicPhysicalHBA(nic, properties);
    MAL_GetGroup_Cim(nic, &properties->cim);
    MAL_GetGroup_Driver(nic, &properties->driver);
    MAL_GetGroup_PCI(nic, &properties->pci);
    if (MAL_GetGroup_vNIC(nic, &properties->vnic) != RM_STATUS_OK)
        properties->vnic.vNICEnabled = MAL_DISABLED;
    MAL_GetGroup_NetworkBootConfiguration(nic, &properties->boot);
    MAL_Dump_PciConfigRegion(nic, "DumpNICPCIConfigRegion", properties->pciConfig);
    return RM_STATUS_OK;
}

// Reads only the properties of the function's own node and the PCI properties. Discovery does not need the others.
RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t nic, MAL_NicPhysicalProperties* properties)
{
    MAL_GetGroup_NicPhysicalHBA(nic, properties);  // always returns RM_STATUS_OK
    return MAL_GetGroup_PCI(nic, &properties->pci);
}

// ---- Change

RM_STATUS MAL_SetNicPhysicalProperties(int32_t tag, const MAL_NicPhysicalSettings* settings)
{
    const MalNode nic(tag);
    if (const RM_STATUS failed =
            writeFlagProperties(nic, MAL_ENABLED_DISABLED, {MEMBERS(settings, SRIOVState, VEPAState)}))
        return failed;
    if (isNewMacAddress(settings->MACAddress))
        if (const RM_STATUS failed = nic.set("MacAddress", formatMacAddress(settings->MACAddress)))
            return failed;
    if (settings->MaxBitsPerSecond <= 0)
        return RM_STATUS_OK;  // keep the present limit
    return nic.set("MaxBitsPerSecond", std::to_string(settings->MaxBitsPerSecond));
}

RM_STATUS MAL_SetNetbootParams(int32_t nic, const char* method, int enable)
{
    return MalAction(findNetworkBootNode(nic), "SetNetworkBoot")
        .run({MAL_ENABLED_DISABLED.wordFor(enable), method}, MAL_IGNORE_FAILURE_WITHOUT_CODE);
}

RM_STATUS MAL_SetVLANProps(int32_t nic, uint32_t id, uint32_t priority)
{
    return MalAction(findNetworkBootNode(nic), "ConfigureVLAN")
        .run({std::to_string(id), std::to_string(priority)}, MAL_IGNORE_FAILURE_WITHOUT_CODE);
}

RM_STATUS MAL_SetVolatileMACAddress(int32_t nic, HBA_NAME address)
{
    if (!isValidMacAddress(address.wwn))
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    return findNetworkBootNode(nic).set("VolatileMACAddress", formatMacAddress(address.wwn));
}

RM_STATUS MAL_SetNonVolatileMACAddress(int32_t nic, HBA_NAME address)
{
    if (!isValidMacAddress(address.wwn))
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    return MalNode(nic).set("PermanentMacAddress", formatMacAddress(address.wwn));
}

// ---- Virtual functions

static constexpr char VIRTUAL_FUNCTION[] = "NICLogicalHBA";

static RM_STATUS readMacAddress(const MalNode& function, MAL_MacAddress& address)
{
    return readProperties(function, {{MAL_MACS, {{"MACAddress", address}}}});
}

// Lists the addresses of the virtual functions (VFs) of a NIC function.
RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t tag, MalSriovVfList* list)
{
    // Make the service read the present virtual functions from the adapter.
    const MalNode nic = MalNode(tag).refresh();
    if (nic.status())
        return nic.status();
    const uint32_t capacity = list->count;
    std::vector<uint32_t> numbers;
    RM_STATUS status = nic.listChildNumbers(VIRTUAL_FUNCTION, numbers);
    list->count = uint32_t(numbers.size());
    if (capacity < numbers.size())
        return RM_STATUS_ERROR_MORE_DATA;
    for (size_t i = 0; status == RM_STATUS_OK && i < numbers.size(); ++i)
        status = readMacAddress(nic.findChildByNumber(VIRTUAL_FUNCTION, numbers[i]), list->entries[i]);
    if (status != RM_STATUS_OK)
        list->count = 0;
    return status;
}

RM_STATUS MAL_GetNICLogicalHbaTag(int32_t nicTag, HBA_NAME address, int32_t* tag)
{
    *tag = 0;
    const MalNode nic(nicTag);
    std::vector<uint32_t> numbers;
    if (const RM_STATUS failed = nic.listChildNumbers(VIRTUAL_FUNCTION, numbers))
        return failed;
    for (const uint32_t number : numbers) {
        const MalNode function = nic.findChildByNumber(VIRTUAL_FUNCTION, number);
        MAL_MacAddress ownAddress{};
        // readMacAddress() also returns RM_STATUS_OK if the address cannot be read. In this case the address consists
        // of zeros, which are not valid.
        if (readMacAddress(function, ownAddress) == RM_STATUS_OK && isValidMacAddress(ownAddress.bytes) &&
            memcmp(ownAddress.bytes, address.wwn, sizeof ownAddress.bytes) == 0) {
            *tag = function.tag();
            return RM_STATUS_OK;
        }
    }
    return RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION;
}

// Reads the virtual function (VF) that has this address.
RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t nic, HBA_NAME address, MalVfProperties* properties)
{
    int32_t tag = 0;
    // Make the service read the present virtual functions from the adapter.
    if (const RM_STATUS failed = MAL_refresh_group(nic))
        return failed;
    if (const RM_STATUS failed = MAL_GetNICLogicalHbaTag(nic, address, &tag))
        return failed;

    const MalNode function(tag);
    *properties = {};
    if (readProperties(function, {{MAL_TEXTS, {MEMBERS(properties, LinkStatus)}}}))
        copyText(properties->LinkStatus, "Unknown");
    const RM_STATUS status = readProperties(function, {{MAL_INTEGERS, {MEMBERS(properties, VLANID, TxRate)}}});
    if (status != RM_STATUS_OK) {
        properties->VLANID = -1;
        properties->TxRate = 0;
    }
    return status;
}

RM_STATUS MAL_SetNIC_SRIOV_VFProps()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
