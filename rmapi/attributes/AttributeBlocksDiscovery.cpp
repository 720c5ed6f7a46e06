// Builds the attribute block that the discovery sends for each port, so that other hosts can identify the port.
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/cna/model/CnaMgmt.h"

// In the public headers, this attribute has only a number, and no name that says what it contains.
static constexpr uint16_t PHYSICAL_PORT_NAME = CnaHbaAttr559;

// Appends the attributes of an iSCSI or NIC function. Keep their order, because it is a part of the block's format.
static void appendFunctionAttributes(AttributeWriter& block, const HBA_NAME& function, PortKind kind)
{
    appendAvailableAttributes(block, function, CONVERGED_DATA, {Manufacturer, SerialNumber, Model});
    appendMacAddress(block, function);
    appendAvailableAttributes(block, function, CONVERGED_DATA,
                              {FamilyCode, SubsystemVendorId, SubsystemDeviceId, FunctionType, PciBusNumber,
                               PciFunctionNumber, PHYSICAL_PORT_NAME, PortState, PhysicalPortState});
    if (kind == PortKind::Nic)
        appendAvailableAttributes(block, function, CONVERGED_DATA, {SriovState});
}

static RM_STATUS appendFcPortAttributes(AttributeWriter& block, const HBA_NAME& port, const FcPort& fc)
{
    uint32_t type = FUNCTION_TYPE_FC;
    if (readPortFunctionType(port, type) == RM_STATUS_OK)
        block.addNumber32(FunctionType, type);
    if (const RM_STATUS failed = appendSerialNumberAndModel(block, port, fc))
        return failed;
    // Only ports of converged adapters have a separate state of the physical port.
    block.addNumber32(PhysicalPortState, fc.port.PortState);
    block.addNumber32(PortState, fc.port.PortState);
    appendAvailableAttributes(block, port, INVENTORY, {AdapterIdString});  // left out if the inventory has no such text
    return RM_STATUS_OK;
}

static RM_STATUS appendPortAttributes(AttributeWriter& block, const HBA_NAME& port, PortKind kind, const FcPort& fc)
{
    appendValue(block, NodeWWN, fc.adapter.NodeWWN);
    appendValue(block, Manufacturer, fc.adapter.Manufacturer);
    appendValue(block, FabricName, fc.port.FabricName);
    block.addNumber32(NumberofDiscoveredPorts, fc.port.NumberofDiscoveredPorts);
    if (fc.hasIds) {
        block.addNumber32(SubsystemVendorId, fc.ids.subsystemVendor);
        block.addNumber32(SubsystemDeviceId, fc.ids.subsystem);
    }
    if (kind == PortKind::Fcoe) {
        block.addNumber32(FunctionType, FUNCTION_TYPE_FCOE);
        appendAvailableAttributes(block, port, CONVERGED_DATA,
                                  {SerialNumber, Model, PHYSICAL_PORT_NAME, PortState, PhysicalPortState});
    } else if (const RM_STATUS failed = appendFcPortAttributes(block, port, fc)) {
        return failed;
    }
    block.addNumber32(FamilyCode, getAdapterFamilyCode(fc, kind));
    appendAvailableAttributes(block, port, INVENTORY, {PciFunctionNumber, PciBusNumber});
    block.addNumber32(TargetMode, getTargetMode(fc));
    appendAvailableAttributes(block, port, INVENTORY, {VpdModelName, VpdV3Text, VpdPortNumber});
    return RM_STATUS_OK;
}

RM_STATUS buildDiscoveryAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    // This call also refreshes the data of a converged adapter. It finds a kind even if it fails, so ignore the status.
    PortKind kind;
    readPortKindAndRefreshAttributes(*port, CNA_GROUP_DISCOVERY, kind);
    FcPort fc;
    // The state of an FCoE function comes from the data of converged adapters (see appendPortAttributes()).
    const bool needsPortState = kind == PortKind::Fc;
    if (!isNicOrIscsi(kind))
        if (const RM_STATUS failed = readFcPort(*port, __func__, needsPortState, fc))
            return failed;

    CallerBlockWriter block(entries, count, used, size);
    appendHostName(block, HostName);
    if (isNicOrIscsi(kind))
        appendFunctionAttributes(block, *port, kind);
    else if (const RM_STATUS failed = appendPortAttributes(block, *port, kind, fc))
        return block.finalStatus(failed);
    appendExtendedAttributeSupport(block, *port);
    if (kind != PortKind::Fc)
        appendAvailableAttributes(block, *port, CONVERGED_DATA, {AdapterIdString});
    if (RizIsRunningInVM())
        block.addNumber32(DiscoveryInVirtualMachine, 1);
    return block.finalStatus(fc.isOverheated ? RM_STATUS_ERROR_HBA_OVERHEAT : RM_STATUS_OK);
}
