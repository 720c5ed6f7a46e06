// The addresses of an iSCSI function, its VLAN and DHCP.
#include "rmapi/cna/iscsi/MalNetwork.h"
#include "rmapi/cna/mal/MalActions.h"

static constexpr char IPV6[] = "IPv6Configuration";

// ---- Reading

RM_STATUS MAL_GetGroup_Network(int32_t function, MAL_TcpIpConfig* config)
{
    constexpr uint32_t STATE_ROOM = 35;
    const MalNode tcpIp = findTcpIpNode(function), ipv6 = tcpIp / IPV6;
    if (ipv6.status())
        return ipv6.status();
    if (const RM_STATUS failed = readGroup(tcpIp, {{MAL_FLAGS, {ROWS(config, DHCPEnabled, VLANEnabled)}},
                                                   {MAL_INTEGERS, {ROWS(config, Priority, VLANId)}}}))
        return failed;
    std::string state;
    if (const RM_STATUS failed = ipv6.get("IPv6State", state, STATE_ROOM))
        return failed;
    if (const RM_STATUS failed =
            readGroup(tcpIp, {{MAL_IPV4S, {ROWS(config, DefaultGateway, InitiatorIPAddress, InitiatorSubnetMask)}}}))
        return failed;

    config->Ipv6Available = state != "N/A";
    config->AutoAssign = state == "AutoAssign";
    if (!config->Ipv6Available)
        return RM_STATUS_OK;
    return readGroup(ipv6, {{MAL_IPV6S,
                             {ROWS(config, DefaultIPv6Gateway, InitiatorLinkLocalAddress, InitiatorRoutableAddress1,
                                   InitiatorRoutableAddress2)}}});
}

RM_STATUS MAL_GetTcpIpConfig(int32_t function, MAL_TcpIpConfig* config)
{
    return MAL_GetGroup_Network(function, config);
}

// ---- DHCP

// To be asked after DHCP was switched on, which succeeds without a server too.
static RM_STATUS leaseStatus()
{
    constexpr int32_t NO_LEASE = 33;
    return readMalLastStatus().hasCode(NO_LEASE) ? RM_STATUS_ERROR_DHCP_NO_ADDRESS : RM_STATUS_OK;
}

RM_STATUS Int_MAL_ToggleDHCP(int32_t tag)
{
    const MalNode tcpIp(tag);
    std::string enabled;
    tcpIp.get("DHCPEnabled", enabled);
    if (enabled != "True")
        return RM_STATUS_OK;
    const MalAction off(tcpIp, "DHCPDisable"), on(tcpIp, "DHCPEnable");
    if (on.status() || off.run())
        return RM_STATUS_OK;  // it stays on, with the lease that it has
    return on.run() == RM_STATUS_OK ? leaseStatus() : on.run();
}

// ---- Changing

namespace {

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
        for (const auto step : {&TcpIpChange::vlan, &TcpIpChange::dhcp, &TcpIpChange::gateway, &TcpIpChange::address,
                                &TcpIpChange::ipv6Mode, &TcpIpChange::ipv6Gateway, &TcpIpChange::ipv6Addresses})
            if (const RM_STATUS failed = (this->*step)())
                return failed;
        return m_changed ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_PARAMETER_NAME;
    }

private:
    RM_STATUS vlan() { return m_wanted.VLANEnabled ? joinVlan() : leaveVlan(); }
    RM_STATUS joinVlan();
    RM_STATUS leaveVlan();
    RM_STATUS changeVlan(const char* action, const MalArguments& slots);
    RM_STATUS dhcp();
    RM_STATUS gateway();
    RM_STATUS address();
    RM_STATUS ipv6Mode();
    RM_STATUS ipv6Gateway();
    RM_STATUS ipv6Addresses();

    RM_STATUS change(const MalNode& node, const char* action, const MalArguments& slots = {});
    RM_STATUS writeGateway(const MalNode& node, const char* property, const std::string& text);

    const MalNode m_tcpIp, m_ipv6;
    const MAL_TcpIpConfig& m_wanted;
    bool m_changed = false;
};

// An action takes all its values, also those that are to stay.
struct Value {
    const char* property;
    bool given;
    std::string text;
    const char* unset = "";  // what the service tells when there is none, and what is sent in its place
    const char* standIn = "";
};

RM_STATUS slotsOf(const MalNode& node, std::initializer_list<Value> values, MalArguments& slots)
{
    for (const Value& value : values) {
        std::string present;
        if (!value.given)
            if (const RM_STATUS failed = node.get(value.property, present))
                return failed;
        slots.push_back(value.given ? value.text : present == value.unset ? value.standIn : present);
    }
    return RM_STATUS_OK;
}

RM_STATUS TcpIpChange::change(const MalNode& node, const char* action, const MalArguments& slots)
{
    m_changed = true;
    return MalAction(node, action).run(slots);
}

RM_STATUS TcpIpChange::writeGateway(const MalNode& node, const char* name, const std::string& text)
{
    constexpr int32_t OUTSIDE_SUBNET = 50;
    m_changed = true;
    const MalNode property = node.find(name, MAL_PROPERTY);
    if (property.status())
        return property.status();
    return MalFailureRule{.codes = {{OUTSIDE_SUBNET, RM_STATUS_ERROR_PARAM_VALUE}}, .fallbackStatus = RM_STATUS_ERROR_MAL}
        .apply(node.set(property, text));
}

