// iSCSI initiators, portals, targets and sessions.
#include <algorithm>

#include "common/Bytes.h"
#include "rmapi/cna/console/Console.h"
#include "rmapi/cna/console/Listing.h"
#include "rmapi/cna/console/Routines.h"

// ---- Login options and authentication, of all three kinds of owners

// It tells that there is one, and nothing of it.
static std::string masked(const char* secret)
{
    return *secret ? "********" : "";
}

static Listing& addOptions(Listing& listing, const MAL_AuthOptions& auth)
{
    return listing.addSection("AuthOptions", {SETTABLE(&auth, AuthenticationMethod),
                                           SETTABLE(&auth, InitiatorCHAPName),
                                           {"InitiatorSecret*", masked(auth.InitiatorSecret)},
                                           SETTABLE(&auth, TargetCHAPName),
                                           {"TargetSecret*", masked(auth.TargetSecret)}});
}

static Listing& addOptions(Listing& listing, const MAL_LoginOptions& login)
{
    return listing.addSection("LoginOptions", {SETTABLE(&login, DataDigest), SETTABLE(&login, HeaderDigest),
                                            SETTABLE(&login, ImmediateData), SETTABLE(&login, InitialR2T)});
}

static RM_STATUS setLoginOption(decltype(MAL_SetiSCSILoginOptions) write, int32_t tag, const char* name,
                                const char* value)
{
    MAL_LoginOptions login{};
    const RM_STATUS status =
        setMember(name, value, {ROWS(&login, DataDigest, HeaderDigest, ImmediateData, InitialR2T)});
    return status ? status : write(tag, &login);
}

RM_STATUS MALTST_SetiSCSILoginOpt(int32_t tag, const char* name, const char* value)
{
    return setLoginOption(MAL_SetiSCSILoginOptions, tag, name, value);
}

RM_STATUS MALTST_SetSTPLoginOpt(int32_t tag, const char* name, const char* value)
{
    return setLoginOption(MAL_SetSendTargetPortalLoginOptions, tag, name, value);
}

RM_STATUS MALTST_SetTargetLoginOpt(int32_t tag, const char* name, const char* value)
{
    return setLoginOption(MAL_SetTargetLoginOptions, tag, name, value);
}

// An item that is empty keeps its place: else a secret could be taken for a name. False when one is missing.
static bool fillAuthentication(MAL_AuthOptions& auth, const char* method, std::string_view items)
{
    copyText(auth.AuthenticationMethod, method);
    if (malIsOneOf(method, {"None"}))
        return true;
    bool whole = true;
    const auto take = [&](auto& field) {
        const size_t length = std::min(items.find(','), items.size());
        copyText(field, items.substr(0, length));
        items.remove_prefix(std::min(length + 1, items.size()));
        whole &= length != 0;
    };
    take(auth.InitiatorCHAPName);
    take(auth.InitiatorSecret);
    take(auth.TargetCHAPName);
    take(auth.TargetSecret);
    return whole;
}

RM_STATUS MALTST_SetiSCSIAuthOpt(int32_t tag, const char* method, const char* items)
{
    MAL_AuthOptions auth{};
    fillAuthentication(auth, method, items);
    return MAL_SetiSCSIAuthOptions(tag, &auth);
}

