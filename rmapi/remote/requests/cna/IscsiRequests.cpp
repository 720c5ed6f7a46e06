#include "rmapi/remote/requests/cna/IscsiRequests.h"

#include <algorithm>

#include "common/HostAddress.h"
#include "common/security/Cipher.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/requests/cna/Styles.h"

static RM_STATUS statusInAccept(const CtExchange& exchange)
{
    if (exchange.isAccepted() && exchange.vendorUnique() != RM_STATUS_OK)
        trace(TRACE_DETAIL, "\nAccept with status=%d", exchange.vendorUnique());
    if (!exchange.isAccepted() && exchange.reason() != CT_REASON_VENDOR)
        trace(TRACE_DETAIL, "\nCmdRsp=%081x, status=%081x: ", exchange.preamble().command, exchange.vendorUnique());
    return rule::acceptStatusOr<rule::vendorReject>(exchange);
}

constexpr RequestStyle WITH_STATUS = ISCSI.withRule(statusInAccept);
constexpr RequestStyle PAGE = {
    .traceFormats = {.entry = nullptr,
              .before = "\n%.0sRRM_iSCSI_GetTargetProperties: Before call IssueMgmtCmd: rSize=%08x",
              .after = ISCSI_LINES.after,
              .accepted = ISCSI_LINES.accepted}};
constexpr RequestStyle BOOT = {
    .rule = rule::statusWord,
    .type = CT_GS4,
    .traceFormats = {.before = "%s: before call IssueMgmtCmd: rSize=%08x", .after = ISCSI_LINES.after, .failed = FAILED_LINE}};

// clang-format off
constexpr RequestRow GET_INITIATOR      = {ISCSI,       0x302,  128, CT_REPLY_SIZE, {8, 16},       30};
constexpr RequestRow SET_INITIATOR      = {ISCSI,       0x32B, 2444, CT_REPLY_SIZE, {2324, 2332},  30};
constexpr RequestRow GET_STATISTICS     = {ISCSI,       0x32C,  128, CT_REPLY_SIZE, {8, 16},       30};
constexpr RequestRow GET_PORTALS        = {WITH_STATUS, 0x309,  124, CT_REPLY_SIZE, {12, NO_OFFSET}, 30};
constexpr RequestRow ADD_PORTAL         = {ISCSI,       0x31F, 1692, CT_REPLY_SIZE, PORT_ONLY,     60};
constexpr RequestRow REMOVE_PORTAL      = {ISCSI,       0x324,  140, CT_REPLY_SIZE, PORT_ONLY,     60};
constexpr RequestRow GET_PORTAL         = {ISCSI,       0x308,  140, CT_REPLY_SIZE, PORT_ONLY,     20};
constexpr RequestRow SET_PORTAL         = {ISCSI,       0x315, 1712, CT_REPLY_SIZE, PORT_ONLY,     20};
constexpr RequestRow GET_TARGETS        = {PAGE,        0x301,  136, CT_REPLY_SIZE, {16, 24},      60};
constexpr RequestRow ADD_TARGET         = {ISCSI,       0x320, 1948, CT_REPLY_SIZE, PORT_ONLY,     60};
constexpr RequestRow REMOVE_TARGET      = {ISCSI,       0x325,  376, CT_REPLY_SIZE, PORT_ONLY,     60};
constexpr RequestRow GET_TARGET         = {ISCSI,       0x30A,  376, CT_REPLY_SIZE, PORT_ONLY,     20};
constexpr RequestRow SET_TARGET         = {ISCSI,       0x316,  900, CT_REPLY_SIZE, PORT_ONLY,     20};
constexpr RequestRow GET_LOGIN_OPTIONS  = {ISCSI,       0x30B,  376, CT_REPLY_SIZE, PORT_ONLY,     20};
constexpr RequestRow SET_LOGIN_OPTIONS  = {ISCSI,       0x317, 1928, CT_REPLY_SIZE, PORT_ONLY,     20};
constexpr RequestRow GET_TARGET_PORTALS = {WITH_STATUS, 0x30C,  380, CT_REPLY_SIZE, {12, NO_OFFSET}, 30};
constexpr RequestRow LOGIN              = {ISCSI,       0x329, 1948, CT_REPLY_SIZE, PORT_ONLY,     60};
constexpr RequestRow LOGOUT             = {ISCSI,       0x32A,  408, CT_REPLY_SIZE, PORT_ONLY,     60};
constexpr RequestRow GET_SESSIONS       = {WITH_STATUS, 0x304,  388, CT_REPLY_SIZE, {268, 276},    30};
constexpr RequestRow GET_SESSION        = {WITH_STATUS, 0x305,  416, CT_REPLY_SIZE, {296, 304},    30};
constexpr RequestRow SET_BOOT_SESSION   = {BOOT,        0x31A,  556, EXTENDED_STATUS_REPLY_SIZE, {300, 308}};
constexpr RequestRow GET_LUNS           = {WITH_STATUS, 0x306,  388, CT_REPLY_SIZE, {268, 276},    60};
constexpr RequestRow GET_LUN            = {WITH_STATUS, 0x307,  388, CT_REPLY_SIZE, {268, 276},    30};
// clang-format on