// A lease from the former network is of no use, unless the caller says what becomes of DHCP anyway.
RM_STATUS TcpIpChange::changeVlan(const char* action, const MalArguments& slots)
{
    const RM_STATUS status = change(m_tcpIp, action, slots);
    return status || m_wanted.DHCPEnabled != MAL_UNCHANGED ? status : Int_MAL_ToggleDHCP(m_tcpIp.tag());
}

RM_STATUS TcpIpChange::joinVlan()
{
    const bool idGiven = m_wanted.VLANId != MAL_UNCHANGED, priorityGiven = m_wanted.Priority != MAL_UNCHANGED;
    if (!idGiven && !priorityGiven)
        return RM_STATUS_OK;
    MalArguments slots;
    if (const RM_STATUS failed = slotsOf(m_tcpIp,
                                         {{"VLANId", idGiven, std::to_string(m_wanted.VLANId), "", "0"},
                                          {"Priority", priorityGiven, std::to_string(m_wanted.Priority), "", "0"}},
                                         slots))
        return failed;
    return changeVlan("ConfigureVLAN", slots);
}

RM_STATUS TcpIpChange::leaveVlan()
{
    std::string enabled;
    const RM_STATUS status = m_tcpIp.get("VLANEnabled", enabled);
    return enabled == "True" ? changeVlan("VLANDisable", {}) : status;
}

RM_STATUS TcpIpChange::dhcp()
{
    switch (m_wanted.DHCPEnabled) {
        case MAL_UNCHANGED:
            return RM_STATUS_OK;
        case MAL_DISABLED:
            return change(m_tcpIp, "DHCPDisable");
        case MAL_ENABLED:
            if (const RM_STATUS failed = change(m_tcpIp, "DHCPEnable"))
                return failed;
            return leaseStatus();
        default:
            return RM_STATUS_ERROR_PARAM_VALUE;
    }
}

RM_STATUS TcpIpChange::gateway()
{
    if (isNewIpAddress(m_wanted.DefaultGateway))
        return writeGateway(m_tcpIp, "DefaultGateway", malIpv4Text(m_wanted.DefaultGateway));
    if (isIpAddressAllZeros(m_wanted.DefaultGateway))
        return change(m_tcpIp, "DeleteDefaultGateway");
    return RM_STATUS_OK;
}

RM_STATUS TcpIpChange::address()
{
    const auto value = [](const char* property, const uint8_t* bytes, const char* standIn) {
        return Value{property, isNewIpAddress(bytes), malIpv4Text(bytes), "0.0.0.0", standIn};
    };
    const Value address = value("InitiatorIPAddress", m_wanted.InitiatorIPAddress, "169.254.1.109");
    const Value mask = value("InitiatorSubnetMask", m_wanted.InitiatorSubnetMask, "255.255.255.0");
    if (!address.given && !mask.given)
        return RM_STATUS_OK;
    MalArguments slots;
    if (const RM_STATUS failed = slotsOf(m_tcpIp, {address, mask}, slots))
        return failed;
    return change(m_tcpIp, "ConfigureIPAddress", slots);
}

// It is always set, and so does not count as a change.
RM_STATUS TcpIpChange::ipv6Mode()
{
    if (!m_wanted.Ipv6Available)
        return RM_STATUS_OK;
    if (m_wanted.AutoAssign)
        return MalAction(m_ipv6, "AutoAssignEnable").run({"Auto"});
    return MalAction(m_ipv6, "AutoAssignDisable").run({MalArgument()});
}

RM_STATUS TcpIpChange::ipv6Gateway()
{
    const uint8_t* bytes = m_wanted.DefaultIPv6Gateway.bytes;
    if (m_wanted.Ipv6Available && isNewIpv6Address(bytes))
        return writeGateway(m_ipv6, "DefaultIPv6Gateway", malIpv6Text(bytes));
    if (m_wanted.Ipv6Available && isIpv6AddressAllZeros(bytes))
        return change(m_ipv6, "DeleteDefaultIpv6Gateway");
    return RM_STATUS_OK;
}

RM_STATUS TcpIpChange::ipv6Addresses()
{
    const auto value = [](const char* property, const MAL_Ipv6Address& address) {
        return Value{property, isNewIpv6Address(address.bytes), malIpv6Text(address.bytes)};
    };
    const Value local = value("InitiatorLinkLocalAddress", m_wanted.InitiatorLinkLocalAddress);
    const Value first = value("InitiatorRoutableAddress1", m_wanted.InitiatorRoutableAddress1);
    const Value second = value("InitiatorRoutableAddress2", m_wanted.InitiatorRoutableAddress2);
    if (!m_wanted.Ipv6Available || (!local.given && !first.given && !second.given))
        return RM_STATUS_OK;
    MalArguments addresses;
    RM_STATUS status = slotsOf(m_ipv6, {local, first, second}, addresses);
    for (size_t i = 0; status == RM_STATUS_OK && i < addresses.size(); ++i)
        status = change(m_ipv6, "ConfigureIPv6Address", {int32_t(i), addresses[i]});
    return status;
}

}  // namespace

RM_STATUS MAL_SetTcpIpConfig(int32_t function, const MAL_TcpIpConfig* config)
{
    return TcpIpChange(function, *config).apply();
}
