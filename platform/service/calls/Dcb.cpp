// Data centre bridging. After each change the port negotiates anew.
#include "platform/service/calls/Handlers.h"

namespace service {
namespace {

constexpr char LLDP[] = "LocalConfiguration", PFC[] = "AdministratorPFCSetting", GROUPS[] = "AdministratorPGSetting",
               APPLICATIONS[] = "AdministratorTLVSetting", QCN[] = "AdministratorQCNSetting";
constexpr char ON_OFF[] = "enabled|disabled";

Node& portOf(const Node& node)
{
    return node.above("PortDiscoveryAndConfiguration");
}

template <const char* NAME>
Answer negotiated(Node& owner, const std::string& text)
{
    owner.set(NAME, text);
    negotiate(portOf(owner));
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

const Setting paused(PFC, "PriorityBitMap", "0..0xff", [](Node& setting, const std::string& text) -> Answer {
    setting.setHex("PriorityBitMap", numberIn(text));
    negotiate(portOf(setting));
    return DONE;
});

const Action configure("PG", "ConfigurePGSettings", {"Priorities=0..0xff", "Bandwidth=0..100"},
                       [](Node& group, const Slots& slots) -> Answer {
                           if (group.parent()->name() != GROUPS)
                               return READ_ONLY;
                           PriorityGroups groups = groupsOf(*group.parent());
                           groups.priorities.at(group.instance()) = numberIn(slots[0]);
                           groups.bandwidths.at(group.instance()) = numberIn(slots[1]);
                           return configureGroups(portOf(group), groups);
                       });

const Setting unlimited(GROUPS, "PG15PriorityMembership", "0..0xff",
                        [](Node& setting, const std::string& text) -> Answer {
                            PriorityGroups groups = groupsOf(setting);
                            groups.unlimited = numberIn(text);
                            return configureGroups(portOf(setting), groups);
                        });

// ---- Applications. The adapter knows its own OUI.

const Action add(APPLICATIONS, "AddApplicationTLV", {"Selector", "Protocol", "Priorities", "[OUI=0..0xffffff]"},
                 [](Node& setting, const Slots& slots) -> Answer {
                     return addApplication(portOf(setting), numberIn(slots[0]), numberIn(slots[1]), numberIn(slots[2]));
                 });

const Action remove(APPLICATIONS, "DeleteApplicationTLV", {"Index"}, [](Node& setting, const Slots& slots) -> Answer {
    return deleteApplication(portOf(setting), numberIn(slots[0]));
});

}  // namespace
}  // namespace service
