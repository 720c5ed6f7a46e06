// Requests for the profiles, link configurations and personalities of the adapter that a function belongs to.
#include <algorithm>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

// The protocols of functions. Messages contain the index in this list.
enum Protocol : uint32_t { NO_PROTOCOL, NIC_PROTOCOL, ISCSI_PROTOCOL, FCOE_PROTOCOL };
static constexpr const char* PROTOCOLS[] = {"None", "NIC", "iSCSI", "FCoE", "NIC+RoCE"};

static constexpr uint32_t UNCHANGED = 0xFFFFFFFF;  // in most requests: keep the current value
// The highest number of functions that an adapter without the PCI feature ARI can have.
static constexpr uint32_t MAX_FUNCTIONS_WITHOUT_ARI = 8;

using ProfileHandler = RM_STATUS (*)(Node& controller, Node& profiles, const Request& request, Reply& reply);

// Calls HANDLE with the profiles of the adapter that the function belongs to.
template <ProfileHandler HANDLE>
static RM_STATUS callHandlerWithProfiles(const Function& function, const Request& request, Reply& reply)
{
    Node* profiles = function.controller.find("ProfileManagement");
    return profiles ? HANDLE(function.controller, *profiles, request, reply) : REFUSED_BY_ADAPTER;
}

// ---- Ports and functions of a profile. The record of a profile consists of its id, its flags, the number of ports,
// and the ports. The record of a port contains its functions.

static constexpr size_t PORT_SIZE = 332, FUNCTION_SIZE = 20;
// Offsets in the record of a port, and in the record of a function.
static constexpr size_t FUNCTION_COUNT_OFFSET = 4, FUNCTIONS_OFFSET = 8, PORT_NUMBER_OFFSET = 328;
static constexpr size_t FLAGS_OFFSET = 4, FUNCTION_NUMBER_OFFSET = 8, MAC_OFFSET = 12;
static constexpr uint8_t SRIOV = 0x20;

// Records before version 4 do not contain the SR-IOV state of functions in the active profile. The order
// "config-version" selects the version (see Orders.h).
static bool mustUseOldProfileFormat()
{
    return getTestOrders().configVersion < 4;
}

static uint8_t getProtocolAndSriovFlags(const Node& function, bool isConfigured, bool canBeDisabled)
{
    // The flags contain a bit for each available protocol, in this order. The bit of "None" is CAN_BE_DISABLED.
    constexpr const char* PROTOCOL_BITS[] = {"NIC", "RoCE", "iSCSI", "FCoE", "None"};
    constexpr uint8_t CAN_BE_DISABLED = 0x10;
    uint8_t flags = 0;
    // Only the configured profile can be changed. So only its flags say which protocols are available.
    if (isConfigured) {
        for (const std::string& protocol : service::splitList(function.text("AvailableProtocols"), ','))
            flags |= uint8_t(1 << findWordIndex(protocol, PROTOCOL_BITS));
        if (!canBeDisabled)
            flags &= uint8_t(~CAN_BE_DISABLED);
    }
    // Older records contain the SR-IOV state only in the configured profile.
    if (function.flag("SRIOVState") && (isConfigured || !mustUseOldProfileFormat()))
        flags |= SRIOV;
    return flags;
}

// Writes the record of a port, except for the number of the port.
static void writeProfilePort(Reply& reply, size_t offset, const Node& port, bool isConfigured)
{
    constexpr size_t SIZE_WITHOUT_PORT_NUMBER = PORT_NUMBER_OFFSET;
    const std::vector<Node*>& functions = port.childrenOfType("Function");
    reply.writeZeros(offset, SIZE_WITHOUT_PORT_NUMBER);
    reply.writeNumber(offset, parseChannelMode(port.text("MCType")));
    reply.writeCount(offset + FUNCTION_COUNT_OFFSET, uint32_t(functions.size()));
    for (size_t i = 0; i < functions.size(); ++i) {
        const Node& function = *functions[i];
        const size_t entry = offset + FUNCTIONS_OFFSET + FUNCTION_SIZE * i;
        const HBA_NAME mac = parseMacAsPortName(function.text("MACAddress"));
        reply.writeNumber(entry, uint32_t(findWordIndex(function.text("Protocol"), PROTOCOLS)));
        const bool canBeDisabled = function.number("FunctionNumber") != 0;
        const uint8_t flags = getProtocolAndSriovFlags(function, isConfigured, canBeDisabled);
        reply.writeNumberOfWidth(entry + FLAGS_OFFSET, flags, 1);
        writeNumbers(reply, entry + FUNCTION_NUMBER_OFFSET, function, {"FunctionNumber"});
        reply.writeBytes(entry + MAC_OFFSET, &mac, sizeof mac);
    }
}

