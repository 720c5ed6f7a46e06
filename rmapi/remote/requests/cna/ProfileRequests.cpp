#include "rmapi/remote/requests/cna/ProfileRequests.h"

#include <algorithm>
#include <span>
#include <vector>

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/requests/cna/Styles.h"

// Returns the status of the reply to RRM_SetAriFuncs(). If the agent has rejected the request for another reason than
// CT_REASON_VENDOR, this is RM_STATUS_ERROR_INTERNAL_CALL.
static RM_STATUS getStatusFromAriReply(const CtExchange& exchange)
{
    if (exchange.isAccepted())
        return RM_STATUS_OK;
    const bool hasErrorCode = exchange.isRejected() && exchange.reason() == CT_REASON_VENDOR;
    return hasErrorCode ? rule::getVendorByteOrError(exchange) : RM_STATUS_ERROR_INTERNAL_CALL;
}

constexpr RequestStyle PLAIN = {.rule = rule::getStatusWordOrError, .type = CT_GS4};
constexpr RequestStyle PAGE = {.rule = rule::getGs4StatusWord, .type = CT_GS4, .traceFormats = {.entry = nullptr}};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
// clang-format off
constexpr RequestFormat GET_CONFIG        = {GS4,                 0x703, GS4_REQUEST_SIZE, 11180};
constexpr RequestFormat SET_CONFIG        = {GS4,                 0x704, 11196,            GS4_STATUS_REPLY_SIZE};
constexpr RequestFormat RESTORE_CONFIG    = {GS4,                 0x705, GS4_REQUEST_SIZE, GS4_STATUS_REPLY_SIZE};
constexpr RequestFormat SET_ARI           = {{getStatusFromAriReply},     0x707, CT_REQUEST_SIZE,  CT_GS3_REPLY_DATA};
constexpr RequestFormat GET_LINK_CONFIGS  = {GS4_OF_NEWER_AGENTS, 0x741, GS4_REQUEST_SIZE, 1412};
constexpr RequestFormat SET_LINK_CONFIG   = {GS4_OF_NEWER_AGENTS, 0x740, 272,              GS4_STATUS_REPLY_SIZE};
constexpr RequestFormat GET_PROFILES      = {PLAIN,               0x706, GS4_REQUEST_SIZE, 2564};
constexpr RequestFormat GET_PERSONALITIES = {PAGE,                0x455, 268};
constexpr RequestFormat SET_PERSONALITY   = {PLAIN.withRule(rule::getGs4StatusWord), 0x456, 269, GS4_STATUS_REPLY_SIZE};
constexpr RequestFormat GET_PROTOCOLS     = {PLAIN.withRule(rule::getVendorByteAsStatus), 0x701, GS4_REQUEST_SIZE};
constexpr RequestFormat SET_PROTOCOLS     = {
    PLAIN.withRule(rule::getStatusWordOrNotSupported), 0x702, 1360, CT_REPLY_SIZE, {}, 60};
// clang-format on

// ---- The configuration of ports and functions

// In the old versions of the record RM_ADAPTER_CONFIG_INFO, the active profile contains no SR-IOV flags. With these
// versions, agents expect each change twice, for an unknown reason.
static bool hasOldRecordVersion(const RM_ADAPTER_CONFIG_INFO& config)
{
    constexpr uint32_t LAST_OLD_VERSION = 3;
    return config.version <= LAST_OLD_VERSION;
}

namespace {
// These lists contain the fields that are converted. RecordFields.h explains the macros. The list Function does not
// contain the member `flags`, because convertProfile() copies the flags.
FIELD_LIST(ConfigHead, RM_ADAPTER_CONFIG_INFO, FIELD_RANGE(version, capabilities), FIELD(rebootRequired))
FIELD_LIST(ProfileHead, RM_PROFILE_CONFIG, FIELD(profileId), FIELD(flags), FIELD(PortList.count))
FIELD_LIST(Function, RM_FUNCTION_CONFIG, FIELD(protocol), FIELD(functionNumber), FIELD_RANGE(mac, reserved2))
FIELD_LIST(Port, RM_PORT_CONFIG, FIELD(mcType), FIELD(functionCount), FIELD_PART(funcConfig.Function, Function),
           FIELD(portNumber))
}  // namespace

