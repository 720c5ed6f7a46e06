// Appends the port attributes that only converged functions have. If the library has no data of converged adapters, it
// appends nothing.
#include "common/FormattedText.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeSources.h"
#include "rmapi/cna/iscsi/Iscsi.h"

// Appends the attributes of an iSCSI or NIC function. Some attributes have names with only a number:
// - CnaPortAttr784 is the largest possible MTU, and NicPortAttr805 is the present MTU.
// - CnaPortAttr785, CnaPortAttr786 and CnaPortAttr801 are the iSCSI properties LDTO, DefaultETO and MaxCDBLength.
// - NicPortText803 is the name of the network interface. CnaPortText804 is the permanent MAC address.
// - CnaPortText819 to CnaPortText822 are the name, the outer VLAN, and the minimum and maximum bandwidth of a vNIC.
// - The other NicPortText attributes are the addresses and capabilities of the network interface. They are empty on
//   Linux, but the block contains them nevertheless.
static void appendFunctionAttributes(AttributeWriter& block, const HBA_NAME& function, PortKind kind)
{
    appendAvailableAttributes(block, function, CONVERGED_MODEL,
                              {PortWWN, CnaPortAttr784, CnaPortAttr785, CnaPortAttr786, CNAType, PortSupportedSpeed,
                               CnaPortAttr801, CnaPortText804, MacAddressText});
    // CnaPortAttr818 says whether the function is a virtual NIC. Only a virtual NIC has the four attributes that
    // follow.
    uint32_t enabled = 0;
    if (RizGetCNAAttrInt32(function, CnaPortAttr818, &enabled) == RM_STATUS_OK)
        block.addNumber32(CnaPortAttr818, enabled);
    if (enabled)
        appendAvailableAttributes(block, function, CONVERGED_MODEL,
                                  {CnaPortText819, CnaPortAttr820, CnaPortText821, CnaPortText822});
    if (kind == PortKind::Nic)
        appendAvailableAttributes(block, function, CONVERGED_MODEL,
                                  {NicPortText803, NicPortAttr805, NicPortText806, NicPortText807, NicPortText808,
                                   NicPortText809, SriovState, NicPortText810, NicPortText811, NicPortText812,
                                   NicPortText813, NicPortText814, NicPortText844, NicPortText857, NicPortText843});
    else
        appendAvailableAttributes(block, function, CONVERGED_MODEL, {IscsiBootBiosState});
}

// Appends the state, the type and the speed of the link. Some attributes have names with only a number:
// - CnaPortAttr852 and CnaPortAttr866 are the type and the kind of the interface. CnaPortAttr851 is the length of the
//   cable.
// - CnaPortText847 lists the speeds that the port can negotiate, and CnaPortText848 those that an administrator can set
//   instead. CnaPortAttr850 says which of these two modes is configured.
// - CnaPortText842 is never available.
static void appendLinkAttributes(AttributeWriter& block, const HBA_NAME& function)
{
    appendAvailableAttributes(block, function, CONVERGED_MODEL,
                              {PortState, PhysicalPortState, CnaPortText842, CnaPortAttr852, CnaPortAttr866});
    // The management service reports the configured speed together with the cable length and the lists of speeds. If it
    // has not reported the configured speed, the other values are unknown, too.
    char configuredSpeed[256] = "";
    if (RizGetCNAAttrString(function, ForcedLinkSpeed, configuredSpeed, sizeof configuredSpeed) != RM_STATUS_OK ||
        !*configuredSpeed)
        return;
    appendValue(block, ForcedLinkSpeed, configuredSpeed);
    appendAvailableAttributes(block, function, CONVERGED_MODEL,
                              {CnaPortAttr850, CnaPortAttr851, CnaPortText847, CnaPortText848});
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
