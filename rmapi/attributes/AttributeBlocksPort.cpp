// Builds the attribute block of a port.
#include "common/Log.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/config/port/FwParamFeatures.h"
#include "rmapi/config/port/PortControl.h"

// Although the name says "port attributes", reads only one: whether the port uses forward error correction (FEC).
RM_STATUS getAddlPortAttributesSLI4(const HBA_NAME* port, HBA_HANDLE handle, int32_t* fecState, const void*, int)
{
    constexpr int32_t UNKNOWN = -1;
    if (RizGetBoardNumber(port) < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const PortSemaphore semaphore(*port, handle, __func__);
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    uint8_t enabled = 0;
    *fecState = CRM_GetFecEnable(*port, &enabled) == RM_STATUS_OK ? enabled : UNKNOWN;
    return RM_STATUS_OK;
}

// ---- Fibre Channel ports and FCoE functions

// Returns whether an administrator can set the port to a fixed speed. Only SLI-4 Fibre Channel ports support this.
static bool supportsForcedSpeed(const HBA_NAME& port)
{
    if (hasFeature(port, FEATURE_DIREZOV_FC)) {
        trace(TRACE_ADAPTER, "buildPortAttributes: DirezovFC = RIZ_TRUE\n");
        return true;
    }
    if (!hasFeature(port, FEATURE_ZEVUDE))
        return false;
    trace(TRACE_ADAPTER, "buildPortAttributes: isZevude = RIZ_TRUE\n");
    return true;
}

static void appendFecState(AttributeWriter& block, const HBA_NAME& port, HBA_HANDLE handle)
{
    constexpr void* UNUSED = nullptr;
    constexpr int UNUSED2 = 0;
    int32_t state;
    if (block.ok() && getAddlPortAttributesSLI4(&port, handle, &state, UNUSED, UNUSED2) == RM_STATUS_OK)
        block.addNumber32(FecEnabled, uint32_t(state));
}

// Appends the supported speeds, and the fixed speed that an administrator has set. `supportedSpeeds` is the value that
// the HBA API reports.
static void appendSupportedAndForcedSpeed(AttributeWriter& block, const HBA_NAME& port, HBA_HANDLE handle,
                                          uint32_t supportedSpeeds)
{
    constexpr uint32_t NOT_NEGOTIATED = 0x8000;  // a value of the attribute PortSupportedSpeed (see RmAttributes.h)
    if (!block.ok())
        return;
    int32_t capabilities = 0;
    char text[256] = "";
    const bool isRead = getFCLinkSpeedAttrs(&port, handle, &capabilities, text, sizeof text) == RM_STATUS_OK;
    // The port has not negotiated its speed if the HBA API reports no supported speeds, and the adapter reports exactly
    // the value NOT_NEGOTIATED.
    const bool hasNotNegotiated = isRead && supportedSpeeds == 0 && capabilities == NOT_NEGOTIATED;
    block.addNumber32(PortSupportedSpeed, hasNotNegotiated ? NOT_NEGOTIATED : supportedSpeeds);
    if (isRead && *text)
        block.addText(ForcedLinkSpeed, text);
}

// The attributes that the HBA API reports. The block contains them in four groups, with other attributes between the
// groups. So there is a table for each group.
using Port = HBA_PORTATTRIBUTES;
static constexpr RecordField<Port> NAMES[] = {
    {PortNodeWWN, appendMemberAsAttribute<&Port::NodeWWN>},
    {PortWWN, appendMemberAsAttribute<&Port::PortWWN>},
    {PortFabricName, appendMemberAsAttribute<&Port::FabricName>},
    {PortSupportedFc4Types, appendMemberAsAttribute<&Port::PortSupportedFc4Types>},
    {PortActiveFc4Types, appendMemberAsAttribute<&Port::PortActiveFc4Types>},
    {PortSymbolicName, appendMemberAsAttribute<&Port::PortSymbolicName>},
    {OSDeviceName, appendMemberAsAttribute<&Port::OSDeviceName>},
};
static constexpr RecordField<Port> ADDRESS[] = {
    {PortFcId, appendMemberAsAttribute<&Port::PortFcId>},
    {PortType, appendMemberAsAttribute<&Port::PortType>},
    {PortSupportedClassofService, appendMemberAsAttribute<&Port::PortSupportedClassofService>},
};
static constexpr RecordField<Port> SIZES[] = {
    {PortMaxFrameSize, appendMemberAsAttribute<&Port::PortMaxFrameSize>},
    {NumberofDiscoveredPorts, appendMemberAsAttribute<&Port::NumberofDiscoveredPorts>},
};
static constexpr RecordField<Port> LINK[] = {
    {PhysicalPortState,
     appendMemberAsAttribute<&Port::PortState>},  // only converged adapters have a separate physical state
    {PortState, appendMemberAsAttribute<&Port::PortState>},
    {PortSpeed, appendMemberAsAttribute<&Port::PortSpeed>},
};

static RM_STATUS appendPortAttributes(AttributeWriter& block, const HBA_NAME& port, PortKind kind)
{
    const bool isFcoe = kind == PortKind::Fcoe;
    const bool canForceSpeed = !isFcoe && supportsForcedSpeed(port);
    Port attributes{};
    HBA_HANDLE handle = 0;
    if (const RM_STATUS failed = readPortAttributes(port, kind, handle, attributes))
        return failed;

    uint32_t type = FUNCTION_TYPE_FC;
    if (readPortFunctionType(port, type) == RM_STATUS_OK)
        block.addNumber32(FunctionType, type);
    appendFieldsAsAttributes(block, attributes, NAMES);
    block.addNumber32(CNAType, isFcoe ? uint32_t(FUNCTION_TYPE_FCOE) : type);
    appendFieldsAsAttributes(block, attributes, ADDRESS);
    // If the port can have a fixed speed, appendSupportedAndForcedSpeed() appends this attribute at the end of the
    // block.
    if (!canForceSpeed)
        block.addNumber32(PortSupportedSpeed, attributes.PortSupportedSpeed);
    appendFieldsAsAttributes(block, attributes, SIZES);
    // For an FCoE function, the state and the speed of the link come from another source:
    // appendConvergedPortAttributes() appends them.
    if (isFcoe)
        return RM_STATUS_OK;

    appendFieldsAsAttributes(block, attributes, LINK);
    if (isSli4FcType(type))
        appendFecState(block, port, handle);
    if (canForceSpeed)
        appendSupportedAndForcedSpeed(block, port, handle, attributes.PortSupportedSpeed);
    return RM_STATUS_OK;
}

// ---- The complete block

// Appends additional counters of 10GBASE-T ports. Keep the order, because it is a part of the block's format.
static void appendExtendedCounters(AttributeWriter& block, const HBA_NAME& port)
{
    appendAvailableAttributes(block, port, CONVERGED_DATA,
                              {
                                  CnaPortStat840,  // whether the remote port reports a fault
                                  CnaPortStat841,  // diagnostic status of the PHY
                                  CnaPortStat825,  // state of the link
                                  CnaPortStat824,  // status of the auto-negotiation
                                  CnaPortStat832,  // time since the link came up
                                  CnaPortStat826,  // estimated length of the cable
                                  CnaPortStat827,  // temperature of the PHY
                                  CnaPortStat828,  // signal-to-noise ratio of wire pair A
                                  CnaPortStat829,  // of wire pair B
                                  CnaPortStat830,  // of wire pair C
                                  CnaPortStat831,  // of wire pair D
                                  CnaPortStat833,  // mean squared error of wire pair A
                                  CnaPortStat834,  // of wire pair B
                                  CnaPortStat835,  // of wire pair C
                                  CnaPortStat836,  // of wire pair D
                                  CnaPortStat839,  // speed of signals in the cable
                                  CnaPortStat855,  // reason why the link went down
                                  CnaPortStat837,  // frame errors
                                  CnaPortStat838,  // CRC errors
                                  CnaPortText845,  // version of the configuration of the PHY
                                  CnaPortText846,  // version of the firmware of the PHY
                              });
}

RM_STATUS buildPortAttributes(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    // Also refresh the data of a converged adapter. Ignore the status, because `kind` is set even after a failure.
    PortKind kind;
    readPortKindAndRefreshAttributes(*port, CNA_GROUP_ALL, kind);
    CallerBlockWriter block(entries, count, used, size);
    if (!isNicOrIscsi(kind))
        if (const RM_STATUS failed = appendPortAttributes(block, *port, kind))
            return failed;
    if (kind != PortKind::Fc)
        appendConvergedPortAttributes(block, *port, kind);
    if (hasFeature(*port, FEATURE_EXTENDED_CNA_COUNTERS))
        appendExtendedCounters(block, *port);
    if (kind == PortKind::Nic)
        appendAvailableAttributes(block, *port, CONVERGED_DATA, {VepaState});
    return block.finalStatus();
}

// ---- Only the state of the port

// Although the name says "CNA", also supports Fibre Channel ports. The HBA API reports their state. The state of FCoE,
// iSCSI and NIC functions is in the data of converged adapters.
RM_STATUS RizCNAGetPortState(HBA_NAME port, void* entries, uint32_t* count, uint16_t size)
{
    // Also refresh the data of a converged adapter. Ignore the status, because `kind` is set even after a failure.
    PortKind kind;
    readPortKindAndRefreshAttributes(port, CNA_GROUP_LINK, kind);
    // For an FCoE function, readPortAttributes() only checks whether the port can be used.
    Port attributes{};
    HBA_HANDLE handle = 0;
    if (!isNicOrIscsi(kind))
        if (const RM_STATUS failed = readPortAttributes(port, kind, handle, attributes))
            return failed;

    uint16_t used = 0;  // the size of the appended entries
    char* position = static_cast<char*>(entries);
    const auto append = [&](uint16_t tag, uint32_t state) {
        position = appendInt32Attribute(count, position, tag, state, &used, size);
        return position ? RM_STATUS_OK : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    };
    if (kind == PortKind::Fc) {
        trace(TRACE_DETAIL, "RizCNAGetPortState : port state = %d", attributes.PortState);
        return append(PortState, attributes.PortState);
    }
    const uint8_t* name = port.wwn;
    trace(TRACE_DETAIL, "\nRizCNAGetPortState : ObjectPort = %02X-%02X-%02X-%02X-%02X-%02X\n", name[0], name[1],
          name[2], name[3], name[4], name[5]);
    static constexpr struct {
        uint16_t tag;
        const char* name;
    } STATES[] = {{PortState, "port state"}, {PhysicalPortState, "physical port state"}};
    RM_STATUS readStatus = RM_STATUS_OK;
    for (const auto& state : STATES) {
        uint32_t value = 0;
        readStatus = RizGetCNAAttrInt32(port, state.tag, &value);
        if (readStatus != RM_STATUS_OK)
            continue;
        trace(TRACE_DETAIL, "\nRizCNAGetPortState : %s = %d", state.name, value);
        if (const RM_STATUS failed = append(state.tag, value))
            return failed;
    }
    // The call succeeds if PortState or PhysicalPortState could be read.
    const bool hasEntry = used > 0;
    return hasEntry ? RM_STATUS_OK : readStatus;
}
