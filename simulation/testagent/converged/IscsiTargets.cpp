// The agent's replies to requests that read or change the targets of an iSCSI function, their sessions or their LUNs.
#include <algorithm>

#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/IscsiRecords.h"

namespace agent {

static constexpr char OPTIONS[] = "TargetLoginOptions";
static constexpr size_t NAME_SIZE = 256;

// Calls HANDLE with the target whose name is at byte OFFSET of the request. Returns RM_STATUS_ERROR_NO_ENTITY if there
// is no such target.
template <size_t OFFSET, RM_STATUS (*HANDLE)(Node& target, const Request& request, Reply& reply)>
static RM_STATUS callHandlerWithTarget(const Function& function, const Request& request, Reply& reply)
{
    Node* target = service::findTarget(function.initiator(), request.text(OFFSET, NAME_SIZE));
    return target ? HANDLE(*target, request, reply) : RM_STATUS_ERROR_NO_ENTITY;
}

// ---- Targets

static constexpr size_t TARGET_SIZE = 516;

static void writeTarget(Reply& reply, size_t offset, const Node& target)
{
    constexpr uint32_t HAS_SESSIONS = 0x40, IS_CONNECTED = 0x80;
    reply.writeText(offset, target.text("TargetISCSIName"), NAME_SIZE);
    reply.writeText(offset + 256, target.text("TargetAlias"), NAME_SIZE);
    const uint32_t flags = target.childrenOfType("Session").empty() ? 0 : HAS_SESSIONS | IS_CONNECTED;
    reply.writeNumber(offset + 512, flags << 24);  // one byte with the flags, and three zero bytes
}

// Request 0x301 lists the targets, from the index at byte 8 on. If byte 12 is not 0, the initiator first searches for
// new targets. The meaning of the word at byte 16 of the reply is not known.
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
        writeTarget(reply, 20 + TARGET_SIZE * (i - first), *targets[i]);
    return RM_STATUS_OK;
}

// Request 0x320 adds a target. Byte 1840 contains flags: whether the initiator also logs in, and whether the host boots
// through the new session. If the login fails, the target remains.
static RM_STATUS addTarget(const Function& function, const Request& request, Reply&)
{
    constexpr uint8_t LOG_IN = 0x1, BOOT = 0x2;
    const uint8_t flags = request.byte(1840);
    const std::string name = request.text(16, NAME_SIZE);
    if (const service::StatusCode refused = service::addTarget(function.initiator(), name, readPortal(request, 272)))
        return convertStatus(refused);
    Node& target = *service::findTarget(function.initiator(), name);
    if (const RM_STATUS refused = applyGivenIscsiOptions(target.at(OPTIONS), request,
                                                         {.loginOffset = 292,
                                                          .loginGivenOffset = 1841,
                                                          .authenticationOffset = 296,
                                                          .authenticationGivenOffset = 1842})) {
        service::removeTarget(target);
        return refused;
    }
    if (!(flags & LOG_IN))
        return RM_STATUS_OK;
    if (const service::StatusCode refused = service::login(target))
        return convertStatus(refused);
    if (flags & BOOT)
        target.childrenOfType("Session").back()->set("iSCSIBoot", "true");
    return RM_STATUS_OK;
}

static RM_STATUS removeTarget(Node& target, const Request&, Reply&)
{
    return convertStatus(service::removeTarget(target));
}

static constexpr uint16_t MIN_TIMEOUT = 1, MAX_TIMEOUT = 3600;
// In requests 0x30A and 0x316, the record of a target is longer, because it also contains the time-out of the target.
// These are the offsets of the additional fields.
static constexpr size_t TIMEOUT = TARGET_SIZE, LOWEST_TIMEOUT = 518, HIGHEST_TIMEOUT = 520, PORTAL_COUNT = 522,
                        HAS_TIMEOUT = 523;

