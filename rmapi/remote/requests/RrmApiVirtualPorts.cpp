#include "rmapi/remote/requests/RrmApiVirtualPorts.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "rmapi/remote/ct/Request.h"

enum : uint16_t { VIRTUAL_PORTS = 0x1D7, VIRTUAL_PORT_TARGETS = 0x1D8, VIRTUAL_FUNCTIONS = 0x501 };

// Takes what the list has room for: a number, and its entries right behind it, as they are on the wire. 188 when those
// did not all arrive. tooSmall when there are more; the list then tells how many.
template <typename List>
static RM_STATUS takeEntries(const CtExchange& exchange, uint32_t position, List* list, RM_STATUS tooSmall)
{
    constexpr size_t ENTRY_SIZE = sizeof list->entries[0];
    ByteReader reply = exchange.reply(position);
    const uint32_t count = reply.u32be(), room = list->count;
    const size_t taken = std::min(count, room) * ENTRY_SIZE;
    const uint8_t* entries = reply.take(taken);
    if (!entries)
        return RM_STATUS_ERROR_BAD_DATA;
    memcpy(list->entries, entries, taken);
    list->count = count;
    return count > room ? tooSmall : RM_STATUS_OK;
}

// 7 with the number of entries that a list needs.
static RM_STATUS takeNeeded(const CtExchange& exchange, uint32_t position, uint32_t* count)
{
    const RM_STATUS failed = exchange.readNumber(position, count);
    return failed ? failed : RM_STATUS_ERROR_MORE_DATA;
}

// ---- Virtual ports

constexpr uint32_t COUNT = 112;  // in these replies

// Where the status stands differs.
static RM_STATUS refusalOf(const CtExchange& exchange, const char* builder, uint32_t statusPosition)
{
    const bool isUnknown = exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
    const RM_STATUS status = exchange.refusal(isUnknown ? 0 : exchange.reply(statusPosition).u32be());
    trace(TRACE_DETAIL, "\n%s: Rejected. %sstatus = %u", builder, isUnknown ? "Invalid Command. " : "", status);
    return status;
}

// A list that is too small is told the number that it needs.
static RM_STATUS refusalOf(const CtExchange& exchange, const char* builder, uint32_t statusPosition, uint32_t* count)
{
    if (exchange.isAccepted())
        return RM_STATUS_OK;
    if (exchange.reason() == CT_REASON_MORE_DATA)
        return takeNeeded(exchange, COUNT, count);
    return refusalOf(exchange, builder, statusPosition);
}

static RM_STATUS send(Request& request, uint32_t statusPosition, const char* builder = __builtin_FUNCTION())
{
    const bool isRefused = request.send() != RM_STATUS_OK && request.hasReply();
    return isRefused ? refusalOf(request.exchange(), builder, statusPosition) : request.status();
}

constexpr RequestStyle VPORTS = {.rule = rule::okOrError, .traceFormats = {.accepted = "\n%s: rSize=%08x"}};
constexpr RM_STATUS NULL_BUFFER = RM_STATUS_ERROR_NULL_BUFFER;

// clang-format off
constexpr RequestRow CREATE           = {VPORTS, 0x1D5, 572, CT_REPLY_SIZE, {}, 120};
constexpr RequestRow CREATE_GENERATED = {VPORTS, 0x1DC, 572, CT_REPLY_SIZE, {}, 120};
constexpr RequestRow DELETE           = {VPORTS, 0x1D6, 136, CT_REPLY_SIZE, {}, 120};
constexpr RequestRow GET_ATTRIBUTES   = {VPORTS, 0x1DD, 480};
constexpr RequestRow GET_NEXT_NAMES   = {VPORTS, 0x1DB};
constexpr RequestRow GET_READINESS    = {VPORTS, 0x1DE};
// clang-format on

// The second wide value travels as it is stored.
TRAVELS(RM_VPORT_ATTRIBUTES, FIELDS_TO(version, wwnn), FIELD(name), FIELDS_TO(reserved1, fcId),
        FIELDS_TO(state, driverByte2), FIELD(driverValue), FIELD(reserved2),
        fieldsAt<uint8_t>(offsetof(Record, driverValue2), offsetof(Record, readiness)), FIELD(readiness),
        FIELD(reserved3))

