#include "rmapi/remote/requests/RrmApiVirtualPorts.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "rmapi/remote/ct/Request.h"

enum : uint16_t { VIRTUAL_PORTS = 0x1D7, VIRTUAL_PORT_TARGETS = 0x1D8, VIRTUAL_FUNCTIONS = 0x501 };

// Copies a list from this position of the reply: a count, and the entries directly behind the count. The byte order of
// the entries is not converted. If the caller's list is too small, copies as many entries as fit, and returns
// `tooSmallStatus`; list->count is then the capacity that is needed. Returns RM_STATUS_ERROR_BAD_DATA if the reply is
// too short.
template <typename List>
static RM_STATUS copyList(const CtExchange& exchange, uint32_t position, List* list, RM_STATUS tooSmallStatus)
{
    constexpr size_t ENTRY_SIZE = sizeof list->entries[0];
    ByteReader reply = exchange.reply(position);
    const uint32_t count = reply.u32be(), capacity = list->count;
    const size_t copied = std::min(count, capacity) * ENTRY_SIZE;
    const uint8_t* entries = reply.take(copied);
    if (!entries)
        return RM_STATUS_ERROR_BAD_DATA;
    memcpy(list->entries, entries, copied);
    list->count = count;
    return count > capacity ? tooSmallStatus : RM_STATUS_OK;
}

// Reads the capacity that the caller's list needs. Returns RM_STATUS_ERROR_MORE_DATA after success.
static RM_STATUS readNeededCapacity(const CtExchange& exchange, uint32_t position, uint32_t* count)
{
    const RM_STATUS failed = exchange.readNumber(position, count);
    return failed ? failed : RM_STATUS_ERROR_MORE_DATA;
}

// ---- Virtual ports

constexpr uint32_t COUNT = 112;  // the position of the count in replies with a list

// Returns the status of a refused request, and writes a trace line. The position of the status depends on the request.
static RM_STATUS checkReply(const CtExchange& exchange, const char* callerName, uint32_t statusPosition)
{
    const bool isUnknown = exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
    const RM_STATUS status = exchange.refusal(isUnknown ? 0 : exchange.reply(statusPosition).u32be());
    trace(TRACE_DETAIL, "\n%s: Rejected. %sstatus = %u", callerName, isUnknown ? "Invalid Command. " : "", status);
    return status;
}

// Checks the reply to a request for a list. If the agent refuses the request because the list is too small, *count
// becomes the capacity that the list needs.
static RM_STATUS checkReply(const CtExchange& exchange, const char* callerName, uint32_t statusPosition,
                            uint32_t* count)
{
    if (exchange.isAccepted())
        return RM_STATUS_OK;
    if (exchange.reason() == CT_REASON_MORE_DATA)
        return readNeededCapacity(exchange, COUNT, count);
    return checkReply(exchange, callerName, statusPosition);
}

// Sends the request. If the agent refuses it, returns the status at this position of the reply.
static RM_STATUS sendRequest(Request& request, uint32_t statusPosition, const char* callerName = __builtin_FUNCTION())
{
    const bool isRefused = request.send() != RM_STATUS_OK && request.hasReply();
    return isRefused ? checkReply(request.exchange(), callerName, statusPosition) : request.status();
}

constexpr RequestStyle VPORTS = {.rule = rule::okOrError, .traceFormats = {.accepted = "\n%s: rSize=%08x"}};
constexpr RM_STATUS NULL_BUFFER = RM_STATUS_ERROR_NULL_BUFFER;

// The numbers of a row are: opcode, size of the request, capacity of the reply, offsets of the port and the host, and
// the timeout in seconds.
// clang-format off
constexpr RequestRow CREATE           = {VPORTS, 0x1D5, 572, CT_REPLY_SIZE, {}, 120};
constexpr RequestRow CREATE_GENERATED = {VPORTS, 0x1DC, 572, CT_REPLY_SIZE, {}, 120};
constexpr RequestRow DELETE           = {VPORTS, 0x1D6, 136, CT_REPLY_SIZE, {}, 120};
constexpr RequestRow GET_ATTRIBUTES   = {VPORTS, 0x1DD, 480};
constexpr RequestRow GET_NEXT_NAMES   = {VPORTS, 0x1DB};
constexpr RequestRow GET_READINESS    = {VPORTS, 0x1DE};
// clang-format on

// driverValue2 is copied unchanged. The byte order of all other numbers is converted.
TRAVELS(RM_VPORT_ATTRIBUTES, FIELDS_TO(version, wwnn), FIELD(name), FIELDS_TO(reserved1, fcId),
        FIELDS_TO(state, driverByte2), FIELD(driverValue), FIELD(reserved2),
        fieldsAt<uint8_t>(offsetof(Record, driverValue2), offsetof(Record, readiness)), FIELD(readiness),
        FIELD(reserved3))

