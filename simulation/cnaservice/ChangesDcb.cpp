// Changes the settings of a port for Data Center Bridging (DCB), and simulates the negotiation with its link partner.
#include "simulation/cnaservice/Changes.h"

namespace service {

static constexpr char GROUPS[] = "DCBX/PriorityGroups/AdministratorPGSetting";
static constexpr char APPLICATIONS[] = "DCBX/ApplicationTLVGroups/AdministratorTLVSetting";
static constexpr char APPLICATION[] = "ApplicationTLV";
static constexpr uint32_t ALL_PRIORITIES = 0xFF;

// ---- Negotiation

namespace {
constexpr struct Feature {
    const char* node;
    const char *configured, *operational;  // children of this node that contain the settings
    // What the port takes over from its link partner: a property, child nodes of this type, or both.
    const char *property, *childType;
} FEATURES[] = {
    {"PFC", "AdministratorPFCSetting", "OperationalPFCSettings", "PriorityBitMap", ""},
    {"PriorityGroups", "AdministratorPGSetting", "OperationalPGSettings", "PG15PriorityMembership", "PG"},
    {"ApplicationTLVGroups", "AdministratorTLVSetting", "OperationalTLVSettings", "", APPLICATION},
    {"QCN", "AdministratorQCNSetting", "OperationalQCNSettings", "CNPVBitMap", ""},
};
}  // namespace

// Updates the operational settings of one DCB feature. `partner` contains the settings of the link partner for this
// feature. It is null if there is no link partner.
static void negotiateDcbFeature(Node& operational, const Node& configured, const Node* partner, const Feature& feature)
{
    const bool isEnabled = configured.flag("Enabled");
    const Node& source = partner && isEnabled && configured.flag("Willing") ? *partner : configured;
    operational.set("OperationalMode", isEnabled ? "yes" : "no");
    operational.set("Synced", partner && isEnabled && configured.flag("Advertise") ? "yes" : "no");
    // The service reports an error if the link partner uses a feature that is disabled on this port.
    operational.set("Error", partner && !isEnabled ? "yes" : "no");
    if (configured.hasProperty(feature.property))
        operational.setHex(feature.property, source.number(feature.property));

    // Existing children are updated and not replaced, because clients still use their tags.
    while (operational.childrenOfType(feature.childType).size() > source.childrenOfType(feature.childType).size())
        operational.remove(*operational.childrenOfType(feature.childType).back());
    for (const Node* child : source.childrenOfType(feature.childType))
        operational.findOrCreateNode(child->name()).copyPropertiesAndChildrenFrom(*child);
}

void negotiateDcb(Node& port)
{
    const Node* dcbx = port.find("DCBX");
    if (!dcbx)
        return;
    const bool isDcbxEnabled = dcbx->flag("DCBXPortVars/DCBXState");
    const Node* partner = isDcbxEnabled ? port.find(".LinkPartner") : nullptr;
    for (const Feature& feature : FEATURES)
        if (Node* node = dcbx->find(feature.node))
            negotiateDcbFeature(node->findOrCreateNode(feature.operational), node->at(feature.configured),
                                partner ? partner->find(feature.node) : nullptr, feature);
}

// ---- Priority groups

PriorityGroups readPriorityGroups(const Node& setting)
{
    PriorityGroups groups{.prioritiesOfGroup15 = uint32_t(setting.number("PG15PriorityMembership"))};
    for (const Node* group : setting.childrenOfType("PG")) {
        groups.priorities.at(group->instance()) = uint32_t(group->number("PriorityMembership"));
        groups.bandwidths.at(group->instance()) = uint32_t(group->number("Bandwidth"));
    }
    return groups;
}

static StatusCode checkPriorityGroups(const PriorityGroups& groups)
{
    uint32_t usedPriorities = groups.prioritiesOfGroup15;
    uint64_t sumOfBandwidths = 0;
    for (size_t i = 0; i < groups.priorities.size(); ++i) {
        if (usedPriorities & groups.priorities[i])
            return INVALID_VALUE;
        usedPriorities |= groups.priorities[i];
        sumOfBandwidths += groups.bandwidths[i];
    }
    return usedPriorities > ALL_PRIORITIES || sumOfBandwidths > 100 ? OUT_OF_RANGE : DONE;
}

StatusCode configurePriorityGroups(Node& port, const PriorityGroups& groups)
{
    Node& setting = port.at(GROUPS);
    const bool hasUnlimitedGroup = setting.hasProperty("PG15PriorityMembership");
    if (groups.prioritiesOfGroup15 && !hasUnlimitedGroup)
        return INVALID_VALUE;
    if (const StatusCode status = checkPriorityGroups(groups))
        return status;
    for (Node* group : setting.childrenOfType("PG")) {
        group->setHex("PriorityMembership", groups.priorities.at(group->instance()));
        group->setNumber("Bandwidth", groups.bandwidths.at(group->instance()));
    }
    if (hasUnlimitedGroup)
        setting.setHex("PG15PriorityMembership", groups.prioritiesOfGroup15);
    negotiateDcb(port);
    return DONE;
}

// ---- Applications

// An "application" is a protocol, for example FCoE. Its entry contains the priorities for the frames of this protocol.
StatusCode addApplicationPriority(Node& port, uint32_t selector, uint32_t protocol, uint32_t priorities)
{
    constexpr size_t MAX_APPLICATIONS = 15;
    constexpr uint32_t MAX_SELECTOR = 1, MAX_PROTOCOL = 0xFFFF;
    Node& setting = port.at(APPLICATIONS);
    if (selector > MAX_SELECTOR || protocol == 0 || protocol > MAX_PROTOCOL || priorities > ALL_PRIORITIES)
        return INVALID_VALUE;
    if (setting.childrenOfType(APPLICATION).size() == MAX_APPLICATIONS)
        return OUT_OF_RANGE;
    Node& application = setting.add(APPLICATION);
    application.copyDefaultValuesOfKind("application");  // see simulation/scenarios/converged_kinds.tree
    application.setHex("ProtocolSelector", selector);
    application.setHex("ProtocolID", protocol);
    application.setHex("PriorityBitMap", priorities);
    negotiateDcb(port);
    return DONE;
}

StatusCode removeApplicationPriority(Node& port, uint32_t index)
{
    Node& setting = port.at(APPLICATIONS);
    const std::vector<Node*>& applications = setting.childrenOfType(APPLICATION);
    if (index >= applications.size())
        return OUT_OF_RANGE;
    // The node names must remain consecutive. So each following application moves to the previous node, and the last
    // node is removed.
    for (size_t i = index; i + 1 < applications.size(); ++i)
        applications[i]->copyPropertiesAndChildrenFrom(*applications[i + 1]);
    setting.remove(*applications.back());
    negotiateDcb(port);
    return DONE;
}

}  // namespace service
