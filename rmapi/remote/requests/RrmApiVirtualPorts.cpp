#include "rmapi/remote/requests/RrmApiVirtualPorts.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/ExchangeTraces.h"

enum : uint16_t { VIRTUAL_PORTS = 0x1D7, VIRTUAL_PORT_TARGETS = 0x1D8, VIRTUAL_FUNCTIONS = 0x501 };

// Copies a list from a reply, without converting its byte order. The number of entries is at `position`, before the
// entries. If the caller's list is too small, copies what fits, sets list->count to the needed capacity, and returns
// `tooSmallStatus`.
template <typename List>
static RM_STATUS copyListFromReply(const CtExchange& exchange, uint32_t position, List* list, RM_STATUS tooSmallStatus)
{
    constexpr size_t ENTRY_SIZE = sizeof list->entries[0];
    ByteReader reply = exchange.readReplyFrom(position);
    const uint32_t count = reply.u32be(), capacity = list->count;
    const size_t copied = std::min(count, capacity) * ENTRY_SIZE;
    const uint8_t* entries = reply.take(copied);
    if (!entries)
        return RM_STATUS_ERROR_BAD_DATA;
    memcpy(list->entries, entries, copied);
    list->count = count;
    return count > capacity ? tooSmallStatus : RM_STATUS_OK;
}

// Stores the needed capacity in *count, after the agent has refused a list that is too small. Returns
// RM_STATUS_ERROR_MORE_DATA, or RM_STATUS_ERROR_BAD_DATA if the reply is too short.
static RM_STATUS readNeededCapacity(const CtExchange& exchange, uint32_t position, uint32_t* count)
{
    const RM_STATUS failed = exchange.readNumber(position, count);
    return failed ? failed : RM_STATUS_ERROR_MORE_DATA;
}

// ---- Virtual ports

constexpr uint32_t COUNT = 112;  // position of the count in a reply, from the beginning of its header

// Returns the status of a request that the agent has rejected, and writes a trace line. The position of the status in
// the reply depends on the kind of request.
static RM_STATUS readStatusOfRejectedRequest(const CtExchange& exchange, const char* callerName,
                                             uint32_t statusPosition)
{
    const bool isUnknown = exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
    const RM_STATUS status =
        exchange.getErrorIfRejected(isUnknown ? CT_NO_ERROR_CODE : exchange.readReplyFrom(statusPosition).u32be());
    trace(TRACE_DETAIL, "\n%s: Rejected. %sstatus = %u", callerName, isUnknown ? "Invalid Command. " : "", status);
    return status;
}

// Checks the reply to a request for a list. If the agent has rejected the request because the list is too small, sets
// *count to the needed capacity.
static RM_STATUS checkListReply(const CtExchange& exchange, const char* callerName, uint32_t statusPosition,
                                uint32_t* count)
{
    if (exchange.isAccepted())
        return RM_STATUS_OK;
    if (exchange.reason() == CT_REASON_MORE_DATA)
        return readNeededCapacity(exchange, COUNT, count);
    return readStatusOfRejectedRequest(exchange, callerName, statusPosition);
}

// Sends the request. If the agent rejects the request, returns the status at this offset of the reply's payload.
static RM_STATUS sendAndReadStatus(Request& request, uint32_t statusOffset,
                                   const char* callerName = __builtin_FUNCTION())
{
    const bool isRejected = request.send() != RM_STATUS_OK && request.hasReply();
    if (!isRejected)
        return request.status();
    return readStatusOfRejectedRequest(request.exchange(), callerName, CT_GS3_HEADER_SIZE + statusOffset);
}

constexpr RequestStyle VPORTS = {.rule = rule::getGeneralErrorIfRejected,
                                 .traceFormats = {.accepted = "\n%s: rSize=%08x"}};
constexpr RM_STATUS NULL_BUFFER = RM_STATUS_ERROR_NULL_BUFFER;

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
// clang-format off
constexpr RequestFormat CREATE           = {VPORTS, 0x1D5, 572, CT_REPLY_SIZE, {}, 120};
constexpr RequestFormat CREATE_GENERATED = {VPORTS, 0x1DC, 572, CT_REPLY_SIZE, {}, 120};
constexpr RequestFormat DELETE           = {VPORTS, 0x1D6, 136, CT_REPLY_SIZE, {}, 120};
constexpr RequestFormat GET_ATTRIBUTES   = {VPORTS, 0x1DD, 480};
constexpr RequestFormat GET_NEXT_NAMES   = {VPORTS, 0x1DB};
constexpr RequestFormat GET_READINESS    = {VPORTS, 0x1DE};
// clang-format on

