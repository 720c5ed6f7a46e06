// The commands of the test console for iSCSI initiators, discovery portals, targets and sessions.
#include <algorithm>

#include "common/Bytes.h"
#include "rmapi/cna/console/Console.h"
#include "rmapi/cna/console/Listing.h"
#include "rmapi/cna/console/Routines.h"

// ---- Login options and authentication of initiators, discovery portals and targets

// Returns the text that is printed for a secret. It shows whether there is a secret, but not how long it is.
static std::string maskSecret(const char* secret)
{
    return *secret ? "********" : "";
}

// The asterisk after the name of a field shows that another command can change this field.
static Listing& addAuthentication(Listing& listing, const MAL_AuthOptions& auth)
{
    return listing.addSection("AuthOptions", {WITH_ASTERISK(&auth, AuthenticationMethod),
                                              WITH_ASTERISK(&auth, InitiatorCHAPName),
                                              {"InitiatorSecret*", maskSecret(auth.InitiatorSecret)},
                                              WITH_ASTERISK(&auth, TargetCHAPName),
                                              {"TargetSecret*", maskSecret(auth.TargetSecret)}});
}

// The asterisk after the name of an option shows that another command can change this option.
static Listing& addLoginOptions(Listing& listing, const MAL_LoginOptions& login)
{
    return listing.addSection("LoginOptions",
                              {WITH_ASTERISK(&login, DataDigest), WITH_ASTERISK(&login, HeaderDigest),
                               WITH_ASTERISK(&login, ImmediateData), WITH_ASTERISK(&login, InitialR2T)});
}

static RM_STATUS setLoginOption(decltype(MAL_SetiSCSILoginOptions) write, int32_t tag, const char* name,
                                const char* value)
{
    MAL_LoginOptions login{};  // an empty text means that the option keeps its value
    const RM_STATUS status =
        setMemberByName(name, value, {MEMBERS(&login, DataDigest, HeaderDigest, ImmediateData, InitialR2T)});
    return status ? status : write(tag, &login);
}

RM_STATUS MALTST_SetiSCSILoginOpt(int32_t tag, const char* name, const char* value)
{
    return setLoginOption(MAL_SetiSCSILoginOptions, tag, name, value);
}

// Changes a login option of a discovery portal. "STP" stands for SendTargets portal.
RM_STATUS MALTST_SetSTPLoginOpt(int32_t tag, const char* name, const char* value)
{
    return setLoginOption(MAL_SetSendTargetPortalLoginOptions, tag, name, value);
}

RM_STATUS MALTST_SetTargetLoginOpt(int32_t tag, const char* name, const char* value)
{
    return setLoginOption(MAL_SetTargetLoginOptions, tag, name, value);
}

// `items` contains, separated by commas, the CHAP name and the secret of the initiator, and then those of the target.
// Returns false if an item is empty or missing. The method "None" needs no items.
static bool parseAuthentication(MAL_AuthOptions& auth, const char* method, std::string_view items)
{
    copyText(auth.AuthenticationMethod, method);
    if (equalsAnyIgnoringCase(method, {"None"}))
        return true;
    bool isComplete = true;
    // Moves the next item from `items` to `field`.
    const auto takeItem = [&](auto& field) {
        const size_t length = std::min(items.find(','), items.size());
        copyText(field, items.substr(0, length));
        items.remove_prefix(std::min(length + 1, items.size()));
        isComplete &= length != 0;
    };
    takeItem(auth.InitiatorCHAPName);
    takeItem(auth.InitiatorSecret);
    takeItem(auth.TargetCHAPName);
    takeItem(auth.TargetSecret);
    return isComplete;
}

RM_STATUS MALTST_SetiSCSIAuthOpt(int32_t tag, const char* method, const char* items)
{
    MAL_AuthOptions auth{};
    parseAuthentication(auth, method, items);  // the initiator keeps its present value for an item that is empty
    return MAL_SetiSCSIAuthOptions(tag, &auth);
}

