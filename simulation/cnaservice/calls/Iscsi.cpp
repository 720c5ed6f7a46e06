// Actions and settings for iSCSI initiators, and for their portals, targets and sessions.
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char INITIATOR[] = "LogicalHBA";

// The address is dereferenced without a check, so callers must make sure that it is present. An
// absent port, or one that is no number, throws a CallResult.
Portal parsePortal(const Argument& address, const Argument& port)
{
    return {*address, parseNumberOrThrow(port)};
}

// ---- The function and its initiator

const Setting iscsiBiosState("iSCSIPhysicalHBA", "iSCSIBIOSEnable", "yes|no");
const Setting name("InitiatoriSCSIName", "InitiatoriSCSIName");
const Setting alias("InitiatoriSCSIName", "InitiatorAlias");

// The same four settings exist for three types of nodes. The settings are members of the object
// and register their own addresses, so a LoginOptions object must not be copied or moved.
struct LoginOptions {
    explicit LoginOptions(const char* type)
        : settings{{type, "InitialR2T", "Yes|No"},
                   {type, "ImmediateData", "Yes|No"},
                   {type, "HeaderDigest", "None|CRC32C"},
                   {type, "DataDigest", "None|CRC32C"}}
    {
    }
    Setting settings[4];
};
const LoginOptions initiatorOptions("InitiatorLoginOptions"), portalOptions("SendTargetPortalLoginOptions"),
    targetOptions("TargetLoginOptions");

// An absent argument removes the name or the secret. So a client must always send all values that are to be kept.
const Action configureChapAction("Authentication", "ConfigureCHAP",
                                 {"Method", "[InitiatorName]", "[InitiatorSecret]", "[TargetName]", "[TargetSecret]"},
                                 [](Node& authentication, const Arguments& arguments) -> CallResult {
                                     // The method can be dereferenced because it is a required
                                     // parameter. For the other four, value_or() makes an absent
                                     // argument equal to an empty text.
                                     return configureChap(
                                         authentication,
                                         {*arguments[0], arguments[1].value_or(""), arguments[2].value_or(""),
                                          arguments[3].value_or(""), arguments[4].value_or("")});
                                 });

const Action deleteChap("Authentication", "DeleteCHAP", {}, [](Node& authentication, const Arguments&) -> CallResult {
    // Gives only the method, and leaves the names and secrets at their defaults.
    return configureChap(authentication, {"None"});
});

// ---- Discovery portals, from which the initiator requests the names of targets

const Action addSendTargetPortalAction("Discovery", "AddSendTargetPortal", {"Address", "Port"},
                                       [](Node& discovery, const Arguments& arguments) -> CallResult {
                                           // The client addresses the node "Discovery", but the
                                           // portal is added through the initiator above it.
                                           return addSendTargetPortal(discovery.ancestor(INITIATOR),
                                                                      parsePortal(arguments[0], arguments[1]));
                                       });

const Action deleteSendTargetPortal("Discovery", "DeleteSendTargetPortal", {"Instance"},
                                    [](Node& discovery, const Arguments& arguments) -> CallResult {
                                        // The lookup comes first and throws if the number is
                                        // unknown, so remove() always receives an existing child.
                                        discovery.remove(getChildOrThrow(discovery, "SendTargetPortal", arguments[0]));
                                        return DONE;
                                    });

CallResult runTargetDiscovery(Node& owner, const Arguments&)
{
    // Both discovery actions pass the whole initiator. So a call for a single portal does the same
    // as a refresh of the list.
    discoverTargets(owner.ancestor(INITIATOR));
    return DONE;
}
const Action discoverTargetsAction("SendTargetPortal", "DiscoverTargets", {}, runTargetDiscovery);
const Action refresh("Discovery", "RefreshAvailableTargets", {}, runTargetDiscovery);

// ---- Targets

CallResult addTargetAndReturnTag(Node& initiator, const Arguments& arguments)
{
    // The new target is looked up again by its name, because addTarget() returns only a result and
    // the client needs the tag. This must not happen after a failure, when there may be no such
    // target and findTarget() would have nothing to return.
    CallResult result = addTarget(initiator, *arguments[0], parsePortal(arguments[1], arguments[2]));
    if (result.code == DONE)
        result.value = findTarget(initiator, *arguments[0])->tag();
    return result;
}
const Action addTargetAction(INITIATOR, "AddTarget", {"Name", "Address", "Port", "Persistent=True|False"},
                             addTargetAndReturnTag);

const Action deleteTarget(INITIATOR, "DeleteTarget", {"Instance"},
                          [](Node& initiator, const Arguments& arguments) -> CallResult {
                              // The result of removeTarget() goes to the client, so a target can
                              // refuse its removal. A discovery portal, in contrast, is removed
                              // directly from the tree.
                              return removeTarget(getChildOrThrow(initiator, "Target", arguments[0]));
                          });

const Action addPortalToTarget("Target", "AddTargetPortal", {"Address", "Port"},
                               [](Node& target, const Arguments& arguments) -> CallResult {
                                   return addTargetPortal(target, parsePortal(arguments[0], arguments[1]));
                               });

// Without a handler, Setting::write() checks the range and stores the text: "3600" is accepted,
// and "3601" gives OUT_OF_RANGE.
const Setting targetTimeOut("Target", "ETO", "0..3600");

// ---- Sessions

CallResult logInToTarget(Node& target, const Arguments& arguments)
{
    const Argument &address = arguments[0], &port = arguments[1], &name = arguments[2];
    // Address and port must both be present or both be absent, so an address without a port is
    // invalid. The name is optional, but if the client sends one, it must be that of this target.
    if (address.has_value() != port.has_value() || (name && name != target.text("TargetISCSIName")))
        return INVALID_VALUE;
    // Without an address, login() receives no portal instead of an empty one. If there is an
    // address, the check above guarantees that the port is present too, and parsePortal() can read
    // both.
    return login(target, address ? std::optional(parsePortal(address, port)) : std::nullopt);
}
const Action loginAction("Target", "Login",
                         {"[Address]", "[Port]", "[Name]", "[Qualifier=0..65535]", "Boot=True|False"}, logInToTarget);

const Action logoutAction("Target", "Logout", {"Instance"}, [](Node& target, const Arguments& arguments) -> CallResult {
    // Sessions are searched only below this target, so the number of a session of another target
    // does not help the client: without a matching child here, the call fails with INVALID_VALUE.
    return logout(getChildOrThrow(target, "Session", arguments[0]));
});

const Action rescanLuns("Target", "RescanLUNs", {}, [](Node& target, const Arguments&) -> CallResult {
    // A target counts as logged in while it has at least one child of the type "Session".
    const bool isLoggedIn = !target.childrenOfType("Session").empty();
    return isLoggedIn ? DONE : FAILED;  // the target reports its LUNs only to an initiator that is logged in
});

// checkValue() compares texts exactly, so the case matters. This setting needs "true", while the
// argument "Boot" of the action "Login" needs "True".
const Setting sessionBootFlag("Session", "iSCSIBoot", "true|false");

}  // namespace
}  // namespace service
