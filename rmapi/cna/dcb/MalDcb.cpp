#include "rmapi/cna/dcb/MalDcb.h"

#include "rmapi/cna/mal/MalActions.h"

// ---- What the features have in common

namespace {

// The settings of a feature. None is read or written unless all are there.
struct Settings {
    Settings(int32_t port, const char* feature, const char* adminName, const char* operationalName)
        : parent(MalNode(port) / "DCBX" / feature),
          admin(parent / adminName),
          operational(after(admin, operationalName))
    {
    }

    MalNode after(const MalNode& former, const char* name) const { return former.status() ? former : parent / name; }
    RM_STATUS status() const { return operational.status(); }
    RM_STATUS tell(int32_t* adminTag, int32_t* operationalTag) const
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
static RM_STATUS writeWishes(const MalNode& admin, const Flags& flags)
{
    return writeFlags(admin, MAL_YES_NO, {ROWS(&flags, Enabled, Advertise, Willing)});
}

// ---- LLDP and DCBX

static constexpr MalFlagWords ON_OFF = {"enabled", "disabled"};

static MalNode lldpOf(int32_t port)
{
    return MalNode(port) / "LLDP" / "LocalConfiguration";
}

#define LLDP_ROWS(lldp) \
    ROWS(lldp, PortDescriptionTLV, RxState, SystemCapabilitiesTLV, SystemDescriptionTLV, SystemNameTLV, TxState)

RM_STATUS MAL_GetLldpProperties(int32_t port, MalLldpProps* lldp)
{
    return readGroup(lldpOf(port), {{MAL_FLAGS, {LLDP_ROWS(lldp)}}});
}

RM_STATUS MAL_SetLldpProperties(int32_t port, const MalLldpProps* lldp)
{
    return writeFlags(lldpOf(port), ON_OFF, {LLDP_ROWS(lldp)});
}

static MalNode portVarsOf(int32_t port)
{
    return MalNode(port) / "DCBX" / "DCBXPortVars";
}

RM_STATUS MAL_GetDcbxPortVars(int32_t port, MalDcbxPortVars* dcbx)
{
    return readGroup(portVarsOf(port), {{MAL_INTEGERS, {ROWS(dcbx, MaxVersion, OperatingVersion)}},
                                        {MAL_FLAGS, {ROWS(dcbx, DCBXMode, DCBXState)}}});
}

RM_STATUS MAL_SetDcbxPortVars(int32_t port, const MalDcbxPortVars* dcbx)
{
    const MalNode node = portVarsOf(port);
    if (const RM_STATUS failed = writeFlags(node, {"CEE", "CIN"}, {ROWS(dcbx, DCBXMode)}))
        return failed;
    return writeFlags(node, ON_OFF, {ROWS(dcbx, DCBXState)});
}

// ---- Flow control by priority

static Settings pfcOf(int32_t port)
{
    return {port, "PFC", "AdministratorPFCSetting", "OperationalPFCSettings"};
}

RM_STATUS MAL_GetTags_PFC(int32_t port, int32_t* admin, int32_t* operational)
{
    return pfcOf(port).tell(admin, operational);
}

template <typename Half>
static RM_STATUS readFlowControl(const MalNode& node, Half& half)
{
    const RM_STATUS status = readGroup(node, {{MAL_HEX, {ROWS(&half, PriorityBitMap)}}});
    return status ? status : readFlags(node, half.flags);
}

RM_STATUS MAL_GetPfcProperties(int32_t port, MalPriorityFlowProps* pfc)
{
    pfc->operational.PriorityBitMap = -1;
    const Settings settings = pfcOf(port);
    if (const RM_STATUS failed = settings.status() ? settings.status() : readFlowControl(settings.admin, pfc->admin))
        return failed;
    return readFlowControl(settings.operational, pfc->operational);
}

RM_STATUS MAL_SetPfcProperties(int32_t port, const MalPriorityFlowProps* pfc)
{
    const Settings settings = pfcOf(port);
    if (settings.status())
        return settings.status();
    if (pfc->admin.PriorityBitMap != MAL_UNCHANGED)
        if (const RM_STATUS failed = settings.admin.set("PriorityBitMap", malHexText(pfc->admin.PriorityBitMap)))
            return failed;
    return writeWishes(settings.admin, pfc->admin.flags);
}

// ---- Priority groups

static constexpr char GROUP[] = "PG", UNLIMITED_GROUP[] = "PG15PriorityMembership";

static Settings groupsOf(int32_t port)
{
    return {port, "PriorityGroups", "AdministratorPGSetting", "OperationalPGSettings"};
}

RM_STATUS MAL_GetTags_PGSettings(int32_t port, int32_t* admin, int32_t* operational)
{
    return groupsOf(port).tell(admin, operational);
}

// A port that tells 0 has them all.
static int32_t countOfGroups(const MalNode& setting, int32_t unreadable)
{
    int32_t count = 0;
    if (readGroup(setting, {{MAL_INTEGERS, {{"NumPGSupported", count}}}}))
        return unreadable;
    return count ? count : int32_t{MAL_PRIORITY_GROUPS};
}

template <typename Flags>
static RM_STATUS readGroups(const MalNode& setting, MalPgSettings<Flags>& half)
{
    RM_STATUS status = readFlags(setting, half.flags);
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_PRIORITY_GROUPS; ++i)
        status = readGroup(setting.findInstance(GROUP, i), {{MAL_INTEGERS, {ROWS(&half.groups[i], Bandwidth)}},
                                                        {MAL_HEX, {ROWS(&half.groups[i], PriorityMembership)}}});
    return status;
}

// Not every port has that group.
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
    const Settings settings = groupsOf(port);
    if (settings.status())
        return settings.status();
    groups->operational.NumPGSupported = countOfGroups(settings.operational, 0);
    groups->admin.NumPGSupported = countOfGroups(settings.admin, MAL_PRIORITY_GROUPS);
    if (const RM_STATUS failed = readGroups(settings.admin, groups->admin))
        return failed;
    if (const RM_STATUS failed = readGroups(settings.operational, groups->operational))
        return failed;
    const RM_STATUS former = readUnlimitedGroup(settings.operational, groups->operational.PG15PriorityMembership);
    const RM_STATUS latter = readUnlimitedGroup(settings.admin, groups->admin.PG15PriorityMembership);
    return latter ? latter : former;
}

