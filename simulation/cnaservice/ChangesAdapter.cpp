// Changes the speed of ports, the settings of the firmware log, channels, profiles, link configurations and
// personalities. Simulates cable tests, and the start of the host.
#include <algorithm>

#include "simulation/cnaservice/Changes.h"

namespace service {

static constexpr char CONTROLLER[] = "Bandcore";  // type of the nodes that describe the controllers
static constexpr char ACTIVE[] = "ProfileManagement/ActiveProfile";
static constexpr char CONFIGURED[] = "ProfileManagement/ConfiguredProfile";
static constexpr char NO_PROTOCOL[] = "None";

// Searches for a word in a list, ignoring case. Returns the word as it is written in the list, or an empty text if the
// list does not contain the word.
static std::string findWordIgnoringCase(const std::string& list, char separator, std::string_view word)
{
    for (const std::string& item : splitList(list, separator))
        if (equalsIgnoringCase(item, word))
            return item;
    return "";
}

// ---- Speed

StatusCode setPortSpeed(Node& port, const std::string& speed, const std::string& mode,
                        std::optional<uint32_t> cableLength)
{
    constexpr uint32_t MAX_CABLE_LENGTH = 10;  // metres
    const bool isDefault = mode == "Default", isForced = mode == "Force";
    if (port.text("ConfiguredSpeed") == "N/A")
        return FIXED_SPEED;
    const bool isKnownMode = isDefault || isForced || mode == "Auto-Negotiate";
    if (!isKnownMode || cableLength > MAX_CABLE_LENGTH)
        return INVALID_VALUE;
    if (!isDefault && speed.empty())
        return SPEED_REQUIRED;
    const std::string& allowedSpeeds = port.text(isForced ? "ForceSpeedsSupported" : "ANSpeedsSupported");
    const std::string allowedSpeed =
        isDefault ? port.text(".DefaultSpeed") : findWordIgnoringCase(allowedSpeeds, ',', speed);
    if (allowedSpeed.empty())
        return SPEED_NOT_OFFERED;
    if (isForced && !cableLength && port.text("InterfaceType") == "SFP_PLUS_10GB_TYPE")
        return CABLE_LENGTH_REQUIRED;
    port.set("Mode", mode);
    port.set("ConfiguredSpeed", allowedSpeed);
    port.setNumber("DACCableLength", cableLength.value_or(0));
    return DONE;
}

// ---- Cable test and network boot

void testCable(Node& phy)
{
    // The hidden node ".Cable" contains the results that the test of this cable shall have.
    phy.copyPropertiesAndChildrenFrom(phy.at(".Cable"));
    phy.set("NVPUsed", phy.text("NVPValue"));
}

StatusCode setNetworkBoot(Node& boot, bool enabled, const std::optional<std::string>& method)
{
    if (method && !std::ranges::count(splitList(boot.text("AvailableNetworkBootMethods"), ','), *method))
        return INVALID_VALUE;
    boot.set("NetworkBootState", enabled ? "Enabled" : "Disabled");
    if (method)
        boot.set("NetworkBootMethod", *method);
    return DONE;
}

// ---- Logging

// Each module of the firmware (node "ExtFATModule") has a log level for each destination of the log (node
// "ExtFATMode").
void setLogLevel(Node& logging, const char* destination, const std::string& level)
{
    for (const Node* module : logging.childrenOfType("ExtFATModule"))
        if (Node* mode = module->findChildWithProperty("ExtFATMode", "Mode", destination))
            mode->set("TraceLevel", level);
}

void restoreLogging(Node& logging)
{
    // The section "kind log-module" in simulation/scenarios/converged_service.tree contains the default log settings.
    for (Node* module : logging.childrenOfType("ExtFATModule"))
        module->copyDefaultValuesOfKind("log-module");
}

// ---- Channels

static std::string findSupportedChannelMode(const Node& controller, const std::string& mode)
{
    return findWordIgnoringCase(controller.text("ChannelManagement/SupportedMCTypes"), ',', mode);
}

StatusCode configureChannelMode(Node& controller, const std::string& mode)
{
    const bool disablesChannels = mode == "N/A";
    const std::string newMode = disablesChannels ? mode : findSupportedChannelMode(controller, mode);
    const std::string newPortMode = disablesChannels ? "None" : newMode;  // ports have another text for "N/A"
    if (newMode.empty())
        return CHANNEL_MODE_NOT_OFFERED;
    controller.set("ChannelManagement/ConfiguredManagementType", newMode);
    if (const Node* profile = controller.find(CONFIGURED)) {
        for (Node* port : profile->childrenOfType("Port"))
            setChannelModeInProfile(*port, newPortMode);
        updateRebootRequiredFlag(controller);
    }
    return DONE;
}

StatusCode configureBandwidths(Node& port, std::span<const Bandwidth> bandwidths)
{
    const std::vector<Node*>& channels = port.at("ChannelManagement").childrenOfType("Channel");
    const auto isInvalid = [](Bandwidth each) { return each.minimum > each.maximum || each.maximum > 100; };
    if (bandwidths.size() > channels.size() || std::ranges::any_of(bandwidths, isInvalid))
        return INVALID_VALUE;
    uint64_t sumOfMinimums = 0;
    for (size_t i = 0; i < channels.size(); ++i)
        sumOfMinimums += i < bandwidths.size() ? bandwidths[i].minimum : channels[i]->number("MinBandwidth");
    if (sumOfMinimums > 100)
        return OUT_OF_RANGE;
    for (size_t i = 0; i < bandwidths.size(); ++i) {
        channels[i]->setNumber("MinBandwidth", bandwidths[i].minimum);
        channels[i]->setNumber("MaxBandwidth", bandwidths[i].maximum);
    }
    return DONE;
}

StatusCode configureBandwidth(Node& channel, Bandwidth bandwidth)
{
    // configureBandwidths() assigns the elements of the list to the channels in their order. So the list also contains
    // the current values of the other channels.
    std::vector<Bandwidth> all;
    for (const Node* each : channel.parent()->childrenOfType("Channel")) {
        const Bandwidth current{uint32_t(each->number("MinBandwidth")), uint32_t(each->number("MaxBandwidth"))};
        all.push_back(each == &channel ? bandwidth : current);
    }
    return configureBandwidths(channel.ancestor("PortDiscoveryAndConfiguration"), all);
}

// ---- Profiles

StatusCode setChannelModeInProfile(Node& port, const std::string& mode)
{
    const Node& controller = port.ancestor(CONTROLLER);
    const std::string allowedMode =
        equalsIgnoringCase(mode, "None") ? "None" : findSupportedChannelMode(controller, mode);
    if (allowedMode.empty())
        return CHANNEL_MODE_NOT_OFFERED;
    port.set("MCType", allowedMode);
    return DONE;
}

// Returns the text that stands for this protocol in the property "Protocol", or an empty text if the function does not
// support the protocol.
static std::string findSupportedProtocol(const Node& function, const std::string& protocol)
{
    const bool isRoce = equalsIgnoringCase(protocol, "RoCE") || equalsIgnoringCase(protocol, "NIC+RoCE");
    const std::string allowedProtocol =
        findWordIgnoringCase(function.text("AvailableProtocols"), ',', isRoce ? "RoCE" : protocol);
    return isRoce && !allowedProtocol.empty() ? "NIC+RoCE" : allowedProtocol;
}

StatusCode setProtocolInProfile(Node& function, const std::string& protocol)
{
    const std::string allowedProtocol = findSupportedProtocol(function, protocol);
    if (allowedProtocol.empty())
        return INVALID_VALUE;
    function.set("Protocol", allowedProtocol);
    function.set("State", allowedProtocol == NO_PROTOCOL ? "Disabled" : "Enabled");
    return DONE;
}

// Assigns the protocols of a profile to the functions of a port. The profile counts the functions of the whole adapter,
// of which each port gets an equal share.
static void assignProtocolsToFunctions(const Node& profile, const Node& port)
{
    const std::vector<Node*>& functions = port.childrenOfType("Function");
    for (Node* function : functions) {
        function->set("Protocol", NO_PROTOCOL);
        function->set("State", "Disabled");
    }
    for (const Node* protocol : profile.childrenOfType("Protocol")) {
        uint64_t functionsLeft = protocol->number("FunctionCount") / port.parent()->childrenOfType("Port").size();
        for (Node* function : functions)
            if (functionsLeft && !function->flag("State") &&
                setProtocolInProfile(*function, protocol->text("ProtocolName")) == DONE)
                --functionsLeft;
    }
}

StatusCode setProfileId(Node& controller, uint32_t id)
{
    const Node* profile =
        controller.at("ProfileManagement").findChildWithProperty("Profile", "ProfileId", std::to_string(id));
    if (!profile)
        return INVALID_VALUE;
    controller.at(CONFIGURED).setNumber("ProfileId", id);
    for (const Node* port : controller.at(CONFIGURED).childrenOfType("Port"))
        assignProtocolsToFunctions(*profile, *port);
    updateRebootRequiredFlag(controller);
    return DONE;
}

// `protocolsOfPorts` contains a text such as "NIC,,iSCSI" for each port: one protocol for each function of the port. An
// empty protocol leaves the function unchanged.
StatusCode setPortProtocols(Node& controller, std::span<const std::string> protocolsOfPorts)
{
    const std::vector<Node*>& portNodes = controller.at(CONFIGURED).childrenOfType("Port");
    // A function and its new protocol. All changes are checked before the first one is made.
    std::vector<std::pair<Node*, std::string>> changes;
    for (size_t port = 0; port < protocolsOfPorts.size(); ++port) {
        const std::vector<std::string> protocols = splitList(protocolsOfPorts[port], ',');
        for (size_t i = 0; i < protocols.size(); ++i) {
            if (protocols[i].empty())
                continue;
            if (port >= portNodes.size() || i >= portNodes[port]->childrenOfType("Function").size())
                return OUT_OF_RANGE;
            Node* function = portNodes[port]->childrenOfType("Function")[i];
            if (findSupportedProtocol(*function, protocols[i]).empty())
                return INVALID_VALUE;
            changes.emplace_back(function, protocols[i]);
        }
    }
    for (const auto& [function, protocol] : changes)
        setProtocolInProfile(*function, protocol);
    updateRebootRequiredFlag(controller);
    return DONE;
}

StatusCode setFunctionNumberLimit(Node& controller, std::optional<uint32_t> number)
{
    constexpr uint32_t HIGHEST_WITHOUT_ARI = 7;  // higher numbers require the PCI feature ARI
    Node& profile = controller.at(CONFIGURED);
    const uint32_t highestNumber = number.value_or(HIGHEST_WITHOUT_ARI);
    // An adapter accepts only two limits: the one without ARI, and the highest number that the adapter supports. The
    // property "IPLMaxFunctionNumber" contains this highest number.
    const bool isAllowed =
        highestNumber == HIGHEST_WITHOUT_ARI || highestNumber == profile.number("IPLMaxFunctionNumber");
    if (!profile.flag("SettableMaxFunctionNumber") || !isAllowed)
        return INVALID_VALUE;
    for (const Node* port : profile.childrenOfType("Port"))
        for (const Node* function : port->childrenOfType("Function"))
            if (function->flag("State") && function->number("FunctionNumber") > highestNumber)
                return OUT_OF_RANGE;
    profile.setNumber("MaxFunctionNumber", highestNumber);
    updateRebootRequiredFlag(controller);
    return DONE;
}

static bool isSameProfile(const Node& one, const Node& other)
{
    const auto hasSameChildren = [&](const char* type) {
        return std::ranges::equal(one.childrenOfType(type), other.childrenOfType(type),
                                  [](const Node* a, const Node* b) { return isSameProfile(*a, *b); });
    };
    return one.properties() == other.properties() && hasSameChildren("Port") && hasSameChildren("Function");
}

void updateRebootRequiredFlag(Node& controller)
{
    const bool isRequired = !isSameProfile(controller.at(ACTIVE), controller.at(CONFIGURED));
    controller.set("ProfileManagement/RebootRequired", isRequired ? "Yes" : "No");
}

void restoreFactoryProfile(Node& controller)
{
    controller.at(CONFIGURED).copyPropertiesAndChildrenFrom(controller.at("ProfileManagement/.FactoryProfile"));
    updateRebootRequiredFlag(controller);
}

// ---- Link configurations and personalities

StatusCode selectLinkConfigOrDefault(Node& controller, std::optional<uint32_t> id)
{
    constexpr uint32_t NO_CONFIG = 0;                      // clients ignore link configurations with this id
    constexpr char DEFAULT_ID[] = ".FactoryLinkConfigID";  // the "." hides this property from clients
    Node& configs = controller.at("LinkReconfiguration");
    const std::string newId = id ? std::to_string(*id) : configs.text(DEFAULT_ID);
    if (id == NO_CONFIG || !configs.findChildWithProperty("LinkConfig", "linkConfigID", newId))
        return INVALID_VALUE;
    configs.set("ConfiguredLinkConfigID", newId);
    return DONE;
}

StatusCode setPersonality(Node& controller, const std::string& name)
{
    const std::string allowedName =
        findWordIgnoringCase(controller.text("Personality/AvailablePersonalities"), '/', name);
    if (allowedName.empty())
        return UNKNOWN_PERSONALITY;
    controller.set("Personality/ConfiguredPersonality", allowedName);
    return DONE;
}

// ---- Start and reboot of the host

void negotiateDcbAndLogInToTargets(Node& root)
{
    for (const Node* controller : root.childrenOfType(CONTROLLER)) {
        for (Node* port : controller->childrenOfType("PortDiscoveryAndConfiguration"))
            negotiateDcb(*port);
        for (const Node* function : controller->childrenOfType("iSCSIPhysicalHBA"))
            for (const Node* initiator : function->childrenOfType("LogicalHBA"))
                for (Node* target : initiator->childrenOfType("Target"))
                    if (target->flag(".LoginAtStart"))
                        login(*target);
    }
}

void reboot(Node& root)
{
    static constexpr struct {
        const char *active, *configured;
    } SETTINGS[] = {
        {"ChannelManagement/CurrentManagementType", "ChannelManagement/ConfiguredManagementType"},
        {"LinkReconfiguration/ActiveLinkConfigID", "LinkReconfiguration/ConfiguredLinkConfigID"},
        {"Personality/CurrentPersonality", "Personality/ConfiguredPersonality"},
    };
    for (Node* controller : root.childrenOfType(CONTROLLER)) {
        for (const auto& setting : SETTINGS)
            if (controller->hasProperty(setting.configured))
                controller->set(setting.active, controller->text(setting.configured));
        if (const Node* profile = controller->find(CONFIGURED)) {
            controller->at(ACTIVE).copyPropertiesAndChildrenFrom(*profile);
            updateRebootRequiredFlag(*controller);
        }
    }
}

}  // namespace service
