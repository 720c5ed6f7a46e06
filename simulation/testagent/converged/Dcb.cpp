// Requests for Data Center Bridging (DCB) of a port.
#include "simulation/testagent/converged/Functions.h"

namespace agent {

enum Selector : uint32_t { OPERATIONAL, CONFIGURED };  // which settings a record contains

// ---- Records with some of the settings of a port. These functions write a record at `offset` into a reply, or apply
// the record at `offset` of a request.

static constexpr Properties LLDP = {
    "TxState", "RxState", "PortDescriptionTLV", "SystemDescriptionTLV", "SystemNameTLV", "SystemCapabilitiesTLV"};

static RM_STATUS convertValidityToStatus(bool isValid)
{
    return isValid ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

// The selector is ignored, because a port has only one set of LLDP settings. The parameter exists because
// replyDcbSettings() passes a selector to all functions that write a record.
static void writeLldpSettings(Reply& reply, size_t offset, const Node& port, Selector = OPERATIONAL)
{
    writeFlags(reply, offset, port.at("LLDP/LocalConfiguration"), LLDP);
}

static RM_STATUS applyLldpSettings(Node& port, const Request& request, size_t offset)
{
    return convertValidityToStatus(
        applyFlagsIfValid(port.at("LLDP/LocalConfiguration"), request, offset, LLDP, "enabled", "disabled"));
}

// The selector, which replyDcbSettings() passes, is ignored, because a port has only one set of DCBX settings.
static void writeDcbxSettings(Reply& reply, size_t offset, const Node& port, Selector = OPERATIONAL)
{
    const Node& variables = port.at("DCBX/DCBXPortVars");
    // Between the two flags, the record has two version numbers, which writeNumbers() then fills in.
    writeFlags(reply, offset, variables, {"DCBXState", nullptr, nullptr, "DCBXMode"});
    writeNumbers(reply, offset + 4, variables, {"OperatingVersion", "MaxVersion"});
}

static RM_STATUS applyDcbxSettings(Node& port, const Request& request, size_t offset)
{
    Node& variables = port.at("DCBX/DCBXPortVars");
    return convertValidityToStatus(applyFlagsIfValid(variables, request, offset + 12, {"DCBXMode"}, "CEE", "CIN") &&
                                   applyFlagsIfValid(variables, request, offset, {"DCBXState"}, "enabled", "disabled"));
}

namespace {
// The settings of a DCB feature are sent as six words: the number of the feature, and five flags: enabled, willing,
// advertised, error, synchronized.
constexpr size_t FEATURE_FLAGS = 4;  // offset of the flags

struct Feature {
    uint32_t number;
    const char* paths[2];  // nodes of the operational and of the configured settings; the index is a Selector

    Node& getSetting(const Node& port, Selector selector) const { return port.at(paths[selector]); }
    // Writes the number of the feature and its five flags.
    void write(Reply& reply, size_t offset, const Node& port, Selector selector) const
    {
        reply.writeNumber(offset, number);
        writeFlags(reply, offset + FEATURE_FLAGS, getSetting(port, selector),
                   {selector == CONFIGURED ? "Enabled" : "OperationalMode", "Willing", "Advertise", "Error", "Synced"});
    }
    // Sets the flags from the request. Returns false, and changes nothing, if a flag is not valid.
    bool applyIfValid(Node& port, const Request& request, size_t offset) const
    {
        return applyFlagsIfValid(getSetting(port, CONFIGURED), request, offset + FEATURE_FLAGS,
                                 {"Enabled", "Willing", "Advertise"}, "yes", "no");
    }
};

constexpr Feature PFC{0, {"DCBX/PFC/OperationalPFCSettings", "DCBX/PFC/AdministratorPFCSetting"}};
constexpr Feature GROUPS{1,
                         {"DCBX/PriorityGroups/OperationalPGSettings", "DCBX/PriorityGroups/AdministratorPGSetting"}};
constexpr Feature APPLICATIONS{
    2, {"DCBX/ApplicationTLVGroups/OperationalTLVSettings", "DCBX/ApplicationTLVGroups/AdministratorTLVSetting"}};
constexpr Feature QCN{3, {"DCBX/QCN/OperationalQCNSettings", "DCBX/QCN/AdministratorQCNSetting"}};
}  // namespace

static constexpr uint32_t ALL_PRIORITIES = 0xFF;  // a bitmap, like all priorities in this file

static constexpr size_t PFC_FEATURE = 4;  // offset of the feature's number and flags, which follow the priorities

static void writePfcSettings(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    writeNumbers(reply, offset, PFC.getSetting(port, selector), {"PriorityBitMap"});
    PFC.write(reply, offset + PFC_FEATURE, port, selector);
}

static RM_STATUS applyPfcSettings(Node& port, const Request& request, size_t offset)
{
    if (request.number(offset) > ALL_PRIORITIES || !PFC.applyIfValid(port, request, offset + PFC_FEATURE))
        return RM_STATUS_ERROR_PARAM_VALUE;
    PFC.getSetting(port, CONFIGURED).setHex("PriorityBitMap", request.number(offset));
    return RM_STATUS_OK;
}

using GroupValues = std::array<uint32_t, 8>;  // a word for each of the groups 0 to 7

// Writes the priorities or the bandwidths of the groups 0 to 7. MEMBER is the member of PriorityGroups that contains
// these values.
template <GroupValues service::PriorityGroups::*MEMBER>
static void writePriorityGroupValues(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    const GroupValues values = service::readPriorityGroups(GROUPS.getSetting(port, selector)).*MEMBER;
    for (size_t i = 0; i < values.size(); ++i)
        reply.writeNumber(offset + 4 * i, values[i]);
}
static constexpr auto writeGroupPriorities = writePriorityGroupValues<&service::PriorityGroups::priorities>;
static constexpr auto writeGroupBandwidths = writePriorityGroupValues<&service::PriorityGroups::bandwidths>;

static GroupValues readPriorityGroupValues(const Request& request, size_t offset)
{
    GroupValues values;
    for (size_t i = 0; i < values.size(); ++i)
        values[i] = request.number(offset + 4 * i);
    return values;
}

// Group 15, the group without a bandwidth limit, exists only on some ports. For the other ports,
// its priorities are ignored.
static RM_STATUS setPriorityGroups(Node& port, service::PriorityGroups groups)
{
    if (!GROUPS.getSetting(port, CONFIGURED).hasProperty("PG15PriorityMembership"))
        groups.prioritiesOfGroup15 = 0;
    return convertStatus(service::configurePriorityGroups(port, groups));
}

// The first word of the record contains the priorities of group 15. The other eight words contain the priorities of the
// groups 0 to 7.
static RM_STATUS assignPrioritiesToPriorityGroups(Node& port, const Request& request, size_t offset)
{
    // The request contains no bandwidths, so the groups keep theirs.
    service::PriorityGroups groups = service::readPriorityGroups(GROUPS.getSetting(port, CONFIGURED));
    groups.prioritiesOfGroup15 = request.number(offset);
    groups.priorities = readPriorityGroupValues(request, offset + 4);
    return setPriorityGroups(port, groups);
}

static RM_STATUS assignBandwidthsToPriorityGroups(Node& port, const Request& request, size_t offset)
{
    // The request contains no priorities, so the groups keep theirs.
    service::PriorityGroups groups = service::readPriorityGroups(GROUPS.getSetting(port, CONFIGURED));
    groups.bandwidths = readPriorityGroupValues(request, offset);
    return setPriorityGroups(port, groups);
}

// Offsets in the record that contains the settings of all priority groups.
static constexpr size_t ERROR_FLAG = 16, BANDWIDTHS = 40, PRIORITIES = 72, GROUP_COUNT = 104,
                        PRIORITIES_OF_GROUP_15 = 108;

static void writePriorityGroups(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    GROUPS.write(reply, offset, port, selector);
    // The flags "error" and "synchronized" describe the negotiation with the link partner. So they are always those of
    // the operational settings, even in a record with the configured settings.
    writeFlags(reply, offset + ERROR_FLAG, GROUPS.getSetting(port, OPERATIONAL), {"Error", "Synced"});
    writeGroupBandwidths(reply, offset + BANDWIDTHS, port, selector);
    writeGroupPriorities(reply, offset + PRIORITIES, port, selector);
    writeNumbers(reply, offset + GROUP_COUNT, GROUPS.getSetting(port, selector),
                 {"NumPGSupported", "PG15PriorityMembership"});
}

static RM_STATUS applyPriorityGroups(Node& port, const Request& request, size_t offset)
{
    const RM_STATUS status = setPriorityGroups(
        port, {readPriorityGroupValues(request, offset + PRIORITIES),
               readPriorityGroupValues(request, offset + BANDWIDTHS), request.number(offset + PRIORITIES_OF_GROUP_15)});
    // The record also contains flags of the feature, for example whether it is enabled.
    return status ? status : convertValidityToStatus(GROUPS.applyIfValid(port, request, offset));
}

// The record of the applications contains a list of 15 entries at byte 40.
static constexpr size_t APPLICATION_LIST = 40, APPLICATION_SIZE = 16, MAX_APPLICATIONS = 15;

static void writeDcbApplicationSettings(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    APPLICATIONS.write(reply, offset, port, selector);
    reply.writeZeros(offset + APPLICATION_LIST, APPLICATION_SIZE * MAX_APPLICATIONS);
    for (const Node* application : APPLICATIONS.getSetting(port, selector).childrenOfType("ApplicationTLV"))
        writeNumbers(reply, offset + APPLICATION_LIST + APPLICATION_SIZE * application->instance(), *application,
                     {"ProtocolSelector", "ProtocolID", "OUI", "PriorityBitMap"});
}

static RM_STATUS applyDcbApplicationSettings(Node& port, const Request& request, size_t offset)
{
    if (!APPLICATIONS.applyIfValid(port, request, offset))
        return RM_STATUS_ERROR_PARAM_VALUE;
    APPLICATIONS.getSetting(port, CONFIGURED).removeChildrenOfType("ApplicationTLV");
    for (size_t i = 0; i < MAX_APPLICATIONS; ++i) {
        const size_t entry = offset + APPLICATION_LIST + APPLICATION_SIZE * i;
        const uint32_t selector = request.number(entry), protocol = request.number(entry + 4),
                       priorities = request.number(entry + 12);
        if (protocol == 0)  // the end of the list
            break;
        if (const auto code = service::addApplicationPriority(port, selector, protocol, priorities))
            return convertStatus(code);
    }
    return RM_STATUS_OK;
}

// Requests 0x415 and 0x416 use one large record for all settings, which consists of the records above. The LLDP
// settings are at its beginning. These are the offsets of the other settings.
static constexpr size_t DCBX = 40, PFC_CONFIGURED = 64, PFC_OPERATIONAL = 184, GROUPS_OPERATIONAL = 244,
                        GROUPS_CONFIGURED = 492, APPLICATIONS_OPERATIONAL = 616, APPLICATIONS_CONFIGURED = 1208;
static constexpr size_t ALL_SIZE = 1488;  // the last 32 bytes of the record are not sent

static void writeAllDcbSettings(Reply& reply, size_t offset, const Node& port)
{
    reply.writeZeros(offset, ALL_SIZE);
    writeLldpSettings(reply, offset, port);
    writeDcbxSettings(reply, offset + DCBX, port);
    writePfcSettings(reply, offset + PFC_CONFIGURED, port, CONFIGURED);
    writePfcSettings(reply, offset + PFC_OPERATIONAL, port, OPERATIONAL);
    writePriorityGroups(reply, offset + GROUPS_OPERATIONAL, port, OPERATIONAL);
    writePriorityGroups(reply, offset + GROUPS_CONFIGURED, port, CONFIGURED);
    writeDcbApplicationSettings(reply, offset + APPLICATIONS_OPERATIONAL, port, OPERATIONAL);
    writeDcbApplicationSettings(reply, offset + APPLICATIONS_CONFIGURED, port, CONFIGURED);
}

static constexpr uint32_t FCOE_PRIORITY = 0x08, ISCSI_PRIORITY = 0x10, ROCE_PRIORITY = 0x20;

// Returns the default priority of an application, or 0 for an unknown application. The management library uses the same
// priorities for the local host (see DcbDefaults.cpp).
static uint32_t getDefaultPriorityOfApplication(const Node& application)
{
    constexpr uint64_t PORT_SELECTOR = 1, FCOE_ETHERTYPE = 0x8906, FIP_ETHERTYPE = 0x8914, ROCE_ETHERTYPE = 0x8915,
                       ROCE_V2_PORT = 4791;
    const uint64_t protocol = application.number("ProtocolID");
    // All applications with a TCP or UDP port number count as iSCSI, even RoCE v2.
    if (application.number("ProtocolSelector") == PORT_SELECTOR)
        return ISCSI_PRIORITY;
    if (protocol == FCOE_ETHERTYPE || protocol == FIP_ETHERTYPE)
        return FCOE_PRIORITY;
    // ROCE_V2_PORT is no Ethertype. But if an entry contains it as an Ethertype, the library takes the entry for RoCE.
    return protocol == ROCE_ETHERTYPE || protocol == ROCE_V2_PORT ? ROCE_PRIORITY : 0;
}

// Returns the default priority groups for applications with these priorities. iSCSI and FCoE each have a group. If
// neither is configured, RoCE has the group without a bandwidth limit.
static service::PriorityGroups getDefaultGroups(uint32_t priorities)
{
    const uint32_t storage = priorities & (ISCSI_PRIORITY | FCOE_PRIORITY);
    if (storage == (ISCSI_PRIORITY | FCOE_PRIORITY))
        return {{ALL_PRIORITIES ^ storage, ISCSI_PRIORITY, FCOE_PRIORITY}, {20, 40, 40}};
    if (storage)
        return {{ALL_PRIORITIES ^ storage, storage}, {50, 50}};
    if (priorities)
        return {{ALL_PRIORITIES ^ ROCE_PRIORITY}, {100}, ROCE_PRIORITY};
    return {};
}

// Writes the default DCB settings, which depend on the configured applications. All operational settings are 0.
static void writeDefaultDcbSettings(Reply& reply, size_t offset, const Node& port)
{
    const auto writeWords = [&](size_t at, const std::vector<uint32_t>& words) {
        for (size_t i = 0; i < words.size(); ++i)
            reply.writeNumber(offset + at + 4 * i, words[i]);
    };
    // Writes the first words of a feature: its number, and a 1 each for "enabled", "willing" and "advertised".
    const auto writeFeature = [&](size_t at, const Feature& feature) { writeWords(at, {feature.number, 1, 1, 1}); };
    reply.writeZeros(offset, ALL_SIZE);
    // The settings for LLDP: it is on, and sends only some of the texts.
    constexpr uint32_t SEND = 1, RECEIVE = 1, PORT_DESCRIPTION = 0, SYSTEM_DESCRIPTION = 1, SYSTEM_NAME = 0,
                       SYSTEM_CAPABILITIES = 1;
    writeWords(0, {SEND, RECEIVE, PORT_DESCRIPTION, SYSTEM_DESCRIPTION, SYSTEM_NAME, SYSTEM_CAPABILITIES});
    constexpr uint32_t ON = 1, NO_VERSION = 0, MODE_CEE = 1;
    writeWords(DCBX, {ON, NO_VERSION, NO_VERSION, MODE_CEE});

    // Each known application gets its default priority.
    constexpr uint32_t NO_OUI = 0;
    writeFeature(APPLICATIONS_CONFIGURED, APPLICATIONS);
    uint32_t priorities = 0;
    size_t entry = APPLICATIONS_CONFIGURED + APPLICATION_LIST;
    for (const Node* each : APPLICATIONS.getSetting(port, CONFIGURED).childrenOfType("ApplicationTLV")) {
        if (const uint32_t priority = getDefaultPriorityOfApplication(*each)) {
            const auto selector = uint32_t(each->number("ProtocolSelector"));
            const auto protocol = uint32_t(each->number("ProtocolID"));
            writeWords(entry, {selector, protocol, NO_OUI, priority});
            entry += APPLICATION_SIZE;
            priorities |= priority;
        }
    }

    // PFC and the priority groups use the priorities of all known applications. In the record of PFC, the priorities
    // come before the number and the flags of the feature.
    writeWords(PFC_CONFIGURED, {priorities});
    writeFeature(PFC_CONFIGURED + PFC_FEATURE, PFC);
    const service::PriorityGroups groups = getDefaultGroups(priorities);
    writeFeature(GROUPS_CONFIGURED, GROUPS);
    writeWords(GROUPS_CONFIGURED + BANDWIDTHS, {groups.bandwidths.begin(), groups.bandwidths.end()});
    writeWords(GROUPS_CONFIGURED + PRIORITIES, {groups.priorities.begin(), groups.priorities.end()});
    writeWords(GROUPS_CONFIGURED + PRIORITIES_OF_GROUP_15, {groups.prioritiesOfGroup15});
}

// Applies all records, even if one of them fails. Returns the status of the last failure.
static RM_STATUS applyAllDcbSettings(Node& port, const Request& request, size_t offset)
{
    RM_STATUS status = RM_STATUS_OK;
    for (const RM_STATUS result :
         {applyLldpSettings(port, request, offset), applyDcbxSettings(port, request, offset + DCBX),
          applyPfcSettings(port, request, offset + PFC_CONFIGURED),
          applyPriorityGroups(port, request, offset + GROUPS_CONFIGURED),
          applyDcbApplicationSettings(port, request, offset + APPLICATIONS_CONFIGURED)})
        status = result ? result : status;
    return status;
}

static constexpr size_t QCN_FEATURE = 4, QCN_BITMAPS = 44;  // offsets in the record of the QCN settings

static RM_STATUS applyQcnSettings(Node& port, const Request& request, size_t offset)
{
    if (!port.find("DCBX/QCN"))
        return REFUSED_BY_ADAPTER;
    const uint32_t priorities = request.number(offset + QCN_BITMAPS);
    if (priorities > ALL_PRIORITIES || !QCN.applyIfValid(port, request, offset + QCN_FEATURE))
        return RM_STATUS_ERROR_PARAM_VALUE;
    QCN.getSetting(port, CONFIGURED).setHex("CNPVBitMap", priorities);
    return RM_STATUS_OK;
}

// ---- Requests that read settings. The record begins at byte 4 of the reply.

// Most requests cannot choose between the operational and the configured settings. For them, this function always
// selects the operational settings.
static uint32_t selectOperationalSettings(const Request&)
{
    return OPERATIONAL;
}

// Returns the Selector at byte 4 of the request. It says whether the request reads the operational or the configured
// settings.
static uint32_t readSettingsSelector(const Request& request)
{
    return request.number(4);
}

// Like readSettingsSelector(), for requests that contain the Selector as a little-endian number.
static uint32_t readLittleEndianSettingsSelector(const Request& request)
{
    return request.numberLe(4);
}

// Replies with the record that WRITE writes. SELECT returns which settings the request reads, as a Selector.
template <auto WRITE, auto SELECT = selectOperationalSettings>
static RM_STATUS replyDcbSettings(const Function& function, const Request& request, Reply& reply)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    if (SELECT(request) > CONFIGURED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    WRITE(reply, 4, function.port, Selector(SELECT(request)));
    return RM_STATUS_OK;
}

// Request 0x415: if byte 20 is 1, the reply contains the default settings, otherwise the current settings.
static RM_STATUS replyAllDcbSettings(const Function& function, const Request& request, Reply& reply)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    const bool wantsDefaults = request.number(20) == 1;
    if (wantsDefaults)
        writeDefaultDcbSettings(reply, 4, function.port);
    else
        writeAllDcbSettings(reply, 4, function.port);
    return RM_STATUS_OK;
}

// Request 0x434: the reply contains a version number, and then three records of 68 bytes: the configured settings,
// those of the link partner, and the operational ones.
static RM_STATUS replyQcnSettings(const Function& function, const Request&, Reply& reply)
{
    constexpr uint32_t VERSION = 1;
    constexpr size_t CONFIGURED_RECORD = 8, PEER_RECORD = 76, OPERATIONAL_RECORD = 144;
    static constexpr Properties BITMAPS = {"CNPVBitMap", "ReadyBitMap"};
    const Node* peer = function.port.find("DCBX/QCN/PeerQCNSetting");
    if (!peer)
        return REFUSED_BY_ADAPTER;
    reply.writeNumber(4, VERSION);
    QCN.write(reply, CONFIGURED_RECORD + QCN_FEATURE, function.port, CONFIGURED);
    writeNumbers(reply, CONFIGURED_RECORD + QCN_BITMAPS, QCN.getSetting(function.port, CONFIGURED), BITMAPS);
    // QCN.write() only supports the settings of the port itself, not those of the link partner.
    reply.writeNumber(PEER_RECORD + QCN_FEATURE, QCN.number);
    writeFlags(reply, PEER_RECORD + QCN_FEATURE + FEATURE_FLAGS, *peer, {"Enabled", "Willing", "Advertise", "Error"});
    writeNumbers(reply, PEER_RECORD + QCN_BITMAPS, *peer, BITMAPS);
    QCN.write(reply, OPERATIONAL_RECORD + QCN_FEATURE, function.port, OPERATIONAL);
    writeNumbers(reply, OPERATIONAL_RECORD + QCN_BITMAPS, QCN.getSetting(function.port, OPERATIONAL), BITMAPS);
    return RM_STATUS_OK;
}

// ---- Requests that change settings

// Applies the record at byte OFFSET of the request. Then the port negotiates the changed
// settings with its link partner.
template <auto APPLY, size_t OFFSET>
static RM_STATUS changeDcbSettings(const Function& function, const Request& request, Reply&)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    const RM_STATUS status = APPLY(function.port, request, OFFSET);
    service::negotiateDcb(function.port);
    return status;
}

