// Actions and settings for Data Center Bridging (DCB). After most changes, the port negotiates with its link partner
// again.
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char LLDP[] = "LocalConfiguration", PFC[] = "AdministratorPFCSetting", GROUPS[] = "AdministratorPGSetting",
               APPLICATIONS[] = "AdministratorTLVSetting", QCN[] = "AdministratorQCNSetting";
constexpr char ON_OFF[] = "enabled|disabled";

// Climbs from the given node to its port, because the DCB functions take the port, while clients
// address nodes that lie below it.
Node& getPort(const Node& node)
{
    return node.ancestor("PortDiscoveryAndConfiguration");
}

// Stores a new value of the property NAME. Then the port negotiates with its link partner again.
template <const char* NAME>
CallResult setPropertyAndNegotiateDcb(Node& owner, const std::string& text)
{
    // The value must be stored first: negotiateDcb() receives only the port, so it can find the
    // new value only in the tree. Setting::write() does not store anything when a handler exists,
    // which makes this line the only place where the value is saved.
    owner.set(NAME, text);
    negotiateDcb(getPort(owner));
    return DONE;
}

// ---- LLDP and DCBX

const Setting lldpSettings[] = {{LLDP, "TxState", ON_OFF},
                                {LLDP, "RxState", ON_OFF},
                                {LLDP, "PortDescriptionTLV", ON_OFF},
                                {LLDP, "SystemDescriptionTLV", ON_OFF},
                                {LLDP, "SystemNameTLV", ON_OFF},
                                {LLDP, "SystemCapabilitiesTLV", ON_OFF}};

// A template argument of pointer type cannot be a string literal, so each property name that is
// passed to setPropertyAndNegotiateDcb() needs its own named array.
constexpr char STATE[] = "DCBXState";
const Setting state("DCBXPortVars", STATE, ON_OFF, setPropertyAndNegotiateDcb<STATE>);
// There is no handler here, so a new mode is only stored and does not start a negotiation by
// itself.
const Setting mode("DCBXPortVars", "DCBXMode", "CEE|CIN");

// ---- Settings that all DCB features have

constexpr char ENABLED[] = "Enabled", ADVERTISE[] = "Advertise", WILLING[] = "Willing";

// Registers the three settings for one type of feature node. Each Setting registers its own
// address, so these objects must stay where they were constructed and must not be copied or moved.
struct FeatureSettings {
    // The constructor is not explicit, so that the array below can be initialized with just the
    // type names.
    FeatureSettings(const char* type)
        : enabled(type, ENABLED, "yes|no", setPropertyAndNegotiateDcb<ENABLED>),
          advertise(type, ADVERTISE, "yes|no", setPropertyAndNegotiateDcb<ADVERTISE>),
          willing(type, WILLING, "yes|no", setPropertyAndNegotiateDcb<WILLING>)
    {
    }

    Setting enabled, advertise, willing;
};
const FeatureSettings featureSettings[] = {PFC, GROUPS, APPLICATIONS, QCN};

// ---- Priorities

const Setting pfcPriorities(PFC, "PriorityBitMap", "0..0xff", [](Node& setting, const std::string& text) -> CallResult {
    // Passes the number instead of the client's text, so "24" and "0x18" have the same effect.
    // Setting::write() has already checked the range.
    setting.setHex("PriorityBitMap", parseNumberOrThrow(text));
    negotiateDcb(getPort(setting));
    return DONE;
});

const Action configurePriorityGroup("PG", "ConfigurePGSettings", {"Priorities=0..0xff", "Bandwidth=0..100"},
                                    [](Node& group, const Arguments& arguments) -> CallResult {
                                        // Actions are registered by node type only, so groups
                                        // under other parents reach this handler too. The name of
                                        // the parent tells them apart.
                                        if (group.parent()->name() != GROUPS)
                                            return READ_ONLY;  // this is a group of the operational settings
                                        // A client changes one group per call, but
                                        // configurePriorityGroups() takes the complete set. So the
                                        // current groups are read, the two values of this group
                                        // are replaced, and everything is passed on. If an
                                        // argument is no number, the exception leaves the handler
                                        // before anything is configured.
                                        PriorityGroups groups = readPriorityGroups(*group.parent());
                                        groups.priorities.at(group.instance()) = parseNumberOrThrow(arguments[0]);
                                        groups.bandwidths.at(group.instance()) = parseNumberOrThrow(arguments[1]);
                                        return configurePriorityGroups(getPort(group), groups);
                                    });

// Group 15 has no bandwidth limit.
const Setting group15Priorities(GROUPS, "PG15PriorityMembership", "0..0xff",
                                [](Node& setting, const std::string& text) -> CallResult {
                                    // Here the node is the parent of the groups itself, so it is
                                    // passed directly, unlike in ConfigurePGSettings, whose node
                                    // is a single group.
                                    PriorityGroups groups = readPriorityGroups(setting);
                                    groups.prioritiesOfGroup15 = parseNumberOrThrow(text);
                                    return configurePriorityGroups(getPort(setting), groups);
                                });

// ---- Applications. The adapter ignores the argument OUI, and uses its own OUI.

const Action addApplicationAction(APPLICATIONS, "AddApplicationTLV",
                                  {"Selector", "Protocol", "Priorities", "[OUI=0..0xffffff]"},
                                  [](Node& setting, const Arguments& arguments) -> CallResult {
                                      // Action::run() still checks the ignored OUI: 0x1000000
                                      // fails with OUT_OF_RANGE before this handler is called. The
                                      // other three arguments have no allowed values there and
                                      // only need to be 32-bit numbers.
                                      return addApplicationPriority(getPort(setting), parseNumberOrThrow(arguments[0]),
                                                                    parseNumberOrThrow(arguments[1]),
                                                                    parseNumberOrThrow(arguments[2]));
                                  });

const Action removeApplicationAction(APPLICATIONS, "DeleteApplicationTLV", {"Index"},
                                     [](Node& setting, const Arguments& arguments) -> CallResult {
                                         // The index is passed on as a number, and no child node
                                         // is looked up here, so removeApplicationPriority()
                                         // decides what happens if no entry has this index.
                                         return removeApplicationPriority(getPort(setting),
                                                                          parseNumberOrThrow(arguments[0]));
                                     });

}  // namespace
}  // namespace service
