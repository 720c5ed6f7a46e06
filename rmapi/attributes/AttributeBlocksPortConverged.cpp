// Appends the port attributes that only converged functions have. If the library has no data of converged adapters, it
// appends nothing.
#include "common/FormattedText.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/cna/iscsi/Iscsi.h"

// In the public headers, these attributes have only a number, and no names that say what they contain.
enum : uint16_t {
    MAX_MTU = CnaPortAttr784,
    CURRENT_MTU = NicPortAttr805,
    ISCSI_LDTO = CnaPortAttr785,
    ISCSI_DEFAULT_ETO = CnaPortAttr786,
    ISCSI_MAX_CDB_LENGTH = CnaPortAttr801,
    PERMANENT_MAC_ADDRESS = CnaPortText804,

    // A virtual NIC
    IS_VNIC = CnaPortAttr818,
    VNIC_NAME = CnaPortText819,
    VNIC_OUTER_VLAN = CnaPortAttr820,
    VNIC_MIN_BANDWIDTH = CnaPortText821,
    VNIC_MAX_BANDWIDTH = CnaPortText822,

    // The network interface. All these texts except the name are empty on Linux.
    INTERFACE_NAME = NicPortText803,
    ADDRESS_ORIGIN = NicPortText806,
    IPV4_ADDRESS = NicPortText807,
    IPV4_SUBNET_MASK = NicPortText808,
    IPV4_GATEWAY = NicPortText809,
    IP_ENDPOINT_NAME = NicPortText810,
    IP_INTERFACE_TYPE = NicPortText811,
    CAPABILITIES = NicPortText812,
    ENABLED_CAPABILITIES = NicPortText813,
    LINK_TECHNOLOGY = NicPortText814,
    PROTOCOL_INTERFACE_TYPE = NicPortText843,
    IPV6_ADDRESS = NicPortText844,
    IPV6_GATEWAY = NicPortText857,

    // The link
    PORT_INFO = CnaPortText842,  // always "Not Available"
    CONNECTOR_TYPE = CnaPortAttr852,
    PHY_TYPE = CnaPortAttr866,
    SPEED_MODE = CnaPortAttr850,  // whether the port negotiates its speed or has a fixed speed
    CABLE_LENGTH = CnaPortAttr851,
    NEGOTIABLE_SPEEDS = CnaPortText847,
    FIXED_SPEEDS = CnaPortText848,  // the speeds that an administrator can set
};

// Appends the attributes of an iSCSI or NIC function.
static void appendFunctionAttributes(AttributeWriter& block, const HBA_NAME& function, PortKind kind)
{
    appendAvailableAttributes(block, function, CONVERGED_DATA,
                              {PortWWN, MAX_MTU, ISCSI_LDTO, ISCSI_DEFAULT_ETO, CNAType, PortSupportedSpeed,
                               ISCSI_MAX_CDB_LENGTH, PERMANENT_MAC_ADDRESS, MacAddressText});
    uint32_t isVnic = 0;
    if (RizGetCNAAttrInt32(function, IS_VNIC, &isVnic) == RM_STATUS_OK)
        block.addNumber32(IS_VNIC, isVnic);
    if (isVnic)
        appendAvailableAttributes(block, function, CONVERGED_DATA,
                                  {VNIC_NAME, VNIC_OUTER_VLAN, VNIC_MIN_BANDWIDTH, VNIC_MAX_BANDWIDTH});
    if (kind == PortKind::Nic)
        appendAvailableAttributes(
            block, function, CONVERGED_DATA,
            {INTERFACE_NAME, CURRENT_MTU, ADDRESS_ORIGIN, IPV4_ADDRESS, IPV4_SUBNET_MASK, IPV4_GATEWAY, SriovState,
             IP_ENDPOINT_NAME, IP_INTERFACE_TYPE, CAPABILITIES, ENABLED_CAPABILITIES, LINK_TECHNOLOGY, IPV6_ADDRESS,
             IPV6_GATEWAY, PROTOCOL_INTERFACE_TYPE});
    else
        appendAvailableAttributes(block, function, CONVERGED_DATA, {IscsiBootBiosState});
}