constexpr size_t TARGET_NAME = 256;  // its field

// ---- Secrets

// Adds a copy of the record to the request. The copy has its valid secrets encrypted, and zeros in place of the others.
// The caller's record does not change, so it can be sent again.
template <typename Record, typename Convert>
static Request& putSecretly(Request& request, uint32_t offset, const Record* record, Convert convert,
                            const char* builder = __builtin_FUNCTION())
{
    if (request.require(record).status())
        return request;
    Record copy = *record;
    _RM_ISCSI_AUTH_INFO* auth;
    if constexpr (std::is_same_v<Record, _RM_ISCSI_AUTH_INFO>)
        auth = &copy;
    else
        auth = &copy.auth;
    if (!auth->TargetSecretValid)
        std::ranges::fill(auth->TargetSecret, 0);
    if (!auth->InitSecretValid)
        std::ranges::fill(auth->InitSecret, 0);
    const RM_STATUS failed = encryptChapData(CIPHER_ENCRYPT, {auth->TargetSecretValid ? auth->TargetSecret : nullptr,
                                                              auth->InitSecretValid ? auth->InitSecret : nullptr});
    if (failed)
        trace(TRACE_DETAIL, "%s():  encryptChapData returned 0x%x", builder, failed);
    request.require(!failed, RM_STATUS_ERROR_ENCRYPTION).record(offset, &copy, convert);
    explicit_bzero(&copy, sizeof copy);
    return request;
}

// Authentication that may be left out, and the byte that tells whether it was given.
static Request& putAuth(Request& request, uint32_t offset, uint32_t givenOffset, const _RM_ISCSI_AUTH_INFO* auth,
                        const char* builder = __builtin_FUNCTION())
{
    return auth ? putSecretly(request, offset, auth, swap_AuthInfo, builder).byte(givenOffset, 1) : request;
}

// ---- Lists

// Tells the agent the room of the list, which has a limit.
template <typename List>
static bool putRoom(Request& request, uint32_t offset, const List* list, uint32_t most)
{
    if (request.require(list, RM_STATUS_ERROR_NULL_BUFFER).status())
        return false;
    request.require(list->num_entries <= most, RM_STATUS_ERROR_PARAM_VALUE).word(offset, list->num_entries);
    return request.status() == RM_STATUS_OK;
}

static void tracePortal(const RM_IP_INFO& portal)
{
    char address[64];
    rm_fprintf(LogFp, "\n\taddress:  %s\n\tport:  %d", CRM_IPtoStrA(&portal, address), portal.port);
}

static void tracePortal(const _RM_ISCSI_TARGET_PORTAL& portal)
{
    tracePortal(portal.portal);
    rm_fprintf(LogFp, "\n\tgroup_tag:  %d\n\tpersistent:  %d", portal.group_tag, portal.persistent);
}

template <typename List, typename Convert>
static RM_STATUS readPortals(Request& request, List* list, Convert convert, const char* tooManyLine)
{
    const uint32_t room = list->num_entries;
    const bool hasList = request.send() == RM_STATUS_OK;
    const RM_STATUS status =
        readIscsiList(request, {.count = 12, .entries = 20, .neededCount = 8}, list, 16, &list->max_entries, convert);
    if (hasList && status == RM_STATUS_ERROR_MORE_DATA)
        trace(TRACE_DETAIL, tooManyLine, room, list->num_entries);
    if (status == RM_STATUS_OK && tracing(TRACE_DETAIL)) {
        rm_fprintf(LogFp, "\nPortal List:\n\tnum_entries:  0x%x\n\tmax_entries:  0x%x", list->num_entries,
                   list->max_entries);
        for (uint32_t i = 0; i < list->num_entries; ++i)
            tracePortal(list->entries[i]);
    }
    return status;
}