// The byte order of all numbers is converted, except for driverValue2. Agents send this number without converting it,
// so its bytes are copied without a change.
SENT_FIELDS(RM_VPORT_ATTRIBUTES, FIELD_RANGE(version, wwnn), FIELD(name), FIELD_RANGE(reserved1, fcId),
            FIELD_RANGE(state, driverByte2), FIELD(driverValue), FIELD(reserved2),
            BYTES_FROM_TO(driverValue2, driverValue2), FIELD(readiness), FIELD(reserved3))

// Writes the record into the request at this offset, sends the request, and replaces *attributes with the record in the
// reply.
static RM_STATUS sendAndReceivePortAttributes(Request& request, uint32_t offset, RM_VPORT_ATTRIBUTES* attributes,
                                              const char* callerName = __builtin_FUNCTION())
{
    constexpr uint32_t STATUS = 352, RECEIVED_RECORD = 8;  // offsets in the payload of the reply
    request.markFailedIfNull(attributes, NULL_BUFFER).writeRecord(offset, attributes, convertByFields);
    if (const RM_STATUS failed = sendAndReadStatus(request, STATUS, callerName))
        return failed;
    trace(TRACE_DETAIL, "\n%s: Swapping Response", callerName);
    return request.readRecord(RECEIVED_RECORD, attributes, convertByFields);
}

static RM_STATUS createVirtualPort(const RequestFormat& format, HBA_NAME host, HBA_NAME port,
                                   RM_VPORT_ATTRIBUTES* attributes, const char* name,
                                   const char* callerName = __builtin_FUNCTION())
{
    constexpr uint32_t RECORD = 24, NAME = 368;  // offsets in the payload
    Request request(format, host, port, callerName);
    request.markFailedIfNull(name, NULL_BUFFER).writeText(NAME, name, RM_VPORT_NAME_SIZE);
    return sendAndReceivePortAttributes(request, RECORD, attributes, callerName);
}

// Creates a virtual port with the names in `attributes` (WWPN and WWNN).
RM_STATUS RRM_VPCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return createVirtualPort(CREATE, host, port, attributes, name);
}

// Creates a virtual port. The remote host generates its names (WWPN and WWNN).
RM_STATUS RRM_VPAutoGenCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return createVirtualPort(CREATE_GENERATED, host, port, attributes, name);
}

constexpr uint32_t VIRTUAL_PORT = 24;  // offset of the WWPN of the virtual port in the payload

// Reads the attributes of a virtual port. The caller's record is also sent, because it contains the version of the
// record.
RM_STATUS RRM_VPGetAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes)
{
    constexpr uint32_t RECORD = 32;  // offset in the payload
    Request request(GET_ATTRIBUTES, host, port);
    return sendAndReceivePortAttributes(request.writeName(VIRTUAL_PORT, virtualPort), RECORD, attributes);
}

RM_STATUS RRM_VPDelete(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort)
{
    constexpr uint32_t STATUS = 8;  // offset in the payload
    Request request(DELETE, host, port);
    return sendAndReadStatus(request.writeName(VIRTUAL_PORT, virtualPort), STATUS);
}

// Reads the names that RRM_VPAutoGenCreate() would give to the next virtual port.
RM_STATUS RRM_VPAutoGenGetNext(HBA_NAME host, HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    constexpr uint32_t WWPN = 8, WWNN = 16, STATUS = 24;  // offsets in the payload
    Request request(GET_NEXT_NAMES, host, port);
    if (const RM_STATUS failed = sendAndReadStatus(request.markFailedUnless(wwpn && wwnn, NULL_BUFFER), STATUS))
        return failed;
    // Read the WWNN first, because it follows the WWPN in the reply. So a reply that is too short changes neither of
    // them.
    request.readRecord(WWNN, wwnn, copyUnchanged);
    return request.readRecord(WWPN, wwpn, copyUnchanged);
}

