#include "rmapi/cna/dcb/MalDcb.h"

#include "rmapi/cna/mal/MalActions.h"

// ---- The nodes and flags of a feature

namespace {

// The two nodes of a feature: one has the settings of the administrator, and the other the operational settings.
// status() returns a failure if a node is missing.
struct FeatureNodes {
    FeatureNodes(int32_t port, const char* feature, const char* adminName, const char* operationalName)
        : parent(MalNode(port) / "DCBX" / feature),
          admin(parent / adminName),
          operational(findNodeUnlessFailed(admin, operationalName))
    {
    }

    // Finds the node `name`. If the previous search failed, returns its result `earlier` instead. So the status of the
    // last node shows whether all nodes exist.
    MalNode findNodeUnlessFailed(const MalNode& earlier, const char* name) const
    {
        return earlier.status() ? earlier : parent / name;
    }
    RM_STATUS status() const { return operational.status(); }
    RM_STATUS copyTags(int32_t* adminTag, int32_t* operationalTag) const
    {
        if (status() == RM_STATUS_OK) {
            *adminTag = admin.tag();
            *operationalTag = operational.tag();
        }
        return status();
    }

    const MalNode parent, admin, operational;
};

}  // namespace

// Reads the flags that the administrator has set for a DCB feature. MEMBERS() lists the flags: the property "Advertise"
// is read into flags.Advertise, and so on.
static RM_STATUS readDcbFlags(const MalNode& node, MalDcbAdminFlags& flags)
{
    return readProperties(node, {{MAL_FLAGS, {MEMBERS(&flags, Advertise, Enabled, Willing)}}});
}

// Reads the flags that show the current state of a DCB feature.
static RM_STATUS readDcbFlags(const MalNode& node, MalDcbOperationalFlags& flags)
{
    return readProperties(node, {{MAL_FLAGS, {MEMBERS(&flags, OperationalMode, Error, Synced)}}});
}

template <typename Flags>
static RM_STATUS writeDcbFlags(const MalNode& admin, const Flags& flags)
{
    return writeFlagProperties(admin, MAL_YES_NO, {MEMBERS(&flags, Enabled, Advertise, Willing)});
}

// ---- LLDP and DCBX

static constexpr MalFlagWords ON_OFF = {"enabled", "disabled"};

static MalNode findLldpNode(int32_t port)
{
    return MalNode(port) / "LLDP" / "LocalConfiguration";
}

#define LLDP_ROWS(lldp) \
    MEMBERS(lldp, PortDescriptionTLV, RxState, SystemCapabilitiesTLV, SystemDescriptionTLV, SystemNameTLV, TxState)

RM_STATUS MAL_GetLldpProperties(int32_t port, MalLldpProps* lldp)
{
    return readProperties(findLldpNode(port), {{MAL_FLAGS, {LLDP_ROWS(lldp)}}});
}

RM_STATUS MAL_SetLldpProperties(int32_t port, const MalLldpProps* lldp)
{
    return writeFlagProperties(findLldpNode(port), ON_OFF, {LLDP_ROWS(lldp)});
}

static MalNode findDcbxNode(int32_t port)
{
    return MalNode(port) / "DCBX" / "DCBXPortVars";
}

RM_STATUS MAL_GetDcbxPortVars(int32_t port, MalDcbxPortVars* dcbx)
{
    // Each member receives the property that has the same name.
    return readProperties(findDcbxNode(port), {{MAL_INTEGERS, {MEMBERS(dcbx, MaxVersion, OperatingVersion)}},
                                               {MAL_FLAGS, {MEMBERS(dcbx, DCBXMode, DCBXState)}}});
}

RM_STATUS MAL_SetDcbxPortVars(int32_t port, const MalDcbxPortVars* dcbx)
{
    const MalNode node = findDcbxNode(port);
    if (const RM_STATUS failed = writeFlagProperties(node, {"CEE", "CIN"}, {MEMBERS(dcbx, DCBXMode)}))
        return failed;
    return writeFlagProperties(node, ON_OFF, {MEMBERS(dcbx, DCBXState)});
}

// ---- Priority flow control (PFC)

static FeatureNodes findPfcNodes(int32_t port)
{
    return {port, "PFC", "AdministratorPFCSetting", "OperationalPFCSettings"};
}

// Finds the tags of the two nodes that contain the settings for priority flow control (PFC).
RM_STATUS MAL_GetTags_PFC(int32_t port, int32_t* admin, int32_t* operational)
{
    return findPfcNodes(port).copyTags(admin, operational);
}

