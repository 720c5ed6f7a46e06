// The agent's replies to requests that read or change the initiator of an iSCSI function, or its discovery portals.
// These portals tell the initiator the names of targets.
#include "simulation/testagent/converged/IscsiRecords.h"

namespace agent {

// ---- Names and options of the initiator. Messages contain them in a record of 2316 bytes.

// Offsets in the record of the initiator.
static constexpr size_t ALIAS = 256, DEFAULT_NAME = 512, LOGIN_OPTIONS = 768, AUTHENTICATION = 772;
static constexpr size_t NAME_SIZE = 256;

// Request 0x302: the reply contains the default login options at byte 8, and the record of the initiator at byte 44.
static RM_STATUS replyInitiatorSettings(const Function& function, const Request&, Reply& reply)
{
    constexpr size_t DEFAULT_OPTIONS = 8, INITIATOR = 44;
    const Node &initiator = function.initiator(), &defaults = initiator.at("InitiatorDefaultLoginOptions");
    // The four login options are followed by five numbers of 4 bytes, and then by five numbers of 1 byte.
    writeLoginOptions(reply, DEFAULT_OPTIONS, defaults);
    writeNumbers(
        reply, DEFAULT_OPTIONS + 4, defaults,
        {"MaxConnections", "MaxOutstandingR2T", "FirstBurstLength", "MaxBurstLength", "MaxRecvDataSegmentLength"});
    writeNumbers(
        reply, DEFAULT_OPTIONS + 24, defaults,
        {"DefaultTime2Wait", "DefaultTime2Retain", "ErrorRecoveryLevel", "DataPDUInOrder", "DataSequenceInOrder"},
        sizeof(uint8_t));
    const Node& names = initiator.at("InitiatoriSCSIName");
    reply.writeText(INITIATOR, names.text("InitiatoriSCSIName"), NAME_SIZE);
    reply.writeText(INITIATOR + ALIAS, names.text("InitiatorAlias"), NAME_SIZE);
    reply.writeText(INITIATOR + DEFAULT_NAME, names.text(".DefaultName"), NAME_SIZE);
    writeLoginOptions(reply, INITIATOR + LOGIN_OPTIONS, initiator.at("InitiatorLoginOptions"));
    writeAuthentication(reply, INITIATOR + AUTHENTICATION, initiator.at("InitiatorLoginOptions"));
    return RM_STATUS_OK;
}

// Request 0x32B: if the name in the request is empty, the initiator keeps its current name. An empty
// alias removes the alias.
static RM_STATUS setInitiatorSettings(const Function& function, const Request& request, Reply&)
{
    constexpr size_t INITIATOR = 8;
    Node &options = function.initiator().at("InitiatorLoginOptions"),
         &names = function.initiator().at("InitiatoriSCSIName");
    if (const RM_STATUS refused = applyAuthentication(options, request, INITIATOR + AUTHENTICATION))
        return refused;
    applyLoginOptions(options, request, INITIATOR + LOGIN_OPTIONS);
    const bool hasName = request.byte(INITIATOR) != 0;
    if (hasName)
        names.set("InitiatoriSCSIName", request.text(INITIATOR, NAME_SIZE));
    names.set("InitiatorAlias", request.text(INITIATOR + ALIAS, NAME_SIZE));
    return RM_STATUS_OK;
}

// Request 0x32C: the reply contains a record of 22 numbers and five texts at byte 8.
static RM_STATUS replyIscsiStatistics(const Function& function, const Request&, Reply& reply)
{
    constexpr size_t RECORD = 8;
    const Node& statistics = function.node.at("iSCSIStatistics");
    // clang-format off
    writeNumbers(reply, RECORD, statistics,
                 {"NodeRoles", "PortalCount", "NodeCount", "SessionCount", "SessionFailureCount", "SessionDigestErrors",
                  "SessionConnectionTimeout", "SessionFormatErrors", "LoginFailures", "LastFailureTime",
                  "LoginAcceptRsps", "LoginOtherFailRsps", "LoginRedirectRsps", "LoginAuthFailRsps", "LoginAuthFails",
                  "LoginNegoFails", "LogoutNormals", "LogoutOthers", "PortRowStatus", "PortalRole", "PortalProtocol",
                  "PortalTag"});
    // clang-format on
    reply.writeText(RECORD + 88, statistics.text("LastFailureType"), 256);
    reply.writeText(RECORD + 344, statistics.text("LastSessionFailureType"), 256);
    reply.writeText(RECORD + 600, statistics.text("LastTgtFailureAddr"), 256);
    // The last two texts have 225 bytes in the record. The agent leaves the last byte of each text undefined.
    reply.writeText(RECORD + 856, statistics.text("LastSessionRmtNodeName"), 224);
    reply.writeText(RECORD + 1081, statistics.text("LastTgtFailureName"), 224);
    return RM_STATUS_OK;
}

// Request 0x457: byte 24 contains the tag, byte 28 the size of the value, byte 32 the value. Only IscsiBootBiosState
// can be set.
static RM_STATUS setAttribute(const Function& function, const Request& request, Reply&)
{
    if (request.number(24) != IscsiBootBiosState || request.number(28) != sizeof(uint32_t))
        return RM_STATUS_ERROR_INVALID_ARG;
    return applyFlagsIfValid(function.node, request, 32, {"iSCSIBIOSEnable"}, "yes", "no")
               ? RM_STATUS_OK
               : RM_STATUS_ERROR_PARAM_VALUE;
}

// ---- Discovery portals. Byte 16 of a request contains the address of the portal.

static constexpr char OPTIONS[] = "SendTargetPortalLoginOptions";

// The property of a portal that contains its persistence flag. The agent only stores this flag and sends it back. It
// keeps all portals.
static constexpr char PERSISTENCE[] = ".PersistenceFlag";

// Offsets in the record of a portal. The record begins with the address of the portal. What its last field means is not
// documented. The agent treats this field as the persistence flag.
static constexpr size_t PORTAL_LOGIN_OPTIONS = 20, PORTAL_AUTHENTICATION = 24, PORTAL_PERSISTENCE = 1568;

// Request 0x309: byte 8 contains the capacity of the caller's list. The reply contains the number of portals at bytes 8
// and 12, and the addresses of the portals from byte 20 on.
static RM_STATUS listDiscoveryPortals(const Function& function, const Request& request, Reply& reply)
{
    constexpr size_t FIRST_PORTAL = 20, PORTAL_SIZE = 20;
    const std::vector<Node*>& portals = function.initiator().at("Discovery").childrenOfType("SendTargetPortal");
    if (writeListHeadAndCheckCapacity(
            reply, portals.size(),
            {.capacity = request.number(8), .maxCount = 128, .countOffset = 12, .neededCapacityOffset = 8}))
        for (size_t i = 0; i < portals.size(); ++i)
            writePortal(reply, FIRST_PORTAL + PORTAL_SIZE * i, *portals[i], "IpAddress", "PortNumber");
    return RM_STATUS_OK;
}

// Request 0x31F: after the address of the new portal, the request contains login options and authentication settings.
// If these settings are not valid, the agent removes the new portal again.
static RM_STATUS addDiscoveryPortal(const Function& function, const Request& request, Reply&)
{
    const service::Portal address = readPortal(request, 16);
    if (const service::StatusCode refused = service::addSendTargetPortal(function.initiator(), address))
        return convertStatus(refused);
    constexpr size_t PERSISTENCE_OFFSET = 1585;
    Node& portal = *service::findSendTargetPortal(function.initiator(), address);
    portal.setNumber(PERSISTENCE, request.byte(PERSISTENCE_OFFSET));
    const RM_STATUS refused = applyGivenIscsiOptions(
        portal.at(OPTIONS), request,
        {.loginOffset = 36, .loginGivenOffset = 1586, .authenticationOffset = 40, .authenticationGivenOffset = 1587});
    if (refused)
        portal.parent()->remove(portal);
    return refused;
}

// Calls HANDLE with the portal whose address is in the request.
template <RM_STATUS (*HANDLE)(Node& portal, const Request& request, Reply& reply)>
static RM_STATUS callHandlerWithDiscoveryPortal(const Function& function, const Request& request, Reply& reply)
{
    Node* portal = service::findSendTargetPortal(function.initiator(), readPortal(request, 16));
    return portal ? HANDLE(*portal, request, reply) : RM_STATUS_ERROR_NO_ENTITY;
}

static RM_STATUS removeDiscoveryPortal(Node& portal, const Request&, Reply&)
{
    portal.parent()->remove(portal);
    return RM_STATUS_OK;
}

// Request 0x308: the reply contains the record of the portal at byte 8.
static RM_STATUS replyDiscoveryPortalSettings(Node& portal, const Request&, Reply& reply)
{
    constexpr size_t RECORD = 8;
    writePortal(reply, RECORD, portal, "IpAddress", "PortNumber");
    writeLoginOptions(reply, RECORD + PORTAL_LOGIN_OPTIONS, portal.at(OPTIONS));
    writeAuthentication(reply, RECORD + PORTAL_AUTHENTICATION, portal.at(OPTIONS));
    writeNumbers(reply, RECORD + PORTAL_PERSISTENCE, portal, {PERSISTENCE});
    return RM_STATUS_OK;
}

// Request 0x315: byte 36 contains the record with the new settings of the portal.
static RM_STATUS setDiscoveryPortalSettings(Node& portal, const Request& request, Reply&)
{
    constexpr size_t RECORD = 36;
    if (const RM_STATUS refused = applyAuthentication(portal.at(OPTIONS), request, RECORD + PORTAL_AUTHENTICATION))
        return refused;
    applyLoginOptions(portal.at(OPTIONS), request, RECORD + PORTAL_LOGIN_OPTIONS);
    portal.setNumber(PERSISTENCE, request.number(RECORD + PORTAL_PERSISTENCE));
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x302, 8, replyInitiatorSettings, ISCSI},
    {0x32B, 2324, setInitiatorSettings, ISCSI},
    {0x32C, 8, replyIscsiStatistics, ISCSI},
    {0x457, 8, setAttribute, ISCSI},
    {0x309, 12, listDiscoveryPortals, ISCSI},
    {0x31F, 8, addDiscoveryPortal, ISCSI},
    {0x324, 8, callHandlerWithDiscoveryPortal<removeDiscoveryPortal>, ISCSI},
    {0x308, 8, callHandlerWithDiscoveryPortal<replyDiscoveryPortalSettings>, ISCSI},
    {0x315, 8, callHandlerWithDiscoveryPortal<setDiscoveryPortalSettings>, ISCSI},
};

}  // namespace agent
