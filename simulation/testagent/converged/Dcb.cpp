// Requests for Data Center Bridging (DCB) of a port.
#include "simulation/testagent/converged/Functions.h"

namespace agent {

enum Selector : uint32_t { OPERATIONAL, CONFIGURED };

// ---- Records. The functions write a record into a reply, or apply a record of a request to the port. Each record
// begins at an offset of the payload.

static constexpr Properties LLDP = {
    "TxState", "RxState", "PortDescriptionTLV", "SystemDescriptionTLV", "SystemNameTLV", "SystemCapabilitiesTLV"};

static RM_STATUS checkValid(bool isValid)
{
    return isValid ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

static void writeLldp(Reply& reply, size_t offset, const Node& port, Selector = OPERATIONAL)
{
    writeFlags(reply, offset, port.at("LLDP/LocalConfiguration"), LLDP);
}

static RM_STATUS applyLldp(Node& port, const Request& request, size_t offset)
{
    return checkValid(applyFlags(port.at("LLDP/LocalConfiguration"), request, offset, LLDP, "enabled", "disabled"));
}

static void writeDcbx(Reply& reply, size_t offset, const Node& port, Selector = OPERATIONAL)
{
    const Node& variables = port.at("DCBX/DCBXPortVars");
    writeFlags(reply, offset, variables, {"DCBXState", nullptr, nullptr, "DCBXMode"});
    writeNumbers(reply, offset + 4, variables, {"OperatingVersion", "MaxVersion"});
}

static RM_STATUS applyDcbx(Node& port, const Request& request, size_t offset)
{
    Node& variables = port.at("DCBX/DCBXPortVars");
    return checkValid(applyFlags(variables, request, offset + 12, {"DCBXMode"}, "CEE", "CIN") &&
                      applyFlags(variables, request, offset, {"DCBXState"}, "enabled", "disabled"));
}

namespace {
// The settings of a DCB feature are sent as six words: the number of the feature, enabled, willing, advertised, error,
// synchronized.
struct Feature {
    uint32_t number;
    const char* paths[2];  // the index is the selector

    Node& getSetting(const Node& port, Selector selector) const { return port.at(paths[selector]); }
    const Node& write(Reply& reply, size_t offset, const Node& port, Selector selector) const
    {
        const Node& setting = getSetting(port, selector);
        reply.writeNumber(offset, number);
        writeFlags(reply, offset + 4, setting,
                   {selector == CONFIGURED ? "Enabled" : "OperationalMode", "Willing", "Advertise", "Error", "Synced"});
        return setting;
    }
    bool apply(Node& port, const Request& request, size_t offset) const
    {
        return applyFlags(getSetting(port, CONFIGURED), request, offset + 4, {"Enabled", "Willing", "Advertise"}, "yes",
                          "no");
    }
};

constexpr Feature PFC{0, {"DCBX/PFC/OperationalPFCSettings", "DCBX/PFC/AdministratorPFCSetting"}};
constexpr Feature GROUPS{1,
                         {"DCBX/PriorityGroups/OperationalPGSettings", "DCBX/PriorityGroups/AdministratorPGSetting"}};
constexpr Feature APPLICATIONS{
    2, {"DCBX/ApplicationTLVGroups/OperationalTLVSettings", "DCBX/ApplicationTLVGroups/AdministratorTLVSetting"}};
constexpr Feature QCN{3, {"DCBX/QCN/OperationalQCNSettings", "DCBX/QCN/AdministratorQCNSetting"}};
}  // namespace

static constexpr uint32_t ALL_PRIORITIES = 0xFF;

static void writePfc(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    writeNumbers(reply, offset, PFC.write(reply, offset + 4, port, selector), {"PriorityBitMap"});
}

static RM_STATUS applyPfc(Node& port, const Request& request, size_t offset)
{
    if (request.number(offset) > ALL_PRIORITIES || !PFC.apply(port, request, offset + 4))
        return RM_STATUS_ERROR_PARAM_VALUE;
    PFC.getSetting(port, CONFIGURED).setHex("PriorityBitMap", request.number(offset));
    return RM_STATUS_OK;
}

using Words = std::array<uint32_t, 8>;

template <Words service::PriorityGroups::*WORDS>
static void writeGroupWords(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    const Words words = service::readPriorityGroups(GROUPS.getSetting(port, selector)).*WORDS;
    for (size_t i = 0; i < words.size(); ++i)
        reply.writeNumber(offset + 4 * i, words[i]);
}
static constexpr auto writePriorities = writeGroupWords<&service::PriorityGroups::priorities>;
static constexpr auto writeBandwidths = writeGroupWords<&service::PriorityGroups::bandwidths>;

static Words readWords(const Request& request, size_t offset)
{
    Words words;
    for (size_t i = 0; i < words.size(); ++i)
        words[i] = request.number(offset + 4 * i);
    return words;
}

// If the port does not support group 15, the priorities of this group are ignored.
static RM_STATUS configureGroups(Node& port, service::PriorityGroups groups)
{
    if (!GROUPS.getSetting(port, CONFIGURED).hasProperty("PG15PriorityMembership"))
        groups.unlimited = 0;
    return convertStatus(service::configurePriorityGroups(port, groups));
}

// In this record, the priorities of group 15 precede those of the other groups.
static RM_STATUS applyPriorities(Node& port, const Request& request, size_t offset)
{
    const Words bandwidths = service::readPriorityGroups(GROUPS.getSetting(port, CONFIGURED)).bandwidths;
    return configureGroups(port, {readWords(request, offset + 4), bandwidths, request.number(offset)});
}

static RM_STATUS applyBandwidths(Node& port, const Request& request, size_t offset)
{
    service::PriorityGroups groups = service::readPriorityGroups(GROUPS.getSetting(port, CONFIGURED));
    groups.bandwidths = readWords(request, offset);
    return configureGroups(port, groups);
}

static void writeGroups(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    const Node& setting = GROUPS.write(reply, offset, port, selector);
    writeFlags(reply, offset + 16, GROUPS.getSetting(port, OPERATIONAL), {"Error", "Synced"});
    writeBandwidths(reply, offset + 40, port, selector);
    writePriorities(reply, offset + 72, port, selector);
    writeNumbers(reply, offset + 104, setting, {"NumPGSupported", "PG15PriorityMembership"});
}

static RM_STATUS applyGroups(Node& port, const Request& request, size_t offset)
{
    const RM_STATUS status = configureGroups(
        port, {readWords(request, offset + 72), readWords(request, offset + 40), request.number(offset + 108)});
    return status ? status : checkValid(GROUPS.apply(port, request, offset));
}

static constexpr size_t APPLICATION_LIST = 40, APPLICATION_SIZE = 16, MAX_APPLICATIONS = 15;

static void writeApplications(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    const Node& setting = APPLICATIONS.write(reply, offset, port, selector);
    reply.writeZeros(offset + APPLICATION_LIST, APPLICATION_SIZE * MAX_APPLICATIONS);
    for (const Node* application : setting.childrenOfType("ApplicationTLV"))
        writeNumbers(reply, offset + APPLICATION_LIST + APPLICATION_SIZE * application->instance(), *application,
                     {"ProtocolSelector", "ProtocolID", "OUI", "PriorityBitMap"});
}

static RM_STATUS applyApplications(Node& port, const Request& request, size_t offset)
{
    if (!APPLICATIONS.apply(port, request, offset))
        return RM_STATUS_ERROR_PARAM_VALUE;
    APPLICATIONS.getSetting(port, CONFIGURED).removeAll("ApplicationTLV");
    for (size_t i = 0; i < MAX_APPLICATIONS; ++i) {
        const size_t entry = offset + APPLICATION_LIST + APPLICATION_SIZE * i;
        const uint32_t protocol = request.number(entry + 4);
        if (protocol == 0)
            break;
        if (const auto code =
                service::addApplication(port, request.number(entry), protocol, request.number(entry + 12)))
            return convertStatus(code);
    }
    return RM_STATUS_OK;
}

// One record contains all settings. These are its size without the last 32 bytes, which are not sent, and the offsets
// of the records in it. The LLDP settings begin at offset 0.
static constexpr size_t ALL_SIZE = 1488;
static constexpr size_t DCBX = 40, PFC_CONFIGURED = 64, PFC_OPERATIONAL = 184, GROUPS_OPERATIONAL = 244,
                        GROUPS_CONFIGURED = 492, APPLICATIONS_OPERATIONAL = 616, APPLICATIONS_CONFIGURED = 1208;

static void writeAllSettings(Reply& reply, size_t offset, const Node& port)
{
    reply.writeZeros(offset, ALL_SIZE);
    writeLldp(reply, offset, port);
    writeDcbx(reply, offset + DCBX, port);
    writePfc(reply, offset + PFC_CONFIGURED, port, CONFIGURED);
    writePfc(reply, offset + PFC_OPERATIONAL, port, OPERATIONAL);
    writeGroups(reply, offset + GROUPS_OPERATIONAL, port, OPERATIONAL);
    writeGroups(reply, offset + GROUPS_CONFIGURED, port, CONFIGURED);
    writeApplications(reply, offset + APPLICATIONS_OPERATIONAL, port, OPERATIONAL);
    writeApplications(reply, offset + APPLICATIONS_CONFIGURED, port, CONFIGURED);
}

static constexpr uint32_t FCOE_PRIORITY = 0x08, ISCSI_PRIORITY = 0x10, ROCE_PRIORITY = 0x20;

// Returns the bit of the priority that an application normally has, or 0 for an unknown application.
static uint32_t getDefaultPriority(const Node& application)
{
    const uint64_t protocol = application.number("ProtocolID");
    if (application.number("ProtocolSelector") == 1)  // a TCP or UDP port
        return ISCSI_PRIORITY;
    return protocol == 0x8906 || protocol == 0x8914 ? FCOE_PRIORITY
           : protocol == 0x8915 || protocol == 4791 ? ROCE_PRIORITY
                                                    : 0;
}

// Returns the priority groups that suit these priorities. Storage shares the bandwidth with other traffic. RoCE
// gets the unlimited group, but only if no storage traffic is configured.
static service::PriorityGroups getDefaultGroups(uint32_t priorities)
{
    const uint32_t storage = priorities & (ISCSI_PRIORITY | FCOE_PRIORITY);
    if (storage == (ISCSI_PRIORITY | FCOE_PRIORITY))
        return {{ALL_PRIORITIES ^ storage, ISCSI_PRIORITY, FCOE_PRIORITY}, {20, 40, 40}};
    if (storage)
        return {{ALL_PRIORITIES ^ storage, storage}, {50, 50}};
    return priorities ? service::PriorityGroups{{ALL_PRIORITIES ^ ROCE_PRIORITY}, {100}, ROCE_PRIORITY}
                      : service::PriorityGroups{};
}

// Writes the default settings for the applications that are configured. The operational settings are all 0.
static void writeDefaultSettings(Reply& reply, size_t offset, const Node& port)
{
    const auto writeWords = [&](size_t at, const std::vector<uint32_t>& words) {
        for (size_t i = 0; i < words.size(); ++i)
            reply.writeNumber(offset + at + 4 * i, words[i]);
    };
    reply.writeZeros(offset, ALL_SIZE);
    writeWords(0, {1, 1, 0, 1, 0, 1});
    writeWords(DCBX, {1, 0, 0, 1});
    writeWords(APPLICATIONS_CONFIGURED, {APPLICATIONS.number, 1, 1, 1});
    uint32_t priorities = 0;
    size_t entry = APPLICATIONS_CONFIGURED + APPLICATION_LIST;
    for (const Node* each : APPLICATIONS.getSetting(port, CONFIGURED).childrenOfType("ApplicationTLV")) {
        if (const uint32_t priority = getDefaultPriority(*each)) {
            writeWords(entry,
                       {uint32_t(each->number("ProtocolSelector")), uint32_t(each->number("ProtocolID")), 0, priority});
            entry += APPLICATION_SIZE;
            priorities |= priority;
        }
    }
    writeWords(PFC_CONFIGURED, {priorities, PFC.number, 1, 1, 1});
    const service::PriorityGroups groups = getDefaultGroups(priorities);
    writeWords(GROUPS_CONFIGURED, {GROUPS.number, 1, 1, 1});
    writeWords(GROUPS_CONFIGURED + 40, {groups.bandwidths.begin(), groups.bandwidths.end()});
    writeWords(GROUPS_CONFIGURED + 72, {groups.priorities.begin(), groups.priorities.end()});
    writeWords(GROUPS_CONFIGURED + 108, {groups.unlimited});
}

// Applies all records, even if one of them fails. Returns the status of the last failure.
static RM_STATUS applyAllSettings(Node& port, const Request& request, size_t offset)
{
    RM_STATUS status = RM_STATUS_OK;
    for (const RM_STATUS result :
         {applyLldp(port, request, offset), applyDcbx(port, request, offset + DCBX),
          applyPfc(port, request, offset + PFC_CONFIGURED), applyGroups(port, request, offset + GROUPS_CONFIGURED),
          applyApplications(port, request, offset + APPLICATIONS_CONFIGURED)})
        status = result ? result : status;
    return status;
}

static RM_STATUS applyQcn(Node& port, const Request& request, size_t offset)
{
    if (!port.find("DCBX/QCN"))
        return RM_STATUS_ERROR_MAL;
    if (request.number(offset + 44) > ALL_PRIORITIES || !QCN.apply(port, request, offset + 4))
        return RM_STATUS_ERROR_PARAM_VALUE;
    QCN.getSetting(port, CONFIGURED).setHex("CNPVBitMap", request.number(offset + 44));
    return RM_STATUS_OK;
}

// ---- Requests that read settings. The record begins at byte 4 of the reply.

static uint32_t selectOperational(const Request&)
{
    return OPERATIONAL;
}

static uint32_t readSelector(const Request& request)
{
    return request.number(4);
}

static uint32_t readSelectorLe(const Request& request)
{
    return request.numberLe(4);
}

template <auto WRITE, auto SELECT = selectOperational>
static RM_STATUS replyRecord(const Function& function, const Request& request, Reply& reply)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    if (SELECT(request) > CONFIGURED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    WRITE(reply, 4, function.port, Selector(SELECT(request)));
    return RM_STATUS_OK;
}

// If byte 20 of the request is 1, the reply contains the default settings.
static RM_STATUS replyAll(const Function& function, const Request& request, Reply& reply)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    (request.number(20) == 1 ? writeDefaultSettings : writeAllSettings)(reply, 4, function.port);
    return RM_STATUS_OK;
}

// The reply contains three sets of settings with 68 bytes each: the configured ones, those of the link partner, and
// the operational ones.
static RM_STATUS replyQcn(const Function& function, const Request&, Reply& reply)
{
    static constexpr Properties BITMAPS = {"CNPVBitMap", "ReadyBitMap"};
    const Node* peer = function.port.find("DCBX/QCN/PeerQCNSetting");
    if (!peer)
        return RM_STATUS_ERROR_MAL;
    reply.writeNumber(4, 1);
    writeNumbers(reply, 8 + 44, QCN.write(reply, 8 + 4, function.port, CONFIGURED), BITMAPS);
    reply.writeNumber(76 + 4, QCN.number);
    writeFlags(reply, 76 + 8, *peer, {"Enabled", "Willing", "Advertise", "Error"});
    writeNumbers(reply, 76 + 44, *peer, BITMAPS);
    writeNumbers(reply, 144 + 44, QCN.write(reply, 144 + 4, function.port, OPERATIONAL), BITMAPS);
    return RM_STATUS_OK;
}

// ---- Requests that change settings

template <auto APPLY, size_t OFFSET>
static RM_STATUS changeSettings(const Function& function, const Request& request, Reply&)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    const RM_STATUS status = APPLY(function.port, request, OFFSET);
    service::negotiateDcb(function.port);
    return status;
}

static const FunctionHandler HANDLERS[] = {
    {0x401, 4, replyRecord<writeLldp>},
    {0x402, 4, changeSettings<applyLldp, 20>},
    {0x403, 4, replyRecord<writeDcbx>},
    {0x404, 4, changeSettings<applyDcbx, 20>},
    {0x405, 8, replyRecord<writePfc>},
    {0x406, 68, changeSettings<applyPfc, 8>},
    {0x407, 8, replyRecord<writePriorities, readSelectorLe>},
    {0x408, 40, changeSettings<applyPriorities, 4>},
    {0x409, 8, replyRecord<writeBandwidths>},
    {0x40A, 40, changeSettings<applyBandwidths, 8>},
    {0x411, 8, replyRecord<writeGroups>},
    {0x412, 132, changeSettings<applyGroups, 8>},
    {0x413, 8, replyRecord<writeApplications, readSelector>},
    {0x414, 4, changeSettings<applyApplications, 20>},
    {0x415, 4, replyAll},
    {0x416, 4, changeSettings<applyAllSettings, 20>},
    {0x434, 4, replyQcn},
    {0x435, 72, changeSettings<applyQcn, 4>},
};

}  // namespace agent