// Sessions and LUNs of a target.
constexpr ListOffsets OF_A_TARGET = {.count = 4, .entries = 20, .neededCount = 4};

// ---- Initiator

RM_STATUS RRM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                           _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options)
{
    Request request(GET_INITIATOR, host, port);
    request.require(options).read(44, properties, swap_InitiatorProperties);
    return request.read(8, options, swap_InitiatorDefaultLoginOptions);
}

RM_STATUS RRM_iSCSI_SetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                           const _RM_ISCSI_INITIATOR_PROPERTIES* properties)
{
    Request request(SET_INITIATOR, host, port);
    return putSecretly(request, 8, properties, swap_InitiatorProperties).send();
}

RM_STATUS RRM_iSCSI_GetPortStatistics(HBA_NAME host, HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics)
{
    return Request(GET_STATISTICS, host, port)
        .read(8, statistics, swap_PortStatistics, offsetof(_RM_ISCSI_PORT_STATISTICS, LastFailureTargetName[224]));
}

// ---- Portals that are asked for targets

RM_STATUS RRM_iSCSI_GetSendTargetPortals(HBA_NAME host, HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list)
{
    constexpr uint32_t MOST = 128;
    Request request(GET_PORTALS, host, port);
    if (!putRoom(request, 8, list, MOST))
        return request.status();
    return readPortals(request, list, swap_IpInfo,
                       "\nReceived more SendTarget portals than can fit into caller's buffer:         "
                       "\nNumPortalsRequested=%d, NumPortalsReceived=%x");
}

RM_STATUS RRM_iSCSI_AddSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal, uint8_t flag,
                                        const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth)
{
    Request request(ADD_PORTAL, host, port);
    request.record(16, portal, swap_IpInfo).optionalRecord(36, 1586, login, swap_LoginInfo).byte(1585, flag);
    return putAuth(request, 40, 1587, auth).send();
}

RM_STATUS RRM_iSCSI_RemoveSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal)
{
    return Request(REMOVE_PORTAL, host, port).record(16, portal, swap_IpInfo).send();
}

RM_STATUS RRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                  _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    return Request(GET_PORTAL, host, port)
        .record(16, portal, swap_IpInfo)
        .read(8, properties, swap_SendTargetPortalProperties);
}

RM_STATUS RRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                  const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    Request request(SET_PORTAL, host, port);
    request.record(16, portal, swap_IpInfo);
    return putSecretly(request, 36, properties, swap_SendTargetPortalProperties).send();
}

// ---- The list of targets. It can be longer than a reply: it comes page by page.

static void traceTarget(const _RM_ISCSI_TARGET& target)
{
    constexpr uint8_t STATE = ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED;
    rm_fprintf(LogFp, "\n\tname=%s\n\talias=%s\n\tsessions=%x\n\tconnected=%x\n\treserved=0x%x", target.name,
               target.alias, bool(target.flags & ISCSI_TARGET_SESSIONS), bool(target.flags & ISCSI_TARGET_CONNECTED),
               target.flags & ~STATE);
}

static void addTargets(const _RM_ISCSI_TARGET* page, uint32_t count, _RM_ISCSI_TARGET_LIST* list)
{
    if (tracing(TRACE_ISCSI_NIC))
        rm_fprintf(LogFp, "\nISCSI: RRM_iSCSI_GetTargets()");
    for (uint32_t i = 0; i < count; ++i) {
        _RM_ISCSI_TARGET& target = list->entries[list->num_entries++];
        swap_iSCSITarget(&target, &page[i]);
        if (tracing(TRACE_ISCSI_NIC))
            traceTarget(target);
    }
}

// Adds the targets of one reply to the list, which has this room.
static RM_STATUS readPage(Request& request, uint32_t room, _RM_ISCSI_TARGET_LIST* list, bool& moreFollow)
{
    struct {
        uint32_t total, announcesMore, count, value;
    } page;
    if (const RM_STATUS failed = request.read(4, &page, convertByWords))
        return failed;
    if (page.total > room) {
        list->num_entries = page.total;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    const uint32_t taken = std::min(page.count, room - list->num_entries);
    const uint8_t* targets = request.take(20, taken * sizeof(_RM_ISCSI_TARGET));
    if (!targets)
        return request.status();
    addTargets(reinterpret_cast<const _RM_ISCSI_TARGET*>(targets), taken, list);
    list->value = page.value;
    moreFollow = page.announcesMore && taken > 0;
    return RM_STATUS_OK;
}

RM_STATUS RRM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    list->value = 0;
    return readAllPages(list->num_entries, [&](uint32_t room, bool& moreFollow) {
        Request request(GET_TARGETS, host, port, "RRM_iSCSI_GetTargets");
        request.word(8, list->num_entries).word(12, list->num_entries == 0 ? refresh : 0);
        return readPage(request, room, list, moreFollow);
    });
}