static RM_STATUS replyTargetProperties(Node& target, const Request&, Reply& reply)
{
    constexpr size_t RECORD = 8;
    writeTarget(reply, RECORD, target);
    reply.writeNumberOfWidth(RECORD + TIMEOUT, target.number("ETO"), 2);
    reply.writeNumberOfWidth(RECORD + LOWEST_TIMEOUT, MIN_TIMEOUT, 2);
    reply.writeNumberOfWidth(RECORD + HIGHEST_TIMEOUT, MAX_TIMEOUT, 2);
    reply.writeNumberOfWidth(RECORD + PORTAL_COUNT, target.childrenOfType("TargetPortal").size(), 1);
    reply.writeNumberOfWidth(RECORD + HAS_TIMEOUT, true, 1);
    return RM_STATUS_OK;
}

// Request 0x316 contains the same record as the reply to 0x30A. Only the time-out can be changed.
static RM_STATUS setTargetTimeout(Node& target, const Request& request, Reply&)
{
    constexpr size_t RECORD = 272;
    const uint16_t timeout = request.halfWord(RECORD + TIMEOUT);
    if (timeout < MIN_TIMEOUT || timeout > MAX_TIMEOUT)
        return RM_STATUS_ERROR_PARAM_VALUE;
    target.setNumber("ETO", timeout);
    return RM_STATUS_OK;
}

// Request 0x30B: the reply contains the authentication settings at byte 8, and the login options at byte 1552.
static RM_STATUS replyTargetLoginOptions(Node& target, const Request&, Reply& reply)
{
    writeAuthentication(reply, 8, target.at(OPTIONS));
    writeLoginOptions(reply, 1552, target.at(OPTIONS));
    return RM_STATUS_OK;
}

// Request 0x317 changes the authentication settings, the login options, or both.
static RM_STATUS setTargetLoginOptions(Node& target, const Request& request, Reply&)
{
    return applyGivenIscsiOptions(target.at(OPTIONS), request,
                                  {.loginOffset = 1816,
                                   .loginGivenOffset = 1823,
                                   .authenticationOffset = 272,
                                   .authenticationGivenOffset = 1822});
}

// Request 0x30C: byte 8 contains the capacity of the caller's list. The portals begin at byte 20 of the reply, with 24
// bytes each.
static RM_STATUS listTargetPortals(Node& target, const Request& request, Reply& reply)
{
    constexpr uint32_t PERSISTENT = 0x100;
    const std::vector<Node*>& portals = target.childrenOfType("TargetPortal");
    if (!writeListHeadAndCheckCapacity(
            reply, portals.size(),
            {.capacity = request.number(8), .maxCount = 64, .countOffset = 12, .neededCapacityOffset = 8}))
        return RM_STATUS_OK;  // the caller's list is too small, and the reply says so
    for (size_t i = 0; i < portals.size(); ++i) {
        const size_t entry = 20 + 24 * i;
        writePortal(reply, entry, *portals[i], "TargetIPAddress", "TargetPortNumber");
        reply.writeNumber(entry + 20, uint32_t(portals[i]->number("PortalGroupTag")) << 16 | PERSISTENT);
    }
    return RM_STATUS_OK;
}

// ---- Sessions

// Returns the session whose id is at this offset of the request, or null. The id contains the handle of the session.
static Node* findSession(const Node& target, const Request& request, size_t idOffset)
{
    constexpr size_t HANDLE = 4;
    return target.findChildWithProperty("Session", "SessionTSIH", std::to_string(request.number(idOffset + HANDLE)));
}

// Request 0x329: the initiator logs in to the target. If necessary, the portal in the request is added to the target.
static RM_STATUS login(Node& target, const Request& request, Reply&)
{
    if (const RM_STATUS refused = applyGivenIscsiOptions(target.at(OPTIONS), request,
                                                         {.loginOffset = 292,
                                                          .loginGivenOffset = 1842,
                                                          .authenticationOffset = 296,
                                                          .authenticationGivenOffset = 1843}))
        return refused;
    const bool hasPortal = request.byte(1841);
    if (!hasPortal)
        return convertStatus(service::login(target));
    service::addTargetPortal(target, readPortal(request, 272));
    return convertStatus(service::login(target, readPortal(request, 272)));
}