// Converts one profile of the configuration. Each function of a port has a byte with flags. Only the flags in
// `validFlags` are copied, because all other flags have no meaning in this profile. The others do not change in `to`.
static void convertProfile(RM_PROFILE_CONFIG& to, const RM_PROFILE_CONFIG& wire, uint32_t portsOfAdapter,
                           uint8_t validFlags)
{
    convertFieldsByteOrder(&to, &wire, ProfileHead::FIELDS);
    to.PortList.count = std::min(to.PortList.count, portsOfAdapter);
    for (uint32_t i = 0; i < portsOfAdapter; ++i) {
        RM_PORT_CONFIG& port = to.PortList.Port[i];
        convertFieldsByteOrder(&port, &wire.PortList.Port[i], Port::FIELDS);
        port.functionCount = std::min<uint32_t>(port.functionCount, ADAPTER_CONFIG_MAX_FUNCTIONS);
        for (uint32_t j = 0; j < ADAPTER_CONFIG_MAX_FUNCTIONS; ++j) {
            const uint8_t received = wire.PortList.Port[i].funcConfig.Function[j].flags;
            uint8_t& flags = port.funcConfig.Function[j].flags;
            flags = (flags & ~validFlags) | (received & validFlags);
        }
    }
}

// Sets PROFILE_SRIOV_ENABLED if SR-IOV is enabled for all NIC ports, and PROFILE_SRIOV_MIXED if it is enabled for some.
// The first function of a port decides.
static void setSriovFlagsFromFunctions(RM_PROFILE_CONFIG& profile, uint32_t ports)
{
    bool someEnabled = false, someDisabled = false;
    for (const RM_PORT_CONFIG& port : std::span(profile.PortList.Port, ports)) {
        const RM_FUNCTION_CONFIG& first = port.funcConfig.Function[0];
        if (first.protocol != PROTOCOL_NIC)
            continue;
        if (first.flags & SRIOV_Enabled)
            someEnabled = true;
        else
            someDisabled = true;
    }
    profile.flags &= ~(PROFILE_SRIOV_ENABLED | PROFILE_SRIOV_MIXED);
    if (someEnabled)
        profile.flags |= someDisabled ? PROFILE_SRIOV_MIXED : PROFILE_SRIOV_ENABLED;
}

static void convertReceivedAdapterConfig(RM_ADAPTER_CONFIG_INFO* to, const RM_ADAPTER_CONFIG_INFO* wire)
{
    constexpr uint8_t ALL_FLAGS = 0x3F;
    convertFieldsByteOrder(to, wire, ConfigHead::FIELDS);
    to->portNodes = std::min<uint32_t>(to->portNodes, ADAPTER_CONFIG_MAX_PORTS);
    to->portCount = std::min<uint32_t>(to->portCount, ADAPTER_CONFIG_MAX_PORTS);
    // In old versions of the record, the flags of the active profile have no meaning.
    const uint8_t validFlagsOfActiveProfile = hasOldRecordVersion(*to) ? 0 : SRIOV_Enabled;
    convertProfile(to->Active, wire->Active, to->portCount, validFlagsOfActiveProfile);
    convertProfile(to->Configured, wire->Configured, to->portCount, ALL_FLAGS);
    // Only in these two versions of the record, the SR-IOV flags of the configured profile depend on its functions, and
    // not on the received flags.
    if (to->version == 2 || to->version == 3)
        setSriovFlagsFromFunctions(to->Configured, to->portCount);
}

RM_STATUS RRM_GetAdapterPortConfig(HBA_NAME host, HBA_NAME port, RM_ADAPTER_CONFIG_INFO* config)
{
    constexpr uint32_t RECORD = 8;  // offset in the payload
    Request request(GET_CONFIG, host, port);
    // The reply may end before the field `reserved` of the last port. So the smallest length of the record depends on
    // the number of ports.
    uint32_t ports = 0;
    request.markFailedIfNull(config).readWord(RECORD + offsetof(RM_ADAPTER_CONFIG_INFO, portCount), &ports);
    ports = std::min<uint32_t>(ports, ADAPTER_CONFIG_MAX_PORTS);
    const size_t minLength = offsetof(RM_ADAPTER_CONFIG_INFO, Configured.PortList.Port) +
                             getMinLengthOfRecords<RM_PORT_CONFIG>(ports, offsetof(RM_PORT_CONFIG, reserved));
    return request.readRecord(RECORD, config, convertReceivedAdapterConfig, minLength);
}

