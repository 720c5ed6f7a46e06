#include "rmapi/remote/requests/cna/IscsiRequests.h"

#include <algorithm>

#include "common/HostAddress.h"
#include "common/security/Cipher.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/requests/cna/Styles.h"

// Returns the status of a reply, and writes unusual replies to the log. If the agent accepts the request, the vendor
// byte of the header can still contain an error code.
static RM_STATUS getAndTraceIscsiReplyStatus(const CtExchange& exchange)
{
    if (exchange.isAccepted() && exchange.vendorByte() != RM_STATUS_OK)
        trace(TRACE_DETAIL, "\nAccept with status=%d", exchange.vendorByte());
    // The width of 81 digits is probably a typing mistake (%081x instead of %08lx). But the texts in the log must not
    // change.
    if (!exchange.isAccepted() && exchange.reason() != CT_REASON_VENDOR)
        trace(TRACE_DETAIL, "\nCmdRsp=%081x, status=%081x: ", exchange.replyPreamble().command, exchange.vendorByte());
    if (exchange.isAccepted())
        return exchange.vendorByte();
    return rule::getVendorByteOrError(exchange);
}

// The style of requests whose reply can contain an error code even if the agent accepts the request.
constexpr RequestStyle WITH_STATUS = ISCSI.withRule(getAndTraceIscsiReplyStatus);
// The trace line `before` contains the name of a different function, because texts in the log must not change. "%.0s"
// skips the correct name, which is the first argument of the line.
constexpr RequestStyle PAGE = {
    .traceFormats = {.entry = nullptr,
                     .before = "\n%.0sRRM_iSCSI_GetTargetProperties: Before call IssueMgmtCmd: rSize=%08x",
                     .after = ISCSI_LINES.after,
                     .accepted = ISCSI_LINES.accepted}};
constexpr RequestStyle BOOT = {
    .rule = rule::getStatusWordOrError,
    .type = CT_GS4,
    .traceFormats = {
        .before = "%s: before call IssueMgmtCmd: rSize=%08x", .after = ISCSI_LINES.after, .failed = FAILED_LINE}};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
// clang-format off
constexpr RequestFormat GET_INITIATOR      = {ISCSI,       0x302,  128, CT_REPLY_SIZE,         {8, 16},         30};
constexpr RequestFormat SET_INITIATOR      = {ISCSI,       0x32B, 2444, CT_REPLY_SIZE,         {2324, 2332},    30};
constexpr RequestFormat GET_STATISTICS     = {ISCSI,       0x32C,  128, CT_REPLY_SIZE,         {8, 16},         30};
constexpr RequestFormat GET_PORTALS        = {WITH_STATUS, 0x309,  124, CT_REPLY_SIZE,         {12, NO_OFFSET}, 30};
constexpr RequestFormat ADD_PORTAL         = {ISCSI,       0x31F, 1692, CT_REPLY_SIZE,         PORT_ONLY,       60};
constexpr RequestFormat REMOVE_PORTAL      = {ISCSI,       0x324,  140, CT_REPLY_SIZE,         PORT_ONLY,       60};
constexpr RequestFormat GET_PORTAL         = {ISCSI,       0x308,  140, CT_REPLY_SIZE,         PORT_ONLY,       20};
constexpr RequestFormat SET_PORTAL         = {ISCSI,       0x315, 1712, CT_REPLY_SIZE,         PORT_ONLY,       20};
constexpr RequestFormat GET_TARGETS        = {PAGE,        0x301,  136, CT_REPLY_SIZE,         {16, 24},        60};
constexpr RequestFormat ADD_TARGET         = {ISCSI,       0x320, 1948, CT_REPLY_SIZE,         PORT_ONLY,       60};
constexpr RequestFormat REMOVE_TARGET      = {ISCSI,       0x325,  376, CT_REPLY_SIZE,         PORT_ONLY,       60};
constexpr RequestFormat GET_TARGET         = {ISCSI,       0x30A,  376, CT_REPLY_SIZE,         PORT_ONLY,       20};
constexpr RequestFormat SET_TARGET         = {ISCSI,       0x316,  900, CT_REPLY_SIZE,         PORT_ONLY,       20};
constexpr RequestFormat GET_LOGIN_OPTIONS  = {ISCSI,       0x30B,  376, CT_REPLY_SIZE,         PORT_ONLY,       20};
constexpr RequestFormat SET_LOGIN_OPTIONS  = {ISCSI,       0x317, 1928, CT_REPLY_SIZE,         PORT_ONLY,       20};
constexpr RequestFormat GET_TARGET_PORTALS = {WITH_STATUS, 0x30C,  380, CT_REPLY_SIZE,         {12, NO_OFFSET}, 30};
constexpr RequestFormat LOGIN              = {ISCSI,       0x329, 1948, CT_REPLY_SIZE,         PORT_ONLY,       60};
constexpr RequestFormat LOGOUT             = {ISCSI,       0x32A,  408, CT_REPLY_SIZE,         PORT_ONLY,       60};
constexpr RequestFormat GET_SESSIONS       = {WITH_STATUS, 0x304,  388, CT_REPLY_SIZE,         {268, 276},      30};
constexpr RequestFormat GET_SESSION        = {WITH_STATUS, 0x305,  416, CT_REPLY_SIZE,         {296, 304},      30};
constexpr RequestFormat SET_BOOT_SESSION   = {BOOT,        0x31A,  556, GS4_STATUS_REPLY_SIZE, {300, 308}};
constexpr RequestFormat GET_LUNS           = {WITH_STATUS, 0x306,  388, CT_REPLY_SIZE,         {268, 276},      60};
constexpr RequestFormat GET_LUN            = {WITH_STATUS, 0x307,  388, CT_REPLY_SIZE,         {268, 276},      30};
// clang-format on