// Sends the record at this offset of the payload, and replaces it with the record of the reply.
static RM_STATUS exchangeRecord(Request& request, uint32_t offset, RM_VPORT_ATTRIBUTES* attributes,
                                const char* callerName = __builtin_FUNCTION())
{
    constexpr uint32_t STATUS = 456, RECEIVED_RECORD = 8;
    request.require(attributes, NULL_BUFFER).record(offset, attributes, convertByFields);
    if (const RM_STATUS failed = sendRequest(request, STATUS, callerName))
        return failed;
    trace(TRACE_DETAIL, "\n%s: Swapping Response", callerName);
    return request.read(RECEIVED_RECORD, attributes, convertByFields);
}

static RM_STATUS createVirtualPort(const RequestRow& row, HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes,
                                   const char* name, const char* callerName = __builtin_FUNCTION())
{
    constexpr uint32_t RECORD = 24, NAME = 368;  // offsets in the payload
    Request request(row, host, port, callerName);
    request.require(name, NULL_BUFFER).text(NAME, name, RM_VPORT_NAME_SIZE);
    return exchangeRecord(request, RECORD, attributes, callerName);
}

RM_STATUS RRM_VPCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return createVirtualPort(CREATE, host, port, attributes, name);
}

RM_STATUS RRM_VPAutoGenCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return createVirtualPort(CREATE_GENERATED, host, port, attributes, name);
}

constexpr uint32_t VIRTUAL_PORT = 24;  // the offset of the name of the virtual port in the payload

RM_STATUS RRM_VPGetAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes)
{
    constexpr uint32_t RECORD = 32;
    Request request(GET_ATTRIBUTES, host, port);
    return exchangeRecord(request.name(VIRTUAL_PORT, virtualPort), RECORD, attributes);
}

RM_STATUS RRM_VPDelete(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort)
{
    constexpr uint32_t STATUS = 112;
    Request request(DELETE, host, port);
    return sendRequest(request.name(VIRTUAL_PORT, virtualPort), STATUS);
}

RM_STATUS RRM_VPAutoGenGetNext(HBA_NAME host, HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    constexpr uint32_t STATUS = 128, WWPN = 8, WWNN = 16;
    Request request(GET_NEXT_NAMES, host, port);
    if (const RM_STATUS failed = sendRequest(request.require(wwpn && wwnn, NULL_BUFFER), STATUS))
        return failed;
    // The last field is read first. So if the reply is too short, neither *wwnn nor *wwpn is changed.
    request.read(WWNN, wwnn, copyUnchanged);
    return request.read(WWPN, wwpn, copyUnchanged);
}

RM_STATUS RRM_VPReadyStatus(HBA_NAME host, HBA_NAME port, uint32_t* readiness, int32_t* supported)
{
    constexpr uint32_t STATUS = 120, READINESS = 8, SUPPORTED = 12;
    Request request(GET_READINESS, host, port);
    if (const RM_STATUS failed = sendRequest(request.require(readiness && supported, NULL_BUFFER), STATUS))
        return failed;
    trace(TRACE_DETAIL, "\n%s: Swapping Response", __func__);
    request.readWord(SUPPORTED, supported);
    return request.readWord(READINESS, readiness);
}

RM_STATUS RRM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list)
{
    constexpr uint32_t STATUS = 140, CAPACITY = 24;
    if (!list)
        return NULL_BUFFER;
    CtExchange exchange(VIRTUAL_PORTS, 156, CT_REPLY_SIZE);
    exchange.address(host, port);
    exchange.payload(CAPACITY).u32be(list->count);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    if (const RM_STATUS refused = checkReply(exchange, __func__, STATUS, &list->count))
        return refused;

    const uint32_t capacity = list->count;
    trace(TRACE_DETAIL, "\nRRM_VPList: rSize=%08x\nRRM_VPList: Swapping Response", exchange.replyLength());
    const RM_STATUS status = copyList(exchange, COUNT, list, RM_STATUS_ERROR_MORE_DATA);
    if (status == RM_STATUS_ERROR_BAD_DATA)
        return status;
    std::for_each_n(list->entries, std::min(list->count, capacity), [](RM_VPORT_ENTRY& entry) {
        entry.fcId = byteSwap(entry.fcId);
        entry.reserved = byteSwap(entry.reserved);
    });
    return status;
}

// ---- The targets of a virtual port

