// Reads the attributes of a port into its entry (see GetRemotePortAttr()).
#include <algorithm>
#include <iterator>

#include "MakerIds.h"
#include "RmAttributes.h"
#include "RmLibrary.h"
#include "discovery/PortWorker.h"
#include "discovery/PortWorkerCalls.h"

constexpr uint32_t LOG_FAILURE = DISC_LOG_PORT_ERRORS | DISC_LOG_OOB_ERRORS;
constexpr uint32_t LOG_NOTE = DISC_LOG_IN_BAND | DISC_LOG_OOB;
constexpr uint32_t LOG_DETAIL = DISC_LOG_PORT_DETAILS;

enum MissingAttribute : RM_STATUS {
    NO_HOST_NAME = PORT_ATTRIBUTES_INCOMPLETE + 1,
    NO_MANUFACTURER,
    MODEL_ID_ZERO,
    NO_MODEL_ID,
    NO_SERIAL_NUMBER,
    NO_ISCSI_NAMES,
};

// ---- The attribute block

namespace {

struct PortAttributes : AttributeBlock {
    PortAttributes() : AttributeBlock(SIZE) {}

    // True if the block contains the attributes for discovery. False if it contains the attributes of the adapter, in
    // which some tags have a different meaning.
    bool isForDiscovery = true;

private:
    static constexpr uint32_t SIZE = 4096;
};

}  // namespace

// Reads the attributes for discovery. If the host is too old to support them, the function reads the attributes of the
// adapter instead.
static RM_STATUS readAttributesForDiscovery(const CHbaEntry& port, const CRizTpThread* worker, PortAttributes& block)
{
    const RM_STATUS status = block.read(RM_GetDiscoveryAttributes, port.GetProxyAddress(), port.GetKey());
    const bool isHostTooOld = status == RM_STATUS_ERROR_NOT_SUPPORTED;
    const bool mustWorkerStop = !worker->IsEnabled();
    if (!isHostTooOld || mustWorkerStop)
        return status;
    block.isForDiscovery = false;
    return block.read(RM_GetHBAAttributes, port.GetProxyAddress(), port.GetKey());
}

// ---- Attributes that every port must have

template <size_t N>
static bool copyNonEmptyText(char (&field)[N], std::string_view text)
{
    if (text.empty())
        return false;
    copyText(field, text);
    return true;
}

// Logs that an attribute is missing. Returns the number of the attribute, which GetRemotePortAttr() returns in place of
// a status code (see PORT_ATTRIBUTES_INCOMPLETE).
static RM_STATUS logMissingAttribute(const CHbaEntry& port, MissingAttribute attribute, const char* message)
{
    disco_printf(LOG_FAILURE, &port.GetKey(), "GetRemotePortAttr: %s", message);
    return attribute;
}

// Stores the family code ("Model ID" in the log) as the adapter type. The log calls the ports of adapters with an FCoE
// chip "Tamrel ports".
static RM_STATUS copyModelIdToPort(const AttributeValues& block, CHbaEntry& port)
{
    static constexpr uint32_t FCOE_CHIPS[] = FCOE_CHIP_FAMILIES;
    constexpr uint32_t UNKNOWN_MODEL = 0xFF00;
    HBA_info_v4& info = port.GetHbaInfo();
    const std::optional<uint32_t> id = block.findNumber32(FamilyCode);
    if (!id)
        return logMissingAttribute(port, NO_MODEL_ID, "Could not get Model ID");
    if (*id == 0 && port.GetProxyAddress().wwn[0] == HOST_CIM) {
        info.adapterType |= UNKNOWN_MODEL;  // keeps the other bits, which an earlier reading may have set
        disco_printf(LOG_NOTE, &port.GetKey(), "Model Id not obtained from CimServer = %x", info.adapterType);
        return RM_STATUS_OK;
    }
    info.adapterType = *id;
    if (*id == 0)
        return logMissingAttribute(port, MODEL_ID_ZERO, "Model ID = 0");
    if (std::ranges::count(FCOE_CHIPS, *id)) {
        info.functionFlags |= FUNCTION_FCOE_CHIP;
        disco_printf(LOG_NOTE, &port.GetKey(), "Discovered Tamrel port: Model ID = %x", *id);
    }
    return RM_STATUS_OK;
}

static void setFlagIfPortIsOemVariant(const AttributeValues& block, CHbaEntry& port)
{
    static constexpr uint32_t VARIANTS[] = OEM_VARIANTS;
    const uint32_t vendor = block.number(SubsystemVendorId), device = block.number(SubsystemDeviceId);
    if (vendor != OEM_VARIANT_VENDOR || !std::ranges::count(VARIANTS, device))
        return;
    port.GetHbaInfo().functionFlags |= FUNCTION_OEM_VARIANT;
    disco_printf(LOG_NOTE, &port.GetKey(), "GetRemotePortAttr: Got Quostin port subvenid=0x%x subdevid=0x%x", vendor,
                 device);
}

