#include "rmapi/cna/dcb/MalDcb.h"

#include "rmapi/cna/mal/MalActions.h"

// ---- The nodes and flags of a feature

namespace {

// Finds the nodes with the settings of a feature. status() returns a failure if one of them is missing: then no setting
// is read or written.
struct Settings {
    Settings(int32_t port, const char* feature, const char* adminName, const char* operationalName)
        : parent(MalNode(port) / "DCBX" / feature),
          admin(parent / adminName),
          operational(findAfter(admin, operationalName))
    {
    }

    // Finds a node, but only if the former node was found. Otherwise returns the former node with its failure.
    MalNode findAfter(const MalNode& former, const char* name) const
    {
        return former.status() ? former : parent / name;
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

static RM_STATUS readFlags(const MalNode& node, MalDcbAdminFlags& flags)
{
    return readGroup(node, {{MAL_FLAGS, {ROWS(&flags, Advertise, Enabled, Willing)}}});
}

static RM_STATUS readFlags(const MalNode& node, MalDcbOperationalFlags& flags)
{
    return readGroup(node, {{MAL_FLAGS, {ROWS(&flags, OperationalMode, Error, Synced)}}});
}

template <typename Flags>
static RM_STATUS writeAdminFlags(const MalNode& admin, const Flags& flags)
{
    return writeFlags(admin, MAL_YES_NO, {ROWS(&flags, Enabled, Advertise, Willing)});
}

// ---- LLDP and DCBX

static constexpr MalFlagWords ON_OFF = {"enabled", "disabled"};

static MalNode findLldpNode(int32_t port)
{
    return MalNode(port) / "LLDP" / "LocalConfiguration";
}

#define LLDP_ROWS(lldp) \
    ROWS(lldp, PortDescriptionTLV, RxState, SystemCapabilitiesTLV, SystemDescriptionTLV, SystemNameTLV, TxState)

RM_STATUS MAL_GetLldpProperties(int32_t port, MalLldpProps* lldp)
{
    return readGroup(findLldpNode(port), {{MAL_FLAGS, {LLDP_ROWS(lldp)}}});
}

RM_STATUS MAL_SetLldpProperties(int32_t port, const MalLldpProps* lldp)
{
    return writeFlags(findLldpNode(port), ON_OFF, {LLDP_ROWS(lldp)});
}

static MalNode findPortVarsNode(int32_t port)
{
    return MalNode(port) / "DCBX" / "DCBXPortVars";
}

RM_STATUS MAL_GetDcbxPortVars(int32_t port, MalDcbxPortVars* dcbx)
{
    return readGroup(findPortVarsNode(port), {{MAL_INTEGERS, {ROWS(dcbx, MaxVersion, OperatingVersion)}},
                                              {MAL_FLAGS, {ROWS(dcbx, DCBXMode, DCBXState)}}});
}

RM_STATUS MAL_SetDcbxPortVars(int32_t port, const MalDcbxPortVars* dcbx)
{
    const MalNode node = findPortVarsNode(port);
    if (const RM_STATUS failed = writeFlags(node, {"CEE", "CIN"}, {ROWS(dcbx, DCBXMode)}))
        return failed;
    return writeFlags(node, ON_OFF, {ROWS(dcbx, DCBXState)});
}

// ---- Priority flow control (PFC)

static Settings findPfcSettings(int32_t port)
{
    return {port, "PFC", "AdministratorPFCSetting", "OperationalPFCSettings"};
}

RM_STATUS MAL_GetTags_PFC(int32_t port, int32_t* admin, int32_t* operational)
{
    return findPfcSettings(port).copyTags(admin, operational);
}

template <typename Values>
static RM_STATUS readFlowControl(const MalNode& node, Values& values)
{
    const RM_STATUS status = readGroup(node, {{MAL_HEX, {ROWS(&values, PriorityBitMap)}}});
    return status ? status : readFlags(node, values.flags);
}

RM_STATUS MAL_GetPfcProperties(int32_t port, MalPriorityFlowProps* pfc)
{
    pfc->operational.PriorityBitMap = -1;
    const Settings settings = findPfcSettings(port);
    if (const RM_STATUS failed = settings.status() ? settings.status() : readFlowControl(settings.admin, pfc->admin))
        return failed;
    return readFlowControl(settings.operational, pfc->operational);
}

RM_STATUS MAL_SetPfcProperties(int32_t port, const MalPriorityFlowProps* pfc)
{
    const Settings settings = findPfcSettings(port);
    if (settings.status())
        return settings.status();
    if (pfc->admin.PriorityBitMap != MAL_UNCHANGED)
        if (const RM_STATUS failed = settings.admin.set("PriorityBitMap", malHexText(pfc->admin.PriorityBitMap)))
            return failed;
    return writeAdminFlags(settings.admin, pfc->admin.flags);
}

// ---- Priority groups

static constexpr char GROUP[] = "PG", UNLIMITED_GROUP[] = "PG15PriorityMembership";

static Settings findGroupSettings(int32_t port)
{
    return {port, "PriorityGroups", "AdministratorPGSetting", "OperationalPGSettings"};
}

RM_STATUS MAL_GetTags_PGSettings(int32_t port, int32_t* admin, int32_t* operational)
{
    return findGroupSettings(port).copyTags(admin, operational);
}

// Reads how many groups the port supports. 0 means that it supports all groups. Returns `defaultCount` if the number
// cannot be read.
static int32_t readGroupCount(const MalNode& setting, int32_t defaultCount)
{
    int32_t count = 0;
    if (readGroup(setting, {{MAL_INTEGERS, {{"NumPGSupported", count}}}}))
        return defaultCount;
    return count ? count : int32_t{MAL_PRIORITY_GROUPS};
}

template <typename Flags>
static RM_STATUS readGroups(const MalNode& setting, MalPgSettings<Flags>& values)
{
    RM_STATUS status = readFlags(setting, values.flags);
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_PRIORITY_GROUPS; ++i)
        status = readGroup(setting.findInstance(GROUP, i), {{MAL_INTEGERS, {ROWS(&values.groups[i], Bandwidth)}},
                                                            {MAL_HEX, {ROWS(&values.groups[i], PriorityMembership)}}});
    return status;
}

// Reads the priorities of group 15, which has no bandwidth limit. Not every port has this group: a missing group has no
// priorities.
static RM_STATUS readUnlimitedGroup(const MalNode& setting, int32_t& priorities)
{
    const MalNode property = setting.find(UNLIMITED_GROUP, MAL_PROPERTY);
    char text[MAL_TEXT_SIZE] = "";
    const RM_STATUS status =
        property.status() ? RM_STATUS_OK : MAL_get_property_val(setting.tag(), property.tag(), text, sizeof text);
    priorities = int32_t(strtoul(text, nullptr, 16));
    return status;
}

RM_STATUS MAL_GetPGProperties(int32_t port, MalPgProps* groups)
{
    const Settings settings = findGroupSettings(port);
    if (settings.status())
        return settings.status();
    groups->operational.NumPGSupported = readGroupCount(settings.operational, 0);
    groups->admin.NumPGSupported = readGroupCount(settings.admin, MAL_PRIORITY_GROUPS);
    if (const RM_STATUS failed = readGroups(settings.admin, groups->admin))
        return failed;
    if (const RM_STATUS failed = readGroups(settings.operational, groups->operational))
        return failed;
    const RM_STATUS operationalStatus =
        readUnlimitedGroup(settings.operational, groups->operational.PG15PriorityMembership);
    const RM_STATUS adminStatus = readUnlimitedGroup(settings.admin, groups->admin.PG15PriorityMembership);
    return adminStatus ? adminStatus : operationalStatus;
}

RM_STATUS MAL_SetPGProperties(int32_t port, const MalPgAdminProps* groups)
{
    const Settings settings = findGroupSettings(port);
    return settings.status() ? settings.status() : writeAdminFlags(settings.admin, groups->flags);
}

// Reads the present value if `value` is MAL_UNCHANGED.
static RM_STATUS readIfUnchanged(const MalNode& group, MalPropertyKind kind, const char* property, int32_t& value)
{
    if (value != MAL_UNCHANGED)
        return RM_STATUS_OK;
    value = 0;
    return readGroup(group, {{kind, {{property, value}}}});
}

// The action always sets both values of a group. So the present value is sent for a value that must not change.
static RM_STATUS writeGroup(const MalNode& group, MalPgEntry entry)
{
    if (const RM_STATUS failed = readIfUnchanged(group, MAL_HEX, "PriorityMembership", entry.PriorityMembership))
        return failed;
    if (const RM_STATUS failed = readIfUnchanged(group, MAL_INTEGERS, "Bandwidth", entry.Bandwidth))
        return failed;
    return MalAction(group, "ConfigurePGSettings").run({malHexText(entry.PriorityMembership), entry.Bandwidth});
}

RM_STATUS MAL_SetPGPriorities(int32_t port, const MalPgAdminProps* groups)
{
    const Settings settings = findGroupSettings(port);
    RM_STATUS status = settings.status();
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_PRIORITY_GROUPS; ++i)
        status = writeGroup(settings.admin.findInstance(GROUP, i), groups->groups[i]);
    if (status || groups->PG15PriorityMembership == MAL_UNCHANGED)
        return status;
    const MalNode property = settings.admin.find(UNLIMITED_GROUP, MAL_PROPERTY);
    if (property.status() &&
        groups->PG15PriorityMembership == 0)  // the port does not have group 15, and does not need it
        return RM_STATUS_OK;
    return settings.admin.set(property, std::to_string(groups->PG15PriorityMembership));
}

RM_STATUS MAL_SetPGBandwidths(int32_t port, const MalPgAdminProps* groups)
{
    return MAL_SetPGPriorities(port, groups);
}

// ---- Congestion notification

namespace {
struct QcnSettings : Settings {
    explicit QcnSettings(int32_t port)
        : Settings(port, "QCN", "AdministratorQCNSetting", "OperationalQCNSettings"),
          peer(findAfter(operational, "PeerQCNSetting"))
    {
    }

