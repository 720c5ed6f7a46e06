// The sessions with a target, and their connections.
#include "rmapi/cna/iscsi/MalTargets.h"
#include "rmapi/cna/mal/MalActions.h"

// ---- Connections

static MalNode connectionOf(int32_t session)
{
    return MalNode(session) / "Connection0";
}

namespace {
// One part of each of a connection's addresses. The record gets them only as a whole.
template <typename Part>
struct Ends {
    Part DestinationIPAddress{}, RedirectedDestinationIPAddress{}, SourceIPAddress{};

    RM_STATUS read(const MalNode& node, MalPropertyKind kind)
    {
        return readGroup(node,
                         {{kind, {ROWS(this, DestinationIPAddress, RedirectedDestinationIPAddress, SourceIPAddress)}}});
    }
    void store(MAL_Connection& connection, void (*put)(MAL_IpAddress& address, const Part& part)) const
    {
        put(connection.DestinationIPAddress, DestinationIPAddress);
        put(connection.RedirectedDestinationIPAddress, RedirectedDestinationIPAddress);
        put(connection.SourceIPAddress, SourceIPAddress);
    }
};
}  // namespace

static RM_STATUS readIpv4Ends(const MalNode& node, MAL_Connection& connection)
{
    Ends<uint8_t[4]> ends;
    if (const RM_STATUS failed = ends.read(node, MAL_IPV4S))
        return failed;
    ends.store(connection,
               [](MAL_IpAddress& address, const uint8_t(&bytes)[4]) { memcpy(address.v4, bytes, sizeof bytes); });
    connection.flags &= ~MAL_IPV6;
    return RM_STATUS_OK;
}

static RM_STATUS readIpv6Ends(const MalNode& node, MAL_Connection& connection)
{
    Ends<MAL_Ipv6Address> ends;
    const RM_STATUS status = ends.read(node, MAL_IPV6S);
    ends.store(connection, [](MAL_IpAddress& address, const MAL_Ipv6Address& read) {
        address.v6 = read;
        Ipv6AddressToString(read.bytes, address.v6.text);
    });
    connection.flags |= MAL_IPV6;
    return status;
}

RM_STATUS MAL_GetGroup_Connection(int32_t session, MAL_Connection* connection)
{
    const MalNode node = connectionOf(session);
    if (const RM_STATUS failed = readGroup(node, {{MAL_TEXTS, {ROWS(connection, Status)}},
                                                  {MAL_INTEGERS,
                                                   {ROWS(connection, DestinationPortNumber, iSCSIConnectionID,
                                                         RedirectedDestinationPort, SourcePortNumber)}}}))
        return failed;
    std::string destination;
    const RM_STATUS known = node.get("DestinationIPAddress", destination);
    const RM_STATUS status =
        IsIpv4(destination.c_str()) ? readIpv4Ends(node, *connection) : readIpv6Ends(node, *connection);
    return status ? status : known;  // else IPv4 addresses would pass as IPv6 ones of zeros
}

RM_STATUS MAL_GetGroup_ConnectionNegotiatedLoginOptions(int32_t session, MAL_Connection* connection)
{
    return readGroup(connectionOf(session) / "ConnectionNegotiatedLoginOptions",
                     {{MAL_TEXTS, {ROWS(connection, AuthenticationMethod, DataDigest, HeaderDigest)}},
                      {MAL_INTEGERS, {ROWS(connection, MaxSendDataSegmentLength, TCPMSS)}}});
}

// ---- Sessions

RM_STATUS MAL_GetGroup_Session(int32_t session, MAL_SessionProperties* all)
{
    return readGroup(MalNode(session), {{MAL_TEXTS, {ROWS(all, iSCSIBoot, SessionInitiatorName, SessionStatus)}},
                                        {MAL_INTEGERS, {ROWS(all, SessionTSIH)}},
                                        {MAL_HEX, {ROWS(all, ISIDQualifier)}},
                                        {MAL_HEX, {ROWS(all, ISID)}},
                                        {MAL_FLAGS, {ROWS(all, Persistent)}}});
}

RM_STATUS MAL_GetGroup_SessionNegotiatedLoginOptions(int32_t session, MAL_NegotiatedLoginOptions* options)
{
    return readGroup(
        MalNode(session) / "SessionNegotiatedLoginOptions",
        {{MAL_TEXTS, {ROWS(options, ImmediateData, InitialR2T)}},
         {MAL_INTEGERS,
          {ROWS(options, MaxConnections, MaxOutstandingR2T, FirstBurstLength, MaxBurstLength, DefaultTime2Wait,
                DefaultTime2Retain, ErrorRecoveryLevel, DataPDUInOrder, DataSequenceInOrder)}}});
}

RM_STATUS MAL_GetGroup_iSCSISessionStatistics(int32_t session, MAL_SessionStatistics* all)
{
    return readGroup(
        MalNode(session) / "iSCSISessionStatistics",
        {{MAL_TEXTS, {ROWS(all, SessionDirection, SessionTargetAlias)}, MAL_IGNORE_FAILURE},
         {MAL_INTEGERS,
          {ROWS(all, CmdPdus, CxnTimeoutErrors, DigestErrors, RspPdus, RxDataOctetsHigh, TxDataOctetsHigh)},
          MAL_IGNORE_FAILURE}});
}

RM_STATUS MAL_GetSessionProperties(int32_t session, MAL_SessionProperties* all)
{
    if (const RM_STATUS failed = MAL_GetGroup_Session(session, all))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_SessionNegotiatedLoginOptions(session, &all->login))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_iSCSISessionStatistics(session, &all->statistics))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_Connection(session, &all->connections[0]))
        return failed;
    return MAL_GetGroup_ConnectionNegotiatedLoginOptions(session, &all->connections[0]);
}

RM_STATUS MAL_TargetLogin(int32_t target, const MAL_LoginRequest* request)
{
    constexpr int32_t AUTHENTICATION_FAILED = 25, WRONG_CHAP_SECRET = 26;
    const bool addressGiven = request->flags & MAL_IPV6 || isNewIpAddress(request->address.v4);
    return MalAction(MalNode(target), "Login")
        .run({argumentIfGiven(addressGiven, malAddressText(request->address, request->flags)),
              argumentIfGiven(request->PortNumber != MAL_NOT_GIVEN, request->PortNumber),
              argumentIfGiven(request->name[0], malFieldText(request->name)),
              argumentIfGiven(request->value != MAL_NOT_GIVEN, request->value), "False"},
             {.codes = {{AUTHENTICATION_FAILED, RM_STATUS_ERROR_AUTHENTICATION},
                        {WRONG_CHAP_SECRET, RM_STATUS_ERROR_AUTHENTICATION}},
              .fallbackStatus = RM_STATUS_ERROR_MAL,
              .rawStatus = true});
}

RM_STATUS MAL_TargetLogout(int32_t target, int32_t session)
{
    constexpr int32_t BOOT_SESSION = 126;  // the service's code, and the status
    return MalAction(MalNode(target), "Logout")
        .runOnChild("Session", session, {.codes = {{BOOT_SESSION, BOOT_SESSION}}});
}

RM_STATUS MAL_SetSession_iSCSIBoot(int32_t session, int32_t boot)
{
    return writeFlags(MalNode(session), {"true", "false"}, {{"iSCSIBoot", boot}}, std::nullopt);
}