// Returns flags that say whether SR-IOV is enabled for all or some ports. For the configured profile, also returns the
// maximum number of functions (0 if users cannot change it), and its upper limit.
static uint32_t getSriovFlagsAndMaxFunctions(const Node& profile, bool isConfigured)
{
    constexpr uint32_t ALL_WITH_SRIOV = 0x0001, SOME_WITH_SRIOV = 0x4000;
    constexpr int MAX_FUNCTIONS_SHIFT = 2, HIGHEST_MAX_FUNCTIONS_SHIFT = 8;
    size_t nics = 0, nicsWithSriov = 0;
    for (const Node* port : profile.childrenOfType("Port")) {
        const bool isNic = port->text("Function0/Protocol") == "NIC";
        nics += isNic;
        nicsWithSriov += isNic && port->flag("Function0/SRIOVState");
    }
    uint64_t flags = 0;
    if (nicsWithSriov && !mustUseOldProfileFormat())
        flags = nicsWithSriov == nics ? ALL_WITH_SRIOV : SOME_WITH_SRIOV;
    // The properties contain the highest function number. Function numbers begin with 0, so the maximum number of
    // functions is greater by 1.
    if (isConfigured && profile.flag("SettableMaxFunctionNumber"))
        flags |= (profile.number("MaxFunctionNumber") + 1) << MAX_FUNCTIONS_SHIFT;
    if (isConfigured)
        flags |= (profile.number("IPLMaxFunctionNumber") + 1) << HIGHEST_MAX_FUNCTIONS_SHIFT;
    return uint32_t(flags);
}

// Writes a profile, which describes the functions of all ports of an adapter.
static void writeAdapterProfile(Reply& reply, size_t offset, const Node& profile)
{
    const bool isConfigured = profile.name() == "ConfiguredProfile";
    const std::vector<Node*>& ports = profile.childrenOfType("Port");
    const std::vector<Node*>& physicalPorts =
        profile.ancestor("Bandcore").childrenOfType("PortDiscoveryAndConfiguration");
    writeNumbers(reply, offset, profile, {"ProfileId"});
    reply.writeNumber(offset + 4, getSriovFlagsAndMaxFunctions(profile, isConfigured));
    reply.writeCount(offset + 8, uint32_t(ports.size()));
    for (size_t i = 0; i < ports.size(); ++i) {
        const size_t portOffset = offset + 12 + PORT_SIZE * i;
        writeProfilePort(reply, portOffset, *ports[i], isConfigured);
        writeNumbers(reply, portOffset + PORT_NUMBER_OFFSET, *physicalPorts.at(i), {"PortName"}, sizeof(uint8_t));
    }
}

// Returns flags that say whether the host must be rebooted, and what the ports of the adapter support.
static uint32_t getRebootAndProtocolFlags(const Node& profiles)
{
    constexpr uint32_t REBOOT_REQUIRED = 0x01, STORAGE = 0x02, ISCSI_WITH_FCOE = 0x04, TWO_STORAGE_FUNCTIONS = 0x08,
                       ROCE = 0x40;
    // The largest number of functions of each kind that a port can have. A storage function uses iSCSI or FCoE.
    const Node& port = profiles.at("ActiveProfile/Port0");
    const uint64_t storage = port.number("MaxStoragePFCount"), fcoe = port.number("MaxFCoEPFCount"),
                   iscsi = port.number("MaxiSCSIPFCount"), roce = port.number("MaxRoCEPFCount");
    uint32_t flags = 0;
    if (profiles.flag("RebootRequired"))
        flags |= REBOOT_REQUIRED;
    if (storage > 0)
        flags |= STORAGE;
    if (storage > 0 && storage >= fcoe + iscsi)
        flags |= ISCSI_WITH_FCOE;
    if (std::min({storage, fcoe, iscsi}) >= 2)
        flags |= TWO_STORAGE_FUNCTIONS;
    if (roce > 0)
        flags |= ROCE;
    return flags;
}