// Reads whether a virtual port can be created now. `readiness` receives the conditions that are met (see
// RM_VportReadiness). `supported` is 1 if the adapter supports virtual ports.
RM_STATUS RRM_VPReadyStatus(HBA_NAME host, HBA_NAME port, uint32_t* readiness, int32_t* supported)
{
    constexpr uint32_t READINESS = 8, SUPPORTED = 12, STATUS = 16;  // offsets in the payload
    Request request(GET_READINESS, host, port);
    if (const RM_STATUS failed =
            sendAndReadStatus(request.markFailedUnless(readiness && supported, NULL_BUFFER), STATUS))
        return failed;
    trace(TRACE_DETAIL, "\n%s: Swapping Response", __func__);
    request.readWord(SUPPORTED, supported);
    return request.readWord(READINESS, readiness);
}

RM_STATUS RRM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list)
{
    constexpr uint32_t STATUS = 140;   // position in the reply, from the beginning of its header
    constexpr uint32_t CAPACITY = 24;  // offset in the payload
    if (!list)
        return NULL_BUFFER;
    constexpr uint32_t REQUEST_SIZE = 156;
    const uint32_t capacity = list->count;
    CtExchange exchange(VIRTUAL_PORTS, REQUEST_SIZE, CT_REPLY_SIZE);
    exchange.writePortAndHost(host, port);
    exchange.getPayloadWriterAt(CAPACITY).u32be(capacity);
    if (const RM_STATUS failed = exchange.send(host, port))
        return failed;
    // If the agent has rejected the request because the list is too small, this call sets list->count.
    if (const RM_STATUS failed = checkListReply(exchange, __func__, STATUS, &list->count))
        return failed;

    trace(TRACE_DETAIL, "\nRRM_VPList: rSize=%08x\nRRM_VPList: Swapping Response", exchange.replyLength());
    constexpr RM_STATUS STATUS_IF_TOO_SMALL = RM_STATUS_ERROR_MORE_DATA;
    const RM_STATUS status = copyListFromReply(exchange, COUNT, list, STATUS_IF_TOO_SMALL);
    if (status == RM_STATUS_ERROR_BAD_DATA)
        return status;  // nothing was copied
    // Now list->count is the number of ports that the agent has. The list contains only as many entries as fit.
    std::for_each_n(list->entries, std::min(list->count, capacity), [](RM_VPORT_ENTRY& entry) {
        entry.fcId = byteSwap(entry.fcId);
        entry.reserved = byteSwap(entry.reserved);
    });
    return status;
}

// ---- The targets of a virtual port

// Converts a target in place from network order to host order.
static void convertTargetToHostByteOrder(RM_FcpScsiEntry& target)
{
    for (uint32_t* number : {&target.ScsiBusNumber, &target.ScsiTargetNumber, &target.ScsiOSLun, &target.padding,
                             &target.FcId, &target.padding2})
        *number = byteSwap(*number);
    target.OSDeviceName[sizeof target.OSDeviceName - 1] = '\0';
}

// Copies the targets of a page to the end of the list.
static void appendTargets(const uint8_t* wire, uint32_t count, RM_VPORT_TARGET_LIST* list)
{
    RM_FcpScsiEntry* end = list->entries + list->count;
    memcpy(end, wire, count * sizeof *end);
    std::for_each_n(end, count, convertTargetToHostByteOrder);
    list->count += count;
}

