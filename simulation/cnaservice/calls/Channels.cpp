// Calls for channels, profiles, link configurations and personalities.
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char CHANNEL[] = "Channel", PROFILES[] = "ProfileManagement", CONFIGURED[] = "ConfiguredProfile",
               LINKS[] = "LinkReconfiguration";

Node& getController(const Node& node)
{
    return node.ancestor("Bandcore");
}

// ---- Channels

const Action mode(
    "ChannelManagement", "ConfigureChannelManagement", {"State=Enabled|Disabled", "[Type]"},
    [](Node& management, const Slots& slots) -> CallResult {
        const bool isOn = slots[0] == "Enabled";
        if (management.parent() != &getController(management) || isOn != slots[1].has_value())
            return INVALID_VALUE;
        return {configureChannelMode(getController(management), slots[1].value_or("N/A")), "channel mode"};
    });

const Setting link(CHANNEL, "LogicalLinkState", "Enabled|Disabled");
const Setting vlan(CHANNEL, "LPVID", "0..4094");
const Setting type(CHANNEL, "Type", "NIC|FCoE|iSCSI");

const Action qos(CHANNEL, "ConfigureQoS", {"Minimum", "Maximum"}, [](Node& channel, const Slots& slots) -> CallResult {
    return {configureBandwidth(channel, {parseSlotNumber(slots[0]), parseSlotNumber(slots[1])}), "channel bandwidth"};
});

// ---- Profiles. Clients can only write the configured profile, not the active one.

void requireConfiguredProfile(const Node& port)
{
    if (port.parent()->name() != CONFIGURED)
        throw CallResult(READ_ONLY);
}

const Setting id(CONFIGURED, "ProfileId", "", [](Node& profile, const std::string& text) -> CallResult {
    return parseSlotNumber(text) == profile.number("ProfileId")
               ? DONE
               : setProfileId(getController(profile), parseSlotNumber(text));
});

const Setting portMode("Port", "MCType", "", [](Node& port, const std::string& text) -> CallResult {
    requireConfiguredProfile(port);
    return setChannelMode(port, text);
});

const Setting protocol("Function", "Protocol", "", [](Node& function, const std::string& text) -> CallResult {
    requireConfiguredProfile(*function.parent());
    return setProtocol(function, text);
});

const Setting sriov("Function", "SRIOVState", "Enabled|Disabled",
                    [](Node& function, const std::string& text) -> CallResult {
                        requireConfiguredProfile(*function.parent());
                        function.set("SRIOVState", text);
                        return DONE;
                    });

const Action selectProfile(PROFILES, "SetProfileId", {"Id"}, [](Node& profiles, const Slots& slots) -> CallResult {
    return setProfileId(getController(profiles), parseSlotNumber(slots[0]));
});

const Action assignProtocols(PROFILES, "SetPortProtocols",
                             {"[Port0]", "[Port1]", "[Port2]", "[Port3]", "[Port4]", "[Port5]"},
                             [](Node& profiles, const Slots& slots) -> CallResult {
                                 std::vector<std::string> ports;
                                 for (const Slot& slot : slots)
                                     ports.push_back(slot.value_or(""));
                                 return setPortProtocols(getController(profiles), ports);
                             });

const Action save(PROFILES, "SaveProfile", {}, [](Node& profiles, const Slots&) -> CallResult {
    saveProfile(getController(profiles));
    return DONE;
});

const Action restore(PROFILES, "SetFactoryDefaults", {}, [](Node& profiles, const Slots&) -> CallResult {
    restoreFactoryProfile(getController(profiles));
    return DONE;
});

const Action maxFunctionNumber(CONFIGURED, "SetMaxFunctionNumber", {"[Number]"},
                               [](Node& profile, const Slots& slots) -> CallResult {
                                   return setMaxFunctionNumber(
                                       getController(profile),
                                       slots[0] ? std::optional(parseSlotNumber(slots[0])) : std::nullopt);
                               });

const Setting familyVersion("Bandcore", "FFVName");

// ---- Link configurations and personalities

const Action links(LINKS, "SetLinkConfigID", {"Id"}, [](Node& configs, const Slots& slots) -> CallResult {
    return setLinkConfig(getController(configs), parseSlotNumber(slots[0]));
});

const Action factoryLinks(LINKS, "SetLinkConfigFactoryDefaults", {"[Id]"},
                          [](Node& configs, const Slots&) -> CallResult {
                              return setLinkConfig(getController(configs), std::nullopt);
                          });

const Action personality("Personality", "SetPersonality", {"Name"}, [](Node& node, const Slots& slots) -> CallResult {
    return setPersonality(getController(node), *slots[0]);
});

}  // namespace
}  // namespace service