// Request 0x32A closes the session whose id is at byte 272.
static RM_STATUS logout(Node& target, const Request& request, Reply&)
{
    Node* session = findSession(target, request, 272);
    return session ? convertStatus(service::logout(*session)) : RM_STATUS_ERROR_NO_ENTITY;
}

// Request 0x304: byte 4 contains the capacity of the caller's list. Each session has 32 bytes: its id, and the portal
// of the storage system.
static RM_STATUS listSessions(Node& target, const Request& request, Reply& reply)
{
    constexpr uint32_t BY_HANDLE = 1;  // this kind of session id contains a handle
    const std::vector<Node*>& sessions = target.childrenOfType("Session");
    if (!writeListHeadAndCheckCapacity(
            reply, sessions.size(),
            {.capacity = request.number(4), .maxCount = 64, .countOffset = 12, .neededCapacityOffset = 4}))
        return RM_STATUS_OK;  // the caller's list is too small, and the reply says so
    for (size_t i = 0; i < sessions.size(); ++i) {
        const size_t entry = 20 + 32 * i;
        reply.writeNumber(entry, BY_HANDLE << 24);
        writeNumbers(reply, entry + 4, *sessions[i], {"SessionTSIH"});
        writePortal(reply, entry + 12, sessions[i]->at("Connection0"), "DestinationIPAddress", "DestinationPortNumber");
    }
    return RM_STATUS_OK;
}

// Writes the bytes 308 to 391 of a session's record, which describe the connection.
static void writeConnection(Reply& reply, size_t record, const Node& connection)
{
    const Node& negotiated = connection.at("ConnectionNegotiatedLoginOptions");
    writePortal(reply, record + 308, connection, "SourceIPAddress", "SourcePortNumber");
    writePortal(reply, record + 328, connection, "DestinationIPAddress", "DestinationPortNumber");
    writePortal(reply, record + 348, connection, "RedirectedDestinationIPAddress", "RedirectedDestinationPort");
    writeNumbers(reply, record + 368, negotiated, {"MaxSendDataSegmentLength", "TCPMSS"});
    reply.writeNumber(record + 376, parseChapMethod(negotiated.text("AuthenticationMethod")));
    // The record has four login options. A connection has only two of them, the digests, so the others are 0.
    writeLoginOptions(reply, record + 380, negotiated);
    writeNumbers(reply, record + 384, connection, {"iSCSIConnectionID"});
    constexpr uint32_t LOGGED_IN = 0, NOT_LOGGED_IN = 1;
    reply.writeNumber(record + 388, connection.text("Status") == "LoggedIn" ? LOGGED_IN : NOT_LOGGED_IN);
}