// Reads the attributes that a port must have. If one of them is missing, the function returns its code, such as
// NO_HOST_NAME (see MissingAttribute).
static RM_STATUS copyRequiredAttributesToPort(const AttributeValues& block, CHbaEntry& port)
{
    HBA_info_v4& info = port.GetHbaInfo();
    if (!copyNonEmptyText(info.hostName, block.text(HostName)))
        return logMissingAttribute(port, NO_HOST_NAME, "NO HOST NAME for HBA!");
    if (!copyNonEmptyText(info.manufacturer, block.text(Manufacturer)))
        return logMissingAttribute(port, NO_MANUFACTURER, "Could not get board mfg. attribute value");
    if (const RM_STATUS failed = copyModelIdToPort(block, port))
        return failed;
    setFlagIfPortIsOemVariant(block, port);
    const std::optional<std::string_view> serialNumber = block.findText(SerialNumber);
    // Linux hosts do not report the serial number of FCoE ports.
    const bool canLackSerialNumber = block.number(FunctionType) == FUNCTION_TYPE_FCOE;
    if (!serialNumber && !canLackSerialNumber)
        return logMissingAttribute(port, NO_SERIAL_NUMBER, "Could not get HBA serial number");
    serialNumber.value_or("").copy(info.serialNumber, sizeof info.serialNumber);
    return RM_STATUS_OK;
}

// ---- Attributes that a port of any type can have

static void setFunctionTypeFlagsOfPort(const AttributeValues& block, CHbaEntry& port)
{
    static constexpr struct {
        uint32_t type, flags;
        const char* name;
    } TYPES[] = {
        {FUNCTION_TYPE_ISCSI, FUNCTION_CNA | FUNCTION_ISCSI, "CNA iSCSI"},
        {FUNCTION_TYPE_FCOE, FUNCTION_CNA | FUNCTION_FCOE, "CNA FCoE"},
        {FUNCTION_TYPE_NIC, FUNCTION_CNA | FUNCTION_NIC, "CNA NIC"},
        {FUNCTION_TYPE_FC_SLI4, FUNCTION_FC_SLI4, "Direzov FC"},
        {FUNCTION_TYPE_ROCE, FUNCTION_CNA | FUNCTION_NIC | FUNCTION_ROCE, "CNA NIC+RoCE"},
        {FUNCTION_TYPE_FC_ZEVUDE, FUNCTION_FC_SLI4_G7, "Zevude FC"},
    };
    const uint32_t type = block.number(FunctionType);
    const auto* found = std::ranges::find_if(TYPES, [type](const auto& row) { return row.type == type; });
    if (found == std::end(TYPES))
        return;
    port.GetHbaInfo().functionFlags |= found->flags;
    disco_printf(LOG_DETAIL, &port.GetKey(), "GetRemotePortAttr: %s port", found->name);
}

static void copyOptionalAttributesToPort(const AttributeValues& block, CHbaEntry& port)
{
    constexpr uint32_t EXTENDED_SUPPORT = 2;  // the value of ExtendedAttrSupport for ports with extended attributes
    HBA_info_v4& info = port.GetHbaInfo();
    if (const auto number = block.findNumber32(PciFunctionNumber)) {
        info.pciFunction = uint16_t(*number);
        disco_printf(LOG_DETAIL, &port.GetKey(), "GetRemotePortAttr: Function Number=%d", info.pciFunction);
    }
    if (const auto number = block.findNumber32(PciBusNumber)) {
        info.pciBus = uint16_t(*number);
        disco_printf(LOG_DETAIL, &port.GetKey(), "GetRemotePortAttr: Bus Number=%d", info.pciBus);
    }
    if (const auto id = block.findText(AdapterIdString)) {
        copyText(info.adapterId, *id);
        info.functionFlags |= FUNCTION_HAS_ADAPTER_ID;
        disco_printf(LOG_DETAIL, &port.GetKey(), "GetRemotePortAttr: subadapterid=%s", info.adapterId);
    }
    setFunctionTypeFlagsOfPort(block, port);
    if (block.number(ExtendedAttrSupport) == EXTENDED_SUPPORT)
        info.functionFlags |= FUNCTION_EXTENDED_ATTRIBUTES;
}

// Reads the number of the physical port to which a function of a converged adapter belongs. The log calls such a
// function a "DIZA port". Returns false if the attribute is missing.
static bool copyPhysicalPortNumber(const AttributeValues& block, CHbaEntry& port)
{
    constexpr uint16_t PHYSICAL_PORT_NUMBER = CnaHbaAttr559;  // RmAttributes.h has no better name for this attribute
    const auto number = block.findNumber32(PHYSICAL_PORT_NUMBER);
    if (!number)
        return false;
    port.GetHbaInfo().physicalPort = uint16_t(*number);
    disco_printf(LOG_DETAIL, &port.GetKey(), "GetRemotePortAttr: Got DIZA port");
    return true;
}

// ---- Fibre Channel