// Writes the authentication options. Returns RM_STATUS_ERROR_INVALID_ARG if an item is empty or missing.
static RM_STATUS checkAndWriteAuthentication(decltype(MAL_SetTargetAuthOptions) write, int32_t tag, const char* method,
                                             const char* items)
{
    MAL_AuthOptions auth{};
    return parseAuthentication(auth, method, items) ? write(tag, &auth) : RM_STATUS_ERROR_INVALID_ARG;
}

// Changes the authentication at a discovery portal. parseAuthentication() describes `items`.
RM_STATUS MALTST_SetSTPAuthOpt(int32_t tag, const char* method, const char* items)
{
    return checkAndWriteAuthentication(MAL_SetSendTargetPortalAuthOptions, tag, method, items);
}

// Changes the authentication at a target. parseAuthentication() describes `items`.
RM_STATUS MALTST_SetTargetAuthOpt(int32_t tag, const char* method, const char* items)
{
    return checkAndWriteAuthentication(MAL_SetTargetAuthOptions, tag, method, items);
}

// ---- The initiator

// Prints the properties of an iSCSI initiator.
RM_STATUS MALTST_GetiSCSILogProp(int32_t tag)
{
    MAL_IscsiLogicalProperties properties{};
    if (const RM_STATUS failed = MAL_GetiSCSILogicalProperties(tag, &properties))
        return failed;
    const MAL_DefaultLoginOptions* defaults = &properties.defaults;
    Listing listing("iSCSI Logical HBA Properties\n");
    listing.addSection("Base Properties", {MEMBERS(&properties, Enabled)});
    addAuthentication(listing, properties.auth)
        .addSection("DefLoginOptions", {MEMBERS(defaults, DataPDUInOrder, DataSequenceInOrder, DefaultTime2Retain,
                                                DefaultTime2Wait, ErrorRecoveryLevel, FirstBurstLength)})
        .addSection("LoginOptions", {MEMBERS(&defaults->login, DataDigest, HeaderDigest, ImmediateData, InitialR2T)},
                    SUBSECTION_INDENT)
        .addFields({MEMBERS(defaults, MaxBurstLength, MaxConnections, MaxOutstandingR2T),
                    {"MaxRecvDataSegLength", defaults->MaxRecvDataSegmentLength}})
        .addSection("iScsiName",
                    {MEMBERS(&properties, DefaultiSCSIName), WITH_ASTERISK(&properties.name, InitiatorAlias),
                     WITH_ASTERISK(&properties.name, InitiatoriSCSIName)});
    return addLoginOptions(listing, properties.login)
        .addSection(
            "Qos", {WITH_ASTERISK(&properties.qos, MaxBytesPerSecond), WITH_ASTERISK(&properties.qos, MaxIosPerSecond)})
        .print();
}

RM_STATUS MALTST_SetiSCSILogProp(int32_t tag, const char* name, const char* value)
{
    if (equalsAnyIgnoringCase(name, {"MaxBytesPerSecond", "MaxIosPerSecond"}))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    MAL_InitiatorName names{};
    if (const RM_STATUS refused = setMemberByName(name, value, {MEMBERS(&names, InitiatorAlias, InitiatoriSCSIName)}))
        return refused;
    // MAL_SetiSCSILogicalProperties() always writes the alias too. So if only the name changes, write the present alias
    // again.
    if (!equalsAnyIgnoringCase(name, {"InitiatorAlias"})) {
        MAL_InitiatorName present{};
        if (const RM_STATUS failed = MAL_GetGroup_InitiatoriSCSIName(tag, &present))
            return failed;
        copyText(names.InitiatorAlias, present.InitiatorAlias);
    }
    return MAL_SetiSCSILogicalProperties(tag, &names);
}

