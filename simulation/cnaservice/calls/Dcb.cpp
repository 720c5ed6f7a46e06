// Calls for Data Center Bridging (DCB). Each change of a setting starts a new negotiation with the link partner.
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char LLDP[] = "LocalConfiguration", PFC[] = "AdministratorPFCSetting", GROUPS[] = "AdministratorPGSetting",
               APPLICATIONS[] = "AdministratorTLVSetting", QCN[] = "AdministratorQCNSetting";
constexpr char ON_OFF[] = "enabled|disabled";

Node& getPort(const Node& node)
{
    return node.ancestor("PortDiscoveryAndConfiguration");
}

template <const char* NAME>
CallResult setAndNegotiate(Node& owner, const std::string& text)
{
    owner.set(NAME, text);
    negotiateDcb(getPort(owner));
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
const Setting state("DCBXPortVars", STATE, ON_OFF, setAndNegotiate<STATE>);
const Setting mode("DCBXPortVars", "DCBXMode", "CEE|CIN");

// ---- Flags that each feature has

constexpr char ENABLED[] = "Enabled", ADVERTISE[] = "Advertise", WILLING[] = "Willing";

struct Flags {
    Flags(const char* type)
        : enabled(type, ENABLED, "yes|no", setAndNegotiate<ENABLED>),
          advertise(type, ADVERTISE, "yes|no", setAndNegotiate<ADVERTISE>),
          willing(type, WILLING, "yes|no", setAndNegotiate<WILLING>)
    {
    }

    Setting enabled, advertise, willing;
};
const Flags flags[] = {PFC, GROUPS, APPLICATIONS, QCN};

// ---- Priorities

const Setting pfcPriorities(PFC, "PriorityBitMap", "0..0xff", [](Node& setting, const std::string& text) -> CallResult {
    setting.setHex("PriorityBitMap", parseSlotNumber(text));
    negotiateDcb(getPort(setting));
    return DONE;
});

const Action configure("PG", "ConfigurePGSettings", {"Priorities=0..0xff", "Bandwidth=0..100"},
                       [](Node& group, const Slots& slots) -> CallResult {
                           if (group.parent()->name() != GROUPS)
                               return READ_ONLY;
                           PriorityGroups groups = readPriorityGroups(*group.parent());
                           groups.priorities.at(group.instance()) = parseSlotNumber(slots[0]);
                           groups.bandwidths.at(group.instance()) = parseSlotNumber(slots[1]);
                           return configurePriorityGroups(getPort(group), groups);
                       });

const Setting unlimited(GROUPS, "PG15PriorityMembership", "0..0xff",
                        [](Node& setting, const std::string& text) -> CallResult {
                            PriorityGroups groups = readPriorityGroups(setting);
                            groups.unlimited = parseSlotNumber(text);
                            return configurePriorityGroups(getPort(setting), groups);
                        });

// ---- Applications. The parameter OUI is ignored, because the adapter has its own.

const Action add(APPLICATIONS, "AddApplicationTLV", {"Selector", "Protocol", "Priorities", "[OUI=0..0xffffff]"},
                 [](Node& setting, const Slots& slots) -> CallResult {
                     return addApplication(getPort(setting), parseSlotNumber(slots[0]), parseSlotNumber(slots[1]),
                                           parseSlotNumber(slots[2]));
                 });

const Action remove(APPLICATIONS, "DeleteApplicationTLV", {"Index"},
                    [](Node& setting, const Slots& slots) -> CallResult {
                        return removeApplication(getPort(setting), parseSlotNumber(slots[0]));
                    });

}  // namespace
}  // namespace service
