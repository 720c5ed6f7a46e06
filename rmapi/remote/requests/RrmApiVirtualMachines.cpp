#include "rmapi/remote/requests/RrmApiVirtualMachines.h"

#include <algorithm>
#include <span>

#include "rmapi/remote/ct/Request.h"

static bool lacksRoom(const CtExchange& exchange)
{
    return !exchange.isAccepted() && exchange.reason() == CT_REASON_MORE_DATA;
}

static RM_STATUS mayLackRoom(const CtExchange& exchange)
{
    return lacksRoom(exchange) ? RM_STATUS_ERROR_MORE_DATA : rule::vendorReject(exchange);
}

constexpr RequestStyle MACHINES = {.rule = mayLackRoom};
constexpr RM_STATUS NULL_BUFFER = RM_STATUS_ERROR_NULL_BUFFER;

// clang-format off
constexpr RequestRow GET_HOST        = {{},       0x202,  128, 884,           {16, 8},   20};
constexpr RequestRow LIST_MACHINES   = {MACHINES, 0x203,  648, CT_REPLY_SIZE, {532, 8},  20};
constexpr RequestRow GET_MACHINE     = {MACHINES, 0x204, 1936, CT_REPLY_SIZE, {1824, 8}, 20};
constexpr RequestRow FIND_MACHINE    = {MACHINES, 0x205,  656, CT_REPLY_SIZE, {544, 8},  20};
constexpr RequestRow LIST_ITS_VPORTS = {MACHINES, 0x206,  668, CT_REPLY_SIZE, {556, 8},  20};
// clang-format on

constexpr uint32_t COUNT = 8, ENTRIES = 12;  // in replies with a list

// ---- The host and one machine

// Cuts a wide text that fills its field, and clears what stands behind its end.
static void endText(std::span<wchar_t> field)
{
    std::fill(std::find(field.begin(), field.end() - 1, 0), field.end(), 0);
}

static void takeHost(RM_VM_HOST_INFO* to, const RM_VM_HOST_INFO* wire)
{
    *to = *wire;
    to->number = byteSwap(wire->number);
    for (auto& text : to->texts)
        endText(text);
}

RM_STATUS RRM_VMGetHostInfo(HBA_NAME host, HBA_NAME port, RM_VM_HOST_INFO* info)
{
    return Request(GET_HOST, host, port).require(info, NULL_BUFFER).read(8, info, takeHost);
}

static void takeMachine(RM_VM_INFO* to, const RM_VM_INFO* wire)
{
    *to = *wire;
    takeHost(&to->host, &wire->host);
    for (uint32_t* number : {&to->number, &to->memory, &to->state})
        *number = byteSwap(*number);
    endText(to->name);
    endText(to->guestOs);
}

RM_STATUS RRM_GetVMInfo(HBA_NAME host, HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info)
{
    Request request(GET_MACHINE, host, port);
    if (const RM_STATUS refused = request.require(identifier && info, NULL_BUFFER).status())
        return refused;
    // Callers also hand in texts of bytes, which need not be aligned.
    const auto* bytes = reinterpret_cast<const uint8_t*>(identifier);
    size_t size = 0;
    while (size < sizeof(RM_VM_ID) && loadLe<wchar_t>(bytes + size) != 0)
        size += sizeof(wchar_t);
    return request.require(size < sizeof(RM_VM_ID)).bytes(16, bytes, size).read(8, info, takeMachine);
}

// ---- The list of machines. One that may be longer than a reply comes page by page: counts are then raised by PAGED.

constexpr uint32_t PAGED = 0xFFFF;

// False when they did not arrive.
static bool takeIds(Request& request, RM_VM_ID* to, uint32_t count)
{
    const uint8_t* wire = request.take(ENTRIES, std::min<size_t>(count, CT_REPLY_SIZE) * sizeof *to);
    for (size_t i = 0; wire && i < count; ++i) {
        to[i] = loadLe<RM_VM_ID>(wire + i * sizeof *to);
        endText(to[i].text);
    }
    return wire;
}

// told: the count of an accept. A refusal for lack of room gives the list the count that it needs.
static RM_STATUS readCount(Request& request, RM_VM_LIST* list, uint32_t& told)
{
    if (request.readWord(COUNT, &told) == RM_STATUS_OK || !request.hasReply() || !lacksRoom(request.exchange()))
        return request.status();
    const RM_STATUS failed = request.exchange().readNumber(CT_GS3_HEADER_SIZE + COUNT, &list->count);
    return failed ? failed : request.status();
}