static void convertTarget(RM_FcpScsiEntry& target)
{
    for (uint32_t* number : {&target.ScsiBusNumber, &target.ScsiTargetNumber, &target.ScsiOSLun, &target.padding,
                             &target.FcId, &target.padding2})
        *number = byteSwap(*number);
    target.OSDeviceName[sizeof target.OSDeviceName - 1] = '\0';
}

// Reads the next page of targets, and appends it to the list. `moreFollow` becomes true if the agent has further pages.
static RM_STATUS readTargetPage(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, uint32_t capacity,
                                RM_VPORT_TARGET_LIST* list, bool& moreFollow)
{
    constexpr char BUILDER[] = "RRM_VPListTargets";
    constexpr uint32_t STATUS = 120, ENTRIES = 120;      // positions in the reply
    constexpr uint32_t CAPACITY = 32, FIRST_INDEX = 40;  // offsets in the payload of the request
    constexpr uint32_t MORE_FOLLOW = 1u << 31;           // a flag in the count of the reply
    CtExchange exchange(VIRTUAL_PORT_TARGETS, 148, CT_REPLY_SIZE, CT_GS3, nullptr);
    exchange.address(host, port);
    exchange.payload(VIRTUAL_PORT).raw(virtualPort);
    exchange.payload(CAPACITY).u32be(capacity);
    exchange.payload(FIRST_INDEX).u32be(list->count);
    trace(TRACE_REMOTE, "%s: Before call IssueMgmtCmd: rSize=%08x, offset=%u", BUILDER, CT_REPLY_SIZE, list->count);
    const RM_STATUS failed = exchange.issue(host, port);
    trace(TRACE_REMOTE, "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x", BUILDER, failed,
          exchange.replyLength());
    if (failed)
        return RM_STATUS_ERROR;
    if (const RM_STATUS refused = checkReply(exchange, BUILDER, STATUS, &list->count))
        return refused;

    ByteReader reply = exchange.reply(COUNT);
    const uint32_t receivedCount = reply.u32be(), count = receivedCount & ~MORE_FOLLOW;
    const uint32_t copied = std::min(count, capacity - list->count);
    if (copied > 0)  // a page without entries can end directly behind its count
        reply.seek(ENTRIES);
    const uint8_t* entries = reply.take(copied * sizeof(RM_FcpScsiEntry));
    if (!entries)
        return RM_STATUS_ERROR_BAD_DATA;
    trace(TRACE_DETAIL, "\n%s: Swapping Response\n%s: rSize=%08x, nCopyBc=%08zx, NumRecvEntries=%u", BUILDER, BUILDER,
          exchange.replyLength(), copied * sizeof(RM_FcpScsiEntry), count);
    RM_FcpScsiEntry* end = list->entries + list->count;
    memcpy(end, entries, copied * sizeof *end);
    std::for_each_n(end, copied, convertTarget);
    list->count += copied;
    moreFollow = count > 0 && receivedCount & MORE_FOLLOW;
    return RM_STATUS_OK;
}

RM_STATUS RRM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!list)
        return NULL_BUFFER;
    const uint32_t capacity = list->count;
    list->count = 0;
    RM_STATUS status;
    bool moreFollow = false;
    do {
        status = readTargetPage(host, port, virtualPort, capacity, list, moreFollow);
    } while (status == RM_STATUS_OK && moreFollow && list->count < capacity);
    return status;
}

// ---- Virtual functions

RM_STATUS RRM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME function, RM_VF_LIST* list)
{
    constexpr uint32_t FUNCTION_COUNT = CT_GS4_REPLY_DATA + 8;  // position in the reply
    constexpr uint32_t CAPACITY = 24;                           // offset in the payload of the request
    if (!list || list->count == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    const size_t neededReplySize = FUNCTION_COUNT + sizeof list->count + list->count * sizeof list->entries[0];
    CtExchange exchange(VIRTUAL_FUNCTIONS, 268, uint32_t(std::min<size_t>(neededReplySize, CT_REPLY_SIZE)), CT_GS4);
    exchange.address(host, function);
    exchange.payload(CAPACITY).u32be(list->count);
    if (const RM_STATUS failed = exchange.issue(host, function))
        return failed;
    const RM_STATUS refused = exchange.extendedRefusal();
    if (refused == RM_STATUS_OK)
        return copyList(exchange, FUNCTION_COUNT, list, RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    if (refused == RM_STATUS_ERROR_NOT_SUPPORTED)
        trace(TRACE_REMOTE, "%s: Got a reject - not supported on remote host", __func__);
    else
        trace(TRACE_REMOTE, "%s failed. Status=%u\n", __func__, refused);
    return refused == RM_STATUS_ERROR_MORE_DATA ? readNeededCapacity(exchange, FUNCTION_COUNT, &list->count) : refused;
}