static void copyFcNamesAndPortNumbersToPort(const AttributeValues& block, CHbaEntry& port)
{
    HBA_info_v4& info = port.GetHbaInfo();
    const auto logMissingValue = [&](const char* attribute) {
        disco_printf(LOG_FAILURE, &port.GetKey(), "GetRemotePortAttr: Could not get %s attribute value", attribute);
    };
    if (const auto name = block.findWwn(FabricName))
        info.fabricName = *name;
    else
        logMissingValue("fabric name");
    if (const auto name = block.findWwn(NodeWWN))
        info.wwnn = *name;
    else
        logMissingValue("node WWN");
    if ((info.functionFlags & FUNCTION_FCOE) && !copyPhysicalPortNumber(block, port))
        logMissingValue("Physical Port Number");
    if (const auto number = block.findText(VpdPortNumber))
        copyText(info.vpdPortNumber, *number);
    else
        logMissingValue("HBA port number");
}

static void copyFcAttributesToPort(const AttributeValues& block, CHbaEntry& port)
{
    HBA_info_v4& info = port.GetHbaInfo();
    copyFcNamesAndPortNumbersToPort(block, port);
    if (block.number(TargetMode)) {
        disco_printf(LOG_NOTE, &port.GetKey(), "Discovered target mode port");
        info.adapterType |= ADAPTER_TYPE_TARGET_MODE;
    }
    if (!copyNonEmptyText(info.modelDescription, block.text(VpdModelName)) &&
        !copyNonEmptyText(info.modelDescription, block.text(Model)))
        RM_GetAdapterType(info.adapterType, info.modelDescription);
}

// ---- Network functions

static RM_STATUS readIscsiNamesIfSupported(CHbaEntry& port, const CRizTpThread* worker)
{
    if (!(port.GetHbaInfo().functionFlags & FUNCTION_ISCSI) || !worker->IsEnabled())
        return RM_STATUS_OK;
    if (const RM_STATUS failed = readISCSINames(port.GetProxyAddress(), port.GetKey(), port.GetISCSINames())) {
        disco_printf(LOG_FAILURE, &port.GetKey(), "GetRemotePortAttr: Could not get iSCSI names (error %d)", failed);
        return NO_ISCSI_NAMES;
    }
    disco_printf(LOG_DETAIL, &port.GetKey(), "GetRemotePortAttr: iSCSI initiator name='%s'\n",
                 port.GetISCSINames().GetInitiatorName());
    return RM_STATUS_OK;
}

// Reads the attributes of a NIC or iSCSI function. The log calls it a "DIZA port", like all functions of converged
// adapters.
static RM_STATUS readNicOrIscsiAttributes(const AttributeValues& block, CHbaEntry& port, const CRizTpThread* worker)
{
    HBA_info_v4& info = port.GetHbaInfo();
    disco_printf(LOG_DETAIL, &port.GetKey(), "GetRemotePortAttr: Got DIZA port");
    info.wwnn = block.name(MacAddress);  // a network function has no WWNs (see HBA_INFO_FIELDS in RmAdapterInfo.h)
    copyText(info.modelDescription, block.text(Model));
    copyPhysicalPortNumber(block, port);
    return readIscsiNamesIfSupported(port, worker);
}

// ---- All attributes

// Clears the results of an earlier reading, except for the WWPN and the adapter type.
static void clearPortInfoExceptWwpnAndType(HBA_info_v4& info)
{
    constexpr uint16_t UNKNOWN_LOCATION = 0xFFFF;
    info = {.wwpn = info.wwpn,
            .adapterType = info.adapterType,
            .pciFunction = UNKNOWN_LOCATION,
            .pciBus = UNKNOWN_LOCATION};
}

RM_STATUS GetRemotePortAttr(CHbaEntry* port, CRizTpThread* worker)
{
    HBA_info_v4& info = port->GetHbaInfo();
    clearPortInfoExceptWwpnAndType(info);
    PortAttributes block;
    const RM_STATUS blockStatus = readAttributesForDiscovery(*port, worker, block);
    const bool isOverheated = blockStatus == RM_STATUS_ERROR_HBA_OVERHEAT;
    if (!worker->IsEnabled() || (blockStatus != RM_STATUS_OK && !isOverheated))
        return blockStatus;

    const AttributeValues values = block.values();
    RM_STATUS status = copyRequiredAttributesToPort(values, *port);
    copyOptionalAttributesToPort(values, *port);
    if (info.functionFlags & (FUNCTION_ISCSI | FUNCTION_NIC)) {
        const RM_STATUS failed = readNicOrIscsiAttributes(values, *port, worker);
        status = status ? status : failed;  // return the first failure
    } else {
        copyFcAttributesToPort(values, *port);
    }
    // Hosts that do not support the attributes for discovery have reported the attributes of the adapter instead. These
    // do not contain the link status, so the caller must read it separately.
    constexpr uint32_t UNKNOWN_LINK_STATUS = 0;
    if (isOverheated)
        port->SetLinkStatus(LINK_STATUS_OVERHEATED);
    else
        port->SetLinkStatus(block.isForDiscovery ? parseLinkStatus(values, info.functionFlags) : UNKNOWN_LINK_STATUS);
    if (block.isForDiscovery && values.number(DiscoveryInVirtualMachine))
        info.functionFlags |= FUNCTION_IN_VIRTUAL_MACHINE;
    port->SetSpecialFeatures(info.functionFlags);
    return isOverheated ? blockStatus : status;  // the overheating is more important than a missing attribute
}
