// The initiator of an iSCSI function, and the portals that it asks for targets.
#include "simulation/testagent/converged/IscsiRecords.h"

namespace agent {

// ---- Its names and options: 2316 bytes

// 0x302: the default login options at byte 8, the initiator at 44.
static RM_STATUS tellInitiator(const Function& function, const Request&, Reply& reply)
{
    const Node &initiator = function.initiator(), &defaults = initiator.at("InitiatorDefaultLoginOptions");
    putLoginOptions(reply, 8, defaults);
    putNumbers(
        reply, 12, defaults,
        {"MaxConnections", "MaxOutstandingR2T", "FirstBurstLength", "MaxBurstLength", "MaxRecvDataSegmentLength"});
    putNumbers(
        reply, 32, defaults,
        {"DefaultTime2Wait", "DefaultTime2Retain", "ErrorRecoveryLevel", "DataPDUInOrder", "DataSequenceInOrder"}, 1);
    const Node& names = initiator.at("InitiatoriSCSIName");
    reply.text(44, names.text("InitiatoriSCSIName"), 256);
    reply.text(44 + 256, names.text("InitiatorAlias"), 256);
    reply.text(44 + 512, names.text(".DefaultName"), 256);
    putLoginOptions(reply, 44 + 768, initiator.at("InitiatorLoginOptions"));
    putAuthentication(reply, 44 + 772, initiator.at("InitiatorLoginOptions"));
    return RM_STATUS_OK;
}

// 0x32B: an empty name stays, an empty alias does not.
static RM_STATUS setInitiator(const Function& function, const Request& request, Reply&)
{
    Node &options = function.initiator().at("InitiatorLoginOptions"),
         &names = function.initiator().at("InitiatoriSCSIName");
    if (const RM_STATUS refused = applyAuthentication(options, request, 8 + 772))
        return refused;
    applyLoginOptions(options, request, 8 + 768);
    if (request.byte(8))
        names.set("InitiatoriSCSIName", request.text(8, 256));
    names.set("InitiatorAlias", request.text(8 + 256, 256));
    return RM_STATUS_OK;
}

// 0x32C
static RM_STATUS tellStatistics(const Function& function, const Request&, Reply& reply)
{
    const Node& statistics = function.node.at("iSCSIStatistics");
    // clang-format off
    putNumbers(reply, 8, statistics,
               {"NodeRoles", "PortalCount", "NodeCount", "SessionCount", "SessionFailureCount", "SessionDigestErrors",
                "SessionConnectionTimeout", "SessionFormatErrors", "LoginFailures", "LastFailureTime", "LoginAcceptRsps",
                "LoginOtherFailRsps", "LoginRedirectRsps", "LoginAuthFailRsps", "LoginAuthFails", "LoginNegoFails",
                "LogoutNormals", "LogoutOthers", "PortRowStatus", "PortalRole", "PortalProtocol", "PortalTag"});
    // clang-format on
    reply.text(8 + 88, statistics.text("LastFailureType"), 256);
    reply.text(8 + 344, statistics.text("LastSessionFailureType"), 256);
    reply.text(8 + 600, statistics.text("LastTgtFailureAddr"), 256);
    reply.text(8 + 856, statistics.text("LastSessionRmtNodeName"), 224);
    reply.text(8 + 1081, statistics.text("LastTgtFailureName"), 224);
    return RM_STATUS_OK;
}

// 0x457: the tag at byte 24, the size of the value at 28, the value at 32. Only booting can be set.
static RM_STATUS setAttribute(const Function& function, const Request& request, Reply&)
{
    if (request.number(24) != IscsiBootBiosState || request.number(28) != sizeof(uint32_t))
        return RM_STATUS_ERROR_INVALID_ARG;
    return applyFlags(function.node, request, 32, {"iSCSIBIOSEnable"}, "yes", "no") ? RM_STATUS_OK
                                                                                    : RM_STATUS_ERROR_PARAM_VALUE;
}

// ---- Portals. The one that a request means stands at byte 16. Its flag is only kept.

static constexpr char OPTIONS[] = "SendTargetPortalLoginOptions";

// 0x309
static RM_STATUS listPortals(const Function& function, const Request& request, Reply& reply)
{
    const std::vector<Node*>& portals = function.initiator().at("Discovery").childrenOfType("SendTargetPortal");
    if (putListHead(reply, portals.size(), {.capacity = request.number(8), .maxCount = 128, .count = 12, .needed = 8}))
        for (size_t i = 0; i < portals.size(); ++i)
            putPortal(reply, 20 + 20 * i, *portals[i], "IpAddress", "PortNumber");
    return RM_STATUS_OK;
}

// 0x31F
static RM_STATUS addPortal(const Function& function, const Request& request, Reply&)
{
    const service::Portal address = portalAt(request, 16);
    if (const service::StatusCode refused = service::addSendTargetPortal(function.initiator(), address))
        return statusOf(refused);
    Node& portal = *service::findSendTargetPortal(function.initiator(), address);
    portal.setNumber(".Flag", request.byte(1585));
    const RM_STATUS refused = applyGivenOptions(portal.at(OPTIONS), request, {36, 1586, 40, 1587});
    if (refused)
        portal.parent()->remove(portal);
    return refused;
}

template <RM_STATUS (*ANSWER)(Node& portal, const Request& request, Reply& reply)>
static RM_STATUS withPortal(const Function& function, const Request& request, Reply& reply)
{
    Node* portal = service::findSendTargetPortal(function.initiator(), portalAt(request, 16));
    return portal ? ANSWER(*portal, request, reply) : RM_STATUS_ERROR_NO_ENTITY;
}

// 0x324
static RM_STATUS removePortal(Node& portal, const Request&, Reply&)
{
    portal.parent()->remove(portal);
    return RM_STATUS_OK;
}

// 0x308
static RM_STATUS tellPortal(Node& portal, const Request&, Reply& reply)
{
    putPortal(reply, 8, portal, "IpAddress", "PortNumber");
    putLoginOptions(reply, 8 + 20, portal.at(OPTIONS));
    putAuthentication(reply, 8 + 24, portal.at(OPTIONS));
    putNumbers(reply, 8 + 1568, portal, {".Flag"});
    return RM_STATUS_OK;
}

// 0x315
static RM_STATUS setPortal(Node& portal, const Request& request, Reply&)
{
    if (const RM_STATUS refused = applyAuthentication(portal.at(OPTIONS), request, 36 + 24))
        return refused;
    applyLoginOptions(portal.at(OPTIONS), request, 36 + 20);
    portal.setNumber(".Flag", request.number(36 + 1568));
    return RM_STATUS_OK;
}

static const FunctionHandler HANDLERS[] = {
    {0x302, 8, tellInitiator, ISCSI},
    {0x32B, 2324, setInitiator, ISCSI},
    {0x32C, 8, tellStatistics, ISCSI},
    {0x457, 8, setAttribute, ISCSI},
    {0x309, 12, listPortals, ISCSI},
    {0x31F, 8, addPortal, ISCSI},
    {0x324, 8, withPortal<removePortal>, ISCSI},
    {0x308, 8, withPortal<tellPortal>, ISCSI},
    {0x315, 8, withPortal<setPortal>, ISCSI},
};

}  // namespace agent
