// Reads and changes the IP addresses, the VLAN and DHCP of an iSCSI function.
#include "rmapi/cna/iscsi/MalNetwork.h"
#include "rmapi/cna/mal/MalActions.h"

static constexpr char IPV6[] = "IPv6Configuration";

// ---- Reading

// Reads the IP settings of an iSCSI function, which the service stores in the node "Network" and the nodes below it.
RM_STATUS MAL_GetGroup_Network(int32_t function, MAL_TcpIpConfig* config)
{
    constexpr uint32_t STATE_TEXT_SIZE = 35;  // sufficient for the states that are compared below: "N/A", "AutoAssign"
    const MalNode tcpIp = findTcpIpNode(function), ipv6 = tcpIp / IPV6;
    if (ipv6.status())
        return ipv6.status();
    // Each member receives the property that has the same name. The order of the reads decides which members are filled
    // if one of the reads fails.
    if (const RM_STATUS failed = readProperties(tcpIp, {{MAL_FLAGS, {MEMBERS(config, DHCPEnabled, VLANEnabled)}},
                                                        {MAL_INTEGERS, {MEMBERS(config, Priority, VLANId)}}}))
        return failed;
    std::string state;
    if (const RM_STATUS failed = ipv6.get("IPv6State", state, STATE_TEXT_SIZE))
        return failed;
    if (const RM_STATUS failed = readProperties(
            tcpIp, {{MAL_IPV4S, {MEMBERS(config, DefaultGateway, InitiatorIPAddress, InitiatorSubnetMask)}}}))
        return failed;

    config->Ipv6Available = state != "N/A";
    config->AutoAssign = state == "AutoAssign";
    if (!config->Ipv6Available)
        return RM_STATUS_OK;
    return readProperties(ipv6, {{MAL_IPV6S,
                                  {MEMBERS(config, DefaultIPv6Gateway, InitiatorLinkLocalAddress,
                                           InitiatorRoutableAddress1, InitiatorRoutableAddress2)}}});
}

RM_STATUS MAL_GetTcpIpConfig(int32_t function, MAL_TcpIpConfig* config)
{
    return MAL_GetGroup_Network(function, config);
}

// ---- DHCP

// The action "DHCPEnable" succeeds even if no DHCP server replies, but the service records NO_ADDRESS_ASSIGNED. Call
// this function directly after the action, because a later call can replace this code.
static RM_STATUS checkDhcpHasAssignedAddress()
{
    constexpr int32_t NO_ADDRESS_ASSIGNED = 33;
    return readMalLastStatus().hasCode(NO_ADDRESS_ASSIGNED) ? RM_STATUS_ERROR_DHCP_NO_ADDRESS : RM_STATUS_OK;
}

// If DHCP is enabled, disables it and enables it again, so that the iSCSI function requests a new address.
RM_STATUS Int_MAL_ToggleDHCP(int32_t tag)
{
    const MalNode tcpIp(tag);
    std::string enabled;
    tcpIp.get("DHCPEnabled", enabled);
    if (enabled != "True")
        return RM_STATUS_OK;
    const MalAction disable(tcpIp, "DHCPDisable"), enable(tcpIp, "DHCPEnable");
    if (enable.status())
        return RM_STATUS_OK;  // do not disable DHCP, because it could not be enabled again
    if (disable.run() != RM_STATUS_OK)
        return RM_STATUS_OK;  // ignore the failure: DHCP is still enabled, with the present address
    if (enable.run() == RM_STATUS_OK)
        return checkDhcpHasAssignedAddress();
    return enable.run();  // try once more, because DHCP would otherwise remain disabled
}

// ---- Changing

namespace {

// Applies new settings to an iSCSI function in several steps. Each step only writes the settings that the caller wants
// to change.
class TcpIpChange {
public:
    TcpIpChange(int32_t function, const MAL_TcpIpConfig& wanted)
        : m_tcpIp(findTcpIpNode(function)), m_ipv6(m_tcpIp / IPV6), m_wanted(wanted)
    {
    }

    RM_STATUS apply()
    {
        if (m_ipv6.status())
            return m_ipv6.status();
        for (const auto step :
             {&TcpIpChange::changeVlan, &TcpIpChange::enableOrDisableDhcp, &TcpIpChange::changeGateway,
              &TcpIpChange::writeIpv4AddressAndMask, &TcpIpChange::enableOrDisableIpv6AutoAssignment,
              &TcpIpChange::changeIpv6Gateway, &TcpIpChange::changeIpv6Addresses})
            if (const RM_STATUS failed = (this->*step)())
                return failed;
        // For this call, RM_STATUS_ERROR_BAD_PARAMETER_NAME means "no change was requested" (see MalNetwork.h).
        return m_hasChange ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_PARAMETER_NAME;
    }

private:
    // Only the value 0 disables the VLAN. For all others, configureVlan() writes the ID and the priority if they
    // change.
    RM_STATUS changeVlan() { return m_wanted.VLANEnabled ? configureVlan() : disableVlan(); }
    RM_STATUS configureVlan();
    RM_STATUS disableVlan();
    RM_STATUS runVlanActionAndRenewDhcpAddress(const char* action, const MalArguments& arguments);
    RM_STATUS enableOrDisableDhcp();
    RM_STATUS changeGateway();
    RM_STATUS writeIpv4AddressAndMask();
    RM_STATUS enableOrDisableIpv6AutoAssignment();
    RM_STATUS changeIpv6Gateway();
    RM_STATUS changeIpv6Addresses();