static RM_STATUS setWholeAuthentication(decltype(MAL_SetTargetAuthOptions) write, int32_t tag, const char* method,
                                        const char* items)
{
    MAL_AuthOptions auth{};
    return fillAuthentication(auth, method, items) ? write(tag, &auth) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS MALTST_SetSTPAuthOpt(int32_t tag, const char* method, const char* items)
{
    return setWholeAuthentication(MAL_SetSendTargetPortalAuthOptions, tag, method, items);
}

RM_STATUS MALTST_SetTargetAuthOpt(int32_t tag, const char* method, const char* items)
{
    return setWholeAuthentication(MAL_SetTargetAuthOptions, tag, method, items);
}

// ---- The initiator

RM_STATUS MALTST_GetiSCSILogProp(int32_t tag)
{
    MAL_IscsiLogicalProperties all{};
    if (const RM_STATUS failed = MAL_GetiSCSILogicalProperties(tag, &all))
        return failed;
    const MAL_DefaultLoginOptions* defaults = &all.defaults;
    Listing listing("iSCSI Logical HBA Properties\n");
    listing.addSection("Base Properties", {ROWS(&all, Enabled)});
    addOptions(listing, all.auth)
        .addSection("DefLoginOptions", {ROWS(defaults, DataPDUInOrder, DataSequenceInOrder, DefaultTime2Retain,
                                          DefaultTime2Wait, ErrorRecoveryLevel, FirstBurstLength)})
        .addSection("LoginOptions", {ROWS(&defaults->login, DataDigest, HeaderDigest, ImmediateData, InitialR2T)},
                 SUBSECTION_INDENT)
        .addFields({ROWS(defaults, MaxBurstLength, MaxConnections, MaxOutstandingR2T),
                 {"MaxRecvDataSegLength", defaults->MaxRecvDataSegmentLength}})
        .addSection("iScsiName", {ROWS(&all, DefaultiSCSIName), SETTABLE(&all.name, InitiatorAlias),
                               SETTABLE(&all.name, InitiatoriSCSIName)});
    return addOptions(listing, all.login)
        .addSection("Qos", {SETTABLE(&all.qos, MaxBytesPerSecond), SETTABLE(&all.qos, MaxIosPerSecond)})
        .print();
}

RM_STATUS MALTST_SetiSCSILogProp(int32_t tag, const char* name, const char* value)
{
    if (malIsOneOf(name, {"MaxBytesPerSecond", "MaxIosPerSecond"}))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    MAL_InitiatorName names{};
    if (const RM_STATUS refused = setMember(name, value, {ROWS(&names, InitiatorAlias, InitiatoriSCSIName)}))
        return refused;
    if (!malIsOneOf(name, {"InitiatorAlias"})) {  // which is always written
        MAL_InitiatorName present{};
        if (const RM_STATUS failed = MAL_GetGroup_InitiatoriSCSIName(tag, &present))
            return failed;
        copyText(names.InitiatorAlias, present.InitiatorAlias);
    }
    return MAL_SetiSCSILogicalProperties(tag, &names);
}

RM_STATUS MALTST_GetiSCSIStats(int32_t tag)
{
    MAL_IscsiStatistics all{};
    if (const RM_STATUS failed = MAL_GetiSCSIStatistics(tag, &all))
        return failed;
    return Listing("iSCSI Statistics\n")
        .addFields({ROWS(&all, LastFailureTime, LastFailureType, LastSessionFailureType, LastSessionRmtNodeName,
                      LastTgtFailureAddr, LastTgtFailureName),
                 ROWS(&all, LoginAcceptRsps, LoginAuthFailRsps, LoginAuthFails, LoginFailures, LoginNegoFails,
                      LoginOtherFailRsps, LoginRedirectRsps, LogoutNormals, LogoutOthers, NodeCount, NodeRoles,
                      PortalCount, PortalProtocol, PortalRole, PortalTag, PortRowStatus, SessionConnectionTimeout,
                      SessionCount, SessionDigestErrors, SessionFailureCount, SessionFormatErrors)},
                TOP_INDENT)
        .print();
}

// ---- Portals that are asked for targets

RM_STATUS MALTST_GetSTP(int32_t tag, int32_t selector)
{
    MAL_SendTargetPortal portals[MAL_MAX_SEND_TARGET_PORTALS] = {};
    uint32_t count = MAL_MAX_SEND_TARGET_PORTALS;
    if (const RM_STATUS failed = MAL_GetSendTargetPortals(tag, &count, portals))
        return failed;
    if (const RM_STATUS refused = checkSelector(selector, count))
        return refused;
    Listing listing("SendTarget Portals\n");
    for (uint32_t i = 0; i < count; ++i)
        if (isSelected(selector, i))
            listing.addSection(formatText("Entry = %d", i), {{"IpAddress", portals[i].address},
                                                         ROWS(&portals[i], Persistent, PortMacAddress, PortNumber)});
    return listing.print();
}

RM_STATUS MALTST_AddSTP(int32_t tag, const char* address, const char* port)
{
    MAL_PortalRequest request{.PortNumber = parseDecimal(port)};
    const RM_STATUS status = parseAddressIfGiven(request.address.v4, address);
    return status ? status : MAL_AddSendTargetPortal(tag, &request);
}

RM_STATUS MALTST_GetSTPProp(int32_t tag)
{
    MAL_SendTargetPortalProperties all{};
    if (const RM_STATUS failed = MAL_GetSendTargetPortalProperties(tag, &all))
        return failed;
    Listing listing("SendTarget Portal Properties\n");
    addOptions(listing, all.login);
    return addOptions(listing, all.auth).print();
}

// ---- Targets

RM_STATUS MALTST_AddTarget(int32_t tag, const char* name, const char* address, int32_t port)
{
    MAL_AddTargetRequest request{.PortNumber = port};
    copyText(request.name, name);
    const RM_STATUS status = MAL_StrToIpAddress(request.address.v4, address);
    return status ? status : MAL_AddTarget(tag, &request);
}

RM_STATUS MALTST_GetTargetProp(int32_t tag)
{
    MAL_TargetProperties all{};
    if (const RM_STATUS failed = MAL_GetTargetProperties(tag, &all))
        return failed;
    Listing listing("Target Properties\n");
    listing.addSection("Base Properties", {SETTABLE(&all, ETO), ROWS(&all, TargetAlias, TargetISCSIName)});
    addOptions(listing, all.login);
    addOptions(listing, all.auth).text(" TargetPortals\n");
    for (uint32_t i = 0; i < MAL_MAX_TARGET_PORTALS; ++i)
        if (const MAL_TargetPortal& portal = all.portals[i]; !isIpAddressAllZeros(portal.address.v4))
            listing.addSection(formatText("TargetPortal %d", i),
                            {{"TargetIPAddress", portal.address},
                             {"PortNumber", portal.TargetPortNumber},
                             ROWS(&portal, PortalGroupTag)},
                            SUBSECTION_INDENT);
    return listing.print();
}

RM_STATUS MALTST_SetTargetProp(int32_t tag, const char* name, const char* value)
{
    int32_t eto = 0;
    const RM_STATUS status = setMember(name, value, {{"ETO", eto}});
    return status ? status : MAL_SetTargetProperties(tag, &eto);
}

RM_STATUS MALTST_TargetLogin(int32_t tag, const char* address, int32_t port, const char* name, int32_t value)
{
    MAL_LoginRequest request{.PortNumber = port ? port : MAL_NOT_GIVEN, .value = value ? value : MAL_NOT_GIVEN};
    copyText(request.name, name);
    const RM_STATUS status = parseAddressIfGiven(request.address.v4, address);
    return status ? status : MAL_TargetLogin(tag, &request);
}

// ---- Sessions and LUNs

RM_STATUS MALTST_GetSessionProp(int32_t tag)
{
    MAL_SessionProperties all{};
    if (const RM_STATUS failed = MAL_GetSessionProperties(tag, &all))
        return failed;
    const MAL_Connection* first = all.connections;
    return Listing("Session Properties\n")
        .addSection("Base Properties", {ROWS(&all, iSCSIBoot),
                                     {"ISID", formatText("%llx", static_cast<unsigned long long>(all.ISID))},
                                     SHOWN_AS("%x", &all, ISIDQualifier),
                                     ROWS(&all, Persistent, SessionInitiatorName, SessionStatus, SessionTSIH)})
        .addSection("NegoLoginOptions", {ROWS(&all.login, DataPDUInOrder, DataSequenceInOrder, DefaultTime2Retain,
                                           DefaultTime2Wait, ErrorRecoveryLevel, FirstBurstLength, ImmediateData,
                                           InitialR2T, MaxBurstLength, MaxConnections, MaxOutstandingR2T)})
        .addSection("Statistics", {ROWS(&all.statistics, CmdPdus, CxnTimeoutErrors, DigestErrors, RspPdus,
                                     RxDataOctetsHigh, SessionDirection, SessionTargetAlias, TxDataOctetsHigh)})
        .text(" Connection\n")
        .addSection(
            "Base Properties",
            {ROWS(first, DestinationIPAddress, DestinationPortNumber, iSCSIConnectionID, RedirectedDestinationIPAddress,
                  RedirectedDestinationPort, SourceIPAddress, SourcePortNumber, Status)},
            SUBSECTION_INDENT)
        .addSection("NegoLoginOptions",
                 {ROWS(first, AuthenticationMethod, DataDigest, HeaderDigest, MaxSendDataSegmentLength, TCPMSS)},
                 SUBSECTION_INDENT)
        .print();
}

RM_STATUS MALTST_GetLunProp(int32_t tag)
{
    MAL_LunProperties lun{};
    if (const RM_STATUS failed = MAL_GetLunProperties(tag, &lun))
        return failed;
    return Listing("LUN Properties\n")
        .addFields({ROWS(&lun, DeviceModelNumber, DeviceVendorName, BlockSize, LUNNumber, LUNSerialNumber, LUNSize),
                 SHOWN_AS("%d", &lun, LUNType)},
                TOP_INDENT)
        .print();
}
