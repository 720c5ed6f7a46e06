#include "rmapi/cna/mal/MalNic.h"

#include "common/Bytes.h"
#include "rmapi/cna/mal/MalActions.h"

static MalNode findNetworkBootNode(int32_t nic)
{
    return MalNode(nic) / "NetworkBootConfiguration";
}

// ---- Read

RM_STATUS MAL_GetGroup_NetworkBootConfiguration(int32_t nic, MAL_NetworkBootGroup* boot)
{
    return readPropertiesOrDefaults(
        findNetworkBootNode(nic),
        {{MAL_FLAGS, {ROWS(boot, NetworkBootState)}, MAL_IGNORE_FAILURE},
         {MAL_TEXTS, {ROWS(boot, AvailableNetworkBootMethods, NetworkBootMethod)}, MAL_IGNORE_FAILURE},
         {MAL_INTEGERS, {ROWS(boot, VLANId, VLANPriority)}, MAL_IGNORE_FAILURE, MAL_FILL_WITH_ONES},
         {MAL_MACS, {ROWS(boot, VolatileMACAddress)}, MAL_RETURN_FIRST_FAILURE, MAL_FILL_WITH_ONES}});
}

RM_STATUS MAL_GetGroup_Cim(int32_t nic, MAL_CimGroup* cim)
{
    // Each member receives the property that has the same name. The function fails only if an address cannot be read. A
    // text that cannot be read is empty.
    return readProperties(MalNode(nic) / "CIM",
                          {{MAL_TEXTS,
                            {ROWS(cim, Capabilities, EnabledCapabilities, LinkTechnology, ProtocolIfType, AddressOrigin,
                                  IPProtocolEndPointName, IPProtocolIfType)},
                            MAL_IGNORE_FAILURE},
                           {MAL_IPV4S, {ROWS(cim, IPv4Address, SubnetMask, GateWay)}},
                           {MAL_IPV6S, {ROWS(cim, IPv6Address, IPv6Gateway)}}});
}

RM_STATUS MAL_GetGroup_NicPhysicalHBA(int32_t tag, MAL_NicPhysicalProperties* properties)
{
    const MalNode nic(tag);
    // If the adapter is busy, readProperties() stops, and LogicalLinkStatus may not receive its default text.
    if (readProperties(nic, {{MAL_TEXTS, {ROWS(properties, IfName, LogicalLinkStatus, PortSpeed)}}}) &&
        !properties->LogicalLinkStatus[0])
        copyText(properties->LogicalLinkStatus, "n/a");
    readProperties(
        nic, {{MAL_INTEGERS, {ROWS(properties, MinBitsPerSecond, MaxBitsPerSecond, MTUSize, PortNumber, MaxMTUSize)}}});
    readMacAddresses(nic, properties->MACAddress, properties->PermanentMACAddress);
    return readProperties(
        nic, {{MAL_MACS, {ROWS(properties, FactoryDefaultMACAddress)}, MAL_IGNORE_FAILURE, MAL_FILL_WITH_ONES},
              {MAL_FLAGS, {ROWS(properties, VEPAState, SRIOVState, IsVF, IsRoCEEnabled)}, MAL_IGNORE_FAILURE}});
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

RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t nic, MAL_NicPhysicalProperties* properties)
{
    MAL_GetGroup_NicPhysicalHBA(nic, properties);  // always returns RM_STATUS_OK
    return MAL_GetGroup_PCI(nic, &properties->pci);
}

// ---- Change

RM_STATUS MAL_SetNicPhysicalProperties(int32_t tag, const MAL_NicPhysicalSettings* settings)
{
    const MalNode nic(tag);
    if (const RM_STATUS failed = writeFlags(nic, MAL_ENABLED_DISABLED, {ROWS(settings, SRIOVState, VEPAState)}))
        return failed;
    if (isNewMacAddress(settings->MACAddress))
        if (const RM_STATUS failed = nic.set("MacAddress", malMacText(settings->MACAddress)))
            return failed;
    if (settings->MaxBitsPerSecond <= 0)
        return RM_STATUS_OK;
    return nic.set("MaxBitsPerSecond", std::to_string(settings->MaxBitsPerSecond));
}

RM_STATUS MAL_SetNetbootParams(int32_t nic, const char* method, int enable)
{
    return MalAction(findNetworkBootNode(nic), "SetNetworkBoot")
        .run({MAL_ENABLED_DISABLED.wordFor(enable), method}, MAL_TRUST_RECORDED_CODE);
}

RM_STATUS MAL_SetVLANProps(int32_t nic, uint32_t id, uint32_t priority)
{
    return MalAction(findNetworkBootNode(nic), "ConfigureVLAN")
        .run({std::to_string(id), std::to_string(priority)}, MAL_TRUST_RECORDED_CODE);
}

RM_STATUS MAL_SetVolatileMACAddress(int32_t nic, HBA_NAME address)
{
    if (!isNewMacAddress(address.wwn))
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    return findNetworkBootNode(nic).set("VolatileMACAddress", malMacText(address.wwn));
}

RM_STATUS MAL_SetNonVolatileMACAddress(int32_t nic, HBA_NAME address)
{
    if (!isNewMacAddress(address.wwn))
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    return MalNode(nic).set("PermanentMacAddress", malMacText(address.wwn));
}

// ---- Virtual functions

static constexpr char VIRTUAL_FUNCTION[] = "NICLogicalHBA";

static RM_STATUS readAddress(const MalNode& function, MAL_MacAddress& address)
{
    return readProperties(function, {{MAL_MACS, {{"MACAddress", address}}}});
}

RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t tag, MalSriovVfList* list)
{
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
        status = readAddress(nic.findInstance(VIRTUAL_FUNCTION, numbers[i]), list->entries[i]);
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
        const MalNode function = nic.findInstance(VIRTUAL_FUNCTION, number);
        MAL_MacAddress ownAddress{};
        // readAddress() also returns RM_STATUS_OK if the address cannot be read. In this case all its bits are 0, and
        // isNewMacAddress() returns false.
        if (readAddress(function, ownAddress) == RM_STATUS_OK && isNewMacAddress(ownAddress.bytes) &&
            memcmp(ownAddress.bytes, address.wwn, sizeof ownAddress.bytes) == 0) {
            *tag = function.tag();
            return RM_STATUS_OK;
        }
    }
    return RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION;
}

RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t nic, HBA_NAME address, MalVfProperties* properties)
{
    int32_t tag = 0;
    if (const RM_STATUS failed = MAL_refresh_group(nic))
        return failed;
    if (const RM_STATUS failed = MAL_GetNICLogicalHbaTag(nic, address, &tag))
        return failed;

    const MalNode function(tag);
    *properties = {};
    if (readProperties(function, {{MAL_TEXTS, {ROWS(properties, LinkStatus)}}}))
        copyText(properties->LinkStatus, "Unknown");
    const RM_STATUS status = readProperties(function, {{MAL_INTEGERS, {ROWS(properties, VLANID, TxRate)}}});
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
