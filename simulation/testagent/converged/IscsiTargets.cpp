// Requests for the targets of an iSCSI function, and for their sessions and LUNs.
#include <algorithm>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/IscsiRecords.h"

namespace agent {

static constexpr char OPTIONS[] = "TargetLoginOptions";
static constexpr size_t NAME_SIZE = 256;

// Calls HANDLE with the target that is named at byte OFFSET of the request. Returns RM_STATUS_ERROR_NO_ENTITY if there
// is no such target.
template <size_t OFFSET, RM_STATUS (*HANDLE)(Node& target, const Request& request, Reply& reply)>
static RM_STATUS handleForTarget(const Function& function, const Request& request, Reply& reply)
{
    Node* target = service::findTarget(function.initiator(), request.text(OFFSET, NAME_SIZE));
    return target ? HANDLE(*target, request, reply) : RM_STATUS_ERROR_NO_ENTITY;
}

// ---- Targets

// Writes the record of a target, which has 516 bytes.
static void writeTarget(Reply& reply, size_t offset, const Node& target)
{
    constexpr uint32_t SESSIONS_AND_CONNECTED = 0xC0;
    reply.writeText(offset, target.text("TargetISCSIName"), NAME_SIZE);
    reply.writeText(offset + 256, target.text("TargetAlias"), NAME_SIZE);
    reply.writeNumber(offset + 512, target.childrenOfType("Session").empty() ? 0 : SESSIONS_AND_CONNECTED << 24);
}

// Request 0x301: byte 8 contains the index of the first target to send. If byte 12 is not 0, the initiator first
// searches for new targets. The reply contains the number of all targets at byte 4, whether more targets follow at
// byte 8, and the number of targets in this reply at byte 12.
static RM_STATUS listTargets(const Function& function, const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 17;
    if (request.number(12))
        service::discoverTargets(function.initiator());
    const std::vector<Node*>& targets = function.initiator().childrenOfType("Target");
    const auto total = uint32_t(targets.size());
    const uint32_t first = std::min(request.number(8), total), end = std::min(first + PAGE, total);
    reply.writeCount(4, total);
    reply.writeNumber(8, end < total);
    reply.writeCount(12, end - first);
    reply.writeNumber(16, total);
    for (uint32_t i = first; i < end; ++i)
        writeTarget(reply, 20 + 516 * (i - first), *targets[i]);
    return RM_STATUS_OK;
}

// Request 0x320: if the login fails, the new target is kept.
static RM_STATUS addTarget(const Function& function, const Request& request, Reply&)
{
    constexpr uint8_t LOG_IN = 0x1, BOOT = 0x2;
    const std::string name = request.text(16, NAME_SIZE);
    if (const service::StatusCode refused = service::addTarget(function.initiator(), name, readPortal(request, 272)))
        return convertStatus(refused);
    Node& target = *service::findTarget(function.initiator(), name);
    if (const RM_STATUS refused = applyGivenOptions(target.at(OPTIONS), request,
                                                    {.loginOffset = 292,
                                                     .loginGivenOffset = 1841,
                                                     .authenticationOffset = 296,
                                                     .authenticationGivenOffset = 1842})) {
        service::removeTarget(target);
        return refused;
    }
    if (!(request.byte(1840) & LOG_IN))
        return RM_STATUS_OK;
    if (const service::StatusCode refused = service::login(target))
        return convertStatus(refused);
    if (request.byte(1840) & BOOT)
        target.childrenOfType("Session").back()->set("iSCSIBoot", "true");
    return RM_STATUS_OK;
}

static RM_STATUS removeTarget(Node& target, const Request&, Reply&)
{
    return convertStatus(service::removeTarget(target));
}

static constexpr uint16_t MIN_TIMEOUT = 1, MAX_TIMEOUT = 3600;

static RM_STATUS replyTarget(Node& target, const Request&, Reply& reply)
{
    constexpr size_t RECORD = 8;
    writeTarget(reply, RECORD, target);
    reply.writeNumberOfWidth(RECORD + 516, target.number("ETO"), 2);
    reply.writeNumberOfWidth(RECORD + 518, MIN_TIMEOUT, 2);
    reply.writeNumberOfWidth(RECORD + 520, MAX_TIMEOUT, 2);
    reply.writeNumberOfWidth(RECORD + 522, target.childrenOfType("TargetPortal").size(), 1);
    reply.writeNumberOfWidth(RECORD + 523, true, 1);
    return RM_STATUS_OK;
}

// Request 0x316: only the time-out can be changed.
static RM_STATUS setTarget(Node& target, const Request& request, Reply&)
{
    constexpr size_t RECORD = 272;
    const uint16_t timeout = request.halfWord(RECORD + 516);
    if (timeout < MIN_TIMEOUT || timeout > MAX_TIMEOUT)
        return RM_STATUS_ERROR_PARAM_VALUE;
    target.setNumber("ETO", timeout);
    return RM_STATUS_OK;
}

static RM_STATUS replyOptions(Node& target, const Request&, Reply& reply)
{
    writeAuthentication(reply, 8, target.at(OPTIONS));
    writeLoginOptions(reply, 1552, target.at(OPTIONS));
    return RM_STATUS_OK;
}

static RM_STATUS setOptions(Node& target, const Request& request, Reply&)
{
    return applyGivenOptions(target.at(OPTIONS), request,
                             {.loginOffset = 1816,
                              .loginGivenOffset = 1823,
                              .authenticationOffset = 272,
                              .authenticationGivenOffset = 1822});
}

static RM_STATUS listPortals(Node& target, const Request& request, Reply& reply)
{
    constexpr uint32_t PERSISTENT = 0x100;
    const std::vector<Node*>& portals = target.childrenOfType("TargetPortal");
    if (!writeListHead(reply, portals.size(),
                       {.capacity = request.number(8), .maxCount = 64, .countOffset = 12, .neededOffset = 8}))
        return RM_STATUS_OK;
    for (size_t i = 0; i < portals.size(); ++i) {
        writePortal(reply, 20 + 24 * i, *portals[i], "TargetIPAddress", "TargetPortNumber");
        reply.writeNumber(40 + 24 * i, uint32_t(portals[i]->number("PortalGroupTag")) << 16 | PERSISTENT);
    }
    return RM_STATUS_OK;
}

// ---- Sessions. A request identifies a session by its handle, which is at byte 4 of the session id.

static Node* findSession(const Node& target, const Request& request, size_t offset)
{
    return target.findWith("Session", "SessionTSIH", std::to_string(request.number(offset + 4)));
}

// Request 0x329: if the request contains a portal, the initiator logs in through this portal. A portal that the target
// does not have yet is added.
static RM_STATUS login(Node& target, const Request& request, Reply&)
{
    if (const RM_STATUS refused = applyGivenOptions(target.at(OPTIONS), request,
                                                    {.loginOffset = 292,
                                                     .loginGivenOffset = 1842,
                                                     .authenticationOffset = 296,
                                                     .authenticationGivenOffset = 1843}))
        return refused;
    if (!request.byte(1841))
        return convertStatus(service::login(target));
    service::addTargetPortal(target, readPortal(request, 272));
    return convertStatus(service::login(target, readPortal(request, 272)));
}

static RM_STATUS logout(Node& target, const Request& request, Reply&)
{
    Node* session = findSession(target, request, 272);
    return session ? convertStatus(service::logout(*session)) : RM_STATUS_ERROR_NO_ENTITY;
}

static RM_STATUS listSessions(Node& target, const Request& request, Reply& reply)
{
    constexpr uint32_t BY_HANDLE = 1;
    const std::vector<Node*>& sessions = target.childrenOfType("Session");
    if (!writeListHead(reply, sessions.size(),
                       {.capacity = request.number(4), .maxCount = 64, .countOffset = 12, .neededOffset = 4}))
        return RM_STATUS_OK;
    for (size_t i = 0; i < sessions.size(); ++i) {
        reply.writeNumber(20 + 32 * i, BY_HANDLE << 24);
        writeNumbers(reply, 24 + 32 * i, *sessions[i], {"SessionTSIH"});
        writePortal(reply, 32 + 32 * i, sessions[i]->at("Connection0"), "DestinationIPAddress",
                    "DestinationPortNumber");
    }
    return RM_STATUS_OK;
}

// Writes the part of a session's record that describes the connection. This part begins at byte 308 of the record.
static void writeConnection(Reply& reply, size_t record, const Node& connection)
{
    const Node& negotiated = connection.at("ConnectionNegotiatedLoginOptions");
    writePortal(reply, record + 308, connection, "SourceIPAddress", "SourcePortNumber");
    writePortal(reply, record + 328, connection, "DestinationIPAddress", "DestinationPortNumber");
    writePortal(reply, record + 348, connection, "RedirectedDestinationIPAddress", "RedirectedDestinationPort");
    writeNumbers(reply, record + 368, negotiated, {"MaxSendDataSegmentLength", "TCPMSS"});
    reply.writeNumber(record + 376, parseChapMethod(negotiated.text("AuthenticationMethod")));
    writeLoginOptions(reply, record + 380, negotiated);  // only the two digests are present
    writeNumbers(reply, record + 384, connection, {"iSCSIConnectionID"});
    reply.writeNumber(record + 388, connection.text("Status") != "LoggedIn");
}

// Request 0x305: the record has 668 bytes.
static RM_STATUS replySession(Node& target, const Request& request, Reply& reply)
{
    constexpr size_t RECORD = 8;
    constexpr const char* DIRECTIONS[] = {"Unknown", "Inbound", "Outbound"};
    const Node* session = findSession(target, request, 8);
    if (!session)
        return RM_STATUS_ERROR_NO_ENTITY;
    const Node &login = session->at("SessionNegotiatedLoginOptions"), &counters = session->at("iSCSISessionStatistics");
    reply.writeZeros(RECORD, 668);
    writeNumbers(reply, RECORD, login, {"MaxConnections", "MaxOutstandingR2T", "FirstBurstLength", "MaxBurstLength"});
    writeFlags(reply, RECORD + 16, login, {"InitialR2T", "ImmediateData"}, 1);
    writeNumbers(
        reply, RECORD + 18, login,
        {"DefaultTime2Wait", "DefaultTime2Retain", "ErrorRecoveryLevel", "DataPDUInOrder", "DataSequenceInOrder"}, 1);
    writeNumbers(reply, RECORD + 24, counters,
                 {"CmdPdus", "RspPdus", "TxDataOctetsHigh", "RxDataOctetsHigh", "DigestErrors", "CxnTimeoutErrors"});
    reply.writeText(RECORD + 48, counters.text("SessionTargetAlias"), NAME_SIZE);
    reply.writeNumber(RECORD + 304, uint32_t(findWord(counters.text("SessionDirection"), DIRECTIONS)));
    writeConnection(reply, RECORD, session->at("Connection0"));
    writeNumbers(reply, RECORD + 392, *session, {"ISID"}, 8);
    writeNumbers(reply, RECORD + 400, *session, {"ISIDQualifier"});
    writeNumbers(reply, RECORD + 408, *session, {"SessionTSIH"}, 2);
    reply.writeText(RECORD + 410, session->text("SessionInitiatorName"), NAME_SIZE);
    writeFlags(reply, RECORD + 666, *session, {"iSCSIBoot"}, 1);
    return RM_STATUS_OK;
}

static RM_STATUS setBootSession(Node& target, const Request& request, Reply&)
{
    Node* session = findSession(target, request, 12);
    if (!session)
        return RM_STATUS_ERROR_NO_ENTITY;
    return applyFlags(*session, request, 8, {"iSCSIBoot"}, "true", "false") ? RM_STATUS_OK
                                                                            : RM_STATUS_ERROR_PARAM_VALUE;
}

// ---- LUNs

// Returns the LUN number as it is sent in messages. It consists of the last four digits of the text in the
// description, with the bytes in reverse order.
static uint32_t getLunNumber(const Node* lun)
{
    const auto digits = uint32_t(std::stoull(lun->text("LUNNumber"), nullptr, 16) & 0xFFFF);
    return (digits & 0x3F) << 8 | digits >> 8;
}

static RM_STATUS listLuns(Node& target, const Request& request, Reply& reply)
{
    const std::vector<Node*>& luns = target.childrenOfType("LUN");
    if (!writeListHead(reply, luns.size(),
                       {.capacity = request.number(4), .maxCount = 512, .countOffset = 12, .neededOffset = 4}))
        return RM_STATUS_OK;
    for (size_t i = 0; i < luns.size(); ++i) {
        reply.writeNumber(20 + 8 * i, getLunNumber(luns[i]));
        writeNumbers(reply, 24 + 8 * i, *luns[i], {"LUNType"});
    }
    return RM_STATUS_OK;
}

// Request 0x307: the reply contains 1516 bytes.
static RM_STATUS replyLun(Node& target, const Request& request, Reply& reply)
{
    const auto found = std::ranges::find(target.childrenOfType("LUN"), request.number(4), getLunNumber);
    if (found == target.childrenOfType("LUN").end())
        return RM_STATUS_ERROR_LUN_NOT_FOUND;
    reply.writeNumber(8, getLunNumber(*found));
    writeNumbers(reply, 12, **found, {"LUNType"});
    size_t offset = 16;
    for (const char* text : {"LUNSize", "BlockSize", "DeviceModelNumber", "DeviceVendorName", "LUNSerialNumber"}) {
        reply.writeText(offset, (*found)->text(text), 256);
        offset += 256;
    }
    reply.writeText(offset, (*found)->text("LUNNumber"), 228);
    return RM_STATUS_OK;
}

// ---- Orders that add invented sessions and LUNs

static std::string growConnectedTargets(const char* type, const std::string& number, void (*addEntry)(Node& target))
{
    for (const Function& function : functions()) {
        if (function.kind != ISCSI)
            continue;
        for (Node* target : function.initiator().childrenOfType("Target")) {
            const size_t wantedCount =
                target->childrenOfType("Session").empty() ? 0 : strtoul(number.c_str(), nullptr, 10);
            for (size_t count = target->childrenOfType(type).size(); count < wantedCount; ++count)
                addEntry(*target);
        }
    }
    return "ok";
}

static void addInventedLun(Node& target)
{
    constexpr uint32_t FIRST_INVENTED = 1000;
    Node& lun = target.add("LUN");
    const uint32_t number = FIRST_INVENTED + lun.instance();
    char text[17];
    snprintf(text, sizeof text, "%014X%02X", number & 0xFF, number >> 8 & 0x3F);
    lun.mergeKind("lun");
    lun.set("LUNNumber", text);
}

static const Query lunsOrder("iscsi-luns", [](const std::string& number) {
    return growConnectedTargets("LUN", number, addInventedLun);
});
static const Query sessionsOrder("sessions", [](const std::string& number) {
    return growConnectedTargets("Session", number, [](Node& target) { service::login(target); });
});

static const FunctionHandler HANDLERS[] = {
    {0x301, 16, listTargets, ISCSI},
    {0x320, 8, addTarget, ISCSI},
    {0x325, 8, handleForTarget<16, removeTarget>, ISCSI},
    {0x30A, 8, handleForTarget<16, replyTarget>, ISCSI},
    {0x316, 8, handleForTarget<16, setTarget>, ISCSI},
    {0x30B, 8, handleForTarget<16, replyOptions>, ISCSI},
    {0x317, 8, handleForTarget<16, setOptions>, ISCSI},
    {0x30C, 12, handleForTarget<20, listPortals>, ISCSI},
    {0x329, 8, handleForTarget<16, login>, ISCSI},
    {0x32A, 8, handleForTarget<16, logout>, ISCSI},
    {0x304, 268, handleForTarget<12, listSessions>, ISCSI},
    {0x305, 296, handleForTarget<40, replySession>, ISCSI},
    {0x31A, 300, handleForTarget<44, setBootSession>, ISCSI},
    {0x306, 268, handleForTarget<12, listLuns>, ISCSI},
    {0x307, 268, handleForTarget<12, replyLun>, ISCSI},
};

}  // namespace agent
