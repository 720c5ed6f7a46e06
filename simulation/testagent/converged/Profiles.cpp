// Profiles, link configurations and personalities of a function's adapter.
#include <algorithm>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

static constexpr const char* PROTOCOLS[] = {"None", "NIC", "iSCSI", "FCoE", "NIC+RoCE"};  // by their codes
static constexpr uint32_t UNCHANGED = 0xFFFFFFFF;
static constexpr uint32_t WITHOUT_ARI = 8;  // functions

using ProfileAnswer = RM_STATUS (*)(Node& controller, Node& profiles, const Request& request, Reply& reply);

template <ProfileAnswer ANSWER>
static RM_STATUS withProfiles(const Function& function, const Request& request, Reply& reply)
{
    Node* profiles = function.controller.find("ProfileManagement");
    return profiles ? ANSWER(function.controller, *profiles, request, reply) : RM_STATUS_ERROR_MAL;
}

// ---- Ports and functions. A profile is its id, flags and number of ports, then these with 332 bytes each; a port its
// mode and number of functions, then these with 20 bytes each.

static constexpr size_t PORT_SIZE = 332, FUNCTION_SIZE = 20;
static constexpr uint8_t SRIOV = 0x20;

// Records before version 4 know SR-IOV of the configured functions only.
static bool isOldVersion()
{
    return orders().configVersion < 4;
}

static uint8_t flagsOf(const Node& function, bool isConfigured, bool mayBeOff)
{
    constexpr const char* OFFERS[] = {"NIC", "RoCE", "iSCSI", "FCoE", "None"};  // by their bits
    constexpr uint8_t MAY_BE_OFF = 0x10;
    uint8_t offers = 0;
    for (const std::string& protocol : service::splitList(function.text("AvailableProtocols"), ','))
        offers |= uint8_t(1 << indexOfWord(protocol, OFFERS));
    const bool tellsSriov = function.flag("SRIOVState") && (isConfigured || !isOldVersion());
    return uint8_t((isConfigured ? offers & (mayBeOff ? 0xFF : ~MAY_BE_OFF) : 0) | (tellsSriov ? SRIOV : 0));
}

static void putPort(Reply& reply, size_t offset, const Node& port, bool isConfigured)
{
    const std::vector<Node*>& functions = port.childrenOfType("Function");
    reply.zeros(offset, 328);
    reply.number(offset, parseChannelMode(port.text("MCType")));
    reply.count(offset + 4, uint32_t(functions.size()));
    for (size_t i = 0; i < functions.size(); ++i) {
        const Node& function = *functions[i];
        const size_t entry = offset + 8 + FUNCTION_SIZE * i;
        const HBA_NAME mac = parseMac(function.text("MACAddress"));
        reply.number(entry, uint32_t(indexOfWord(function.text("Protocol"), PROTOCOLS)));
        reply.numberOfWidth(entry + 4, flagsOf(function, isConfigured, function.number("FunctionNumber") != 0), 1);
        putNumbers(reply, entry + 8, function, {"FunctionNumber"});
        reply.bytes(entry + 12, &mac, sizeof mac);
    }
}

static uint32_t flagsOf(const Node& profile, bool isConfigured)
{
    constexpr uint32_t ALL_WITH_SRIOV = 0x0001, SOME_WITH_SRIOV = 0x4000;
    size_t nics = 0, withSriov = 0;
    for (const Node* port : profile.childrenOfType("Port")) {
        const bool isNic = port->text("Function0/Protocol") == "NIC";
        nics += isNic;
        withSriov += isNic && port->flag("Function0/SRIOVState");
    }
    uint64_t flags = !withSriov || isOldVersion() ? 0 : withSriov == nics ? ALL_WITH_SRIOV : SOME_WITH_SRIOV;
    if (isConfigured && profile.flag("SettableMaxFunctionNumber"))
        flags |= (profile.number("MaxFunctionNumber") + 1) << 2;
    if (isConfigured)
        flags |= (profile.number("IPLMaxFunctionNumber") + 1) << 8;
    return uint32_t(flags);
}

static void putProfile(Reply& reply, size_t offset, const Node& profile, bool isConfigured)
{
    const std::vector<Node*>& ports = profile.childrenOfType("Port");
    const std::vector<Node*>& physical = profile.ancestor("Bandcore").childrenOfType("PortDiscoveryAndConfiguration");
    putNumbers(reply, offset, profile, {"ProfileId"});
    reply.number(offset + 4, flagsOf(profile, isConfigured));
    reply.count(offset + 8, uint32_t(ports.size()));
    for (size_t i = 0; i < ports.size(); ++i) {
        putPort(reply, offset + 12 + PORT_SIZE * i, *ports[i], isConfigured);
        putNumbers(reply, offset + 12 + PORT_SIZE * i + 328, *physical.at(i), {"PortName"}, 1);
    }
}