// Request 0x703: the reply contains the record of the adapter with both profiles.
static RM_STATUS replyActiveAndConfiguredProfile(Node& controller, Node& profiles, const Request&, Reply& reply)
{
    // Offsets in the reply. The reply contains the number of ports twice. REBOOT_REQUIRED is also one of the flags.
    constexpr size_t VERSION = 8, PORT_COUNT = 12, PORT_COUNT_AGAIN = 16, MAX_FUNCTIONS = 20, FLAGS = 28,
                     REBOOT_REQUIRED = 288, ACTIVE_PROFILE = 292, CONFIGURED_PROFILE = 5616;
    const auto ports = uint32_t(controller.childrenOfType("PortDiscoveryAndConfiguration").size());
    reply.writeNumber(VERSION, getTestOrders().configVersion);
    reply.writeCount(PORT_COUNT, ports);
    reply.writeCount(PORT_COUNT_AGAIN, ports);
    writeNumbers(reply, MAX_FUNCTIONS, profiles.at("ActiveProfile/Port0"), {"MaxFCoEPFCount", "MaxiSCSIPFCount"});
    reply.writeNumber(FLAGS, getRebootAndProtocolFlags(profiles));
    writeFlags(reply, REBOOT_REQUIRED, profiles, {"RebootRequired"});
    writeAdapterProfile(reply, ACTIVE_PROFILE, profiles.at("ActiveProfile"));
    writeAdapterProfile(reply, CONFIGURED_PROFILE, profiles.at("ConfiguredProfile"));
    return RM_STATUS_OK;
}

// Sets the channel mode of a port, and the protocols of its functions. For a number that cannot be set, passes an empty
// name, which the called function refuses.
static service::StatusCode configureProfilePort(Node& port, const Request& request, size_t offset)
{
    const uint32_t mode = request.number(offset);
    if (mode != UNCHANGED) {
        constexpr uint32_t ZJFLEX = 6, ZJQEV = 7;  // agents cannot set ZJFLEX, nor the modes after ZJQEV
        const char* modeName = mode <= ZJQEV && mode != ZJFLEX ? CHANNEL_MODES[mode] : "";
        if (const auto refused = service::setChannelModeInProfile(port, modeName))
            return refused;
    }
    const std::vector<Node*>& functions = port.childrenOfType("Function");
    const size_t count = std::min<size_t>(functions.size(), request.number(offset + FUNCTION_COUNT_OFFSET));
    for (size_t i = 0; i < count; ++i) {
        const size_t entry = offset + FUNCTIONS_OFFSET + FUNCTION_SIZE * i;
        const uint32_t protocol = request.number(entry);
        if (protocol == UNCHANGED)
            continue;
        const char* protocolName = protocol < std::size(PROTOCOLS) ? PROTOCOLS[protocol] : "";
        if (const auto refused = service::setProtocolInProfile(*functions[i], protocolName))
            return refused;
        functions[i]->set("SRIOVState", request.byte(entry + FLAGS_OFFSET) & SRIOV ? "Enabled" : "Disabled");
    }
    return service::DONE;
}

// Request 0x704: the number of ports is at byte 32, and the new configured profile at byte 5632.
static RM_STATUS setConfiguredAdapterProfile(Node& controller, Node& profiles, const Request& request, Reply&)
{
    constexpr size_t PROFILE = 5632, PORTS = PROFILE + 12;
    const uint32_t firstPortMode = request.number(PORTS);
    if (firstPortMode != 0 && firstPortMode != UNCHANGED && hasSlowPort(controller))
        return RM_STATUS_ERROR_PORT_TOO_SLOW;
    const Node& profile = profiles.at("ConfiguredProfile");
    const uint32_t id = request.number(PROFILE);
    const bool isOtherProfile = id != UNCHANGED && id != profile.number("ProfileId");
    service::StatusCode code = isOtherProfile ? service::setProfileId(controller, id) : service::DONE;
    for (size_t i = 0; !code && i < profile.childrenOfType("Port").size() && i < request.number(32); ++i)
        code = configureProfilePort(*profile.childrenOfType("Port")[i], request, PORTS + PORT_SIZE * i);
    service::updateRebootRequiredFlag(controller);
    return convertStatus(code);
}

// Request 0x705: the factory settings become the configured profile.
static RM_STATUS restoreFactoryProfile(Node& controller, Node&, const Request&, Reply&)
{
    service::restoreFactoryProfile(controller);
    return RM_STATUS_OK;
}