template <typename Values>
static RM_STATUS readFlowControl(const MalNode& node, Values& values)
{
    const RM_STATUS status = readProperties(node, {{MAL_HEX, {MEMBERS(&values, PriorityBitMap)}}});
    return status ? status : readDcbFlags(node, values.flags);
}

RM_STATUS MAL_GetPfcProperties(int32_t port, MalPriorityFlowProps* pfc)
{
    pfc->operational.PriorityBitMap = -1;  // if the call fails, callers see by this value that nothing has been read
    const FeatureNodes nodes = findPfcNodes(port);
    if (const RM_STATUS failed = nodes.status() ? nodes.status() : readFlowControl(nodes.admin, pfc->admin))
        return failed;
    return readFlowControl(nodes.operational, pfc->operational);
}

RM_STATUS MAL_SetPfcProperties(int32_t port, const MalPriorityFlowProps* pfc)
{
    const FeatureNodes nodes = findPfcNodes(port);
    if (nodes.status())
        return nodes.status();
    if (pfc->admin.PriorityBitMap != MAL_UNCHANGED)
        if (const RM_STATUS failed = nodes.admin.set("PriorityBitMap", formatHexWithPrefix(pfc->admin.PriorityBitMap)))
            return failed;
    return writeDcbFlags(nodes.admin, pfc->admin.flags);
}

// ---- Priority groups

static constexpr char GROUP[] = "PG", UNLIMITED_GROUP[] = "PG15PriorityMembership";

static FeatureNodes findPriorityGroupNodes(int32_t port)
{
    return {port, "PriorityGroups", "AdministratorPGSetting", "OperationalPGSettings"};
}

RM_STATUS MAL_GetTags_PGSettings(int32_t port, int32_t* admin, int32_t* operational)
{
    return findPriorityGroupNodes(port).copyTags(admin, operational);
}

// Returns how many groups the port supports, or `defaultCount` if this cannot be read. If the service returns 0, the
// port supports all eight groups.
static int32_t readPriorityGroupCountOrDefault(const MalNode& setting, int32_t defaultCount)
{
    int32_t count = 0;
    if (readProperties(setting, {{MAL_INTEGERS, {{"NumPGSupported", count}}}}))
        return defaultCount;
    return count ? count : int32_t{MAL_PRIORITY_GROUPS};
}

template <typename Flags>
static RM_STATUS readDcbFlagsAndPriorityGroups(const MalNode& setting, MalPgSettings<Flags>& values)
{
    RM_STATUS status = readDcbFlags(setting, values.flags);
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_PRIORITY_GROUPS; ++i)
        status = readProperties(setting.findChildByNumber(GROUP, i),
                                {{MAL_INTEGERS, {MEMBERS(&values.groups[i], Bandwidth)}},
                                 {MAL_HEX, {MEMBERS(&values.groups[i], PriorityMembership)}}});
    return status;
}

// Reads the priorities of group 15, which has no bandwidth limit. If the port does not have this group, `priorities` is
// 0 and the function returns RM_STATUS_OK.
static RM_STATUS readGroup15Priorities(const MalNode& setting, int32_t& priorities)
{
    const MalNode property = setting.find(UNLIMITED_GROUP, MAL_PROPERTY);
    char text[MAL_TEXT_SIZE] = "";
    const RM_STATUS status =
        property.status() ? RM_STATUS_OK : MAL_get_property_val(setting.tag(), property.tag(), text, sizeof text);
    priorities = int32_t(strtoul(text, nullptr, 16));
    return status;
}

// Reads the settings of all priority groups (PG) of a port.
RM_STATUS MAL_GetPGProperties(int32_t port, MalPgProps* groups)
{
    const FeatureNodes nodes = findPriorityGroupNodes(port);
    if (nodes.status())
        return nodes.status();
    // If the number of groups cannot be read, callers receive 0 (unknown) for the operational settings, and 8 (all
    // groups) for the settings of the administrator.
    groups->operational.NumPGSupported = readPriorityGroupCountOrDefault(nodes.operational, /* defaultCount */ 0);
    groups->admin.NumPGSupported = readPriorityGroupCountOrDefault(nodes.admin, /* defaultCount */ MAL_PRIORITY_GROUPS);
    if (const RM_STATUS failed = readDcbFlagsAndPriorityGroups(nodes.admin, groups->admin))
        return failed;
    if (const RM_STATUS failed = readDcbFlagsAndPriorityGroups(nodes.operational, groups->operational))
        return failed;
    const RM_STATUS operationalStatus =
        readGroup15Priorities(nodes.operational, groups->operational.PG15PriorityMembership);
    const RM_STATUS adminStatus = readGroup15Priorities(nodes.admin, groups->admin.PG15PriorityMembership);
    return adminStatus ? adminStatus : operationalStatus;
}