// 0x703
static RM_STATUS tellConfig(Node& controller, Node& profiles, const Request&, Reply& reply)
{
    const Node& port = profiles.at("ActiveProfile/Port0");
    const uint64_t storage = port.number("MaxStoragePFCount"), fcoe = port.number("MaxFCoEPFCount"),
                   iscsi = port.number("MaxiSCSIPFCount");
    const auto ports = uint32_t(controller.childrenOfType("PortDiscoveryAndConfiguration").size());
    reply.number(8, orders().configVersion);
    reply.count(12, ports);
    reply.count(16, ports);
    putNumbers(reply, 20, port, {"MaxFCoEPFCount", "MaxiSCSIPFCount"});
    reply.number(28, profiles.flag("RebootRequired") | (storage > 0) << 1 |
                         (storage > 0 && storage >= fcoe + iscsi) << 2 | (std::min({storage, fcoe, iscsi}) >= 2) << 3 |
                         (port.number("MaxRoCEPFCount") > 0) << 6);
    putFlags(reply, 288, profiles, {"RebootRequired"});
    putProfile(reply, 292, profiles.at("ActiveProfile"), false);
    putProfile(reply, 5616, profiles.at("ConfiguredProfile"), true);
    return RM_STATUS_OK;
}

static service::StatusCode takePort(Node& port, const Request& request, size_t offset)
{
    const uint32_t mode = request.number(offset);
    if (mode != UNCHANGED)
        if (const auto refused =
                service::setChannelMode(port, mode < std::size(CHANNEL_MODES) ? CHANNEL_MODES[mode] : ""))
            return refused;
    const std::vector<Node*>& functions = port.childrenOfType("Function");
    for (size_t i = 0; i < functions.size() && i < request.number(offset + 4); ++i) {
        const size_t entry = offset + 8 + FUNCTION_SIZE * i;
        const uint32_t protocol = request.number(entry);
        if (protocol == UNCHANGED)
            continue;
        if (const auto refused =
                service::setProtocol(*functions[i], protocol < std::size(PROTOCOLS) ? PROTOCOLS[protocol] : ""))
            return refused;
        functions[i]->set("SRIOVState", request.byte(entry + 4) & SRIOV ? "Enabled" : "Disabled");
    }
    return service::DONE;
}

// 0x704: the number of ports at byte 32, the profile at 5632.
static RM_STATUS setConfig(Node& controller, Node& profiles, const Request& request, Reply&)
{
    const Node& profile = profiles.at("ConfiguredProfile");
    const uint32_t id = request.number(5632);
    const bool isAnother = id != UNCHANGED && id != profile.number("ProfileId");
    service::StatusCode code = isAnother ? service::setProfileId(controller, id) : service::DONE;
    for (size_t i = 0; !code && i < profile.childrenOfType("Port").size() && i < request.number(32); ++i)
        code = takePort(*profile.childrenOfType("Port")[i], request, 5644 + PORT_SIZE * i);
    service::saveProfile(controller);
    return statusOf(code);
}

// 0x705
static RM_STATUS restoreConfig(Node& controller, Node&, const Request&, Reply&)
{
    service::restoreFactoryProfile(controller);
    return RM_STATUS_OK;
}

// 0x707: functions that no longer have a number are switched off.
static RM_STATUS setFunctionCount(Node& controller, Node& profiles, const Request& request, Reply&)
{
    const Node& profile = profiles.at("ConfiguredProfile");
    const uint32_t count = request.number(4) == UNCHANGED ? WITHOUT_ARI : request.number(4);
    if (!profile.flag("SettableMaxFunctionNumber"))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    if (count != WITHOUT_ARI && count != profile.number("IPLMaxFunctionNumber") + 1)
        return RM_STATUS_ERROR_INVALID_ARG;
    for (const Node* port : profile.childrenOfType("Port"))
        for (Node* function : port->childrenOfType("Function"))
            if (function->number("FunctionNumber") >= count)
                service::setProtocol(*function, "None");
    return statusOf(service::setMaxFunctionNumber(controller, count - 1));
}

// ---- The profiles on offer

static uint64_t functionsWith(const Node& profile, const char* protocol)
{
    const Node* entry = profile.findWith("Protocol", "ProtocolName", protocol);
    return entry ? entry->number("FunctionCount") : 0;
}

// 0x706: those that are meant for users, 72 bytes each.
static RM_STATUS listProfiles(Node&, Node& profiles, const Request&, Reply& reply)
{
    constexpr uint32_t FIRST_ID = 16, LAST_ID = 99;
    uint32_t count = 0;
    for (const Node* profile : profiles.childrenOfType("Profile")) {
        if (profile->number("ProfileId") < FIRST_ID || profile->number("ProfileId") > LAST_ID)
            continue;
        const size_t entry = 20 + 72 * count++;
        const bool offersRoce =
            functionsWith(*profile, "NIC+RoCE") && profiles.number("ActiveProfile/Port0/MaxRoCEPFCount");
        const bool isNicOnly = functionsWith(*profile, "NIC") && profile->childrenOfType("Protocol").size() == 1;
        putNumbers(reply, entry, *profile, {"ProfileId"});
        reply.text(entry + 4, profile->text("ProfileDescription"), 64);
        reply.numberLe(entry + 68, offersRoce | isNicOnly << 1);
    }
    putNumbers(reply, 8, profiles, {"ActiveProfile/ProfileId", "ConfiguredProfile/ProfileId"});
    reply.count(16, count);
    return RM_STATUS_OK;
}