    const MalNode peer;
};
}  // namespace

RM_STATUS MAL_GetTags_QCN(int32_t port, int32_t* admin, int32_t* operational, int32_t* peer)
{
    const QcnSettings settings(port);
    if (settings.peer.status())
        return settings.peer.status();
    *peer = settings.peer.tag();
    return settings.copyTags(admin, operational);
}

RM_STATUS MAL_GetQCNProperties(int32_t port, MalQcnProps* qcn)
{
    const QcnSettings settings(port);
    if (settings.peer.status())
        return settings.peer.status();
    if (const RM_STATUS failed =
            readGroup(settings.admin, {{MAL_HEX, {ROWS(&qcn->admin, CNPVBitMap)}},
                                       {MAL_FLAGS, {ROWS(&qcn->admin, Advertise, Enabled, Willing)}}}))
        return failed;
    if (const RM_STATUS failed =
            readGroup(settings.operational, {{MAL_HEX, {ROWS(&qcn->operational, CNPVBitMap, ReadyBitMap)}},
                                             {MAL_FLAGS, {ROWS(&qcn->operational, Error, OperationalMode, Synced)}}}))
        return failed;
    return readGroup(settings.peer, {{MAL_HEX, {ROWS(&qcn->peer, CNPVBitMap, ReadyBitMap)}},
                                     {MAL_FLAGS, {ROWS(&qcn->peer, Error, Advertise, Enabled, Willing)}}});
}

RM_STATUS MAL_SetQCNProperties(int32_t port, const MalQcnProps* qcn)
{
    const QcnSettings settings(port);
    return settings.peer.status() ? settings.peer.status() : writeAdminFlags(settings.admin, qcn->admin);
}

// ---- Applications

static constexpr char APPLICATION[] = "ApplicationTLV", CONFIGURED_APPLICATIONS[] = "AdministratorTLVSetting";

static MalNode findApplicationsNode(int32_t port)
{
    return MalNode(port) / "DCBX" / "ApplicationTLVGroups";
}

template <typename Values>
static RM_STATUS readApplications(const MalNode& setting, Values& values)
{
    RM_STATUS status = readFlags(setting, values.flags);
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_MAX_APP_TLVS; ++i) {
        const MalNode node = setting.findInstance(APPLICATION, i);
        if (node.status())
            break;
        status =
            readGroup(node, {{MAL_HEX, {ROWS(&values.entries[i], OUI, PriorityBitMap, ProtocolID, ProtocolSelector)}}});
    }
    return status;
}