// Request 0x305: the reply contains a record that describes the session.
static RM_STATUS replyIscsiSession(Node& target, const Request& request, Reply& reply)
{
    constexpr size_t SESSION_ID = 8;                 // offset in the request
    constexpr size_t RECORD = 8, RECORD_SIZE = 668;  // offset in the reply
    // Offsets of the parts of the record. It begins with the login options.
    constexpr size_t LOGIN_FLAGS = 16, LOGIN_BYTES = 18, COUNTERS = 24, TARGET_ALIAS = 48, DIRECTION = 304, ISID = 392,
                     ISID_QUALIFIER = 400, HANDLE = 408, INITIATOR_NAME = 410, IS_BOOT_SESSION = 666;
    constexpr const char* DIRECTIONS[] = {"Unknown", "Inbound", "Outbound"};
    const Node* session = findSession(target, request, SESSION_ID);
    if (!session)
        return RM_STATUS_ERROR_NO_ENTITY;
    const Node &login = session->at("SessionNegotiatedLoginOptions"), &counters = session->at("iSCSISessionStatistics");
    reply.writeZeros(RECORD, RECORD_SIZE);
    writeNumbers(reply, RECORD, login, {"MaxConnections", "MaxOutstandingR2T", "FirstBurstLength", "MaxBurstLength"});
    writeFlags(reply, RECORD + LOGIN_FLAGS, login, {"InitialR2T", "ImmediateData"}, sizeof(uint8_t));
    writeNumbers(
        reply, RECORD + LOGIN_BYTES, login,
        {"DefaultTime2Wait", "DefaultTime2Retain", "ErrorRecoveryLevel", "DataPDUInOrder", "DataSequenceInOrder"},
        sizeof(uint8_t));
    writeNumbers(reply, RECORD + COUNTERS, counters,
                 {"CmdPdus", "RspPdus", "TxDataOctetsHigh", "RxDataOctetsHigh", "DigestErrors", "CxnTimeoutErrors"});
    reply.writeText(RECORD + TARGET_ALIAS, counters.text("SessionTargetAlias"), NAME_SIZE);
    reply.writeNumber(RECORD + DIRECTION, uint32_t(findWordIndex(counters.text("SessionDirection"), DIRECTIONS)));
    writeConnection(reply, RECORD, session->at("Connection0"));  // from byte 308 of the record on
    writeNumbers(reply, RECORD + ISID, *session, {"ISID"}, sizeof(uint64_t));
    writeNumbers(reply, RECORD + ISID_QUALIFIER, *session, {"ISIDQualifier"});
    writeNumbers(reply, RECORD + HANDLE, *session, {"SessionTSIH"}, sizeof(uint16_t));
    reply.writeText(RECORD + INITIATOR_NAME, session->text("SessionInitiatorName"), NAME_SIZE);
    writeFlags(reply, RECORD + IS_BOOT_SESSION, *session, {"iSCSIBoot"}, sizeof(uint8_t));
    return RM_STATUS_OK;
}

// Request 0x31A: byte 8 contains 1 if the host shall boot through the session, or 0 if not. Byte 12 contains the id of
// the session.
static RM_STATUS setIscsiBootSession(Node& target, const Request& request, Reply&)
{
    Node* session = findSession(target, request, 12);
    if (!session)
        return RM_STATUS_ERROR_NO_ENTITY;
    return applyFlagsIfValid(*session, request, 8, {"iSCSIBoot"}, "true", "false") ? RM_STATUS_OK
                                                                                   : RM_STATUS_ERROR_PARAM_VALUE;
}

// ---- LUNs

// The property "LUNNumber" contains the eight bytes of a LUN in reverse order. So its last four digits are the
// addressing method (2 bits) and the number (14 bits).
static constexpr uint32_t NUMBER_BITS = 0x3FFF;

// Returns the number by which requests and replies identify a LUN. The property "LUNNumber" contains the two bytes of
// this number in reverse order.
static uint32_t getLunNumber(const Node* lun)
{
    const auto lastDigits = uint16_t(std::stoull(lun->text("LUNNumber"), nullptr, 16));
    return __builtin_bswap16(lastDigits) & NUMBER_BITS;
}

// Request 0x306: byte 4 contains the capacity of the caller's list. The reply contains the number and the type of each
// LUN from byte 20 on.
static RM_STATUS listLuns(Node& target, const Request& request, Reply& reply)
{
    const std::vector<Node*>& luns = target.childrenOfType("LUN");
    if (!writeListHeadAndCheckCapacity(
            reply, luns.size(),
            {.capacity = request.number(4), .maxCount = 512, .countOffset = 12, .neededCapacityOffset = 4}))
        return RM_STATUS_OK;  // the caller's list is too small, and the reply says so
    for (size_t i = 0; i < luns.size(); ++i) {
        const size_t entry = 20 + 8 * i;
        reply.writeNumber(entry, getLunNumber(luns[i]));
        writeNumbers(reply, entry + 4, *luns[i], {"LUNType"});
    }
    return RM_STATUS_OK;
}

