// Calls for iSCSI initiators, and for their portals, targets and sessions.
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char INITIATOR[] = "LogicalHBA";

Portal parsePortal(const Slot& address, const Slot& port)
{
    return {*address, parseSlotNumber(port)};
}

// ---- The function and its initiator

const Setting bios("iSCSIPhysicalHBA", "iSCSIBIOSEnable", "yes|no");
const Setting name("InitiatoriSCSIName", "InitiatoriSCSIName");
const Setting alias("InitiatoriSCSIName", "InitiatorAlias");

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

// Names and secrets that are absent are cleared. A client must send again what it wants to keep.
const Action chap("Authentication", "ConfigureCHAP",
                  {"Method", "[InitiatorName]", "[InitiatorSecret]", "[TargetName]", "[TargetSecret]"},
                  [](Node& authentication, const Slots& slots) -> CallResult {
                      return configureChap(authentication, {*slots[0], slots[1].value_or(""), slots[2].value_or(""),
                                                            slots[3].value_or(""), slots[4].value_or("")});
                  });

const Action deleteChap("Authentication", "DeleteCHAP", {}, [](Node& authentication, const Slots&) -> CallResult {
    return configureChap(authentication, {"None"});
});

// ---- Portals for the discovery of targets

const Action addPortal("Discovery", "AddSendTargetPortal", {"Address", "Port"},
                       [](Node& discovery, const Slots& slots) -> CallResult {
                           return addSendTargetPortal(discovery.ancestor(INITIATOR), parsePortal(slots[0], slots[1]));
                       });

const Action deletePortal("Discovery", "DeleteSendTargetPortal", {"Instance"},
                          [](Node& discovery, const Slots& slots) -> CallResult {
                              discovery.remove(getChild(discovery, "SendTargetPortal", slots[0]));
                              return DONE;
                          });

CallResult searchTargets(Node& owner, const Slots&)
{
    discoverTargets(owner.ancestor(INITIATOR));
    return DONE;
}
const Action discover("SendTargetPortal", "DiscoverTargets", {}, searchTargets);
const Action refresh("Discovery", "RefreshAvailableTargets", {}, searchTargets);

// ---- Targets

CallResult addTargetAndReturnTag(Node& initiator, const Slots& slots)
{
    CallResult result = addTarget(initiator, *slots[0], parsePortal(slots[1], slots[2]));
    if (result.code == DONE)
        result.value = findTarget(initiator, *slots[0])->tag();
    return result;
}
const Action addTargetAction(INITIATOR, "AddTarget", {"Name", "Address", "Port", "Persistent=True|False"},
                             addTargetAndReturnTag);

const Action deleteTarget(INITIATOR, "DeleteTarget", {"Instance"},
                          [](Node& initiator, const Slots& slots) -> CallResult {
                              return removeTarget(getChild(initiator, "Target", slots[0]));
                          });

const Action addPortalToTarget("Target", "AddTargetPortal", {"Address", "Port"},
                               [](Node& target, const Slots& slots) -> CallResult {
                                   return addTargetPortal(target, parsePortal(slots[0], slots[1]));
                               });

const Setting timeOut("Target", "ETO", "0..3600");

// ---- Sessions

CallResult logInToTarget(Node& target, const Slots& slots)
{
    if (slots[0].has_value() != slots[1].has_value() || (slots[2] && slots[2] != target.text("TargetISCSIName")))
        return INVALID_VALUE;
    return login(target, slots[0] ? std::optional(parsePortal(slots[0], slots[1])) : std::nullopt);
}
const Action loginAction("Target", "Login",
                         {"[Address]", "[Port]", "[Name]", "[Qualifier=0..65535]", "Boot=True|False"}, logInToTarget);

const Action logoutAction("Target", "Logout", {"Instance"}, [](Node& target, const Slots& slots) -> CallResult {
    return logout(getChild(target, "Session", slots[0]));
});

const Action rescan("Target", "RescanLUNs", {}, [](Node& target, const Slots&) -> CallResult {
    return target.childrenOfType("Session").empty() ? FAILED : DONE;
});

const Setting boot("Session", "iSCSIBoot", "true|false");

}  // namespace
}  // namespace service