RM_STATUS MAL_GetAppTlvProperties(int32_t port, MalAppTlvProps* applications)
{
    const MalNode node = findApplicationsNode(port);
    if (const RM_STATUS failed = readApplications(node / CONFIGURED_APPLICATIONS, applications->admin))
        return failed;
    return readApplications(node / "OperationalTLVSettings", applications->operational);
}

RM_STATUS MAL_SetAppTlvProperties(int32_t port, const MalAppTlvProps* applications)
{
    return writeFlags(findApplicationsNode(port) / CONFIGURED_APPLICATIONS, MAL_YES_NO,
                      {ROWS(&applications->admin.flags, Advertise, Enabled, Willing)});
}

RM_STATUS MAL_AddAppTlv(int32_t port, const MalAppTlvAdd* application)
{
    return MalAction(findApplicationsNode(port) / CONFIGURED_APPLICATIONS, "AddApplicationTLV")
        .run({application->ProtocolSelector, application->ProtocolID, application->PriorityBitMap, MalArgument()});
}

// Returns RM_STATUS_ERROR_MAL if the port still has an application. Lists the children of the node, because a failed
// search for an application does not prove that there is none.
static RM_STATUS checkAllDeleted(const MalNode& setting)
{
    std::vector<int32_t> tags;
    if (const RM_STATUS failed = setting.listChildTags(APPLICATION, tags))
        return failed;
    for (const int32_t tag : tags) {
        int32_t protocol = 0;
        if (const RM_STATUS failed = readGroup(MalNode(tag), {{MAL_HEX, {{"ProtocolID", protocol}}}}))
            return failed;
        if (protocol != 0)
            return RM_STATUS_ERROR_MAL;
    }
    return RM_STATUS_OK;
}

RM_STATUS MAL_DelAppTlv(int32_t port)
{
    const MalNode setting = findApplicationsNode(port) / CONFIGURED_APPLICATIONS;
    const MalAction remove(setting, "DeleteApplicationTLV");
    if (remove.status())
        return remove.status();
    for (int32_t index = MAL_MAX_APP_TLVS - 1; index >= 0; --index)
        remove.run({index}, {.rawStatus = true});  // fails if there is no application with this index
    return checkAllDeleted(setting);
}

RM_STATUS MAL_GetTlvProperties()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS MAL_SetTlvProperties()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