// Prints the statistics of an iSCSI function.
RM_STATUS MALTST_GetiSCSIStats(int32_t tag)
{
    MAL_IscsiStatistics properties{};
    if (const RM_STATUS failed = MAL_GetiSCSIStatistics(tag, &properties))
        return failed;
    return Listing("iSCSI Statistics\n")
        .addFields(
            {MEMBERS(&properties, LastFailureTime, LastFailureType, LastSessionFailureType, LastSessionRmtNodeName,
                     LastTgtFailureAddr, LastTgtFailureName),
             MEMBERS(&properties, LoginAcceptRsps, LoginAuthFailRsps, LoginAuthFails, LoginFailures, LoginNegoFails,
                     LoginOtherFailRsps, LoginRedirectRsps, LogoutNormals, LogoutOthers, NodeCount, NodeRoles,
                     PortalCount, PortalProtocol, PortalRole, PortalTag, PortRowStatus, SessionConnectionTimeout,
                     SessionCount, SessionDigestErrors, SessionFailureCount, SessionFormatErrors)},
            TOP_INDENT)
        .print();
}

// ---- Discovery portals

// Prints the discovery portals (SendTargets portals) of an iSCSI initiator.
RM_STATUS MALTST_GetSTP(int32_t tag, int32_t selector)
{
    MAL_SendTargetPortal portals[MAL_MAX_SEND_TARGET_PORTALS] = {};
    uint32_t count = MAL_MAX_SEND_TARGET_PORTALS;
    if (const RM_STATUS failed = MAL_GetSendTargetPortals(tag, &count, portals))
        return failed;
    if (const RM_STATUS refused = checkEntrySelector(selector, count))
        return refused;
    Listing listing("SendTarget Portals\n");
    for (uint32_t i = 0; i < count; ++i)
        if (isSelected(selector, i))
            listing.addSection(
                formatText("Entry = %d", i),
                {{"IpAddress", portals[i].address}, MEMBERS(&portals[i], Persistent, PortMacAddress, PortNumber)});
    return listing.print();
}

// Adds a discovery portal (SendTargets portal) to an iSCSI initiator.
RM_STATUS MALTST_AddSTP(int32_t tag, const char* address, const char* port)
{
    MAL_PortalRequest request{.PortNumber = parseDecimal(port)};
    const RM_STATUS status = parseAddressIfGiven(request.address.v4, address);
    return status ? status : MAL_AddSendTargetPortal(tag, &request);
}

// Prints the login options and the authentication of a discovery portal (SendTargets portal).
RM_STATUS MALTST_GetSTPProp(int32_t tag)
{
    MAL_SendTargetPortalProperties properties{};
    if (const RM_STATUS failed = MAL_GetSendTargetPortalProperties(tag, &properties))
        return failed;
    Listing listing("SendTarget Portal Properties\n");
    addLoginOptions(listing, properties.login);
    return addAuthentication(listing, properties.auth).print();
}

// ---- Targets

RM_STATUS MALTST_AddTarget(int32_t tag, const char* name, const char* address, int32_t port)
{
    MAL_AddTargetRequest request{.PortNumber = port};
    copyText(request.name, name);
    const RM_STATUS status = MAL_StrToIpAddress(request.address.v4, address);
    return status ? status : MAL_AddTarget(tag, &request);
}

// Prints the properties of an iSCSI target, and its portals.
RM_STATUS MALTST_GetTargetProp(int32_t tag)
{
    MAL_TargetProperties properties{};
    if (const RM_STATUS failed = MAL_GetTargetProperties(tag, &properties))
        return failed;
    Listing listing("Target Properties\n");
    listing.addSection("Base Properties",
                       {WITH_ASTERISK(&properties, ETO), MEMBERS(&properties, TargetAlias, TargetISCSIName)});
    addLoginOptions(listing, properties.login);
    addAuthentication(listing, properties.auth).addText(" TargetPortals\n");
    // Only portals with an IPv4 address are listed. For all other elements of `portals`, `v4` contains zeros.
    for (uint32_t i = 0; i < MAL_MAX_TARGET_PORTALS; ++i)
        if (const MAL_TargetPortal& portal = properties.portals[i]; !isIpAddressAllZeros(portal.address.v4))
            listing.addSection(formatText("TargetPortal %d", i),
                               {{"TargetIPAddress", portal.address},
                                {"PortNumber", portal.TargetPortNumber},
                                MEMBERS(&portal, PortalGroupTag)},
                               SUBSECTION_INDENT);
    return listing.print();
}