// The record goes out at this offset, and comes back in the reply.
static RM_STATUS exchangeRecord(Request& request, uint32_t offset, RM_VPORT_ATTRIBUTES* attributes,
                                const char* builder = __builtin_FUNCTION())
{
    constexpr uint32_t STATUS = 456;
    request.require(attributes, NULL_BUFFER).record(offset, attributes, convertByFields);
    if (const RM_STATUS failed = send(request, STATUS, builder))
        return failed;
    trace(TRACE_DETAIL, "\n%s: Swapping Response", builder);
    return request.read(8, attributes, convertByFields);
}

static RM_STATUS create(const RequestRow& row, HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes,
                        const char* name, const char* builder = __builtin_FUNCTION())
{
    Request request(row, host, port, builder);
    request.require(name, NULL_BUFFER).text(368, name, RM_VPORT_NAME_SIZE);
    return exchangeRecord(request, 24, attributes, builder);
}

RM_STATUS RRM_VPCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return create(CREATE, host, port, attributes, name);
}

RM_STATUS RRM_VPAutoGenCreate(HBA_NAME host, HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name)
{
    return create(CREATE_GENERATED, host, port, attributes, name);
}

RM_STATUS RRM_VPGetAttributes(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes)
{
    Request request(GET_ATTRIBUTES, host, port);
    return exchangeRecord(request.name(24, virtualPort), 32, attributes);
}

RM_STATUS RRM_VPDelete(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort)
{
    constexpr uint32_t STATUS = 112;
    Request request(DELETE, host, port);
    return send(request.name(24, virtualPort), STATUS);
}

RM_STATUS RRM_VPAutoGenGetNext(HBA_NAME host, HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    constexpr uint32_t STATUS = 128;
    Request request(GET_NEXT_NAMES, host, port);
    if (const RM_STATUS failed = send(request.require(wwpn && wwnn, NULL_BUFFER), STATUS))
        return failed;
    request.read(16, wwnn, copyUnchanged);  // the last first, so that a short reply changes neither
    return request.read(8, wwpn, copyUnchanged);
}

RM_STATUS RRM_VPReadyStatus(HBA_NAME host, HBA_NAME port, uint32_t* readiness, int32_t* supported)
{
    constexpr uint32_t STATUS = 120;
    Request request(GET_READINESS, host, port);
    if (const RM_STATUS failed = send(request.require(readiness && supported, NULL_BUFFER), STATUS))
        return failed;
    trace(TRACE_DETAIL, "\n%s: Swapping Response", __func__);
    request.readWord(12, supported);
    return request.readWord(8, readiness);
}

RM_STATUS RRM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list)
{
    constexpr uint32_t STATUS = 140;
    if (!list)
        return NULL_BUFFER;
    CtExchange exchange(VIRTUAL_PORTS, 156, CT_REPLY_SIZE);
    exchange.address(host, port);
    exchange.payload(24).u32be(list->count);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    if (const RM_STATUS refused = refusalOf(exchange, __func__, STATUS, &list->count))
        return refused;

    const uint32_t room = list->count;
    trace(TRACE_DETAIL, "\nRRM_VPList: rSize=%08x\nRRM_VPList: Swapping Response", exchange.replyLength());
    const RM_STATUS status = takeEntries(exchange, COUNT, list, RM_STATUS_ERROR_MORE_DATA);
    if (status == RM_STATUS_ERROR_BAD_DATA)
        return status;
    std::for_each_n(list->entries, std::min(list->count, room), [](RM_VPORT_ENTRY& entry) {
        entry.fcId = byteSwap(entry.fcId);
        entry.reserved = byteSwap(entry.reserved);
    });
    return status;
}

// ---- What a virtual port sees

static void convertTarget(RM_FcpScsiEntry& target)
{
    for (uint32_t* number : {&target.ScsiBusNumber, &target.ScsiTargetNumber, &target.ScsiOSLun, &target.padding,
                             &target.FcId, &target.padding2})
        *number = byteSwap(*number);
    target.OSDeviceName[sizeof target.OSDeviceName - 1] = '\0';
}

