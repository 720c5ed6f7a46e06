// Reads the active and the configured profile of an adapter into one record.
#include <bit>
#include <cctype>

#include "common/Log.h"
#include "rmapi/cna/channels/Profiles.h"
#include "rmapi/cna/channels/Steps.h"
#include "rmapi/cna/mal/MalPort.h"

// Shifts a number to the position of a bit field. `mask` has a 1 for each bit of the field.
static uint32_t shiftIntoBitField(uint32_t number, uint32_t mask)
{
    return number << std::countr_zero(mask) & mask;
}

// ---- Ports and functions

namespace {

// Reads a profile of an adapter. For the configured profile, also reads which protocols each function can have.
class ProfileReader {
public:
    ProfileReader(int32_t adapter, RM_PROFILE_CONFIG& profile) : m_adapter(adapter), m_profile(profile) {}

    RM_STATUS readActiveProfile() { return read(MAL_ACTIVE_PROFILE); }
    // `firstOfferedMode` is the first channel mode that the adapter offers, or null if the adapter offers no channels.
    RM_STATUS readConfiguredProfile(const ChannelMode* firstOfferedMode)
    {
        m_readsAvailableProtocols = true;
        m_firstOfferedMode = firstOfferedMode;
        return read(MAL_CONFIGURED_PROFILE);
    }
    const std::vector<int32_t>& ports() const { return m_ports; }

private:
    RM_STATUS read(const char* name);
    RM_STATUS readPort(size_t index);
    RM_STATUS readFunction(const MalNode& node, RM_FUNCTION_CONFIG& function, bool isFirstOfPort);
    RM_STATUS readStateAndAvailableProtocols(const MalNode& node, RM_FUNCTION_CONFIG& function, bool canBeDisabled);
    bool canDisableFunction(size_t portIndex, size_t functionIndex) const;
    void copyChannelModeToAllPorts();

