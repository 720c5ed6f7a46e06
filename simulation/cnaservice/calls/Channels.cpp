// Actions and settings for channels, profiles, link configurations and personalities.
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

// Enables channels of a certain type, or disables channels. A port also has a node "ChannelManagement", but only the
// node of the controller has this action.
const Action mode(
    "ChannelManagement", "ConfigureChannelManagement", {"State=Enabled|Disabled", "[Type]"},
    [](Node& management, const Arguments& arguments) -> CallResult {
        const bool enable = arguments[0] == "Enabled", hasType = arguments[1].has_value();
        const bool belongsToPort = management.parent() != &getController(management);
        if (belongsToPort || enable != hasType)  // only a call that enables channels needs a type
            return INVALID_VALUE;
        constexpr char CHANGED_ITEM[] = "channel mode";  // see CallResult::text
        return {configureChannelMode(getController(management), arguments[1].value_or("N/A")), CHANGED_ITEM};
    });

const Setting channelLinkState(CHANNEL, "LogicalLinkState", "Enabled|Disabled");
const Setting channelVlanId(CHANNEL, "LPVID", "0..4094");
const Setting type(CHANNEL, "Type", "NIC|FCoE|iSCSI");

const Action configureBandwidthAction(CHANNEL, "ConfigureQoS", {"Minimum", "Maximum"},
                                      [](Node& channel, const Arguments& arguments) -> CallResult {
                                          return {configureBandwidth(channel, {parseNumberOrThrow(arguments[0]),
                                                                               parseNumberOrThrow(arguments[1])}),
                                                  "channel bandwidth"};
                                      });

// ---- Profiles. Clients can only change the configured profile, not the active one.

// Refuses the call if the port does not belong to the configured profile.
void throwUnlessInConfiguredProfile(const Node& port)
{
    if (port.parent()->name() != CONFIGURED)
        throw CallResult(READ_ONLY);
}

const Setting id(CONFIGURED, "ProfileId", ANY_TEXT, [](Node& profile, const std::string& text) -> CallResult {
    const uint32_t newId = parseNumberOrThrow(text);
    if (newId == profile.number("ProfileId"))
        return DONE;  // selecting the profile again would reset the protocols of the functions
    return setProfileId(getController(profile), newId);
});

const Setting portChannelMode("Port", "MCType", ANY_TEXT, [](Node& port, const std::string& text) -> CallResult {
    throwUnlessInConfiguredProfile(port);
    return setChannelModeInProfile(port, text);
});

const Setting protocol("Function", "Protocol", ANY_TEXT, [](Node& function, const std::string& text) -> CallResult {
    throwUnlessInConfiguredProfile(*function.parent());
    return setProtocolInProfile(function, text);
});

const Setting functionSriovState("Function", "SRIOVState", "Enabled|Disabled",
                                 [](Node& function, const std::string& text) -> CallResult {
                                     throwUnlessInConfiguredProfile(*function.parent());
                                     function.set("SRIOVState", text);
                                     return DONE;
                                 });

const Action selectProfile(PROFILES, "SetProfileId", {"Id"},
                           [](Node& profiles, const Arguments& arguments) -> CallResult {
                               return setProfileId(getController(profiles), parseNumberOrThrow(arguments[0]));
                           });

const Action assignProtocols(PROFILES, "SetPortProtocols",
                             {"[Port0]", "[Port1]", "[Port2]", "[Port3]", "[Port4]", "[Port5]"},
                             [](Node& profiles, const Arguments& arguments) -> CallResult {
                                 std::vector<std::string> ports;
                                 for (const Argument& argument : arguments)
                                     ports.push_back(argument.value_or(""));
                                 return setPortProtocols(getController(profiles), ports);
                             });

// Clients first change the settings of the configured profile with other calls, and then run this action. These calls
// have already stored the new settings, so only the property "RebootRequired" must be updated.
const Action saveProfile(PROFILES, "SaveProfile", {}, [](Node& profiles, const Arguments&) -> CallResult {
    updateRebootRequiredFlag(getController(profiles));
    return DONE;
});

const Action restoreFactoryProfileAction(PROFILES, "SetFactoryDefaults", {},
                                         [](Node& profiles, const Arguments&) -> CallResult {
                                             restoreFactoryProfile(getController(profiles));
                                             return DONE;
                                         });

const Action setMaxFunctionNumberAction(CONFIGURED, "SetMaxFunctionNumber", {"[Number]"},
                                        [](Node& profile, const Arguments& arguments) -> CallResult {
                                            const auto number = arguments[0]
                                                                    ? std::optional(parseNumberOrThrow(arguments[0]))
                                                                    : std::nullopt;
                                            return setFunctionNumberLimit(getController(profile), number);
                                        });

// A text that clients can set for a controller ("Bandcore"). What "FFV" stands for is not known.
const Setting ffvName("Bandcore", "FFVName");

// ---- Link configurations and personalities

const Action selectLinkConfig(LINKS, "SetLinkConfigID", {"Id"},
                              [](Node& configs, const Arguments& arguments) -> CallResult {
                                  return selectLinkConfigOrDefault(getController(configs),
                                                                   parseNumberOrThrow(arguments[0]));
                              });

// Selects the link configuration with which the adapter was delivered. The adapter ignores the id that clients pass.
const Action selectFactoryLinkConfig(LINKS, "SetLinkConfigFactoryDefaults", {"[Id]"},
                                     [](Node& configs, const Arguments&) -> CallResult {
                                         return selectLinkConfigOrDefault(getController(configs), std::nullopt);
                                     });

const Action setPersonalityAction("Personality", "SetPersonality", {"Name"},
                                  [](Node& node, const Arguments& arguments) -> CallResult {
                                      return setPersonality(getController(node), *arguments[0]);
                                  });

}  // namespace
}  // namespace service