// These offsets in the payload are the same in several requests and replies.
constexpr uint32_t RECORD_OFFSET = 8, TARGET_OFFSET = 16, PORTAL_OFFSET = 16;

namespace {
// A request that contains the name of a target. The request fails with RM_STATUS_ERROR_PARAM_VALUE if the name is too
// long for its field. A shortened name could be the name of another target, which the agent would then change or
// remove.
class TargetRequest : public Request {
public:
    TargetRequest(const RequestFormat& format, HBA_NAME host, HBA_NAME port, const char* target,
                  uint32_t targetOffset = TARGET_OFFSET, const char* callerName = __builtin_FUNCTION())
        : Request(format, host, port, callerName)
    {
        constexpr size_t FIELD_SIZE = 256;
        markFailedIfNull(target);
        markFailedUnless(target && strnlen(target, FIELD_SIZE) < FIELD_SIZE, RM_STATUS_ERROR_PARAM_VALUE);
        writeText(targetOffset, target, FIELD_SIZE);
    }
};
}  // namespace

// ---- Secrets

static _RM_ISCSI_AUTH_INFO& getAuthInfo(_RM_ISCSI_AUTH_INFO& record)
{
    return record;
}
template <typename Record>
static _RM_ISCSI_AUTH_INFO& getAuthInfo(Record& record)
{
    return record.auth;
}

static bool isTooLongSecret(std::span<const uint8_t> field)
{
    return std::ranges::count(field.first(CHAP_SECRET_SIZE + 1), 0) == 0;
}