// Request 0x707: byte 4 contains the number of functions that the adapter can have, or 0xFFFFFFFF for the default
// number. Functions with higher numbers are disabled.
static RM_STATUS setFunctionCount(Node& controller, Node& profiles, const Request& request, Reply&)
{
    const Node& profile = profiles.at("ConfiguredProfile");
    constexpr uint32_t SELECT_DEFAULT = 0xFFFFFFFF;
    const uint32_t count = request.number(4) == SELECT_DEFAULT ? MAX_FUNCTIONS_WITHOUT_ARI : request.number(4);
    if (!profile.flag("SettableMaxFunctionNumber"))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    // The user can only choose the default number or the highest number.
    if (count != MAX_FUNCTIONS_WITHOUT_ARI && count != profile.number("IPLMaxFunctionNumber") + 1)
        return RM_STATUS_ERROR_INVALID_ARG;
    for (const Node* port : profile.childrenOfType("Port"))
        for (Node* function : port->childrenOfType("Function"))
            if (function->number("FunctionNumber") >= count)
                service::setProtocolInProfile(*function, "None");
    return convertStatus(service::setFunctionNumberLimit(controller, count - 1));
}

// ---- Profiles that the user can select

static uint64_t countFunctions(const Node& profile, const char* protocol)
{
    const Node* entry = profile.findChildWithProperty("Protocol", "ProtocolName", protocol);
    return entry ? entry->number("FunctionCount") : 0;
}

// Request 0x706 lists the profiles whose ids are between 16 and 99, like the list that the management library creates
// for a local adapter.
static RM_STATUS listProfiles(Node&, Node& profiles, const Request&, Reply& reply)
{
    constexpr uint32_t FIRST_LISTED_ID = 16, LAST_LISTED_ID = 99;
    uint32_t count = 0;
    for (const Node* profile : profiles.childrenOfType("Profile")) {
        if (profile->number("ProfileId") < FIRST_LISTED_ID || profile->number("ProfileId") > LAST_LISTED_ID)
            continue;
        const size_t entry = 20 + 72 * count;
        const bool offersRoce =
            countFunctions(*profile, "NIC+RoCE") && profiles.number("ActiveProfile/Port0/MaxRoCEPFCount");
        const bool isNicOnly = countFunctions(*profile, "NIC") && profile->childrenOfType("Protocol").size() == 1;
        writeNumbers(reply, entry, *profile, {"ProfileId"});
        reply.writeText(entry + 4, profile->text("ProfileDescription"), 64);
        reply.writeNumberLe(entry + 68, offersRoce | isNicOnly << 1);  // flags in bits 0 and 1
        ++count;
    }
    writeNumbers(reply, 8, profiles, {"ActiveProfile/ProfileId", "ConfiguredProfile/ProfileId"});
    reply.writeCount(16, count);
    return RM_STATUS_OK;
}

// Request 0x702 selects a profile. If byte 24 contains UNCHANGED, byte 1116 contains the id of the profile. Otherwise,
// byte 24 contains the number of ports. For each port, the number of its functions and their protocols follow. All
// these numbers are little-endian, except for the id.
static RM_STATUS selectProfileByIdOrProtocols(Node& controller, Node& profiles, const Request& request, Reply&)
{
    constexpr uint32_t MAX_ENTRIES = 16;  // the highest number of ports, and of functions of a port
    constexpr size_t FIRST_PORT = 28, REQUESTED_PORT_SIZE = 4 * (1 + MAX_ENTRIES);
    const uint32_t ports = request.numberLe(24);
    if (ports == UNCHANGED)
        return service::setProfileId(controller, request.number(1116)) ? RM_STATUS_ERROR : RM_STATUS_OK;
    if (ports > MAX_ENTRIES)
        return RM_STATUS_ERROR_INVALID_ARG;

    // Read the wanted protocols of each port, and count the functions for each protocol.
    uint64_t functionCounts[std::size(PROTOCOLS)] = {};
    std::vector<std::string> protocolsOfPorts(ports);
    for (size_t port = 0; port < ports; ++port) {
        const size_t entry = FIRST_PORT + REQUESTED_PORT_SIZE * port;
        const uint32_t functions = request.numberLe(entry);
        if (functions > MAX_ENTRIES)
            return RM_STATUS_ERROR_INVALID_ARG;
        for (size_t i = 1; i <= functions; ++i) {
            const uint32_t protocol = request.numberLe(entry + 4 * i);
            if (protocol >= std::size(PROTOCOLS))
                return RM_STATUS_ERROR_INVALID_ARG;
            ++functionCounts[protocol];
            protocolsOfPorts[port] += PROTOCOLS[protocol] + std::string(",");
        }
    }

    // Select the first profile that has enough NIC functions, and exactly as many iSCSI and FCoE functions. The request
    // can disable other NIC functions by the protocol "None".
    const auto matchingProfile = std::ranges::find_if(profiles.childrenOfType("Profile"), [&](const Node* profile) {
        return countFunctions(*profile, "NIC") >= functionCounts[NIC_PROTOCOL] &&
               countFunctions(*profile, "iSCSI") == functionCounts[ISCSI_PROTOCOL] &&
               countFunctions(*profile, "FCoE") == functionCounts[FCOE_PROTOCOL];
    });
    if (matchingProfile == profiles.childrenOfType("Profile").end())
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    service::setProfileId(controller, uint32_t((*matchingProfile)->number("ProfileId")));
    return convertStatus(service::setPortProtocols(controller, protocolsOfPorts));
}