RM_STATUS MAL_SetPGProperties(int32_t port, const MalPgAdminProps* groups)
{
    const FeatureNodes nodes = findPriorityGroupNodes(port);
    return nodes.status() ? nodes.status() : writeDcbFlags(nodes.admin, groups->flags);
}

// If `value` is MAL_UNCHANGED, replaces it by the present value of the property.
static RM_STATUS replaceUnchangedByCurrentValue(const MalNode& group, MalPropertyKind kind, const char* property,
                                                int32_t& value)
{
    if (value != MAL_UNCHANGED)
        return RM_STATUS_OK;
    value = 0;
    return readProperties(group, {{kind, {{property, value}}}});
}

// Writes the priorities and the bandwidth of a group. The service always sets both values, so a value that must not
// change is read and sent again.
static RM_STATUS writePriorityGroup(const MalNode& group, MalPgEntry entry)
{
    if (const RM_STATUS failed =
            replaceUnchangedByCurrentValue(group, MAL_HEX, "PriorityMembership", entry.PriorityMembership))
        return failed;
    if (const RM_STATUS failed = replaceUnchangedByCurrentValue(group, MAL_INTEGERS, "Bandwidth", entry.Bandwidth))
        return failed;
    return MalAction(group, "ConfigurePGSettings")
        .run({formatHexWithPrefix(entry.PriorityMembership), entry.Bandwidth});
}

// Writes the priorities and the bandwidths of all groups.
RM_STATUS MAL_SetPGPriorities(int32_t port, const MalPgAdminProps* groups)
{
    const FeatureNodes nodes = findPriorityGroupNodes(port);
    RM_STATUS status = nodes.status();
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_PRIORITY_GROUPS; ++i)
        status = writePriorityGroup(nodes.admin.findChildByNumber(GROUP, i), groups->groups[i]);
    if (status || groups->PG15PriorityMembership == MAL_UNCHANGED)
        return status;
    const MalNode property = nodes.admin.find(UNLIMITED_GROUP, MAL_PROPERTY);
    const bool hasGroup15 = property.status() == RM_STATUS_OK, needsGroup15 = groups->PG15PriorityMembership != 0;
    if (!hasGroup15 && !needsGroup15)
        return RM_STATUS_OK;
    // If group 15 is missing, set() returns the failure of find(). The service expects a decimal number, although it
    // returns a hexadecimal one.
    return nodes.admin.set(property, std::to_string(groups->PG15PriorityMembership));
}

RM_STATUS MAL_SetPGBandwidths(int32_t port, const MalPgAdminProps* groups)
{
    return MAL_SetPGPriorities(port, groups);  // writes the bandwidths, too
}

// ---- Congestion notification

namespace {
struct QcnNodes : FeatureNodes {
    explicit QcnNodes(int32_t port)
        : FeatureNodes(port, "QCN", "AdministratorQCNSetting", "OperationalQCNSettings"),
          peer(findNodeUnlessFailed(operational, "PeerQCNSetting"))
    {
    }

    // Returns a failure if the node `admin`, `operational` or `peer` is missing. It is sufficient to check `peer`: if
    // an earlier node is missing, findNodeUnlessFailed() has copied the failure to `peer`.
    RM_STATUS status() const { return peer.status(); }

    const MalNode peer;
};
}  // namespace

RM_STATUS MAL_GetTags_QCN(int32_t port, int32_t* admin, int32_t* operational, int32_t* peer)
{
    const QcnNodes nodes(port);
    if (nodes.status())
        return nodes.status();
    *peer = nodes.peer.tag();
    return nodes.copyTags(admin, operational);
}