// Writes a copy of the record into the request. The copy contains the secrets in encrypted form, and zeros in place of
// secrets that are not valid. The caller's record does not change.
//
// The request fails with RM_STATUS_ERROR_PARAM_VALUE if CHAP uses a secret that is too long. With a shortened secret,
// the port could not log in to the target any more.
template <typename Record, typename Convert>
static Request& writeRecordWithEncryptedSecrets(Request& request, uint32_t offset, const Record* record,
                                                Convert convert, const char* callerName = __builtin_FUNCTION())
{
    if (request.markFailedIfNull(record).status())
        return request;
    Record copy = *record;
    _RM_ISCSI_AUTH_INFO& auth = getAuthInfo(copy);
    ChapSecrets validSecrets = {.targetSecret = auth.TargetSecret, .initiatorSecret = auth.InitSecret};
    if (!auth.TargetSecretValid) {
        std::ranges::fill(auth.TargetSecret, 0);
        validSecrets.targetSecret = nullptr;
    }
    if (!auth.InitSecretValid) {
        std::ranges::fill(auth.InitSecret, 0);
        validSecrets.initiatorSecret = nullptr;
    }
    // One-way CHAP uses only TargetSecret, and mutual CHAP uses both secrets.
    constexpr uint32_t ONE_WAY_CHAP = 1, MUTUAL_CHAP = 2;
    const bool usesTooLongSecret = (auth.AuthMethod >= ONE_WAY_CHAP && isTooLongSecret(auth.TargetSecret)) ||
                                   (auth.AuthMethod >= MUTUAL_CHAP && isTooLongSecret(auth.InitSecret));
    request.markFailedUnless(!usesTooLongSecret, RM_STATUS_ERROR_PARAM_VALUE);
    // Only the first CHAP_SECRET_SIZE bytes are encrypted. So do not send the bytes behind them.
    for (auto* secret : {&auth.TargetSecret, &auth.InitSecret})
        std::ranges::fill(std::span(*secret).subspan(CHAP_SECRET_SIZE), 0);
    const RM_STATUS status = encryptChapData(CIPHER_ENCRYPT, validSecrets);
    if (status != RM_STATUS_OK)
        trace(TRACE_DETAIL, "%s():  encryptChapData returned 0x%x", callerName, status);
    request.markFailedUnless(status == RM_STATUS_OK, RM_STATUS_ERROR_ENCRYPTION).writeRecord(offset, &copy, convert);
    explicit_bzero(&copy, sizeof copy);
    return request;
}

// Writes an authentication record that the caller may omit by passing a null pointer. The byte at presenceOffset tells
// the agent whether the request contains the record. `callerName` is used in the log.
static Request& writeOptionalAuthentication(Request& request, uint32_t offset, uint32_t presenceOffset,
                                            const _RM_ISCSI_AUTH_INFO* auth,
                                            const char* callerName = __builtin_FUNCTION())
{
    constexpr uint8_t IS_PRESENT = 1;
    if (!auth)
        return request;
    return writeRecordWithEncryptedSecrets(request, offset, auth, swap_AuthInfo, callerName)
        .writeByte(presenceOffset, IS_PRESENT);
}

// ---- Lists

// Writes the capacity of the caller's list into the request. Returns false if the list is null, or if its capacity is
// larger than `maxCapacity`. Then request.status() returns the error.
template <typename List>
static bool checkAndWriteListCapacity(Request& request, uint32_t offset, const List* list, uint32_t maxCapacity)
{
    request.markFailedIfNull(list, RM_STATUS_ERROR_NULL_BUFFER);
    if (request.status() != RM_STATUS_OK)
        return false;
    // Before a call, num_entries contains the capacity of the list.
    request.markFailedUnless(list->num_entries <= maxCapacity, RM_STATUS_ERROR_PARAM_VALUE)
        .writeWord(offset, list->num_entries);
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

// Sends the request, and reads a list of portals. Also writes the list to the log if TRACE_DETAIL is enabled.
template <typename List, typename Convert>
static RM_STATUS readPortals(Request& request, List* list, Convert convert, const char* tooManyPortalsFormat)
{
    constexpr ListOffsets PORTALS = {.count = 12, .entries = 20, .neededCount = 8};
    constexpr uint32_t MAX_PORTALS_OFFSET = 16;  // where the reply contains the largest possible number of portals
    const uint32_t capacity = list->num_entries;
    const bool reportsSuccess = request.send() == RM_STATUS_OK;
    const RM_STATUS status = readListAndNumber(request, PORTALS, list, MAX_PORTALS_OFFSET, &list->max_entries, convert);
    if (reportsSuccess && status == RM_STATUS_ERROR_MORE_DATA)
        trace(TRACE_DETAIL, tooManyPortalsFormat, capacity, list->num_entries);
    if (status == RM_STATUS_OK && isTracing(TRACE_DETAIL)) {
        rm_fprintf(LogFp, "\nPortal List:\n\tnum_entries:  0x%x\n\tmax_entries:  0x%x", list->num_entries,
                   list->max_entries);
        for (uint32_t i = 0; i < list->num_entries; ++i)
            tracePortal(list->entries[i]);
    }
    return status;
}

// Offsets in the payload of replies with the sessions or the LUNs of a target.
constexpr ListOffsets SESSION_OR_LUN_LIST_OFFSETS = {.count = 4, .entries = 20, .neededCount = 4};

// ---- Initiator

RM_STATUS RRM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                           _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options)
{
    Request request(GET_INITIATOR, host, port);
    constexpr uint32_t OPTIONS = 8, PROPERTIES = 44;  // offsets in the payload
    // The first read sends the request. Both records are in its reply.
    request.markFailedIfNull(options).readRecord(PROPERTIES, properties, swap_InitiatorProperties);
    return request.readRecord(OPTIONS, options, swap_InitiatorDefaultLoginOptions);
}