// ---- One target

enum TargetFlag : uint8_t { AUTO_LOGIN = 0x1, BOOT_TARGET = 0x2 };

RM_STATUS RRM_Int_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t flags, const char* target,
                                  const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                  const _RM_ISCSI_AUTH_INFO* auth)
{
    constexpr char BUILDER[] = "RRM_iSCSI_AddTarget";
    Request request(ADD_TARGET, host, port, BUILDER);
    request.text(16, target, TARGET_NAME).record(272, portal, swap_IpInfo).byte(1840, flags);
    request.optionalRecord(292, 1841, login, swap_LoginInfo);
    return putAuth(request, 296, 1842, auth, BUILDER).send();
}

RM_STATUS RRM_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                              const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                              const _RM_ISCSI_AUTH_INFO* auth)
{
    return RRM_Int_iSCSI_AddTarget(host, port, autoLogin ? AUTO_LOGIN : 0, target, portal, login, auth);
}

RM_STATUS RRM_iSCSI_AddBootTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                  const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                  const _RM_ISCSI_AUTH_INFO* auth)
{
    return RRM_Int_iSCSI_AddTarget(host, port, BOOT_TARGET | (autoLogin ? AUTO_LOGIN : 0), target, portal, login, auth);
}

RM_STATUS RRM_iSCSI_RemoveTarget(HBA_NAME host, HBA_NAME port, const char* target)
{
    return Request(REMOVE_TARGET, host, port).text(16, target, TARGET_NAME).send();
}

RM_STATUS RRM_iSCSI_GetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_TARGET_INFO* info)
{
    const RM_STATUS status =
        Request(GET_TARGET, host, port).text(16, target, TARGET_NAME).read(8, info, swap_iSCSITargetInfo);
    if (status == RM_STATUS_OK && tracing(TRACE_ISCSI_NIC)) {
        rm_fprintf(LogFp, "\nISCSI: %s()", __func__);
        traceTarget(info->target);
        rm_fprintf(LogFp, "\n\tETO=%d\n\tETO_min=%d\n\tETO_max=%d\n\tnum_portals=%d\n\tETO_supported=%d", info->ETO,
                   info->ETO_min, info->ETO_max, info->num_portals, info->ETO_supported);
    }
    return status;
}

RM_STATUS RRM_iSCSI_SetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                        const _RM_ISCSI_TARGET_INFO* info)
{
    return Request(SET_TARGET, host, port).text(16, target, TARGET_NAME).record(272, info, swap_iSCSITargetInfo).send();
}

// Without the secrets.
static void traceLoginOptions(const _RM_ISCSI_AUTH_INFO& auth, const _RM_ISCSI_LOGIN_INFO& login)
{
    rm_fprintf(LogFp, "\n\tAuthMethod=%d\n\tInitCHAPName=%s\n\tTargetCHAPName=%s", auth.AuthMethod, auth.InitCHAPName,
               auth.TargetCHAPName);
    rm_fprintf(LogFp, "\n\tInitNameValid=%d\n\tTargetNameValid=%d\n\tInitSecretValid=%d\n\tTargetSecretValid=%d",
               auth.InitNameValid, auth.TargetNameValid, auth.InitSecretValid, auth.TargetSecretValid);
    rm_fprintf(LogFp, "\n\tInitialR2T=%d\n\tImmediateData=%d\n\tHeaderDigest=%d\n\tDataDigest=%d", login.InitialR2T,
               login.ImmediateData, login.HeaderDigest, login.DataDigest);
}