RM_STATUS RRM_SetAdapterPortConfig(HBA_NAME host, HBA_NAME port, const RM_ADAPTER_CONFIG_INFO* config)
{
    constexpr uint32_t RECORD = 24;  // offset in the payload
    Request first(SET_CONFIG, host, port);
    if (const RM_STATUS failed = first.markFailedIfNull(config).status())
        return failed;
    // prep_CTRequest_SetAdaptrPortConfig() writes a whole request into `prepared`. Use only the record in this request,
    // which is in network byte order.
    std::vector<uint8_t> prepared(SET_CONFIG.size);
    prep_CTRequest_SetAdaptrPortConfig(host, port, reinterpret_cast<CT_Req*>(prepared.data()), nullptr, config);
    const uint8_t* record = prepared.data() + CT_GS4_HEADER_SIZE + RECORD;

    first.writeBytes(RECORD, record, sizeof *config).send();
    // With older versions of the record, agents expect each change twice. It is not known why. Only the status of the
    // second request counts.
    if (!first.hasReply() || !hasOldRecordVersion(*config))
        return first.status();
    return Request(SET_CONFIG, host, port).writeBytes(RECORD, record, sizeof *config).send();
}

// Restores the factory settings of the adapter's PCI functions.
RM_STATUS RRM_SetAdapterPortConfigDefaults(HBA_NAME host, HBA_NAME port)
{
    return Request(RESTORE_CONFIG, host, port).send();
}

// Changes how many PCI functions the adapter has. The count -1 restores the default.
RM_STATUS RRM_SetAriFuncs(HBA_NAME host, HBA_NAME port, int32_t count)
{
    return Request(SET_ARI, host, port).writeWord(FIRST_FIELD, uint32_t(count)).send();
}

// ---- Link configurations

SENT_FIELDS(RM_LINK_CONFIG_ENTRY, FIELD(id), FIELD(description))

RM_STATUS RRM_GetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, RM_LINK_RECONFIG_INFO* info)
{
    constexpr uint32_t LENGTH_OF_OTHER_FORMAT = 1272;
    constexpr uint32_t HEADER = 8, ENTRIES = 20;  // offsets in the payload
    Request request(GET_LINK_CONFIGS, host, port);
    struct {
        uint32_t active, configured, count;
    } head;
    if (const RM_STATUS failed = request.markFailedIfNull(info).readRecord(HEADER, &head, convertByWords))
        return failed;
    // The entries in replies of exactly this length have a different format, which this library does not support.
    if (request.exchange().replyLength() == LENGTH_OF_OTHER_FORMAT)
        return RM_STATUS_ERROR_BAD_DATA;
    const uint32_t count = std::min<uint32_t>(head.count, LINK_CONFIGS_OF_AN_ADAPTER);
    const uint8_t* entries = request.findReplyBytes(ENTRIES, count * sizeof(RM_LINK_CONFIG_ENTRY));
    if (!entries)
        return request.status();
    info->activeId = head.active;
    info->configuredId = head.configured;
    info->count = count;
    for (uint32_t i = 0; i < count; ++i)
        convertFieldsByteOrder(&info->entries[i], entries + i * sizeof(RM_LINK_CONFIG_ENTRY),
                               SentFields<RM_LINK_CONFIG_ENTRY>::FIELDS);
    return RM_STATUS_OK;
}

// Selects a link configuration: the one with this ID, or the one of the factory settings.
RM_STATUS RRM_SetPortLinkReConfigInfo(HBA_NAME host, HBA_NAME port, uint32_t id, uint8_t factoryDefaults)
{
    constexpr uint32_t ID = 24, FACTORY_DEFAULTS = 28;  // offsets in the payload
    return Request(SET_LINK_CONFIG, host, port).writeWord(ID, id).writeWord(FACTORY_DEFAULTS, factoryDefaults).send();
}

// ---- Profiles

// The field for the flags has 32 bits, but agents send all flags in its first byte. So this byte is copied without a
// change.
SENT_FIELDS(RM_PROFILE_ENTRY, FIELD(id), FIELD(description),
            makeBitsField<uint8_t>(offsetof(Record, flags), PROFILE_OFFERS_ROCE | PROFILE_NIC_ONLY))