static void appendLinkAttributes(AttributeWriter& block, const HBA_NAME& function)
{
    appendAvailableAttributes(block, function, CONVERGED_DATA,
                              {PortState, PhysicalPortState, PORT_INFO, CONNECTOR_TYPE, PHY_TYPE});
    // The management service reports the configured speed together with the cable length and the lists of speeds. If it
    // has not reported the configured speed, the other values are unknown, too.
    char configuredSpeed[256] = "";
    if (RizGetCNAAttrString(function, ForcedLinkSpeed, configuredSpeed, sizeof configuredSpeed) != RM_STATUS_OK ||
        !*configuredSpeed)
        return;
    appendValue(block, ForcedLinkSpeed, configuredSpeed);
    appendAvailableAttributes(block, function, CONVERGED_DATA,
                              {SPEED_MODE, CABLE_LENGTH, NEGOTIABLE_SPEEDS, FIXED_SPEEDS});
}

// Reads the speed or bandwidth with the tag `sourceTag`, and appends it with the tag `tag`. These tags differ only if
// one attribute gets the value of another.
static void readAndAppendSpeed(AttributeWriter& block, const HBA_NAME& function, uint16_t tag, uint16_t sourceTag)
{
    char text[256] = "";
    uint32_t unused = 0;
    if (RizCNAGetPortSpeed(function, text, sourceTag, &unused) == RM_STATUS_OK)
        appendValue(block, tag, text);
}

static void appendSpeedOrBandwidth(AttributeWriter& block, const HBA_NAME& function, uint16_t tag)
{
    const uint16_t sourceTag = tag;  // the attribute gets its own value, and not that of another attribute
    readAndAppendSpeed(block, function, tag, sourceTag);
}

static void appendBandwidth(AttributeWriter& block, uint16_t tag, uint16_t value)
{
    constexpr int MBIT_PER_UNIT = 100, UNITS_PER_GBIT = 10;  // the value is in units of 100 Mbit/s
    const PosixLocaleScope posixLocale;
    char text[32];
    if (value >= UNITS_PER_GBIT)
        snprintf(text, sizeof text, "%g Gbit/sec", double(value) / UNITS_PER_GBIT);
    else
        snprintf(text, sizeof text, "%d Mbit/sec", value * MBIT_PER_UNIT);
    appendValue(block, tag, text);
}

static void appendIscsiBandwidth(AttributeWriter& block, const HBA_NAME& function)
{
    CRM_iSCSI_QoS qos{};
    if (CRM_iSCSI_GetQoS(function, &qos) != RM_STATUS_OK)
        return;
    appendBandwidth(block, MinBandwidthText, qos.MinBitsPerSecond);
    const bool hasLimit = qos.MaxBitsPerSecond != 0;
    if (hasLimit)
        appendBandwidth(block, MaxBandwidthText, qos.MaxBitsPerSecond);
    else
        readAndAppendSpeed(block, function, MaxBandwidthText, PortSpeedText);  // the maximum is the speed of the port
}

void appendConvergedPortAttributes(AttributeWriter& block, const HBA_NAME& function, PortKind kind)
{
    if (isNicOrIscsi(kind))
        appendFunctionAttributes(block, function, kind);
    appendLinkAttributes(block, function);
    appendSpeedOrBandwidth(block, function, PortSpeedText);
    if (kind == PortKind::Iscsi) {
        appendIscsiBandwidth(block, function);
        return;
    }
    uint32_t throttle = 0;
    if (kind == PortKind::Fcoe && RizCNAGetPfcThrottle(function, &throttle) == RM_STATUS_OK)
        block.addNumber32(PfcThrottleState, throttle);
    appendSpeedOrBandwidth(block, function, MinBandwidthText);
    appendSpeedOrBandwidth(block, function, MaxBandwidthText);
}