// Request 0x701: the reply contains the ids of the active and the configured profile. All other fields are 0.
static RM_STATUS replyProfileIds(Node&, Node& profiles, const Request&, Reply& reply)
{
    reply.writeZeros(8, 2456);
    writeNumbers(reply, 8, profiles, {"ActiveProfile/ProfileId", "ConfiguredProfile/ProfileId"});
    return RM_STATUS_OK;
}

// ---- Link configurations

// Request 0x741: the reply contains the link configurations from byte 20 on, with 36 bytes each.
static RM_STATUS listLinkConfigs(const Function& function, const Request&, Reply& reply)
{
    const Node* configs = function.controller.find("LinkReconfiguration");
    if (!configs)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    uint32_t count = 0;
    for (const Node* config : configs->childrenOfType("LinkConfig")) {
        if (config->number("linkConfigID") == 0)
            continue;  // not a link configuration, but an unused entry
        const size_t entry = 20 + 36 * count;
        writeNumbers(reply, entry, *config, {"linkConfigID"});
        reply.writeText(entry + 4, config->text("LinkConfigDescription"), 32);
        ++count;
    }
    writeNumbers(reply, 8, *configs, {"ActiveLinkConfigID", "ConfiguredLinkConfigID"});
    reply.writeCount(16, count);
    return RM_STATUS_OK;
}

// Request 0x740: byte 24 contains the id of a link configuration. If byte 28 is not 0, the agent ignores this id and
// selects the default link configuration of the adapter.
static RM_STATUS selectLinkConfigOrDefault(const Function& function, const Request& request, Reply&)
{
    if (!function.controller.find("LinkReconfiguration"))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const bool selectDefault = request.number(28) != 0;
    const auto id = selectDefault ? std::nullopt : std::optional(request.number(24));
    return service::selectLinkConfigOrDefault(function.controller, id) ? RM_STATUS_ERROR_INVALID_ARG : RM_STATUS_OK;
}

// ---- Personalities

// Request 0x455: byte 24 contains the index of the first personality to send, little-endian. A reply contains at most
// two personalities, so the library needs several requests to read them all.
static RM_STATUS listPersonalities(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 2;
    const Node& personality = function.controller.at("Personality");
    const std::vector<std::string> names = service::splitList(personality.text("AvailablePersonalities"), '/');
    const auto indexOf = [&](const char* property) {
        return uint32_t(std::ranges::find(names, personality.text(property)) - names.begin());
    };
    const auto total = uint32_t(names.size());
    const uint32_t first = std::min(request.numberLe(24), total), end = std::min(first + PAGE, total);
    reply.writeCount(8, end - first);
    reply.writeCount(12, total);
    reply.writeNumber(16, indexOf("CurrentPersonality"));
    reply.writeNumber(20, indexOf("ConfiguredPersonality"));
    reply.writeNumber(24, 0);  // a reserved field
    for (uint32_t i = first; i < end; ++i)
        reply.writeText(28 + 64 * (i - first), names[i], 64);
    return RM_STATUS_OK;
}

// Request 0x456: the length of the name is at byte 24, the name at byte 28.
static RM_STATUS setPersonality(const Function& function, const Request& request, Reply&)
{
    return convertStatus(service::setPersonality(function.controller, request.text(28, request.number(24))));
}

static const FunctionHandler HANDLERS[] = {
    {0x703, 8, callHandlerWithProfiles<replyActiveAndConfiguredProfile>},
    {0x704, 8, callHandlerWithProfiles<setConfiguredAdapterProfile>},
    {0x705, 8, callHandlerWithProfiles<restoreFactoryProfile>},
    {0x707, 8, callHandlerWithProfiles<setFunctionCount>},
    {0x706, 8, callHandlerWithProfiles<listProfiles>},
    {0x702, 8, callHandlerWithProfiles<selectProfileByIdOrProtocols>},
    {0x701, 8, callHandlerWithProfiles<replyProfileIds>},
    {0x741, 8, listLinkConfigs},
    {0x740, 8, selectLinkConfigOrDefault},
    {0x455, 8, listPersonalities},
    {0x456, 8, setPersonality},
};

}  // namespace agent
