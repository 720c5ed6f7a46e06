// Data centre bridging of a function's port.
#include "simulation/testagent/converged/Functions.h"

namespace agent {

enum Selector : uint32_t { OPERATIONAL, CONFIGURED };

// ---- The records. Each is put into a reply, or taken from a request, at an offset.

static constexpr Properties LLDP = {
    "TxState", "RxState", "PortDescriptionTLV", "SystemDescriptionTLV", "SystemNameTLV", "SystemCapabilitiesTLV"};

static RM_STATUS okWhen(bool isTaken)
{
    return isTaken ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

static void putLldp(Reply& reply, size_t offset, const Node& port, Selector = OPERATIONAL)
{
    putFlags(reply, offset, port.at("LLDP/LocalConfiguration"), LLDP);
}

static RM_STATUS takeLldp(Node& port, const Request& request, size_t offset)
{
    return okWhen(applyFlags(port.at("LLDP/LocalConfiguration"), request, offset, LLDP, "enabled", "disabled"));
}

static void putDcbx(Reply& reply, size_t offset, const Node& port, Selector = OPERATIONAL)
{
    const Node& variables = port.at("DCBX/DCBXPortVars");
    putFlags(reply, offset, variables, {"DCBXState", nullptr, nullptr, "DCBXMode"});
    putNumbers(reply, offset + 4, variables, {"OperatingVersion", "MaxVersion"});
}

static RM_STATUS takeDcbx(Node& port, const Request& request, size_t offset)
{
    Node& variables = port.at("DCBX/DCBXPortVars");
    return okWhen(applyFlags(variables, request, offset + 12, {"DCBXMode"}, "CEE", "CIN") &&
                  applyFlags(variables, request, offset, {"DCBXState"}, "enabled", "disabled"));
}

namespace {
// Six words: its number, then enabled, willing, advertised, error and in sync.
struct Feature {
    uint32_t number;
    const char* paths[2];  // by selector

    Node& of(const Node& port, Selector selector) const { return port.at(paths[selector]); }
    const Node& put(Reply& reply, size_t offset, const Node& port, Selector selector) const
    {
        const Node& setting = of(port, selector);
        reply.number(offset, number);
        putFlags(reply, offset + 4, setting,
                 {selector == CONFIGURED ? "Enabled" : "OperationalMode", "Willing", "Advertise", "Error", "Synced"});
        return setting;
    }
    bool take(Node& port, const Request& request, size_t offset) const
    {
        return applyFlags(of(port, CONFIGURED), request, offset + 4, {"Enabled", "Willing", "Advertise"}, "yes", "no");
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

static void putPfc(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    putNumbers(reply, offset, PFC.put(reply, offset + 4, port, selector), {"PriorityBitMap"});
}

static RM_STATUS takePfc(Node& port, const Request& request, size_t offset)
{
    if (request.number(offset) > ALL_PRIORITIES || !PFC.take(port, request, offset + 4))
        return RM_STATUS_ERROR_PARAM_VALUE;
    PFC.of(port, CONFIGURED).setHex("PriorityBitMap", request.number(offset));
    return RM_STATUS_OK;
}

using Words = std::array<uint32_t, 8>;

template <Words service::PriorityGroups::*WORDS>
static void putGroupWords(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    const Words words = service::priorityGroupsOf(GROUPS.of(port, selector)).*WORDS;
    for (size_t i = 0; i < words.size(); ++i)
        reply.number(offset + 4 * i, words[i]);
}
static constexpr auto putPriorities = putGroupWords<&service::PriorityGroups::priorities>;
static constexpr auto putShares = putGroupWords<&service::PriorityGroups::bandwidths>;

static Words wordsAt(const Request& request, size_t offset)
{
    Words words;
    for (size_t i = 0; i < words.size(); ++i)
        words[i] = request.number(offset + 4 * i);
    return words;
}

// A port without group 15 passes over its priorities.
static RM_STATUS configure(Node& port, service::PriorityGroups groups)
{
    if (!GROUPS.of(port, CONFIGURED).hasProperty("PG15PriorityMembership"))
        groups.unlimited = 0;
    return statusOf(service::configurePriorityGroups(port, groups));
}

// Those of group 15 stand before the others.
static RM_STATUS takePriorities(Node& port, const Request& request, size_t offset)
{
    const Words shares = service::priorityGroupsOf(GROUPS.of(port, CONFIGURED)).bandwidths;
    return configure(port, {wordsAt(request, offset + 4), shares, request.number(offset)});
}

static RM_STATUS takeShares(Node& port, const Request& request, size_t offset)
{
    service::PriorityGroups groups = service::priorityGroupsOf(GROUPS.of(port, CONFIGURED));
    groups.bandwidths = wordsAt(request, offset);
    return configure(port, groups);
}

static void putGroups(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    const Node& setting = GROUPS.put(reply, offset, port, selector);
    putFlags(reply, offset + 16, GROUPS.of(port, OPERATIONAL), {"Error", "Synced"});
    putShares(reply, offset + 40, port, selector);
    putPriorities(reply, offset + 72, port, selector);
    putNumbers(reply, offset + 104, setting, {"NumPGSupported", "PG15PriorityMembership"});
}

static RM_STATUS takeGroups(Node& port, const Request& request, size_t offset)
{
    const RM_STATUS refused =
        configure(port, {wordsAt(request, offset + 72), wordsAt(request, offset + 40), request.number(offset + 108)});
    return refused ? refused : okWhen(GROUPS.take(port, request, offset));
}

static constexpr size_t APPLICATION_LIST = 40, APPLICATION_SIZE = 16, MOST_APPLICATIONS = 15;

static void putApplications(Reply& reply, size_t offset, const Node& port, Selector selector)
{
    const Node& setting = APPLICATIONS.put(reply, offset, port, selector);
    reply.zeros(offset + APPLICATION_LIST, APPLICATION_SIZE * MOST_APPLICATIONS);
    for (const Node* application : setting.childrenOfType("ApplicationTLV"))
        putNumbers(reply, offset + APPLICATION_LIST + APPLICATION_SIZE * application->instance(), *application,
                   {"ProtocolSelector", "ProtocolID", "OUI", "PriorityBitMap"});
}

static RM_STATUS takeApplications(Node& port, const Request& request, size_t offset)
{
    if (!APPLICATIONS.take(port, request, offset))
        return RM_STATUS_ERROR_PARAM_VALUE;
    APPLICATIONS.of(port, CONFIGURED).removeAll("ApplicationTLV");
    for (size_t i = 0; i < MOST_APPLICATIONS; ++i) {
        const size_t entry = offset + APPLICATION_LIST + APPLICATION_SIZE * i;
        const uint32_t protocol = request.number(entry + 4);
        if (protocol == 0)
            break;
        if (const auto code =
                service::addApplication(port, request.number(entry), protocol, request.number(entry + 12)))
            return statusOf(code);
    }
    return RM_STATUS_OK;
}

// What travels of the 1520 bytes.
static constexpr size_t ALL_SIZE = 1488;

static void putAll(Reply& reply, size_t offset, const Node& port)
{
    reply.zeros(offset, ALL_SIZE);
    putLldp(reply, offset, port);
    putDcbx(reply, offset + 40, port);
    putPfc(reply, offset + 64, port, CONFIGURED);
    putPfc(reply, offset + 184, port, OPERATIONAL);
    putGroups(reply, offset + 244, port, OPERATIONAL);
    putGroups(reply, offset + 492, port, CONFIGURED);
    putApplications(reply, offset + 616, port, OPERATIONAL);
    putApplications(reply, offset + 1208, port, CONFIGURED);
}

static constexpr uint32_t OF_FCOE = 0x08, OF_ISCSI = 0x10, OF_ROCE = 0x20;

// The priority that an application has by default, or none.
static uint32_t usualPriority(const Node& application)
{
    const uint64_t protocol = application.number("ProtocolID");
    if (application.number("ProtocolSelector") == 1)  // a TCP or UDP port
        return OF_ISCSI;
    return protocol == 0x8906 || protocol == 0x8914 ? OF_FCOE : protocol == 0x8915 || protocol == 4791 ? OF_ROCE : 0;
}

// Storage shares the link with the other traffic. RoCE gets the unlimited group, but only where it is alone.
static service::PriorityGroups usualGroups(uint32_t priorities)
{
    const uint32_t storage = priorities & (OF_ISCSI | OF_FCOE);
    if (storage == (OF_ISCSI | OF_FCOE))
        return {{ALL_PRIORITIES ^ storage, OF_ISCSI, OF_FCOE}, {20, 40, 40}};
    if (storage)
        return {{ALL_PRIORITIES ^ storage, storage}, {50, 50}};
    return priorities ? service::PriorityGroups{{ALL_PRIORITIES ^ OF_ROCE}, {100}, OF_ROCE} : service::PriorityGroups{};
}

// What suits the applications that are configured. Nothing of it is operational.
static void putDefaults(Reply& reply, size_t offset, const Node& port)
{
    const auto put = [&](size_t at, const std::vector<uint32_t>& words) {
        for (size_t i = 0; i < words.size(); ++i)
            reply.number(offset + at + 4 * i, words[i]);
    };
    reply.zeros(offset, ALL_SIZE);
    put(0, {1, 1, 0, 1, 0, 1});
    put(40, {1, 0, 0, 1});
    put(1208, {APPLICATIONS.number, 1, 1, 1});
    uint32_t priorities = 0;
    size_t entry = 1208 + APPLICATION_LIST;
    for (const Node* each : APPLICATIONS.of(port, CONFIGURED).childrenOfType("ApplicationTLV")) {
        if (const uint32_t priority = usualPriority(*each)) {
            put(entry, {uint32_t(each->number("ProtocolSelector")), uint32_t(each->number("ProtocolID")), 0, priority});
            entry += APPLICATION_SIZE;
            priorities |= priority;
        }
    }
    put(64, {priorities, PFC.number, 1, 1, 1});
    const service::PriorityGroups groups = usualGroups(priorities);
    put(492, {GROUPS.number, 1, 1, 1});
    put(492 + 40, {groups.bandwidths.begin(), groups.bandwidths.end()});
    put(492 + 72, {groups.priorities.begin(), groups.priorities.end()});
    put(492 + 108, {groups.unlimited});
}

// Goes on after a failure, and tells the last.
static RM_STATUS takeAll(Node& port, const Request& request, size_t offset)
{
    RM_STATUS status = RM_STATUS_OK;
    for (const RM_STATUS each :
         {takeLldp(port, request, offset), takeDcbx(port, request, offset + 40), takePfc(port, request, offset + 64),
          takeGroups(port, request, offset + 492), takeApplications(port, request, offset + 1208)})
        status = each ? each : status;
    return status;
}

static RM_STATUS takeQcn(Node& port, const Request& request, size_t offset)
{
    if (!port.find("DCBX/QCN"))
        return RM_STATUS_ERROR_MAL;
    if (request.number(offset + 44) > ALL_PRIORITIES || !QCN.take(port, request, offset + 4))
        return RM_STATUS_ERROR_PARAM_VALUE;
    QCN.of(port, CONFIGURED).setHex("CNPVBitMap", request.number(offset + 44));
    return RM_STATUS_OK;
}

// ---- Reading. The record goes back at byte 4.

static uint32_t noSelector(const Request&)
{
    return OPERATIONAL;
}

static uint32_t selectorAtFour(const Request& request)
{
    return request.number(4);
}

static uint32_t leastByteFirst(const Request& request)
{
    return request.numberLe(4);
}

template <auto PUT, auto SELECT = noSelector>
static RM_STATUS tell(const Function& function, const Request& request, Reply& reply)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    if (SELECT(request) > CONFIGURED)
        return RM_STATUS_ERROR_PARAM_VALUE;
    PUT(reply, 4, function.port, Selector(SELECT(request)));
    return RM_STATUS_OK;
}

// Byte 20 asks for the defaults.
static RM_STATUS tellAll(const Function& function, const Request& request, Reply& reply)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    (request.number(20) == 1 ? putDefaults : putAll)(reply, 4, function.port);
    return RM_STATUS_OK;
}

// Three sets of 68 bytes: configured, of the link partner, operational.
static RM_STATUS tellQcn(const Function& function, const Request&, Reply& reply)
{
    static constexpr Properties BITMAPS = {"CNPVBitMap", "ReadyBitMap"};
    const Node* peer = function.port.find("DCBX/QCN/PeerQCNSetting");
    if (!peer)
        return RM_STATUS_ERROR_MAL;
    reply.number(4, 1);
    putNumbers(reply, 8 + 44, QCN.put(reply, 8 + 4, function.port, CONFIGURED), BITMAPS);
    reply.number(76 + 4, QCN.number);
    putFlags(reply, 76 + 8, *peer, {"Enabled", "Willing", "Advertise", "Error"});
    putNumbers(reply, 76 + 44, *peer, BITMAPS);
    putNumbers(reply, 144 + 44, QCN.put(reply, 144 + 4, function.port, OPERATIONAL), BITMAPS);
    return RM_STATUS_OK;
}

// ---- Writing

template <auto TAKE, size_t OFFSET>
static RM_STATUS change(const Function& function, const Request& request, Reply&)
{
    if (!function.port.find("DCBX"))
        return RM_STATUS_ERROR_NO_DCB;
    const RM_STATUS status = TAKE(function.port, request, OFFSET);
    service::negotiateDcb(function.port);
    return status;
}

static const FunctionHandler HANDLERS[] = {
    {0x401, 4, tell<putLldp>},
    {0x402, 4, change<takeLldp, 20>},
    {0x403, 4, tell<putDcbx>},
    {0x404, 4, change<takeDcbx, 20>},
    {0x405, 8, tell<putPfc>},
    {0x406, 68, change<takePfc, 8>},
    {0x407, 8, tell<putPriorities, leastByteFirst>},
    {0x408, 40, change<takePriorities, 4>},
    {0x409, 8, tell<putShares>},
    {0x40A, 40, change<takeShares, 8>},
    {0x411, 8, tell<putGroups>},
    {0x412, 132, change<takeGroups, 8>},
    {0x413, 8, tell<putApplications, selectorAtFour>},
    {0x414, 4, change<takeApplications, 20>},
    {0x415, 4, tellAll},
    {0x416, 4, change<takeAll, 20>},
    {0x434, 4, tellQcn},
    {0x435, 72, change<takeQcn, 4>},
};

}  // namespace agent