RM_STATUS MAL_GetQCNProperties(int32_t port, MalQcnProps* qcn)
{
    const QcnNodes nodes(port);
    if (nodes.status())
        return nodes.status();
    if (const RM_STATUS failed =
            readProperties(nodes.admin, {{MAL_HEX, {MEMBERS(&qcn->admin, CNPVBitMap)}},
                                         {MAL_FLAGS, {MEMBERS(&qcn->admin, Advertise, Enabled, Willing)}}}))
        return failed;
    if (const RM_STATUS failed = readProperties(
            nodes.operational, {{MAL_HEX, {MEMBERS(&qcn->operational, CNPVBitMap, ReadyBitMap)}},
                                {MAL_FLAGS, {MEMBERS(&qcn->operational, Error, OperationalMode, Synced)}}}))
        return failed;
    return readProperties(nodes.peer, {{MAL_HEX, {MEMBERS(&qcn->peer, CNPVBitMap, ReadyBitMap)}},
                                       {MAL_FLAGS, {MEMBERS(&qcn->peer, Error, Advertise, Enabled, Willing)}}});
}

RM_STATUS MAL_SetQCNProperties(int32_t port, const MalQcnProps* qcn)
{
    const QcnNodes nodes(port);
    return nodes.status() ? nodes.status() : writeDcbFlags(nodes.admin, qcn->admin);
}

// ---- Applications

static constexpr char APPLICATION[] = "ApplicationTLV", CONFIGURED_APPLICATIONS[] = "AdministratorTLVSetting";

static MalNode findDcbApplicationsNode(int32_t port)
{
    return MalNode(port) / "DCBX" / "ApplicationTLVGroups";
}

template <typename Values>
static RM_STATUS readDcbFlagsAndApplications(const MalNode& setting, Values& values)
{
    RM_STATUS status = readDcbFlags(setting, values.flags);
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_MAX_APP_TLVS; ++i) {
        const MalNode node = setting.findChildByNumber(APPLICATION, i);
        if (node.status())
            break;  // the port has no further applications
        status = readProperties(
            node, {{MAL_HEX, {MEMBERS(&values.entries[i], OUI, PriorityBitMap, ProtocolID, ProtocolSelector)}}});
    }
    return status;
}

RM_STATUS MAL_GetAppTlvProperties(int32_t port, MalAppTlvProps* applications)
{
    const MalNode node = findDcbApplicationsNode(port);
    if (const RM_STATUS failed = readDcbFlagsAndApplications(node / CONFIGURED_APPLICATIONS, applications->admin))
        return failed;
    return readDcbFlagsAndApplications(node / "OperationalTLVSettings", applications->operational);
}

// Writes only the flags for the applications, and not the applications.
RM_STATUS MAL_SetAppTlvProperties(int32_t port, const MalAppTlvProps* applications)
{
    return writeFlagProperties(findDcbApplicationsNode(port) / CONFIGURED_APPLICATIONS, MAL_YES_NO,
                               {MEMBERS(&applications->admin.flags, Advertise, Enabled, Willing)});
}

RM_STATUS MAL_AddAppTlv(int32_t port, const MalAppTlvAdd* application)
{
    // The last parameter of the action is an OUI, which the library never sends.
    return MalAction(findDcbApplicationsNode(port) / CONFIGURED_APPLICATIONS, "AddApplicationTLV")
        .run({application->ProtocolSelector, application->ProtocolID, application->PriorityBitMap, omittedArgument()});
}

// Returns RM_STATUS_ERROR_MAL if the port still has an application. The function lists the child nodes, and does not
// search for "ApplicationTLV0", because this search could also fail for another reason.
static RM_STATUS checkNoDcbApplicationIsLeft(const MalNode& setting)
{
    std::vector<int32_t> tags;
    if (const RM_STATUS failed = setting.listChildTags(APPLICATION, tags))
        return failed;
    for (const int32_t tag : tags) {
        int32_t protocol = 0;
        if (const RM_STATUS failed = readProperties(MalNode(tag), {{MAL_HEX, {{"ProtocolID", protocol}}}}))
            return failed;
        const bool isUnusedEntry = protocol == 0;  // the node exists, but contains no application
        if (!isUnusedEntry)
            return RM_STATUS_ERROR_MAL;
    }
    return RM_STATUS_OK;
}

// Deletes all applications of a port.
RM_STATUS MAL_DelAppTlv(int32_t port)
{
    const MalNode setting = findDcbApplicationsNode(port) / CONFIGURED_APPLICATIONS;
    const MalAction remove(setting, "DeleteApplicationTLV");
    if (remove.status())
        return remove.status();
    // Begin with the last application, so that a deletion cannot change the indexes of the others.
    for (int32_t index = MAL_MAX_APP_TLVS - 1; index >= 0; --index)
        remove.run({index});  // ignore the status: not every index has an application
    return checkNoDcbApplicationIsLeft(setting);
}

RM_STATUS MAL_GetTlvProperties()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS MAL_SetTlvProperties()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