// Adds the entries of one reply to the list, which has this room.
static RM_STATUS readTargetPage(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, uint32_t room,
                                RM_VPORT_TARGET_LIST* list, bool& moreFollow)
{
    constexpr char BUILDER[] = "RRM_VPListTargets";
    constexpr uint32_t STATUS = 120, ENTRIES = 120, MORE = 1u << 31;
    CtExchange exchange(VIRTUAL_PORT_TARGETS, 148, CT_REPLY_SIZE, CT_GS3, nullptr);
    exchange.address(host, port);
    exchange.payload(24).raw(virtualPort);
    exchange.payload(32).u32be(room);
    exchange.payload(40).u32be(list->count);
    trace(TRACE_REMOTE, "%s: Before call IssueMgmtCmd: rSize=%08x, offset=%u", BUILDER, CT_REPLY_SIZE, list->count);
    const RM_STATUS failed = exchange.issue(host, port);
    trace(TRACE_REMOTE, "%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x", BUILDER, failed,
          exchange.replyLength());
    if (failed)
        return RM_STATUS_ERROR;
    if (const RM_STATUS refused = refusalOf(exchange, BUILDER, STATUS, &list->count))
        return refused;

    ByteReader reply = exchange.reply(COUNT);
    const uint32_t told = reply.u32be(), count = told & ~MORE;
    const uint32_t taken = std::min(count, room - list->count);
    if (taken > 0)  // else the page may end with its count
        reply.seek(ENTRIES);
    const uint8_t* entries = reply.take(taken * sizeof(RM_FcpScsiEntry));
    if (!entries)
        return RM_STATUS_ERROR_BAD_DATA;
    trace(TRACE_DETAIL, "\n%s: Swapping Response\n%s: rSize=%08x, nCopyBc=%08zx, NumRecvEntries=%u", BUILDER, BUILDER,
          exchange.replyLength(), taken * sizeof(RM_FcpScsiEntry), count);
    RM_FcpScsiEntry* end = list->entries + list->count;
    memcpy(end, entries, taken * sizeof *end);
    std::for_each_n(end, taken, convertTarget);
    list->count += taken;
    moreFollow = count > 0 && told & MORE;
    return RM_STATUS_OK;
}

RM_STATUS RRM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    if (!list)
        return NULL_BUFFER;
    const uint32_t room = list->count;
    list->count = 0;
    RM_STATUS status;
    bool moreFollow = false;
    do {
        status = readTargetPage(host, port, virtualPort, room, list, moreFollow);
    } while (status == RM_STATUS_OK && moreFollow && list->count < room);
    return status;
}

// ---- Virtual functions

RM_STATUS RRM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME function, RM_VF_LIST* list)
{
    constexpr uint32_t FUNCTION_COUNT = CT_GS4_REPLY_DATA + 8;
    if (!list || list->count == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    const size_t wanted = FUNCTION_COUNT + sizeof list->count + list->count * sizeof list->entries[0];
    CtExchange exchange(VIRTUAL_FUNCTIONS, 268, uint32_t(std::min<size_t>(wanted, CT_REPLY_SIZE)), CT_GS4);
    exchange.address(host, function);
    exchange.payload(24).u32be(list->count);
    if (const RM_STATUS failed = exchange.issue(host, function))
        return failed;
    const RM_STATUS refused = exchange.extendedRefusal();
    if (refused == RM_STATUS_OK)
        return takeEntries(exchange, FUNCTION_COUNT, list, RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    if (refused == RM_STATUS_ERROR_NOT_SUPPORTED)
        trace(TRACE_REMOTE, "%s: Got a reject - not supported on remote host", __func__);
    else
        trace(TRACE_REMOTE, "%s failed. Status=%u\n", __func__, refused);
    return refused == RM_STATUS_ERROR_MORE_DATA ? takeNeeded(exchange, FUNCTION_COUNT, &list->count) : refused;
}