RM_STATUS RRM_ListProfiles(HBA_NAME host, HBA_NAME port, RM_PROFILE_LIST* list)
{
    constexpr uint32_t HEADER = 8;  // offset in the payload
    Request request(GET_PROFILES, host, port);
    struct {
        uint32_t active, configured;
    } head;
    if (const RM_STATUS failed = request.markFailedIfNull(list).readRecord(HEADER, &head, convertByWords))
        return failed;
    // Store the IDs of the active and the configured profile even if the list is too small.
    if (request.readList({.count = 16, .entries = 20}, list->entries, &list->count, convertByFields) !=
        RM_STATUS_ERROR_BAD_DATA) {
        list->activeProfile = head.active;
        list->configuredProfile = head.configured;
    }
    return request.status();
}

RM_STATUS RRM_SetPortProtocols(HBA_NAME host, HBA_NAME port, const RM_PORT_PROTOCOLS* protocols, uint32_t profileId)
{
    constexpr uint32_t PROTOCOLS = 24, PROFILE_ID = 1116;  // offsets in the payload
    constexpr uint32_t NO_PROTOCOLS = 0xFFFFFFFF;
    Request request(SET_PROTOCOLS, host, port);
    if (protocols)
        request.writeRecord(PROTOCOLS, protocols, copyUnchanged);  // agents expect little-endian numbers here
    else
        request.writeWord(PROTOCOLS, NO_PROTOCOLS);
    return request.writeWord(PROFILE_ID, profileId).send();
}

// Reads data whose format only agents know. `info` must have space for PROTOCOL_INFO_SIZE bytes.
RM_STATUS RRM_GetProtocolInfo(HBA_NAME host, HBA_NAME port, void* info)
{
    constexpr uint32_t INFO = 8;  // offset in the payload
    return Request(GET_PROTOCOLS, host, port).readBytes(INFO, info, PROTOCOL_INFO_SIZE);
}

// ---- Personalities, whose names are received in pages

static RM_STATUS readPersonalities(HBA_NAME host, HBA_NAME port, RM_PersonalityInfo* info, const char* callerName)
{
    constexpr uint32_t FIRST_INDEX = 24, HEADER = 8, NAMES = 28;  // offsets in the payload
    constexpr size_t NAME_SIZE = sizeof info->names[0];
    struct {
        uint32_t count;  // of the names in this page
        uint32_t total;  // of the names in all pages
        uint32_t current, configured;
    } page;
    uint32_t received = 0;
    do {
        // Agents expect the index of the first name in little-endian byte order, although all other numbers are
        // big-endian.
        Request request(GET_PERSONALITIES, host, port, callerName);
        if (const RM_STATUS failed = request.markFailedIfNull(info)
                                         .writeWordLe(FIRST_INDEX, received)
                                         .readRecord(HEADER, &page, convertByWords))
            return failed;
        if (page.total > info->NumberOfEntries) {
            info->NumberOfEntries = page.total;
            return RM_STATUS_ERROR_MORE_DATA;
        }
        if (page.total <= received)  // there are no names, or fewer than before
            break;
        const uint32_t copied = std::min(page.count, page.total - received);
        const auto* names = reinterpret_cast<const char*>(request.findReplyBytes(NAMES, copied * NAME_SIZE));
        if (!names || copied == 0)
            return RM_STATUS_ERROR_BAD_DATA;
        for (const char* name = names; name < names + copied * NAME_SIZE; name += NAME_SIZE) {
            copyText(info->names[received], std::string_view(name, strnlen(name, NAME_SIZE)));
            ++received;
        }
    } while (received < page.total);
    info->NumberOfEntries = page.total;
    info->CurrentPersonalityInd = page.current;
    info->ConfigPersonalityInd = page.configured;
    return RM_STATUS_OK;
}

RM_STATUS RRM_GetAdapterPersonalityInfo(HBA_NAME host, HBA_NAME port, RM_PersonalityInfo* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    const RM_STATUS status = readPersonalities(host, port, info, __func__);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_MORE_DATA)
        trace(TRACE_REMOTE, FAILED_LINE, __func__, status);
    return status;
}

RM_STATUS RRM_ChangeAdapterPersonality(HBA_NAME host, HBA_NAME port, const char* name)
{
    constexpr uint32_t LENGTH = 24, NAME = 28;  // offsets in the payload
    const auto length = uint32_t(name ? strlen(name) : 0);
    return Request(SET_PERSONALITY.withSize(SET_PERSONALITY.size + length), host, port)
        .writeWord(LENGTH, length)
        .writeBytes(NAME, name, length)
        .send();
}