RM_STATUS MAL_SetPGProperties(int32_t port, const MalPgAdminProps* groups)
{
    const Settings settings = groupsOf(port);
    return settings.status() ? settings.status() : writeWishes(settings.admin, groups->flags);
}

static RM_STATUS readUnlessGiven(const MalNode& group, MalPropertyKind kind, const char* property, int32_t& value)
{
    if (value != MAL_UNCHANGED)
        return RM_STATUS_OK;
    value = 0;
    return readGroup(group, {{kind, {{property, value}}}});
}

// The action takes both values, also one that is to stay.
static RM_STATUS writeGroup(const MalNode& group, MalPgEntry entry)
{
    if (const RM_STATUS failed = readUnlessGiven(group, MAL_HEX, "PriorityMembership", entry.PriorityMembership))
        return failed;
    if (const RM_STATUS failed = readUnlessGiven(group, MAL_INTEGERS, "Bandwidth", entry.Bandwidth))
        return failed;
    return MalAction(group, "ConfigurePGSettings").run({malHexText(entry.PriorityMembership), entry.Bandwidth});
}

RM_STATUS MAL_SetPGPriorities(int32_t port, const MalPgAdminProps* groups)
{
    const Settings settings = groupsOf(port);
    RM_STATUS status = settings.status();
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_PRIORITY_GROUPS; ++i)
        status = writeGroup(settings.admin.findInstance(GROUP, i), groups->groups[i]);
    if (status || groups->PG15PriorityMembership == MAL_UNCHANGED)
        return status;
    const MalNode property = settings.admin.find(UNLIMITED_GROUP, MAL_PROPERTY);
    if (property.status() && groups->PG15PriorityMembership == 0)  // a port without that group has none in it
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
          peer(after(operational, "PeerQCNSetting"))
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
    return settings.tell(admin, operational);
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
    return settings.peer.status() ? settings.peer.status() : writeWishes(settings.admin, qcn->admin);
}

// ---- Applications

static constexpr char APPLICATION[] = "ApplicationTLV", CONFIGURED_APPLICATIONS[] = "AdministratorTLVSetting";

static MalNode applicationsOf(int32_t port)
{
    return MalNode(port) / "DCBX" / "ApplicationTLVGroups";
}

template <typename Half>
static RM_STATUS readApplications(const MalNode& setting, Half& half)
{
    RM_STATUS status = readFlags(setting, half.flags);
    for (uint32_t i = 0; status == RM_STATUS_OK && i < MAL_MAX_APP_TLVS; ++i) {
        const MalNode node = setting.findInstance(APPLICATION, i);
        if (node.status())
            break;
        status =
            readGroup(node, {{MAL_HEX, {ROWS(&half.entries[i], OUI, PriorityBitMap, ProtocolID, ProtocolSelector)}}});
    }
    return status;
}

RM_STATUS MAL_GetAppTlvProperties(int32_t port, MalAppTlvProps* applications)
{
    const MalNode node = applicationsOf(port);
    if (const RM_STATUS failed = readApplications(node / CONFIGURED_APPLICATIONS, applications->admin))
        return failed;
    return readApplications(node / "OperationalTLVSettings", applications->operational);
}

RM_STATUS MAL_SetAppTlvProperties(int32_t port, const MalAppTlvProps* applications)
{
    return writeFlags(applicationsOf(port) / CONFIGURED_APPLICATIONS, MAL_YES_NO,
                      {ROWS(&applications->admin.flags, Advertise, Enabled, Willing)});
}

RM_STATUS MAL_AddAppTlv(int32_t port, const MalAppTlvAdd* application)
{
    return MalAction(applicationsOf(port) / CONFIGURED_APPLICATIONS, "AddApplicationTLV")
        .run({application->ProtocolSelector, application->ProtocolID, application->PriorityBitMap, MalArgument()});
}

// From a listing, since a lookup that fails does not tell that nothing is there.
static RM_STATUS checkNoneLeft(const MalNode& setting)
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
    const MalNode setting = applicationsOf(port) / CONFIGURED_APPLICATIONS;
    const MalAction remove(setting, "DeleteApplicationTLV");
    if (remove.status())
        return remove.status();
    for (int32_t index = MAL_MAX_APP_TLVS - 1; index >= 0; --index)
        remove.run({index}, {.rawStatus = true});  // refused for each place that is empty
    return checkNoneLeft(setting);
}

RM_STATUS MAL_GetTlvProperties()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS MAL_SetTlvProperties()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