// Changes the extended time-out (ETO) of a target.
RM_STATUS MALTST_SetTargetProp(int32_t tag, const char* name, const char* value)
{
    int32_t eto = 0;
    const RM_STATUS status = setMemberByName(name, value, {{"ETO", eto}});
    return status ? status : MAL_SetTargetProperties(tag, &eto);
}

// Makes the initiator log in at a target.
RM_STATUS MALTST_TargetLogin(int32_t tag, const char* address, int32_t port, const char* name, int32_t value)
{
    // The console passes 0 for a number that the user has omitted. It is not known what `value` means. This library
    // does not use the number, and only sends it to the service.
    MAL_LoginRequest request{.PortNumber = port ? port : MAL_NOT_GIVEN, .value = value ? value : MAL_NOT_GIVEN};
    copyText(request.name, name);
    const RM_STATUS status = parseAddressIfGiven(request.address.v4, address);
    return status ? status : MAL_TargetLogin(tag, &request);
}

// ---- Sessions and LUNs

// Prints the properties of an iSCSI session, and its first connection.
RM_STATUS MALTST_GetSessionProp(int32_t tag)
{
    MAL_SessionProperties properties{};
    if (const RM_STATUS failed = MAL_GetSessionProperties(tag, &properties))
        return failed;
    const MAL_Connection* first = properties.connections;
    return Listing("Session Properties\n")
        .addSection("Base Properties",
                    {MEMBERS(&properties, iSCSIBoot),
                     {"ISID", formatText("%llx", static_cast<unsigned long long>(properties.ISID))},
                     SHOWN_AS("%x", &properties, ISIDQualifier),
                     MEMBERS(&properties, Persistent, SessionInitiatorName, SessionStatus, SessionTSIH)})
        .addSection("NegoLoginOptions",
                    {MEMBERS(&properties.login, DataPDUInOrder, DataSequenceInOrder, DefaultTime2Retain,
                             DefaultTime2Wait, ErrorRecoveryLevel, FirstBurstLength, ImmediateData, InitialR2T,
                             MaxBurstLength, MaxConnections, MaxOutstandingR2T)})
        .addSection("Statistics", {MEMBERS(&properties.statistics, CmdPdus, CxnTimeoutErrors, DigestErrors, RspPdus,
                                           RxDataOctetsHigh, SessionDirection, SessionTargetAlias, TxDataOctetsHigh)})
        .addText(" Connection\n")
        .addSection("Base Properties",
                    {MEMBERS(first, DestinationIPAddress, DestinationPortNumber, iSCSIConnectionID,
                             RedirectedDestinationIPAddress, RedirectedDestinationPort, SourceIPAddress,
                             SourcePortNumber, Status)},
                    SUBSECTION_INDENT)
        .addSection("NegoLoginOptions",
                    {MEMBERS(first, AuthenticationMethod, DataDigest, HeaderDigest, MaxSendDataSegmentLength, TCPMSS)},
                    SUBSECTION_INDENT)
        .print();
}

// Prints the properties of a LUN.
RM_STATUS MALTST_GetLunProp(int32_t tag)
{
    MAL_LunProperties lun{};
    if (const RM_STATUS failed = MAL_GetLunProperties(tag, &lun))
        return failed;
    return Listing("LUN Properties\n")
        .addFields({MEMBERS(&lun, DeviceModelNumber, DeviceVendorName, BlockSize, LUNNumber, LUNSerialNumber, LUNSize),
                    SHOWN_AS("%d", &lun, LUNType)},
                   TOP_INDENT)
        .print();
}