RM_STATUS RRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                 _RM_ISCSI_AUTH_INFO* auth, _RM_ISCSI_LOGIN_INFO* login)
{
    Request request(GET_LOGIN_OPTIONS, host, port);
    request.require(auth).text(16, target, TARGET_NAME).read(1552, login, swap_LoginInfo);
    if (request.read(8, auth, swap_AuthInfo) == RM_STATUS_OK && tracing(TRACE_ISCSI_NIC)) {
        rm_fprintf(LogFp, "\nISCSI: %s()", __func__);
        traceLoginOptions(*auth, *login);
    }
    return request.status();
}

RM_STATUS RRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                 const _RM_ISCSI_AUTH_INFO* auth, const _RM_ISCSI_LOGIN_INFO* login)
{
    Request request(SET_LOGIN_OPTIONS, host, port);
    request.text(16, target, TARGET_NAME).optionalRecord(1816, 1823, login, swap_LoginInfo);
    return putAuth(request, 272, 1822, auth).send();
}

RM_STATUS RRM_iSCSI_GetTargetPortals(HBA_NAME host, HBA_NAME port, const char* target,
                                     _RM_ISCSI_TARGET_PORTAL_LIST* list)
{
    constexpr uint32_t MOST = 64;
    Request request(GET_TARGET_PORTALS, host, port);
    if (!putRoom(request, 8, list, MOST))
        return request.status();
    return readPortals(request.text(20, target, TARGET_NAME), list, swap_TargetPortal,
                       "\nReceived more target portals than can fitinto caller's buffer: NumPortalsRequested=%d, "
                       "NumPortalsReceived=%x");
}

// No agent has a request for it.
RM_STATUS RRM_iSCSI_SetTargetPortalProperties(HBA_NAME, HBA_NAME, const void*, const void*)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Sessions

RM_STATUS RRM_iSCSI_TargetLogin(HBA_NAME host, HBA_NAME port, const char* target, uint8_t autoLogin,
                                const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                const _RM_ISCSI_AUTH_INFO* auth)
{
    Request request(LOGIN, host, port);
    request.text(16, target, TARGET_NAME).byte(1840, autoLogin);
    request.optionalRecord(272, 1841, portal, swap_IpInfo).optionalRecord(292, 1842, login, swap_LoginInfo);
    return putAuth(request, 296, 1843, auth).send();
}

RM_STATUS RRM_iSCSI_TargetLogout(HBA_NAME host, HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session)
{
    return Request(LOGOUT, host, port).text(16, target, TARGET_NAME).record(272, session, swap_iSCSI_SessionId).send();
}

RM_STATUS RRM_iSCSI_GetSessions(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list)
{
    constexpr uint32_t MOST = 64;
    Request request(GET_SESSIONS, host, port);
    if (!putRoom(request, 4, list, MOST))
        return request.status();
    request.text(12, target, TARGET_NAME);
    return readIscsiList(request, OF_A_TARGET, list, 16, &list->max_entries, swap_iSCSI_SessionId);
}

RM_STATUS RRM_iSCSI_GetSessionInfo(HBA_NAME host, HBA_NAME port, const char* target,
                                   const _RM_ISCSI_SESSION_ID* session, _RM_ISCSI_SESSION_INFO* info)
{
    return Request(GET_SESSION, host, port)
        .record(8, session, swap_iSCSI_SessionId)
        .text(40, target, TARGET_NAME)
        .read(8, info, swap_SessionInfo, offsetof(_RM_ISCSI_SESSION_INFO, padding));
}

RM_STATUS RRM_iSCSI_SetBootSession(HBA_NAME host, HBA_NAME port, const char* target,
                                   const _RM_ISCSI_SESSION_ID* session, uint32_t boots)
{
    return Request(SET_BOOT_SESSION, host, port)
        .word(8, boots)
        .record(12, session, swap_iSCSI_SessionId)
        .text(44, target, TARGET_NAME)
        .send();
}

// ---- LUNs

RM_STATUS RRM_iSCSI_GetLuns(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list)
{
    constexpr uint32_t MOST = 512;
    Request request(GET_LUNS, host, port);
    if (!putRoom(request, 4, list, MOST))
        return request.status();
    return readIscsiList(request.text(12, target, TARGET_NAME), OF_A_TARGET, list, 16, &list->value, convertByWords);
}

RM_STATUS RRM_iSCSI_GetLunProperties(HBA_NAME host, HBA_NAME port, const char* target, uint32_t lun,
                                     _RM_ISCSI_LUN_PROPERTIES* properties)
{
    return Request(GET_LUN, host, port).word(4, lun).text(12, target, TARGET_NAME).read(8, properties, swap_LunProps);
}