// Request 0x307: byte 4 contains the number of the LUN. The reply contains its number, its type, and six texts.
static RM_STATUS replyLunProperties(Node& target, const Request& request, Reply& reply)
{
    const auto found = std::ranges::find(target.childrenOfType("LUN"), request.number(4), getLunNumber);
    if (found == target.childrenOfType("LUN").end())
        return RM_STATUS_ERROR_LUN_NOT_FOUND;
    reply.writeNumber(8, getLunNumber(*found));
    writeNumbers(reply, 12, **found, {"LUNType"});
    size_t offset = 16;
    for (const char* property : {"LUNSize", "BlockSize", "DeviceModelNumber", "DeviceVendorName", "LUNSerialNumber"}) {
        reply.writeText(offset, (*found)->text(property), 256);
        offset += 256;
    }
    constexpr size_t LAST_WIDTH = 228;  // the last text, the name of the LUN, has fewer bytes than the others
    reply.writeText(offset, (*found)->text("LUNNumber"), LAST_WIDTH);
    return RM_STATUS_OK;
}

// ---- Orders that add invented sessions and LUNs

// Adds children of this type to each connected target, until the target has `number` children of this type.
static std::string addChildrenToConnectedTargets(const char* type, const std::string& number,
                                                 void (*addChild)(Node& target))
{
    const size_t wantedCount = strtoul(number.c_str(), nullptr, 10);
    for (const Function& function : pciFunctions()) {
        if (function.kind != ISCSI)
            continue;
        for (Node* target : function.initiator().childrenOfType("Target")) {
            const bool isConnected = !target->childrenOfType("Session").empty();
            for (size_t count = target->childrenOfType(type).size(); isConnected && count < wantedCount; ++count)
                addChild(*target);
        }
    }
    return DONE_REPLY;
}

static void addLunWithUniqueNumber(Node& target)
{
    constexpr uint32_t FIRST_INVENTED = 1000;
    Node& lun = target.add("LUN");
    const uint32_t number = FIRST_INVENTED + lun.instance();
    // The property "LUNNumber" contains the two bytes of the number in reverse order.
    const uint32_t lastDigits = __builtin_bswap16(uint16_t(number & NUMBER_BITS));
    char text[17];
    snprintf(text, sizeof text, "%016X", lastDigits);
    lun.copyDefaultValuesOfKind("lun");
    lun.set("LUNNumber", text);
}

static const ControlCommand addLunsCommand("iscsi-luns", [](const std::string& number) {
    return addChildrenToConnectedTargets("LUN", number, addLunWithUniqueNumber);
});
static const ControlCommand commandToAddSessions("sessions", [](const std::string& number) {
    return addChildrenToConnectedTargets("Session", number, [](Node& target) { service::login(target); });
});

static const FunctionHandler HANDLERS[] = {
    {0x301, 16, listTargets, ISCSI},
    {0x320, 8, addTarget, ISCSI},
    {0x325, 8, callHandlerWithTarget<16, removeTarget>, ISCSI},
    {0x30A, 8, callHandlerWithTarget<16, replyTargetProperties>, ISCSI},
    {0x316, 8, callHandlerWithTarget<16, setTargetTimeout>, ISCSI},
    {0x30B, 8, callHandlerWithTarget<16, replyTargetLoginOptions>, ISCSI},
    {0x317, 8, callHandlerWithTarget<16, setTargetLoginOptions>, ISCSI},
    {0x30C, 12, callHandlerWithTarget<20, listTargetPortals>, ISCSI},
    {0x329, 8, callHandlerWithTarget<16, login>, ISCSI},
    {0x32A, 8, callHandlerWithTarget<16, logout>, ISCSI},
    {0x304, 268, callHandlerWithTarget<12, listSessions>, ISCSI},
    {0x305, 296, callHandlerWithTarget<40, replyIscsiSession>, ISCSI},
    {0x31A, 300, callHandlerWithTarget<44, setIscsiBootSession>, ISCSI},
    {0x306, 268, callHandlerWithTarget<12, listLuns>, ISCSI},
    {0x307, 268, callHandlerWithTarget<12, replyLunProperties>, ISCSI},
};

}  // namespace agent