RM_STATUS RRM_iSCSI_SetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                           const _RM_ISCSI_INITIATOR_PROPERTIES* properties)
{
    Request request(SET_INITIATOR, host, port);
    return writeRecordWithEncryptedSecrets(request, RECORD_OFFSET, properties, swap_InitiatorProperties).send();
}

RM_STATUS RRM_iSCSI_GetPortStatistics(HBA_NAME host, HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics)
{
    // The last field of the record is an iSCSI name. The reply can end after the NUL of the longest possible name.
    constexpr size_t MAX_NAME_SIZE = 224;
    constexpr size_t MIN_RECORD_SIZE = offsetof(_RM_ISCSI_PORT_STATISTICS, LastFailureTargetName) + MAX_NAME_SIZE;
    return Request(GET_STATISTICS, host, port)
        .readRecord(RECORD_OFFSET, statistics, swap_PortStatistics, MIN_RECORD_SIZE);
}

// ---- Portals that report targets (SendTargets discovery)

RM_STATUS RRM_iSCSI_GetSendTargetPortals(HBA_NAME host, HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list)
{
    constexpr uint32_t CAPACITY = 8;  // offset in the payload
    constexpr uint32_t MAX_CAPACITY = 128;
    Request request(GET_PORTALS, host, port);
    if (!checkAndWriteListCapacity(request, CAPACITY, list, MAX_CAPACITY))
        return request.status();
    return readPortals(request, list, swap_IpInfo,
                       "\nReceived more SendTarget portals than can fit into caller's buffer:         "
                       "\nNumPortalsRequested=%d, NumPortalsReceived=%x");
}

RM_STATUS RRM_iSCSI_AddSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal, uint8_t isPermanent,
                                        const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth)
{
    // Offsets in the payload.
    constexpr uint32_t LOGIN_INFO = 36, AUTH = 40, IS_PERMANENT = 1585, HAS_LOGIN = 1586, HAS_AUTH = 1587;
    Request request(ADD_PORTAL, host, port);
    request.writeRecord(PORTAL_OFFSET, portal, swap_IpInfo)
        .writeOptionalRecord(LOGIN_INFO, HAS_LOGIN, login, swap_LoginInfo)
        .writeByte(IS_PERMANENT, isPermanent);
    return writeOptionalAuthentication(request, AUTH, HAS_AUTH, auth).send();
}

RM_STATUS RRM_iSCSI_RemoveSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal)
{
    return Request(REMOVE_PORTAL, host, port).writeRecord(PORTAL_OFFSET, portal, swap_IpInfo).send();
}

RM_STATUS RRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                  _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    return Request(GET_PORTAL, host, port)
        .writeRecord(PORTAL_OFFSET, portal, swap_IpInfo)
        .readRecord(RECORD_OFFSET, properties, swap_SendTargetPortalProperties);
}

RM_STATUS RRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                  const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    Request request(SET_PORTAL, host, port);
    constexpr uint32_t PROPERTIES = 36;  // offset in the payload
    request.writeRecord(PORTAL_OFFSET, portal, swap_IpInfo);
    return writeRecordWithEncryptedSecrets(request, PROPERTIES, properties, swap_SendTargetPortalProperties).send();
}