    RM_STATUS runAction(const MalNode& node, const char* action, const MalArguments& arguments = {});
    RM_STATUS writeGateway(const MalNode& node, const char* property, const std::string& text);

    const MalNode m_tcpIp, m_ipv6;
    const MAL_TcpIpConfig& m_wanted;
    bool m_hasChange = false;  // true if a setting changes; AutoAssign does not count, because each call writes it
};

// A value that an action always needs. If the caller does not want to change it, its present value is sent again.
struct ActionValue {
    const char* property;  // the property that contains the present value
    bool isNew;            // true if the caller wants to change the value to `text`
    std::string text;
    const char* unsetText = "";    // what the service returns if the property has no value
    const char* defaultText = "";  // what is sent if the property has no value
};

// Appends one text for each value to `arguments`: the new text if the caller wants a change, and otherwise the present
// text from `node`, or the default text if there is none.
RM_STATUS appendNewOrCurrentValues(const MalNode& node, std::initializer_list<ActionValue> values,
                                   MalArguments& arguments)
{
    for (const ActionValue& value : values) {
        if (value.isNew) {
            arguments.push_back(value.text);
            continue;
        }
        std::string present;
        if (const RM_STATUS failed = node.get(value.property, present))
            return failed;
        const bool hasNoValue = present == value.unsetText;
        arguments.push_back(hasNoValue ? value.defaultText : present);
    }
    return RM_STATUS_OK;
}

RM_STATUS TcpIpChange::runAction(const MalNode& node, const char* action, const MalArguments& arguments)
{
    m_hasChange = true;
    return MalAction(node, action).run(arguments);
}

RM_STATUS TcpIpChange::writeGateway(const MalNode& node, const char* name, const std::string& text)
{
    constexpr int32_t OUTSIDE_SUBNET = 50;  // recorded by the service if it refuses the gateway
    m_hasChange = true;
    // Find the property first, because only a failure of the write must be converted.
    const MalNode property = node.find(name, MAL_PROPERTY);
    if (property.status())
        return property.status();
    return MalFailureRule{.codes = {{OUTSIDE_SUBNET, RM_STATUS_ERROR_PARAM_VALUE}},
                          .fallbackStatus = RM_STATUS_ERROR_MAL}
        .convertToStatusForCaller(node.set(property, text));
}

// Changes the VLAN. An address from a DHCP server is not valid in the new VLAN, so Int_MAL_ToggleDHCP() requests a new
// one. This is not needed if the caller also changes DHCP, because enableOrDisableDhcp() runs next.
RM_STATUS TcpIpChange::runVlanActionAndRenewDhcpAddress(const char* action, const MalArguments& arguments)
{
    const RM_STATUS status = runAction(m_tcpIp, action, arguments);
    if (status || m_wanted.DHCPEnabled != MAL_UNCHANGED)
        return status;
    return Int_MAL_ToggleDHCP(m_tcpIp.tag());
}

// The action "ConfigureVLAN" always sets the ID and the priority. If the caller only changes one of them, the other one
// keeps its present value, or becomes 0 if it has none.
RM_STATUS TcpIpChange::configureVlan()
{
    const auto makeValue = [](const char* property, int32_t number) {
        return ActionValue{
            .property = property, .isNew = number != MAL_UNCHANGED, .text = std::to_string(number), .defaultText = "0"};
    };
    const ActionValue id = makeValue("VLANId", m_wanted.VLANId);
    const ActionValue priority = makeValue("Priority", m_wanted.Priority);
    if (!id.isNew && !priority.isNew)
        return RM_STATUS_OK;
    MalArguments arguments;
    if (const RM_STATUS failed = appendNewOrCurrentValues(m_tcpIp, {id, priority}, arguments))
        return failed;
    return runVlanActionAndRenewDhcpAddress("ConfigureVLAN", arguments);
}

RM_STATUS TcpIpChange::disableVlan()
{
    std::string enabled;
    const RM_STATUS status = m_tcpIp.get("VLANEnabled", enabled);
    // Do nothing if the VLAN is already disabled. If its state cannot be read, `status` is this failure.
    return enabled == "True" ? runVlanActionAndRenewDhcpAddress("VLANDisable", {}) : status;
}

RM_STATUS TcpIpChange::enableOrDisableDhcp()
{
    switch (m_wanted.DHCPEnabled) {
        case MAL_UNCHANGED:
            return RM_STATUS_OK;
        case MAL_DISABLED:
            return runAction(m_tcpIp, "DHCPDisable");
        case MAL_ENABLED:
            if (const RM_STATUS failed = runAction(m_tcpIp, "DHCPEnable"))
                return failed;
            return checkDhcpHasAssignedAddress();
        default:
            return RM_STATUS_ERROR_PARAM_VALUE;
    }
}

// Writes a new gateway, or deletes the present one if the caller passes zeros. If all bits are 1, the gateway does not
// change.
RM_STATUS TcpIpChange::changeGateway()
{
    if (isNewIpAddress(m_wanted.DefaultGateway))
        return writeGateway(m_tcpIp, "DefaultGateway", formatIpv4Address(m_wanted.DefaultGateway));
    if (isIpAddressAllZeros(m_wanted.DefaultGateway))
        return runAction(m_tcpIp, "DeleteDefaultGateway");
    return RM_STATUS_OK;
}

RM_STATUS TcpIpChange::writeIpv4AddressAndMask()
{
    // The action "ConfigureIPAddress" always sets the address and the mask. These defaults replace a missing value.
    // DEFAULT_ADDRESS is a link-local address.
    constexpr char DEFAULT_ADDRESS[] = "169.254.1.109", DEFAULT_MASK[] = "255.255.255.0";
    const auto makeValue = [](const char* property, const uint8_t* bytes, const char* defaultText) {
        return ActionValue{.property = property,
                           .isNew = isNewIpAddress(bytes),
                           .text = formatIpv4Address(bytes),
                           .unsetText = "0.0.0.0",
                           .defaultText = defaultText};
    };
    const ActionValue address = makeValue("InitiatorIPAddress", m_wanted.InitiatorIPAddress, DEFAULT_ADDRESS);
    const ActionValue mask = makeValue("InitiatorSubnetMask", m_wanted.InitiatorSubnetMask, DEFAULT_MASK);
    if (!address.isNew && !mask.isNew)
        return RM_STATUS_OK;
    MalArguments arguments;
    if (const RM_STATUS failed = appendNewOrCurrentValues(m_tcpIp, {address, mask}, arguments))
        return failed;
    return runAction(m_tcpIp, "ConfigureIPAddress", arguments);
}

// AutoAssign has no value for "do not change", so each call writes this setting. It must not count as a requested
// change. Therefore this step does not use runAction().
RM_STATUS TcpIpChange::enableOrDisableIpv6AutoAssignment()
{
    if (!m_wanted.Ipv6Available)
        return RM_STATUS_OK;
    if (m_wanted.AutoAssign)
        return MalAction(m_ipv6, "AutoAssignEnable").run({"Auto"});
    return MalAction(m_ipv6, "AutoAssignDisable").run({omittedArgument()});  // only "AutoAssignEnable" needs a mode
}

// Like changeGateway(), for IPv6. Without Ipv6Available, the new address is not valid, and nothing changes.
RM_STATUS TcpIpChange::changeIpv6Gateway()
{
    const uint8_t* bytes = m_wanted.DefaultIPv6Gateway.bytes;
    if (m_wanted.Ipv6Available && isNewIpv6Address(bytes))
        return writeGateway(m_ipv6, "DefaultIPv6Gateway", formatIpv6Address(bytes));
    if (m_wanted.Ipv6Available && isIpv6AddressAllZeros(bytes))
        return runAction(m_ipv6, "DeleteDefaultIpv6Gateway");
    return RM_STATUS_OK;
}

RM_STATUS TcpIpChange::changeIpv6Addresses()
{
    const auto makeValue = [](const char* property, const MAL_Ipv6Address& address) {
        return ActionValue{
            .property = property, .isNew = isNewIpv6Address(address.bytes), .text = formatIpv6Address(address.bytes)};
    };
    const ActionValue linkLocal = makeValue("InitiatorLinkLocalAddress", m_wanted.InitiatorLinkLocalAddress);
    const ActionValue routable1 = makeValue("InitiatorRoutableAddress1", m_wanted.InitiatorRoutableAddress1);
    const ActionValue routable2 = makeValue("InitiatorRoutableAddress2", m_wanted.InitiatorRoutableAddress2);
    if (!m_wanted.Ipv6Available || (!linkLocal.isNew && !routable1.isNew && !routable2.isNew))
        return RM_STATUS_OK;
    // Write all three addresses, even if the caller changes only one. The other ones are written with their present
    // values. The first argument of the action is the index of the address.
    MalArguments addresses;
    RM_STATUS status = appendNewOrCurrentValues(m_ipv6, {linkLocal, routable1, routable2}, addresses);
    for (size_t i = 0; status == RM_STATUS_OK && i < addresses.size(); ++i)
        status = runAction(m_ipv6, "ConfigureIPv6Address", {int32_t(i), addresses[i]});
    return status;
}

}  // namespace

RM_STATUS MAL_SetTcpIpConfig(int32_t function, const MAL_TcpIpConfig* config)
{
    return TcpIpChange(function, *config).apply();
}
