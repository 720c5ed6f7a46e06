// Reads the sessions of an initiator with a target, and their connections. Also logs in and out.
#include "rmapi/cna/iscsi/MalTargets.h"
#include "rmapi/cna/mal/MalActions.h"

// ---- Connections

// Finds the first connection of a session. The library does not read any others.
static MalNode findConnectionNode(int32_t session)
{
    return MalNode(session) / "Connection0";
}

namespace {
// The three addresses of a connection, either as IPv4 or as IPv6 addresses. They are copied into the record of the
// caller after all of them have been read.
template <typename Address>
struct ConnectionAddresses {
    Address DestinationIPAddress{}, RedirectedDestinationIPAddress{}, SourceIPAddress{};

    RM_STATUS read(const MalNode& node, MalPropertyKind kind)
    {
        return readProperties(
            node, {{kind, {MEMBERS(this, DestinationIPAddress, RedirectedDestinationIPAddress, SourceIPAddress)}}});
    }
    void copyTo(MAL_Connection& connection, void (*copyAddress)(MAL_IpAddress& to, const Address& from)) const
    {
        copyAddress(connection.DestinationIPAddress, DestinationIPAddress);
        copyAddress(connection.RedirectedDestinationIPAddress, RedirectedDestinationIPAddress);
        copyAddress(connection.SourceIPAddress, SourceIPAddress);
    }
};
}  // namespace

// Reads the three addresses of a connection. If this fails, `connection` does not change.
static RM_STATUS readIpv4Addresses(const MalNode& node, MAL_Connection& connection)
{
    ConnectionAddresses<uint8_t[4]> addresses;
    if (const RM_STATUS failed = addresses.read(node, MAL_IPV4S))
        return failed;
    addresses.copyTo(connection, [](MAL_IpAddress& to, const uint8_t(&from)[4]) { memcpy(to.v4, from, sizeof from); });
    connection.flags &= ~MAL_IPV6;
    return RM_STATUS_OK;
}

// Reads the three addresses of a connection. `connection` receives the addresses that can be read, even if another one
// cannot be read. The bits of the missing address are then all 0.
static RM_STATUS readIpv6Addresses(const MalNode& node, MAL_Connection& connection)
{
    ConnectionAddresses<MAL_Ipv6Address> addresses;
    const RM_STATUS status = addresses.read(node, MAL_IPV6S);
    addresses.copyTo(connection, [](MAL_IpAddress& to, const MAL_Ipv6Address& from) {
        to.v6 = from;
        Ipv6AddressToString(from.bytes, to.v6.text);
    });
    connection.flags |= MAL_IPV6;
    return status;
}

RM_STATUS MAL_GetGroup_Connection(int32_t session, MAL_Connection* connection)
{
    const MalNode node = findConnectionNode(session);
    if (const RM_STATUS failed = readProperties(node, {{MAL_TEXTS, {MEMBERS(connection, Status)}},
                                                       {MAL_INTEGERS,
                                                        {MEMBERS(connection, DestinationPortNumber, iSCSIConnectionID,
                                                                 RedirectedDestinationPort, SourcePortNumber)}}}))
        return failed;
    std::string destination;
    const RM_STATUS destinationStatus = node.get("DestinationIPAddress", destination);
    const RM_STATUS status =
        IsIpv4(destination.c_str()) ? readIpv4Addresses(node, *connection) : readIpv6Addresses(node, *connection);
    // If `destination` could not be read, it is empty and does not show whether the connection uses IPv4 or IPv6. The
    // addresses in `connection` may then be wrong, so report the failure.
    return status ? status : destinationStatus;
}

RM_STATUS MAL_GetGroup_ConnectionNegotiatedLoginOptions(int32_t session, MAL_Connection* connection)
{
    return readProperties(findConnectionNode(session) / "ConnectionNegotiatedLoginOptions",
                          {{MAL_TEXTS, {MEMBERS(connection, AuthenticationMethod, DataDigest, HeaderDigest)}},
                           {MAL_INTEGERS, {MEMBERS(connection, MaxSendDataSegmentLength, TCPMSS)}}});
}

// ---- Sessions