// ---- The list of targets, which is received in pages because it can be longer than one reply

static void traceTarget(const _RM_ISCSI_TARGET& target)
{
    constexpr uint8_t STATE = ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED;
    rm_fprintf(LogFp, "\n\tname=%s\n\talias=%s\n\tsessions=%x\n\tconnected=%x\n\treserved=0x%x", target.name,
               target.alias, bool(target.flags & ISCSI_TARGET_SESSIONS), bool(target.flags & ISCSI_TARGET_CONNECTED),
               target.flags & ~STATE);
}

static void appendTargets(const _RM_ISCSI_TARGET* page, uint32_t count, _RM_ISCSI_TARGET_LIST* list)
{
    if (isTracing(TRACE_ISCSI_NIC))
        rm_fprintf(LogFp, "\nISCSI: RRM_iSCSI_GetTargets()");
    for (uint32_t i = 0; i < count; ++i) {
        _RM_ISCSI_TARGET& target = list->entries[list->num_entries++];
        swap_iSCSITarget(&target, &page[i]);  // copies the target, and converts the copy to host order
        if (isTracing(TRACE_ISCSI_NIC))
            traceTarget(target);
    }
}

// Reads the next page of targets, and appends the targets to the caller's list. If the list is too small, returns
// RM_STATUS_ERROR_MORE_DATA, and sets list->num_entries to the needed capacity.
static RM_STATUS readTargetListPage(Request& request, uint32_t capacity, _RM_ISCSI_TARGET_LIST* list, bool& moreFollow)
{
    struct {
        uint32_t total, announcesMore, count;
        uint32_t value;  // a number without a known meaning, which the caller receives in list->value
    } page;
    constexpr uint32_t PAGE_HEADER = 4, TARGETS = 20;  // offsets in the payload
    if (const RM_STATUS failed = request.readRecord(PAGE_HEADER, &page, convertByWords))
        return failed;
    if (page.total > capacity) {
        list->num_entries = page.total;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    const uint32_t copied = std::min(page.count, capacity - list->num_entries);
    const uint8_t* targets = request.findReplyBytes(TARGETS, copied * sizeof(_RM_ISCSI_TARGET));
    if (!targets)
        return request.status();
    appendTargets(reinterpret_cast<const _RM_ISCSI_TARGET*>(targets), copied, list);
    list->value = page.value;
    // An empty page ends the list, even if it announces more pages. Otherwise, readAllPages() could loop forever.
    moreFollow = page.announcesMore && copied > 0;
    return RM_STATUS_OK;
}

RM_STATUS RRM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    // Most functions for iSCSI return this status if the host has no agent. It does not concern a MAC address.
    if (host.wwn[0] != HOST_OUT_OF_BAND)
        return RM_STATUS_ERROR_ILLEGAL_MAC;
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    // The meaning of this value is not known. readTargetListPage() replaces it with the value in the reply.
    list->value = 0;
    return readAllPages(list->num_entries, [&](uint32_t capacity, bool& moreFollow) {
        constexpr uint32_t FIRST_INDEX = 8, REFRESH = 12;  // offsets in the payload
        Request request(GET_TARGETS, host, port, "RRM_iSCSI_GetTargets");
        // Only the request for the first page may let the port look for new targets.
        request.writeWord(FIRST_INDEX, list->num_entries).writeWord(REFRESH, list->num_entries == 0 ? refresh : 0);
        return readTargetListPage(request, capacity, list, moreFollow);
    });
}

// ---- One target

enum TargetFlag : uint8_t { AUTO_LOGIN = 0x1, BOOT_TARGET = 0x2 };

