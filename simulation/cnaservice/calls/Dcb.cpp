// Data centre bridging. After each change the port negotiates anew.
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char LLDP[] = "LocalConfiguration", PFC[] = "AdministratorPFCSetting", GROUPS[] = "AdministratorPGSetting",
               APPLICATIONS[] = "AdministratorTLVSetting", QCN[] = "AdministratorQCNSetting";
constexpr char ON_OFF[] = "enabled|disabled";

Node& portOf(const Node& node)
{
    return node.ancestor("PortDiscoveryAndConfiguration");
}

template <const char* NAME>
CallResult negotiated(Node& owner, const std::string& text)
{
    owner.set(NAME, text);
    negotiateDcb(portOf(owner));
    return DONE;
}

// ---- LLDP and DCBX

const Setting lldp[] = {{LLDP, "TxState", ON_OFF},
                        {LLDP, "RxState", ON_OFF},
                        {LLDP, "PortDescriptionTLV", ON_OFF},
                        {LLDP, "SystemDescriptionTLV", ON_OFF},
                        {LLDP, "SystemNameTLV", ON_OFF},
                        {LLDP, "SystemCapabilitiesTLV", ON_OFF}};

constexpr char STATE[] = "DCBXState";
const Setting state("DCBXPortVars", STATE, ON_OFF, negotiated<STATE>);
const Setting mode("DCBXPortVars", "DCBXMode", "CEE|CIN");

// ---- The flags that each feature has

constexpr char ENABLED[] = "Enabled", ADVERTISE[] = "Advertise", WILLING[] = "Willing";

struct Flags {
    Flags(const char* type)
        : enabled(type, ENABLED, "yes|no", negotiated<ENABLED>),
          advertise(type, ADVERTISE, "yes|no", negotiated<ADVERTISE>),
          willing(type, WILLING, "yes|no", negotiated<WILLING>)
    {
    }

    Setting enabled, advertise, willing;
};
const Flags flags[] = {PFC, GROUPS, APPLICATIONS, QCN};

// ---- Priorities

const Setting paused(PFC, "PriorityBitMap", "0..0xff", [](Node& setting, const std::string& text) -> CallResult {
    setting.setHex("PriorityBitMap", parseSlotNumber(text));
    negotiateDcb(portOf(setting));
    return DONE;
});

const Action configure("PG", "ConfigurePGSettings", {"Priorities=0..0xff", "Bandwidth=0..100"},
                       [](Node& group, const Slots& slots) -> CallResult {
                           if (group.parent()->name() != GROUPS)
                               return READ_ONLY;
                           PriorityGroups groups = priorityGroupsOf(*group.parent());
                           groups.priorities.at(group.instance()) = parseSlotNumber(slots[0]);
                           groups.bandwidths.at(group.instance()) = parseSlotNumber(slots[1]);
                           return configurePriorityGroups(portOf(group), groups);
                       });

const Setting unlimited(GROUPS, "PG15PriorityMembership", "0..0xff",
                        [](Node& setting, const std::string& text) -> CallResult {
                            PriorityGroups groups = priorityGroupsOf(setting);
                            groups.unlimited = parseSlotNumber(text);
                            return configurePriorityGroups(portOf(setting), groups);
                        });

// ---- Applications. The adapter knows its own OUI.

const Action add(APPLICATIONS, "AddApplicationTLV", {"Selector", "Protocol", "Priorities", "[OUI=0..0xffffff]"},
                 [](Node& setting, const Slots& slots) -> CallResult {
                     return addApplication(portOf(setting), parseSlotNumber(slots[0]), parseSlotNumber(slots[1]),
                                           parseSlotNumber(slots[2]));
                 });

const Action remove(APPLICATIONS, "DeleteApplicationTLV", {"Index"},
                    [](Node& setting, const Slots& slots) -> CallResult {
                        return removeApplication(portOf(setting), parseSlotNumber(slots[0]));
                    });

}  // namespace
}  // namespace service
