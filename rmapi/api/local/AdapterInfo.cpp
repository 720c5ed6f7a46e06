#include "rmapi/api/local/AdapterInfo.h"

#include <algorithm>
#include <iterator>

#include "MakerIds.h"
#include "RmAttributes.h"
#include "common/Bytes.h"
#include "rmapi/adapters/boards/Families.h"

// ---- Descriptions

void initializePortInfo(HBA_info_v4& info)
{
    constexpr uint16_t UNKNOWN = 0xFFFF;
    info = {};
    info.pciFunction = UNKNOWN;
    info.pciBus = UNKNOWN;
}

// Copies the model from the attributes. If they do not contain the model, derives it from the type of the adapter.
static void fillModelDescription(const AttributeValues& block, HBA_info_v4& info)
{
    for (const uint16_t tag : {VpdModelName, Model}) {
        copyText(info.modelDescription, block.text(tag));
        if (info.modelDescription[0])
            return;
    }
    GetAdapterType(info.adapterType, info.modelDescription);
}

// Fills the fields that ports of this host and ports in the fabric have in common.
static void fillAdapterInfoFromAttributes(const AttributeValues& block, HBA_info_v4& info)
{
    copyText(info.hostName, block.text(HostName));
    copyText(info.manufacturer, block.text(Manufacturer));
    info.adapterType = block.number(FamilyCode) & ADAPTER_TYPE_CODE;
    if (block.number(TargetMode))
        info.adapterType |= ADAPTER_TYPE_TARGET_MODE;
    fillModelDescription(block, info);

    const std::string_view serialNumber = block.text(SerialNumber);
    serialNumber.copy(info.serialNumber, sizeof info.serialNumber);
    copyText(info.vpdPortNumber, block.text(VpdPortNumber));
    copyText(info.adapterId, block.text(AdapterIdString));
    info.physicalPort = uint16_t(block.number(CnaHbaAttr559));
    info.pciFunction = uint16_t(block.number(PciFunctionNumber, info.pciFunction));
    info.pciBus = uint16_t(block.number(PciBusNumber, info.pciBus));
}

// ---- Flags

namespace {
struct ProtocolFlags {
    uint32_t functionType;     // a value of the attribute FunctionType
    uint32_t localFlags;       // the flags in the description of a port of this host
    uint32_t discoveredFlags;  // the flags in the description of a port in the fabric
};
}  // namespace

// Returns the flags for the protocol of a port. Returns no flags if the protocol is unknown.
static ProtocolFlags findProtocolFlags(const AttributeValues& block)
{
    static constexpr ProtocolFlags FLAGS[] = {
        {FUNCTION_TYPE_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI},
        {FUNCTION_TYPE_FCOE, FUNCTION_CNA | FUNCTION_FCOE, FUNCTION_CNA | FUNCTION_FCOE},
        {FUNCTION_TYPE_NIC, FUNCTION_CNA | FUNCTION_NIC, FUNCTION_CNA | FUNCTION_NIC},
        {FUNCTION_TYPE_FC_SLI4, FUNCTION_FC_SLI4, 0},
        {FUNCTION_TYPE_ROCE, FUNCTION_CNA | FUNCTION_NIC | FUNCTION_ROCE, FUNCTION_CNA | FUNCTION_ROCE},
        {FUNCTION_TYPE_FC_ZEVUDE, FUNCTION_FC_SLI4_G7, 0},
    };
    const auto* row = std::ranges::find(FLAGS, block.number(FunctionType), &ProtocolFlags::functionType);
    return row == std::end(FLAGS) ? ProtocolFlags{} : *row;
}

// Returns the flags of a port of this host. They describe its protocol and its model.
static uint32_t collectProtocolAndModelFlags(const AttributeValues& block)
{
    static constexpr uint32_t OEM_BOARDS[] = OEM_VARIANTS;
    constexpr uint32_t HAS_EXTENDED_ATTRIBUTES = 2;
    uint32_t flags = findProtocolFlags(block).localFlags;
    if (isTamrelBoard(block.number(FamilyCode) & ADAPTER_TYPE_CODE))
        flags |= FUNCTION_FCOE_CHIP;
    if (block.number(SubsystemVendorId) == OEM_VARIANT_VENDOR &&
        std::ranges::count(OEM_BOARDS, block.number(SubsystemDeviceId)))
        flags |= FUNCTION_OEM_VARIANT;
    if (block.number(ExtendedAttrSupport) == HAS_EXTENDED_ATTRIBUTES)
        flags |= FUNCTION_EXTENDED_ATTRIBUTES;
    return flags;
}

// ---- Ports

// Describes a port of this host. `version` is the version of HBA_info that the caller needs: only versions 3 and 4
// contain flags, and only version 4 contains the adapter id.
void fillLocalPortInfoFromAttributes(const AttributeValues& block, InfoVersion version, RM_LocalPort& port,
                                     HBA_info_v4& info)
{
    fillAdapterInfoFromAttributes(block, info);
    info.adapterType |= ADAPTER_TYPE_LOCAL;
    if (!info.hostName[0])
        copyText(info.hostName, "UNKNOWN HOST");
    // A NIC or iSCSI function has no WWNN. Its description contains the MAC address instead.
    info.wwnn = block.name(block.findNumber32(MacAddress) ? MacAddress : NodeWWN);
    info.fabricName = block.name(FabricName);
    port.discoveredPorts = block.number(NumberofDiscoveredPorts);
    port.portState = uint8_t(block.number(PortState));
    if (version < INFO_V3)
        return;
    info.functionFlags = collectProtocolAndModelFlags(block);
    if (info.functionFlags & FUNCTION_CNA)
        port.physicalState = uint8_t(block.number(PhysicalPortState));
    if (version >= INFO_V4 && block.findNumber32(AdapterIdString))
        info.functionFlags |= FUNCTION_HAS_ADAPTER_ID;
}

// Describes a port that was found in the fabric. The caller must fill in the WWPN, the WWNN and the name of the fabric.
void fillDiscoveredPortInfoFromAttributes(const AttributeValues& block, HBA_info_v4& info)
{
    fillAdapterInfoFromAttributes(block, info);
    info.functionFlags = findProtocolFlags(block).discoveredFlags;
}