// Adds a target. `flags` is a combination of the values of TargetFlag.
RM_STATUS RRM_Int_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t flags, const char* target,
                                  const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                  const _RM_ISCSI_AUTH_INFO* auth)
{
    // RRM_iSCSI_AddTarget() and RRM_iSCSI_AddBootTarget() call this function. In the log, both have the same name.
    constexpr char CALLER_NAME[] = "RRM_iSCSI_AddTarget";
    // Offsets in the payload.
    constexpr uint32_t PORTAL_OF_TARGET = 272, LOGIN_INFO = 292, AUTH = 296;
    constexpr uint32_t FLAGS = 1840, HAS_LOGIN = 1841, HAS_AUTH = 1842;
    TargetRequest request(ADD_TARGET, host, port, target, TARGET_OFFSET, CALLER_NAME);
    request.writeRecord(PORTAL_OF_TARGET, portal, swap_IpInfo).writeByte(FLAGS, flags);
    request.writeOptionalRecord(LOGIN_INFO, HAS_LOGIN, login, swap_LoginInfo);
    return writeOptionalAuthentication(request, AUTH, HAS_AUTH, auth, CALLER_NAME).send();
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
    return TargetRequest(REMOVE_TARGET, host, port, target).send();
}

RM_STATUS RRM_iSCSI_GetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_TARGET_INFO* info)
{
    const RM_STATUS status =
        TargetRequest(GET_TARGET, host, port, target).readRecord(RECORD_OFFSET, info, swap_iSCSITargetInfo);
    if (status == RM_STATUS_OK && isTracing(TRACE_ISCSI_NIC)) {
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
    constexpr uint32_t INFO = 272;  // offset in the payload
    return TargetRequest(SET_TARGET, host, port, target).writeRecord(INFO, info, swap_iSCSITargetInfo).send();
}

// Writes the login options to the log, but not the secrets.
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
    TargetRequest request(GET_LOGIN_OPTIONS, host, port, target);
    constexpr uint32_t LOGIN_INFO = 1552;  // offset in the payload
    // The first read sends the request. Both records are in its reply.
    request.markFailedIfNull(auth).readRecord(LOGIN_INFO, login, swap_LoginInfo);
    if (request.readRecord(RECORD_OFFSET, auth, swap_AuthInfo) == RM_STATUS_OK && isTracing(TRACE_ISCSI_NIC)) {
        rm_fprintf(LogFp, "\nISCSI: %s()", __func__);
        traceLoginOptions(*auth, *login);
    }
    return request.status();
}

RM_STATUS RRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                 const _RM_ISCSI_AUTH_INFO* auth, const _RM_ISCSI_LOGIN_INFO* login)
{
    TargetRequest request(SET_LOGIN_OPTIONS, host, port, target);
    constexpr uint32_t AUTH = 272, LOGIN_INFO = 1816, HAS_AUTH = 1822, HAS_LOGIN = 1823;  // offsets in the payload
    request.writeOptionalRecord(LOGIN_INFO, HAS_LOGIN, login, swap_LoginInfo);
    return writeOptionalAuthentication(request, AUTH, HAS_AUTH, auth).send();
}

RM_STATUS RRM_iSCSI_GetTargetPortals(HBA_NAME host, HBA_NAME port, const char* target,
                                     _RM_ISCSI_TARGET_PORTAL_LIST* list)
{
    constexpr uint32_t CAPACITY = 8, TARGET_OF_PORTALS = 20;  // offsets in the payload
    constexpr uint32_t MAX_CAPACITY = 64;
    TargetRequest request(GET_TARGET_PORTALS, host, port, target, TARGET_OF_PORTALS);
    if (!checkAndWriteListCapacity(request, CAPACITY, list, MAX_CAPACITY))
        return request.status();
    // The blank between "fit" and "into" is missing, but texts in the log must not change.
    return readPortals(request, list, swap_TargetPortal,
                       "\nReceived more target portals than can fitinto caller's buffer: NumPortalsRequested=%d, "
                       "NumPortalsReceived=%x");
}

// Always fails, because agents do not support such a change.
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
    TargetRequest request(LOGIN, host, port, target);
    // Offsets in the payload.
    constexpr uint32_t PORTAL_OF_TARGET = 272, LOGIN_INFO = 292, AUTH = 296;
    constexpr uint32_t AUTO_LOGIN_FLAG = 1840, HAS_PORTAL = 1841, HAS_LOGIN = 1842, HAS_AUTH = 1843;
    request.writeByte(AUTO_LOGIN_FLAG, autoLogin)
        .writeOptionalRecord(PORTAL_OF_TARGET, HAS_PORTAL, portal, swap_IpInfo)
        .writeOptionalRecord(LOGIN_INFO, HAS_LOGIN, login, swap_LoginInfo);
    return writeOptionalAuthentication(request, AUTH, HAS_AUTH, auth).send();
}