// 0x702: the mix at byte 24, with the least byte of each number first; without one the profile of the id at 1116.
static RM_STATUS setProtocols(Node& controller, Node& profiles, const Request& request, Reply&)
{
    constexpr uint32_t MOST = 16;
    const uint32_t ports = request.numberLe(24);
    if (ports == UNCHANGED)
        return service::setProfileId(controller, request.number(1116)) ? RM_STATUS_ERROR : RM_STATUS_OK;
    if (ports > MOST)
        return RM_STATUS_ERROR_INVALID_ARG;

    uint64_t wanted[std::size(PROTOCOLS)] = {};
    std::vector<std::string> mix(ports);
    for (size_t port = 0, entry = 28; port < ports; ++port, entry += 4 * (1 + MOST)) {
        if (request.numberLe(entry) > MOST)
            return RM_STATUS_ERROR_INVALID_ARG;
        for (size_t i = 1; i <= request.numberLe(entry); ++i) {
            const uint32_t protocol = request.numberLe(entry + 4 * i);
            if (protocol >= std::size(PROTOCOLS))
                return RM_STATUS_ERROR_INVALID_ARG;
            ++wanted[protocol];
            mix[port] += PROTOCOLS[protocol] + std::string(",");
        }
    }
    const auto fits = std::ranges::find_if(profiles.childrenOfType("Profile"), [&](const Node* profile) {
        return functionsWith(*profile, "NIC") >= wanted[1] && functionsWith(*profile, "iSCSI") == wanted[2] &&
               functionsWith(*profile, "FCoE") == wanted[3];
    });
    if (fits == profiles.childrenOfType("Profile").end())
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    service::setProfileId(controller, uint32_t((*fits)->number("ProfileId")));
    return statusOf(service::setPortProtocols(controller, mix));
}

// 0x701: a block of this agent's own, which begins with the ids of the two profiles.
static RM_STATUS tellProtocols(Node&, Node& profiles, const Request&, Reply& reply)
{
    reply.zeros(8, 2456);
    putNumbers(reply, 8, profiles, {"ActiveProfile/ProfileId", "ConfiguredProfile/ProfileId"});
    return RM_STATUS_OK;
}

// ---- Link configurations

// 0x741: 36 bytes each.
static RM_STATUS listLinkConfigs(const Function& function, const Request&, Reply& reply)
{
    const Node* configs = function.controller.find("LinkReconfiguration");
    if (!configs)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    uint32_t count = 0;
    for (const Node* config : configs->childrenOfType("LinkConfig")) {
        if (config->number("linkConfigID") == 0)
            continue;
        putNumbers(reply, 20 + 36 * count, *config, {"linkConfigID"});
        reply.text(24 + 36 * count++, config->text("LinkConfigDescription"), 32);
    }
    putNumbers(reply, 8, *configs, {"ActiveLinkConfigID", "ConfiguredLinkConfigID"});
    reply.count(16, count);
    return RM_STATUS_OK;
}

// 0x740: the id at byte 24, unless byte 28 asks for that of the factory.
static RM_STATUS setLinkConfig(const Function& function, const Request& request, Reply&)
{
    if (!function.controller.find("LinkReconfiguration"))
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    const auto id = request.number(28) ? std::nullopt : std::optional(request.number(24));
    return service::setLinkConfig(function.controller, id) ? RM_STATUS_ERROR_INVALID_ARG : RM_STATUS_OK;
}

// ---- Personalities

// 0x455: from the one on that byte 24 says, with its least byte first.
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
    reply.count(8, end - first);
    reply.count(12, total);
    reply.number(16, indexOf("CurrentPersonality"));
    reply.number(20, indexOf("ConfiguredPersonality"));
    reply.number(24, 0);
    for (uint32_t i = first; i < end; ++i)
        reply.text(28 + 64 * (i - first), names[i], 64);
    return RM_STATUS_OK;
}

// 0x456: the length of the name at byte 24, the name behind it.
static RM_STATUS setPersonality(const Function& function, const Request& request, Reply&)
{
    return statusOf(service::setPersonality(function.controller, request.text(28, request.number(24))));
}

static const FunctionHandler HANDLERS[] = {
    {0x703, 8, withProfiles<tellConfig>},
    {0x704, 8, withProfiles<setConfig>},
    {0x705, 8, withProfiles<restoreConfig>},
    {0x707, 8, withProfiles<setFunctionCount>},
    {0x706, 8, withProfiles<listProfiles>},
    {0x702, 8, withProfiles<setProtocols>},
    {0x701, 8, withProfiles<tellProtocols>},
    {0x741, 8, listLinkConfigs},
    {0x740, 8, setLinkConfig},
    {0x455, 8, listPersonalities},
    {0x456, 8, setPersonality},
};

}  // namespace agent