static const FunctionHandler HANDLERS[] = {
    {0x401, 4, replyDcbSettings<writeLldpSettings>},
    {0x402, 4, changeDcbSettings<applyLldpSettings, 20>},
    {0x403, 4, replyDcbSettings<writeDcbxSettings>},
    {0x404, 4, changeDcbSettings<applyDcbxSettings, 20>},
    {0x405, 8, replyDcbSettings<writePfcSettings>},
    {0x406, 68, changeDcbSettings<applyPfcSettings, 8>},
    {0x407, 8, replyDcbSettings<writeGroupPriorities, readLittleEndianSettingsSelector>},
    {0x408, 40, changeDcbSettings<assignPrioritiesToPriorityGroups, 4>},
    {0x409, 8, replyDcbSettings<writeGroupBandwidths>},
    {0x40A, 40, changeDcbSettings<assignBandwidthsToPriorityGroups, 8>},
    {0x411, 8, replyDcbSettings<writePriorityGroups>},
    {0x412, 132, changeDcbSettings<applyPriorityGroups, 8>},
    {0x413, 8, replyDcbSettings<writeDcbApplicationSettings, readSettingsSelector>},
    {0x414, 4, changeDcbSettings<applyDcbApplicationSettings, 20>},
    {0x415, 4, replyAllDcbSettings},
    {0x416, 4, changeDcbSettings<applyAllDcbSettings, 20>},
    {0x434, 4, replyQcnSettings},
    {0x435, 72, changeDcbSettings<applyQcnSettings, 4>},
};

}  // namespace agent