RM_STATUS RRM_iSCSI_TargetLogout(HBA_NAME host, HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session)
{
    constexpr uint32_t SESSION = 272;  // offset in the payload
    return TargetRequest(LOGOUT, host, port, target).writeRecord(SESSION, session, swap_iSCSI_SessionId).send();
}

RM_STATUS RRM_iSCSI_GetSessions(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list)
{
    constexpr uint32_t CAPACITY = 4, TARGET_NAME = 12;  // offsets in the payload of the request
    constexpr uint32_t MAX_SESSIONS_OFFSET = 16;        // in the payload of the reply
    constexpr uint32_t MAX_CAPACITY = 64;
    TargetRequest request(GET_SESSIONS, host, port, target, TARGET_NAME);
    if (!checkAndWriteListCapacity(request, CAPACITY, list, MAX_CAPACITY))
        return request.status();
    // The reply also contains the largest possible number of sessions, which is stored in max_entries.
    return readListAndNumber(request, SESSION_OR_LUN_LIST_OFFSETS, list, MAX_SESSIONS_OFFSET, &list->max_entries,
                             swap_iSCSI_SessionId);
}

RM_STATUS RRM_iSCSI_GetSessionInfo(HBA_NAME host, HBA_NAME port, const char* target,
                                   const _RM_ISCSI_SESSION_ID* session, _RM_ISCSI_SESSION_INFO* info)
{
    constexpr uint32_t SESSION = 8, TARGET_OF_SESSION = 40;  // offsets in the payload
    // The last argument is the offset of the padding at the end of the record. The reply may end there.
    return TargetRequest(GET_SESSION, host, port, target, TARGET_OF_SESSION)
        .writeRecord(SESSION, session, swap_iSCSI_SessionId)
        .readRecord(RECORD_OFFSET, info, swap_SessionInfo, offsetof(_RM_ISCSI_SESSION_INFO, padding));
}

RM_STATUS RRM_iSCSI_SetBootSession(HBA_NAME host, HBA_NAME port, const char* target,
                                   const _RM_ISCSI_SESSION_ID* session, uint32_t isBootSession)
{
    constexpr uint32_t IS_BOOT_SESSION = 8, SESSION = 12, TARGET_OF_SESSION = 44;  // offsets in the payload
    return TargetRequest(SET_BOOT_SESSION, host, port, target, TARGET_OF_SESSION)
        .writeWord(IS_BOOT_SESSION, isBootSession)
        .writeRecord(SESSION, session, swap_iSCSI_SessionId)
        .send();
}

// ---- LUNs

RM_STATUS RRM_iSCSI_GetLuns(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list)
{
    constexpr uint32_t CAPACITY = 4, TARGET_NAME = 12;  // offsets in the payload of the request
    constexpr uint32_t VALUE = 16;  // offset of a number in the payload of the reply; its meaning is not known
    constexpr uint32_t MAX_CAPACITY = 512;
    TargetRequest request(GET_LUNS, host, port, target, TARGET_NAME);
    if (!checkAndWriteListCapacity(request, CAPACITY, list, MAX_CAPACITY))
        return request.status();
    return readListAndNumber(request, SESSION_OR_LUN_LIST_OFFSETS, list, VALUE, &list->value, convertByWords);
}

RM_STATUS RRM_iSCSI_GetLunProperties(HBA_NAME host, HBA_NAME port, const char* target, uint32_t lun,
                                     _RM_ISCSI_LUN_PROPERTIES* properties)
{
    constexpr uint32_t LUN = 4, TARGET_NAME = 12;  // offsets in the payload
    return TargetRequest(GET_LUN, host, port, target, TARGET_NAME)
        .writeWord(LUN, lun)
        .readRecord(RECORD_OFFSET, properties, swap_LunProps);
}