static RM_STATUS takeWholeList(Request& request, uint32_t told, uint32_t room, RM_VM_LIST* list)
{
    if (told <= room && !takeIds(request, list->entries, told))
        return request.status();
    list->count = told;
    return told > room ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_OK;
}

// The list's count is the index that was asked for, and afterwards the next one.
static RM_STATUS takePage(Request& request, uint32_t count, uint32_t room, RM_VM_LIST* list)
{
    constexpr uint32_t INDEX = 524;  // where a second entry would stand
    ByteReader index = request.replyAt(INDEX);
    const uint32_t first = count == 1 && index.remaining() >= sizeof(uint32_t) ? index.u32be() : list->count;
    trace(TRACE_DETAIL, "\nRRM_ListVM: page of %u entries from index %u", count, first);
    if (first >= room)
        return RM_STATUS_ERROR;
    if (first > list->count)  // those before it have not come
        return RM_STATUS_ERROR_BAD_DATA;
    if (count > room - first) {
        list->count = uint32_t(std::min<uint64_t>(uint64_t{first} + count, UINT32_MAX));
        return RM_STATUS_ERROR_MORE_DATA;
    }
    if (takeIds(request, list->entries + first, count))
        list->count = std::max(list->count, first + count);
    return request.status();
}

static RM_STATUS readPages(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list, const char* builder)
{
    const uint32_t room = std::min(list->count, UINT32_MAX - PAGED);
    list->count = 0;
    for (uint32_t received = 0; received < room;) {
        Request request(LIST_MACHINES, host, port, builder);
        uint32_t told = 0;
        if (const RM_STATUS failed =
                readCount(request.word(16, room - received + PAGED).word(540, list->count), list, told))
            return failed;
        if (told == 0 || told == PAGED)
            break;
        if (told < PAGED)
            return takeWholeList(request, told, room, list);
        if (const RM_STATUS failed = takePage(request, told - PAGED, room, list))
            return failed;
        received += told - PAGED;
    }
    return RM_STATUS_OK;
}

RM_STATUS RRM_ListVM(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list)
{
    constexpr uint32_t MOST_IN_A_REPLY = (CT_REPLY_SIZE - sizeof(RM_VM_LIST)) / sizeof(RM_VM_ID);
    if (!list)
        return NULL_BUFFER;
    if (host.wwn[0] == HOST_OUT_OF_BAND && list->count > MOST_IN_A_REPLY)
        return readPages(host, port, list, __func__);
    Request request(LIST_MACHINES, host, port);
    uint32_t told = 0;
    const RM_STATUS failed = readCount(request.word(16, list->count), list, told);
    return failed ? failed : takeWholeList(request, told, list->count, list);
}

// ---- Machines and virtual ports

TRAVELS(RM_VM_NAME, FIELD(name), FIELD(text))

RM_STATUS RRM_GetVMFromVPort(HBA_NAME host, HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine)
{
    return Request(FIND_MACHINE, host, port)
        .require(key && machine, NULL_BUFFER)
        .record(16, key, copyUnchanged)
        .read(8, machine, convertByFields);
}

RM_STATUS RRM_GetVPortFromVM(HBA_NAME host, HBA_NAME port, const char* name, RM_VPORT_LIST* list)
{
    constexpr size_t FIELD_SIZE = RM_VM_LONGEST_NAME + 1;
    Request request(LIST_ITS_VPORTS, host, port);
    if (const RM_STATUS refused = request.require(name && list, NULL_BUFFER).status())
        return refused;
    request.require(strnlen(name, FIELD_SIZE) < FIELD_SIZE).text(16, name, FIELD_SIZE).send();
    if (request.hasReply() && lacksRoom(request.exchange()))
        list->count = std::max(list->count, request.replyAt(COUNT).u32be());
    if (request.status() != RM_STATUS_OK)
        return request.status();

    ByteReader reply = request.replyAt(ENTRIES);
    uint32_t count = 0;
    while (count < list->count && reply.ok() && reply.remaining() >= sizeof(RM_VPORT_ENTRY))
        list->entries[count++] = reply.raw<RM_VPORT_ENTRY>();
    list->count = count;
    return RM_STATUS_OK;
}