// Reads the next page of targets, and appends the targets to the list. Sets `moreFollow` to true if the agent has more
// pages.
static RM_STATUS readTargetListPage(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, uint32_t capacity,
                                    RM_VPORT_TARGET_LIST* list, bool& moreFollow)
{
    constexpr char CALLER_NAME[] = "RRM_VPListTargets";
    constexpr uint32_t REQUEST_SIZE = 148;
    constexpr uint32_t CAPACITY = 32, FIRST_INDEX = 40;  // offsets in the payload of the request
    // Position in the reply, from the beginning of its header: the entries if the agent accepts the request, or else a
    // status.
    constexpr uint32_t ENTRIES = 120, STATUS = 120;
    constexpr uint32_t MORE_FOLLOW = 1u << 31;  // a flag in the count of the reply
    CtExchange exchange(VIRTUAL_PORT_TARGETS, REQUEST_SIZE, CT_REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    exchange.writePortAndHost(host, port);
    exchange.getPayloadWriterAt(VIRTUAL_PORT).raw(virtualPort);
    exchange.getPayloadWriterAt(CAPACITY).u32be(capacity);
    exchange.getPayloadWriterAt(FIRST_INDEX).u32be(list->count);
    trace(TRACE_REMOTE, "%s: Before call IssueMgmtCmd: rSize=%08x, offset=%u", CALLER_NAME, CT_REPLY_SIZE, list->count);
    const RM_STATUS sendStatus = exchange.send(host, port);
    trace(TRACE_REMOTE, "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x", CALLER_NAME, sendStatus,
          exchange.replyLength());
    // If no reply has arrived, callers get the general error. Only the trace line above contains the reason.
    if (sendStatus != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    // If the agent has rejected the request because the list is too small, this call sets list->count.
    if (const RM_STATUS failed = checkListReply(exchange, CALLER_NAME, STATUS, &list->count))
        return failed;

    ByteReader reply = exchange.readReplyFrom(COUNT);
    const uint32_t receivedCount = reply.u32be(), count = receivedCount & ~MORE_FOLLOW;
    const uint32_t copied = std::min(count, capacity - list->count);
    // A page without entries can end directly after the count. Then seek() would fail.
    if (copied > 0)
        reply.seek(ENTRIES);
    const uint8_t* entries = reply.take(copied * sizeof(RM_FcpScsiEntry));
    if (!entries)
        return RM_STATUS_ERROR_BAD_DATA;
    trace(TRACE_DETAIL, "\n%s: Swapping Response\n%s: rSize=%08x, nCopyBc=%08zx, NumRecvEntries=%u", CALLER_NAME,
          CALLER_NAME, exchange.replyLength(), copied * sizeof(RM_FcpScsiEntry), count);
    appendTargets(entries, copied, list);
    // An empty page ends the list, even if it announces further pages. Otherwise, an agent that sends only such pages
    // would keep RRM_VPListTargets() in an endless loop.
    const bool isEmptyPage = count == 0;
    moreFollow = !isEmptyPage && receivedCount & MORE_FOLLOW;
    return RM_STATUS_OK;
}

RM_STATUS RRM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!list)
        return NULL_BUFFER;
    const uint32_t capacity = list->count;
    list->count = 0;  // readTargetListPage() adds the number of targets in each page
    RM_STATUS status;
    bool moreFollow = false;
    do {
        status = readTargetListPage(host, port, virtualPort, capacity, list, moreFollow);
    } while (status == RM_STATUS_OK && moreFollow && list->count < capacity);
    return status;
}

// ---- Virtual functions

RM_STATUS RRM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME function, RM_VF_LIST* list)
{
    constexpr uint32_t REQUEST_SIZE = 268;
    constexpr uint32_t CAPACITY = 24;  // offset in the payload of the request
    constexpr uint32_t FUNCTION_COUNT =
        CT_GS4_REPLY_DATA + 8;  // position in the reply, from the beginning of its header
    if (!list || list->count == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    const size_t neededReplySize = FUNCTION_COUNT + sizeof list->count + list->count * sizeof list->entries[0];
    const auto replySize = uint32_t(std::min<size_t>(neededReplySize, CT_REPLY_SIZE));
    CtExchange exchange(VIRTUAL_FUNCTIONS, REQUEST_SIZE, replySize, CT_GS4);
    exchange.writePortAndHost(host, function);
    exchange.getPayloadWriterAt(CAPACITY).u32be(list->count);
    if (const RM_STATUS failed = exchange.send(host, function))
        return failed;
    const RM_STATUS status = exchange.getStatusFromStatusWord();
    if (status == RM_STATUS_OK)
        return copyListFromReply(exchange, FUNCTION_COUNT, list, RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    if (status == RM_STATUS_ERROR_NOT_SUPPORTED)
        trace(TRACE_REMOTE, "%s: Got a reject - not supported on remote host", __func__);
    else
        trace(TRACE_REMOTE, "%s failed. Status=%u\n", __func__, status);
    return status == RM_STATUS_ERROR_MORE_DATA ? readNeededCapacity(exchange, FUNCTION_COUNT, &list->count) : status;
}
