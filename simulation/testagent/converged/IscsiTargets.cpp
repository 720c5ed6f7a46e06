// The targets of an iSCSI function, their sessions and LUNs.
#include <algorithm>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/IscsiRecords.h"

namespace agent {

static constexpr char OPTIONS[] = "TargetLoginOptions";
static constexpr size_t NAME = 256;

// The target that the request names at this byte.
template <size_t OFFSET, RM_STATUS (*ANSWER)(Node& target, const Request& request, Reply& reply)>
static RM_STATUS withTarget(const Function& function, const Request& request, Reply& reply)
{
    Node* target = service::findTarget(function.initiator(), request.text(OFFSET, NAME));
    return target ? ANSWER(*target, request, reply) : RM_STATUS_ERROR_NO_ENTITY;
}

// ---- Targets

// 516 bytes.
static void putTarget(Reply& reply, size_t offset, const Node& target)
{
    constexpr uint32_t SESSIONS_AND_CONNECTED = 0xC0;
    reply.text(offset, target.text("TargetISCSIName"), NAME);
    reply.text(offset + 256, target.text("TargetAlias"), NAME);
    reply.number(offset + 512, target.childrenOfType("Session").empty() ? 0 : SESSIONS_AND_CONNECTED << 24);
}

// 0x301: from the one on that byte 8 says, after a look for new ones when byte 12 says so. The reply tells their
// number, whether more follow, and how many it holds.
static RM_STATUS listTargets(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 17;
    if (request.number(12))
        service::discoverTargets(function.initiator());
    const std::vector<Node*>& targets = function.initiator().childrenOfType("Target");
    const auto total = uint32_t(targets.size());
    const uint32_t first = std::min(request.number(8), total), end = std::min(first + PAGE, total);
    reply.count(4, total);
    reply.number(8, end < total);
    reply.count(12, end - first);
    reply.number(16, total);
    for (uint32_t i = first; i < end; ++i)
        putTarget(reply, 20 + 516 * (i - first), *targets[i]);
    return RM_STATUS_OK;
}

// 0x320: a target stays when its login fails.
static RM_STATUS addTarget(const Function& function, const Request& request, Reply&)
{
    constexpr uint8_t LOG_IN = 0x1, BOOT = 0x2;
    const std::string name = request.text(16, NAME);
    if (const service::StatusCode refused = service::addTarget(function.initiator(), name, portalAt(request, 272)))
        return statusOf(refused);
    Node& target = *service::findTarget(function.initiator(), name);
    if (const RM_STATUS refused = applyGivenOptions(target.at(OPTIONS), request, {292, 1841, 296, 1842})) {
        service::removeTarget(target);
        return refused;
    }
    if (!(request.byte(1840) & LOG_IN))
        return RM_STATUS_OK;
    if (const service::StatusCode refused = service::login(target))
        return statusOf(refused);
    if (request.byte(1840) & BOOT)
        target.childrenOfType("Session").back()->set("iSCSIBoot", "true");
    return RM_STATUS_OK;
}

// 0x325
static RM_STATUS removeTarget(Node& target, const Request&, Reply&)
{
    return statusOf(service::removeTarget(target));
}

static constexpr uint16_t SHORTEST_TIMEOUT = 1, LONGEST_TIMEOUT = 3600;

// 0x30A
static RM_STATUS tellTarget(Node& target, const Request&, Reply& reply)
{
    putTarget(reply, 8, target);
    reply.numberOfWidth(8 + 516, target.number("ETO"), 2);
    reply.numberOfWidth(8 + 518, SHORTEST_TIMEOUT, 2);
    reply.numberOfWidth(8 + 520, LONGEST_TIMEOUT, 2);
    reply.numberOfWidth(8 + 522, target.childrenOfType("TargetPortal").size(), 1);
    reply.numberOfWidth(8 + 523, true, 1);
    return RM_STATUS_OK;
}

// 0x316: only the time-out can be set.
static RM_STATUS setTarget(Node& target, const Request& request, Reply&)
{
    const uint16_t timeout = request.halfWord(272 + 516);
    if (timeout < SHORTEST_TIMEOUT || timeout > LONGEST_TIMEOUT)
        return RM_STATUS_ERROR_PARAM_VALUE;
    target.setNumber("ETO", timeout);
    return RM_STATUS_OK;
}

// 0x30B
static RM_STATUS tellOptions(Node& target, const Request&, Reply& reply)
{
    putAuthentication(reply, 8, target.at(OPTIONS));
    putLoginOptions(reply, 1552, target.at(OPTIONS));
    return RM_STATUS_OK;
}

// 0x317
static RM_STATUS setOptions(Node& target, const Request& request, Reply&)
{
    return applyGivenOptions(target.at(OPTIONS), request, {1816, 1823, 272, 1822});
}

// 0x30C
static RM_STATUS listPortals(Node& target, const Request& request, Reply& reply)
{
    constexpr uint32_t PERSISTENT = 0x100;
    const std::vector<Node*>& portals = target.childrenOfType("TargetPortal");
    if (!putListHead(reply, portals.size(), {.capacity = request.number(8), .maxCount = 64, .count = 12, .needed = 8}))
        return RM_STATUS_OK;
    for (size_t i = 0; i < portals.size(); ++i) {
        putPortal(reply, 20 + 24 * i, *portals[i], "TargetIPAddress", "TargetPortNumber");
        reply.number(40 + 24 * i, uint32_t(portals[i]->number("PortalGroupTag")) << 16 | PERSISTENT);
    }
    return RM_STATUS_OK;
}

// ---- Sessions. They go by their handle, which stands at byte 4 of their id.

static Node* sessionAt(const Node& target, const Request& request, size_t offset)
{
    return target.findWith("Session", "SessionTSIH", std::to_string(request.number(offset + 4)));
}

// 0x329: a portal that the target does not have yet is added.
static RM_STATUS login(Node& target, const Request& request, Reply&)
{
    if (const RM_STATUS refused = applyGivenOptions(target.at(OPTIONS), request, {292, 1842, 296, 1843}))
        return refused;
    if (!request.byte(1841))
        return statusOf(service::login(target));
    service::addTargetPortal(target, portalAt(request, 272));
    return statusOf(service::login(target, portalAt(request, 272)));
}

// 0x32A
static RM_STATUS logout(Node& target, const Request& request, Reply&)
{
    Node* session = sessionAt(target, request, 272);
    return session ? statusOf(service::logout(*session)) : RM_STATUS_ERROR_NO_ENTITY;
}

// 0x304
static RM_STATUS listSessions(Node& target, const Request& request, Reply& reply)
{
    constexpr uint32_t BY_HANDLE = 1;
    const std::vector<Node*>& sessions = target.childrenOfType("Session");
    if (!putListHead(reply, sessions.size(), {.capacity = request.number(4), .maxCount = 64, .count = 12, .needed = 4}))
        return RM_STATUS_OK;
    for (size_t i = 0; i < sessions.size(); ++i) {
        reply.number(20 + 32 * i, BY_HANDLE << 24);
        putNumbers(reply, 24 + 32 * i, *sessions[i], {"SessionTSIH"});
        putPortal(reply, 32 + 32 * i, sessions[i]->at("Connection0"), "DestinationIPAddress", "DestinationPortNumber");
    }
    return RM_STATUS_OK;
}

// From byte 308 of a session's record on.
static void putConnection(Reply& reply, size_t record, const Node& connection)
{
    const Node& negotiated = connection.at("ConnectionNegotiatedLoginOptions");
    putPortal(reply, record + 308, connection, "SourceIPAddress", "SourcePortNumber");
    putPortal(reply, record + 328, connection, "DestinationIPAddress", "DestinationPortNumber");
    putPortal(reply, record + 348, connection, "RedirectedDestinationIPAddress", "RedirectedDestinationPort");
    putNumbers(reply, record + 368, negotiated, {"MaxSendDataSegmentLength", "TCPMSS"});
    reply.number(record + 376, parseChapMethod(negotiated.text("AuthenticationMethod")));
    putLoginOptions(reply, record + 380, negotiated);  // which are the two digests
    putNumbers(reply, record + 384, connection, {"iSCSIConnectionID"});
    reply.number(record + 388, connection.text("Status") != "LoggedIn");
}

// 0x305: 668 bytes of the record.
static RM_STATUS tellSession(Node& target, const Request& request, Reply& reply)
{
    constexpr size_t RECORD = 8;
    constexpr const char* DIRECTIONS[] = {"Unknown", "Inbound", "Outbound"};
    const Node* session = sessionAt(target, request, 8);
    if (!session)
        return RM_STATUS_ERROR_NO_ENTITY;
    const Node &login = session->at("SessionNegotiatedLoginOptions"), &counters = session->at("iSCSISessionStatistics");
    reply.zeros(RECORD, 668);
    putNumbers(reply, RECORD, login, {"MaxConnections", "MaxOutstandingR2T", "FirstBurstLength", "MaxBurstLength"});
    putFlags(reply, RECORD + 16, login, {"InitialR2T", "ImmediateData"}, 1);
    putNumbers(
        reply, RECORD + 18, login,
        {"DefaultTime2Wait", "DefaultTime2Retain", "ErrorRecoveryLevel", "DataPDUInOrder", "DataSequenceInOrder"}, 1);
    putNumbers(reply, RECORD + 24, counters,
               {"CmdPdus", "RspPdus", "TxDataOctetsHigh", "RxDataOctetsHigh", "DigestErrors", "CxnTimeoutErrors"});
    reply.text(RECORD + 48, counters.text("SessionTargetAlias"), NAME);
    reply.number(RECORD + 304, uint32_t(indexOfWord(counters.text("SessionDirection"), DIRECTIONS)));
    putConnection(reply, RECORD, session->at("Connection0"));
    putNumbers(reply, RECORD + 392, *session, {"ISID"}, 8);
    putNumbers(reply, RECORD + 400, *session, {"ISIDQualifier"});
    putNumbers(reply, RECORD + 408, *session, {"SessionTSIH"}, 2);
    reply.text(RECORD + 410, session->text("SessionInitiatorName"), NAME);
    putFlags(reply, RECORD + 666, *session, {"iSCSIBoot"}, 1);
    return RM_STATUS_OK;
}

// 0x31A
static RM_STATUS setBootSession(Node& target, const Request& request, Reply&)
{
    Node* session = sessionAt(target, request, 12);
    if (!session)
        return RM_STATUS_ERROR_NO_ENTITY;
    return applyFlags(*session, request, 8, {"iSCSIBoot"}, "true", "false") ? RM_STATUS_OK
                                                                            : RM_STATUS_ERROR_PARAM_VALUE;
}

// ---- LUNs

// The last four digits of its text, the low byte first.
static uint32_t numberOf(const Node* lun)
{
    const auto digits = uint32_t(std::stoull(lun->text("LUNNumber"), nullptr, 16) & 0xFFFF);
    return (digits & 0x3F) << 8 | digits >> 8;
}

// 0x306
static RM_STATUS listLuns(Node& target, const Request& request, Reply& reply)
{
    const std::vector<Node*>& luns = target.childrenOfType("LUN");
    if (!putListHead(reply, luns.size(), {.capacity = request.number(4), .maxCount = 512, .count = 12, .needed = 4}))
        return RM_STATUS_OK;
    for (size_t i = 0; i < luns.size(); ++i) {
        reply.number(20 + 8 * i, numberOf(luns[i]));
        putNumbers(reply, 24 + 8 * i, *luns[i], {"LUNType"});
    }
    return RM_STATUS_OK;
}

// 0x307: 1516 bytes.
static RM_STATUS tellLun(Node& target, const Request& request, Reply& reply)
{
    const auto found = std::ranges::find(target.childrenOfType("LUN"), request.number(4), numberOf);
    if (found == target.childrenOfType("LUN").end())
        return RM_STATUS_ERROR_LUN_NOT_FOUND;
    reply.number(8, numberOf(*found));
    putNumbers(reply, 12, **found, {"LUNType"});
    size_t offset = 16;
    for (const char* text : {"LUNSize", "BlockSize", "DeviceModelNumber", "DeviceVendorName", "LUNSerialNumber"}) {
        reply.text(offset, (*found)->text(text), 256);
        offset += 256;
    }
    reply.text(offset, (*found)->text("LUNNumber"), 228);
    return RM_STATUS_OK;
}

// ---- More than the description has

static std::string growConnectedTargets(const char* type, const std::string& number, void (*addOne)(Node& target))
{
    for (const Function& function : functions()) {
        if (function.kind != ISCSI)
            continue;
        for (Node* target : function.initiator().childrenOfType("Target")) {
            const size_t wanted = target->childrenOfType("Session").empty() ? 0 : strtoul(number.c_str(), nullptr, 10);
            for (size_t held = target->childrenOfType(type).size(); held < wanted; ++held)
                addOne(*target);
        }
    }
    return "ok";
}

static void inventLun(Node& target)
{
    constexpr uint32_t FIRST_INVENTED = 1000;
    Node& lun = target.add("LUN");
    const uint32_t number = FIRST_INVENTED + lun.instance();
    char text[17];
    snprintf(text, sizeof text, "%014X%02X", number & 0xFF, number >> 8 & 0x3F);
    lun.mergeKind("lun");
    lun.set("LUNNumber", text);
}

static const Query lunsOrder("iscsi-luns",
                             [](const std::string& number) { return growConnectedTargets("LUN", number, inventLun); });
static const Query sessionsOrder("sessions", [](const std::string& number) {
    return growConnectedTargets("Session", number, [](Node& target) { service::login(target); });
});

static const FunctionHandler HANDLERS[] = {
    {0x301, 16, listTargets, ISCSI},
    {0x320, 8, addTarget, ISCSI},
    {0x325, 8, withTarget<16, removeTarget>, ISCSI},
    {0x30A, 8, withTarget<16, tellTarget>, ISCSI},
    {0x316, 8, withTarget<16, setTarget>, ISCSI},
    {0x30B, 8, withTarget<16, tellOptions>, ISCSI},
    {0x317, 8, withTarget<16, setOptions>, ISCSI},
    {0x30C, 12, withTarget<20, listPortals>, ISCSI},
    {0x329, 8, withTarget<16, login>, ISCSI},
    {0x32A, 8, withTarget<16, logout>, ISCSI},
    {0x304, 268, withTarget<12, listSessions>, ISCSI},
    {0x305, 296, withTarget<40, tellSession>, ISCSI},
    {0x31A, 300, withTarget<44, setBootSession>, ISCSI},
    {0x306, 268, withTarget<12, listLuns>, ISCSI},
    {0x307, 268, withTarget<12, tellLun>, ISCSI},
};

}  // namespace agent