    const int32_t m_adapter;
    RM_PROFILE_CONFIG& m_profile;
    bool m_readsAvailableProtocols = false;
    const ChannelMode* m_firstOfferedMode = nullptr;  // null if the adapter offers no channels
    std::vector<int32_t> m_ports;
    bool m_hasSriovPort = false;     // true if the first function of any port is a NIC with SR-IOV
    bool m_hasNonSriovPort = false;  // true if the first function of any port is a NIC without SR-IOV
};

// Reads the profile whose node has this name: MAL_ACTIVE_PROFILE or MAL_CONFIGURED_PROFILE.
RM_STATUS ProfileReader::read(const char* name)
{
    if (const RM_STATUS failed =
            readNumberProperty(findProfileManagementNode(m_adapter) / name, "ProfileID", m_profile.profileId))
        return failed;
    TagList ports(MAL_EnumeratePMPorts, m_adapter, name);
    if (ports.status)
        return ports.status;
    ports.truncate(ADAPTER_CONFIG_MAX_PORTS);
    m_ports = ports;
    m_profile.PortList.count = uint32_t(ports.size());
    for (size_t i = 0; i < ports.size(); ++i)
        if (const RM_STATUS failed = readPort(i))
            return failed;
    m_profile.flags = 0;
    if (m_hasSriovPort)
        m_profile.flags = m_hasNonSriovPort ? PROFILE_SRIOV_MIXED : PROFILE_SRIOV_ENABLED;
    copyChannelModeToAllPorts();
    return RM_STATUS_OK;
}

RM_STATUS ProfileReader::readPort(size_t index)
{
    RM_PORT_CONFIG& port = m_profile.PortList.Port[index];
    std::string mode;
    if (const RM_STATUS failed = readProfileText(MalNode(m_ports[index]), "MCType", mode))
        return failed;
    port.mcType = findModeByName(mode).code;

    TagList functions(MAL_EnumeratePMPortFunctions, m_ports[index]);
    functions.truncate(ADAPTER_CONFIG_MAX_FUNCTIONS);
    RM_STATUS status = functions.status;
    for (size_t i = 0; status == RM_STATUS_OK && i < functions.size(); ++i) {
        RM_FUNCTION_CONFIG& function = port.funcConfig.Function[i];
        status = readFunction(MalNode(functions[i]), function, /* isFirstOfPort */ i == 0);
        if (status == RM_STATUS_OK && m_readsAvailableProtocols)
            status = readStateAndAvailableProtocols(MalNode(functions[i]), function,
                                                    canDisableFunction(/* portIndex */ index, /* functionIndex */ i));
    }
    port.functionCount = uint32_t(functions.size());
    return status;
}

RM_STATUS ProfileReader::readFunction(const MalNode& node, RM_FUNCTION_CONFIG& function, bool isFirstOfPort)
{
    std::string protocol;
    bool hasSriov = false;
    function.functionNumber = 0;
    if (const RM_STATUS failed = readProperties(node, {{MAL_HEX, {{"FunctionNumber", function.functionNumber}}}}))
        return failed;
    if (const RM_STATUS failed = readProfileText(node, "Protocol", protocol))
        return failed;
    if (const RM_STATUS failed = readAndCompareProfileText(node, "SRIOVState", "Enabled", hasSriov))
        return failed;
    function.protocol = parseProtocolIgnoringCase(protocol);
    function.flags = hasSriov ? SRIOV_Enabled : 0;
    // ProfileReader::read() reports whether all ports use SR-IOV, or only some of them. Only the first function of each
    // port counts for this.
    if (isFirstOfPort && function.protocol == PROTOCOL_NIC) {
        m_hasSriovPort |= hasSriov;
        m_hasNonSriovPort |= !hasSriov;
    }
    return readProperties(node, {{MAL_MACS, {{"MACAddress", function.mac}}}});
}

RM_STATUS ProfileReader::readStateAndAvailableProtocols(const MalNode& node, RM_FUNCTION_CONFIG& function,
                                                        bool canBeDisabled)
{
    bool isDisabled = false;
    std::string available;
    if (const RM_STATUS failed = readAndCompareProfileText(node, "State", "Disabled", isDisabled))
        return failed;
    if (const RM_STATUS failed = readProfileText(node, "AvailableProtocols", available))
        return failed;
    // The service can also report a protocol for a disabled function. But in the record, such a function has no
    // protocol.
    if (isDisabled)
        function.protocol = PROTOCOL_NONE;
    const auto getFlagIfAvailable = [&](const Protocol& protocol) {
        return strcasestr(available.c_str(), protocol.availableWord) ? protocol.availableFlag : 0;
    };
    for (const Protocol& protocol : protocols())
        function.flags |= getFlagIfAvailable(protocol);
    // protocols() does not contain PROTOCOL_NONE. Its word is "None", and its flag is FUNCTION_MAY_BE_OFF.
    if (canBeDisabled)
        function.flags |= getFlagIfAvailable(findProtocolByCode(PROTOCOL_NONE));
    return RM_STATUS_OK;
}

// PCI functions can only be disabled if the adapter offers channel modes. The first port always keeps its first
// function. In the mode NPAR, each port does.
bool ProfileReader::canDisableFunction(size_t portIndex, size_t functionIndex) const
{
    if (!m_firstOfferedMode)
        return false;
    return functionIndex != 0 || (portIndex != 0 && m_firstOfferedMode->code != CHANNEL_MODE_NPAR);
}

// All ports of an adapter have the same mode, but the service does not report it for every port.
void ProfileReader::copyChannelModeToAllPorts()
{
    const std::span ports(m_profile.PortList.Port, m_profile.PortList.count);
    int32_t mode = CHANNEL_MODE_NONE;
    for (const RM_PORT_CONFIG& port : ports)
        mode = port.mcType != CHANNEL_MODE_NONE ? port.mcType : mode;
    for (RM_PORT_CONFIG& port : ports)
        port.mcType = mode;
}

}  // namespace

// ---- The adapter as a whole

static RM_STATUS readMaxPciFunctionCounts(const MalNode& firstPort, RM_ADAPTER_CONFIG_INFO& config)
{
    // A PF is a physical function: a PCI function that is not virtual. `MaxNICPFCount` is only read because a missing
    // property must be reported as a failure.
    struct {
        int32_t MaxStoragePFCount, MaxFCoEPFCount, MaxiSCSIPFCount, MaxNICPFCount, MaxRoCEPFCount;
    } limits{};
    if (const RM_STATUS failed = readProperties(
            firstPort,
            {{MAL_INTEGERS,
              {MEMBERS(&limits, MaxStoragePFCount, MaxFCoEPFCount, MaxiSCSIPFCount, MaxNICPFCount, MaxRoCEPFCount)}}}))
        return failed;
    const int64_t fcoe = limits.MaxFCoEPFCount, iscsi = limits.MaxiSCSIPFCount;
    const int64_t storage = limits.MaxStoragePFCount;  // the limit for FCoE and iSCSI functions together
    config.MaxFCoEPFCount = uint32_t(fcoe);
    config.MaxiSCSIPFCount = uint32_t(iscsi);
    if (storage > 0)
        config.capabilities |= CONFIG_STORAGE;
    if (storage > 0 && storage >= fcoe + iscsi)  // a port can have FCoE and iSCSI functions at the same time
        config.capabilities |= CONFIG_CONCURRENT_STORAGE;
    if (storage >= 2 && fcoe >= 2 && iscsi >= 2)  // a port can have two FCoE functions, or two iSCSI functions
        config.capabilities |= CONFIG_TWO_STORAGE_FUNCTIONS;
    if (limits.MaxRoCEPFCount)
        config.capabilities |= CONFIG_ROCE;
    return RM_STATUS_OK;
}