// Reads only the properties of the node "Session" itself. The service stores the other properties of a session in
// further nodes below this one, for example in "SessionNegotiatedLoginOptions".
RM_STATUS MAL_GetGroup_Session(int32_t session, MAL_SessionProperties* properties)
{
    // readProperties() stops after the first line that contains a failure. So ISID is not read if ISIDQualifier cannot
    // be read.
    return readProperties(MalNode(session),
                          {{MAL_TEXTS, {MEMBERS(properties, iSCSIBoot, SessionInitiatorName, SessionStatus)}},
                           {MAL_INTEGERS, {MEMBERS(properties, SessionTSIH)}},
                           {MAL_HEX, {MEMBERS(properties, ISIDQualifier)}},
                           {MAL_HEX, {MEMBERS(properties, ISID)}},
                           {MAL_FLAGS, {MEMBERS(properties, Persistent)}}});
}

RM_STATUS MAL_GetGroup_SessionNegotiatedLoginOptions(int32_t session, MAL_NegotiatedLoginOptions* options)
{
    return readProperties(
        MalNode(session) / "SessionNegotiatedLoginOptions",
        {{MAL_TEXTS, {MEMBERS(options, ImmediateData, InitialR2T)}},
         {MAL_INTEGERS,
          {MEMBERS(options, MaxConnections, MaxOutstandingR2T, FirstBurstLength, MaxBurstLength, DefaultTime2Wait,
                   DefaultTime2Retain, ErrorRecoveryLevel, DataPDUInOrder, DataSequenceInOrder)}}});
}

RM_STATUS MAL_GetGroup_iSCSISessionStatistics(int32_t session, MAL_SessionStatistics* properties)
{
    // Each member in MEMBERS() receives the property that has the same name. A session can be read without its
    // statistics, so the call succeeds even if some are missing.
    return readProperties(
        MalNode(session) / "iSCSISessionStatistics",
        {{MAL_TEXTS, {MEMBERS(properties, SessionDirection, SessionTargetAlias)}, MAL_IGNORE_FAILURE},
         {MAL_INTEGERS,
          {MEMBERS(properties, CmdPdus, CxnTimeoutErrors, DigestErrors, RspPdus, RxDataOctetsHigh, TxDataOctetsHigh)},
          MAL_IGNORE_FAILURE}});
}

RM_STATUS MAL_GetSessionProperties(int32_t session, MAL_SessionProperties* properties)
{
    if (const RM_STATUS failed = MAL_GetGroup_Session(session, properties))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_SessionNegotiatedLoginOptions(session, &properties->login))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_iSCSISessionStatistics(session, &properties->statistics))
        return failed;
    if (const RM_STATUS failed = MAL_GetGroup_Connection(session, &properties->connections[0]))
        return failed;
    return MAL_GetGroup_ConnectionNegotiatedLoginOptions(session, &properties->connections[0]);
}

RM_STATUS MAL_TargetLogin(int32_t target, const MAL_LoginRequest* request)
{
    constexpr char DO_NOT_BOOT_FROM_SESSION[] = "False";
    constexpr int32_t AUTHENTICATION_FAILED = 25, WRONG_CHAP_SECRET = 26;
    // The flag MAL_IPV6 says that the caller has specified an IPv6 address. No flag says this about an IPv4 address, so
    // check the address itself.
    const bool hasAddress = request->flags & MAL_IPV6 || isValidIpAddress(request->address.v4);
    return MalAction(MalNode(target), "Login")
        .run({passArgumentIf(hasAddress, formatIpAddress(request->address, request->flags)),
              passArgumentIf(request->PortNumber != MAL_NOT_GIVEN, request->PortNumber),
              passArgumentIf(request->name[0], copyFieldText(request->name)),
              passArgumentIf(request->value != MAL_NOT_GIVEN, request->value),  // its meaning is not known
              DO_NOT_BOOT_FROM_SESSION},
             {.codes = {{AUTHENTICATION_FAILED, RM_STATUS_ERROR_AUTHENTICATION},
                        {WRONG_CHAP_SECRET, RM_STATUS_ERROR_AUTHENTICATION}},
              .fallbackStatus = RM_STATUS_ERROR_MAL,
              .keepServiceStatus = true});
}

RM_STATUS MAL_TargetLogout(int32_t target, int32_t session)
{
    // The service records this code if the host boots from the session. The caller receives it unchanged.
    constexpr int32_t BOOT_SESSION = 126;
    return MalAction(MalNode(target), "Logout")
        .runForChildNode("Session", session, {.codes = {{BOOT_SESSION, BOOT_SESSION}}});
}

RM_STATUS MAL_SetSession_iSCSIBoot(int32_t session, int32_t boot)
{
    return writeFlagProperties(MalNode(session), {"true", "false"}, {{"iSCSIBoot", boot}}, MAL_ALWAYS_WRITE);
}