// Reads the number of each port. The service returns this number as the name of the port.
static void readPortNumbersFromService(const TagList& ports, RM_ADAPTER_CONFIG_INFO& config)
{
    for (size_t i = 0; i < ports.size() && i < config.Configured.PortList.count; ++i) {
        MAL_PortProperties properties{};
        MAL_GetGroup_PortDiscoveryAndConfiguration(ports[i], &properties);
        if (!isdigit(uint8_t(properties.PortName[0])))
            continue;
        const auto number = uint8_t(strtoul(properties.PortName, nullptr, 10));
        config.Configured.PortList.Port[i].portNumber = number;
        config.Active.PortList.Port[i].portNumber = number;
    }
}

// Stores in `flags` how many functions the adapter can have, and how many it has now. The second count is 0 if it
// cannot be changed. The service returns the number of the last function, counted from 0.
static RM_STATUS readFunctionCountsIntoFlags(const MalNode& profile, uint32_t& flags)
{
    int32_t lastPossible = 0, presentLast = -1;  // if presentLast is not read below, the second count is 0
    bool isSettable = false;
    if (const RM_STATUS failed = readNumberProperty(profile, "IPLMaxFunctionNumber", lastPossible))
        return failed;
    if (const RM_STATUS failed = readAndCompareProfileText(profile, "SettableMaxFunctionNumber", "Yes", isSettable))
        return failed;
    if (isSettable)
        if (const RM_STATUS failed = readNumberProperty(profile, "MaxFunctionNumber", presentLast))
            return failed;
    trace(TRACE_DETAIL,
          "CRM_GetAdapterPortConfig: IPLMaxFunctionNumber=%d, SettableMaxFunctionNumber=%d, MaxFunctionNumber=%d",
          lastPossible, isSettable, presentLast);
    flags |= shiftIntoBitField(uint32_t(lastPossible) + 1, PROFILE_IPL_MAX_FUNCTIONS) |
             shiftIntoBitField(uint32_t(presentLast) + 1, PROFILE_MAX_FUNCTIONS);
    return RM_STATUS_OK;
}

static RM_STATUS readActiveAndConfiguredProfile(int32_t adapter, const char* offeredModes,
                                                RM_ADAPTER_CONFIG_INFO& config)
{
    ProfileReader active(adapter, config.Active);
    if (const RM_STATUS failed = active.readActiveProfile())
        return failed;
    if (!active.ports().empty())
        if (const RM_STATUS failed = readMaxPciFunctionCounts(MalNode(active.ports()[0]), config))
            return failed;
    // The first mode that the adapter offers decides which functions can be disabled, see canDisableFunction().
    const auto modes = parseOfferedModes(offeredModes);
    const ChannelMode* firstOfferedMode = modes.empty() ? nullptr : modes[0];
    if (const RM_STATUS failed = ProfileReader(adapter, config.Configured).readConfiguredProfile(firstOfferedMode))
        return failed;
    return readFunctionCountsIntoFlags(findConfiguredProfileNode(adapter), config.Configured.flags);
}

// Reads the profile with which an adapter works now, the profile for the next reboot, and what the adapter supports.
RM_STATUS CRM_GetAdapterPortConfig(HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    constexpr uint32_t RECORD_VERSION = 5;
    if (!config)
        return RM_STATUS_ERROR_INVALID_ARG;
    const PortTags tags(port);
    if (tags.status)
        return tags.status;
    const int32_t adapter = tags.adapter;
    MalChannelMgmtCnaInfo modes{};
    if (const RM_STATUS failed = MAL_GetChannelMgmtCnaInfo(adapter, &modes))
        return failed;
    bool rebootRequired = false;
    if (const RM_STATUS failed =
            readAndCompareProfileText(findProfileManagementNode(adapter), "RebootRequired", "Yes", rebootRequired))
        return failed;
    // The record contains this state twice: as a member, and as a flag.
    config->rebootRequired = rebootRequired;
    config->capabilities = rebootRequired ? CONFIG_REBOOT_REQUIRED : 0;

    TagList ports(MAL_EnumerateHbas, adapter, MAL_PORT_CONFIGURATIONS);
    ports.truncate(ADAPTER_CONFIG_MAX_PORTS);
    config->portNodes = config->portCount = uint32_t(ports.size());  // both members contain the number of ports
    if (ports.status)
        return ports.status;
    if (const RM_STATUS failed = readActiveAndConfiguredProfile(adapter, modes.SupportedMCTypes, *config))
        return failed;
    readPortNumbersFromService(ports, *config);
    config->version = RECORD_VERSION;
    return RM_STATUS_OK;
}
