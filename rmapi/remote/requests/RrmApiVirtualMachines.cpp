#include "rmapi/remote/requests/RrmApiVirtualMachines.h"

#include <algorithm>
#include <span>

#include "rmapi/remote/ct/Request.h"

// Returns true if the agent rejected the request because the caller's list is too small.
static bool isListTooSmall(const CtExchange& exchange)
{
    return !exchange.isAccepted() && exchange.reason() == CT_REASON_MORE_DATA;
}

// Returns the status of a reply to a request for virtual machines. For most refusals, this is the vendor byte.
static RM_STATUS getStatusFromVirtualMachinesReply(const CtExchange& exchange)
{
    return isListTooSmall(exchange) ? RM_STATUS_ERROR_MORE_DATA : rule::getVendorByteOrError(exchange);
}

constexpr RequestStyle MACHINES = {.rule = getStatusFromVirtualMachinesReply};
constexpr RM_STATUS NULL_BUFFER = RM_STATUS_ERROR_NULL_BUFFER;

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
// clang-format off
constexpr RequestFormat GET_HOST        = {{},       0x202,  128, 884,           {16, 8},   20};
constexpr RequestFormat LIST_MACHINES   = {MACHINES, 0x203,  648, CT_REPLY_SIZE, {532, 8},  20};
constexpr RequestFormat GET_MACHINE     = {MACHINES, 0x204, 1936, CT_REPLY_SIZE, {1824, 8}, 20};
constexpr RequestFormat FIND_MACHINE    = {MACHINES, 0x205,  656, CT_REPLY_SIZE, {544, 8},  20};
constexpr RequestFormat LIST_VPORTS     = {MACHINES, 0x206,  668, CT_REPLY_SIZE, {556, 8},  20};
// clang-format on

constexpr uint32_t COUNT = 8, ENTRIES = 12;  // offsets in the payload of replies with a list
constexpr uint32_t RECORD = 8;               // offset in the payload of replies with one record
constexpr uint32_t ARGUMENT = 16;  // offset in the payload of requests: a name, a key or the capacity of a list

// ---- The host and one machine

// Overwrites the rest of a field after its text with NULs. If the text fills the whole field, its last character is
// replaced with a NUL.
static void clearFieldAfterText(std::span<wchar_t> field)
{
    std::fill(std::find(field.begin(), field.end() - 1, 0), field.end(), 0);
}

static void convertHostInfoToHostOrder(RM_VM_HOST_INFO* to, const RM_VM_HOST_INFO* wire)
{
    *to = *wire;
    to->number = byteSwap(wire->number);
    for (auto& text : to->texts)
        clearFieldAfterText(text);
}

RM_STATUS RRM_VMGetHostInfo(HBA_NAME host, HBA_NAME port, RM_VM_HOST_INFO* info)
{
    return Request(GET_HOST, host, port)
        .markFailedIfNull(info, NULL_BUFFER)
        .readRecord(RECORD, info, convertHostInfoToHostOrder);
}

static void convertVirtualMachineInfoToHostOrder(RM_VM_INFO* to, const RM_VM_INFO* wire)
{
    *to = *wire;
    convertHostInfoToHostOrder(&to->host, &wire->host);
    for (uint32_t* number : {&to->number, &to->memory, &to->state})
        *number = byteSwap(*number);
    clearFieldAfterText(to->name);
    clearFieldAfterText(to->guestOs);
}

RM_STATUS RRM_GetVMInfo(HBA_NAME host, HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info)
{
    Request request(GET_MACHINE, host, port);
    if (const RM_STATUS failed = request.markFailedUnless(identifier && info, NULL_BUFFER).status())
        return failed;
    // The pointer can be unaligned, because some callers pass a text of bytes in place of a wide text.
    const auto* bytes = reinterpret_cast<const uint8_t*>(identifier);
    size_t size = 0;
    while (size < sizeof(RM_VM_ID) && loadLe<wchar_t>(bytes + size) != 0)
        size += sizeof(wchar_t);
    return request.markFailedUnless(size < sizeof(RM_VM_ID))
        .writeBytes(ARGUMENT, bytes, size)
        .readRecord(RECORD, info, convertVirtualMachineInfoToHostOrder);
}

// ---- The list of virtual machines
//
// If the list can be longer than one reply, it is read in pages: each reply contains a part of the list.

// Requests and replies have no field that says whether the list is sent in pages. Instead, this number is added to the
// number of entries: in a request, if the agent may send a page, and in a reply that contains only a page.
constexpr uint32_t PAGE_MARK = 0xFFFF;

// Copies the entries of a reply. Returns false if the reply is too short for them.
static bool copyEntriesFromReply(Request& request, RM_VM_ID* to, uint32_t count)
{
    const bool canFitIntoReply = count <= CT_REPLY_SIZE / sizeof *to;
    request.markFailedUnless(canFitIntoReply, RM_STATUS_ERROR_BAD_DATA);
    const uint8_t* wire = request.findReplyBytes(ENTRIES, count * sizeof *to);
    for (size_t i = 0; wire && i < count; ++i) {
        to[i] = loadLe<RM_VM_ID>(wire + i * sizeof *to);
        clearFieldAfterText(to[i].text);
    }
    return wire;
}

// Sends the request, and stores the count from the reply in `receivedCount`. If the agent rejects the request because
// the list is too small, the function sets list->count to the needed capacity.
static RM_STATUS sendAndReadVirtualMachineCount(Request& request, RM_VM_LIST* list, uint32_t& receivedCount)
{
    request.readWord(COUNT, &receivedCount);  // also sends the request
    if (request.status() == RM_STATUS_OK || !request.hasReply() || !isListTooSmall(request.exchange()))
        return request.status();
    const RM_STATUS failed = request.exchange().readNumber(CT_GS3_HEADER_SIZE + COUNT, &list->count);
    return failed ? failed : request.status();
}

// Copies a list that is complete in one reply. If the caller's list is too small, returns RM_STATUS_ERROR_MORE_DATA,
// and sets list->count to the needed capacity.
static RM_STATUS copyWholeList(Request& request, uint32_t receivedCount, uint32_t capacity, RM_VM_LIST* list)
{
    if (receivedCount <= capacity && !copyEntriesFromReply(request, list->entries, receivedCount))
        return request.status();
    list->count = receivedCount;
    return receivedCount > capacity ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_OK;
}

// Returns the index of a page's first entry in the whole list. Pages follow each other, but a page with only one entry
// can contain another index.
static uint32_t getFirstIndexOfPage(const Request& request, uint32_t countInPage, uint32_t nextIndex)
{
    constexpr uint32_t INDEX_AFTER_ENTRY = ENTRIES + sizeof(RM_VM_ID);  // offset in the payload
    ByteReader index = request.readReplyPayloadFrom(INDEX_AFTER_ENTRY);
    const bool hasIndex = countInPage == 1 && index.remaining() >= sizeof(uint32_t);
    return hasIndex ? index.u32be() : nextIndex;
}

// Copies the entries of one page into the list, and updates list->count. A page that begins before the end of the list
// replaces existing entries.
static RM_STATUS copyPageOfVirtualMachines(Request& request, uint32_t count, uint32_t capacity, RM_VM_LIST* list)
{
    const uint32_t first = getFirstIndexOfPage(request, count, list->count);
    trace(TRACE_DETAIL, "\nRRM_ListVM: page of %u entries from index %u", count, first);
    // The request was for entries within the caller's list. So a page that begins after this list is invalid.
    if (first >= capacity)
        return RM_STATUS_ERROR;
    const bool hasGapBeforePage = first > list->count;
    if (hasGapBeforePage)
        return RM_STATUS_ERROR_BAD_DATA;
    // The page begins within the caller's list, but has more entries than fit. Return the capacity that they need.
    if (count > capacity - first) {
        list->count = uint32_t(std::min<uint64_t>(uint64_t{first} + count, UINT32_MAX));
        return RM_STATUS_ERROR_MORE_DATA;
    }
    if (copyEntriesFromReply(request, list->entries + first, count))
        list->count = std::max(list->count, first + count);
    return request.status();
}

// Reads the list page by page. Each request contains the index of the first entry that is still missing.
static RM_STATUS readVirtualMachinesInPages(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list, const char* callerName)
{
    constexpr uint32_t FIRST_INDEX = 540;                                     // offset in the payload
    const uint32_t capacity = std::min(list->count, UINT32_MAX - PAGE_MARK);  // so that PAGE_MARK can be added
    list->count = 0;
    // Unlike list->count, this number includes repeated entries. So the loop ends even if an agent sends the same page
    // all the time.
    uint32_t received = 0;
    while (received < capacity) {
        Request request(LIST_MACHINES, host, port, callerName);
        const uint32_t missing = capacity - received;
        // PAGE_MARK in the request allows the agent to send a page. In a reply, it means that the reply is a page.
        request.writeWord(ARGUMENT, missing + PAGE_MARK).writeWord(FIRST_INDEX, list->count);
        uint32_t countInReply = 0;
        if (const RM_STATUS failed = sendAndReadVirtualMachineCount(request, list, countInReply))
            return failed;
        const bool isEmpty = countInReply == 0 || countInReply == PAGE_MARK;
        if (isEmpty)
            break;
        const bool isWholeList = countInReply < PAGE_MARK;
        if (isWholeList)
            return copyWholeList(request, countInReply, capacity, list);
        const uint32_t countInPage = countInReply - PAGE_MARK;
        if (const RM_STATUS failed = copyPageOfVirtualMachines(request, countInPage, capacity, list))
            return failed;
        received += countInPage;
    }
    return RM_STATUS_OK;
}

// Lists the identifiers of the virtual machines on a remote host.
RM_STATUS RRM_ListVM(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list)
{
    constexpr uint32_t MAX_ENTRIES_IN_REPLY = (CT_REPLY_SIZE - sizeof(RM_VM_LIST)) / sizeof(RM_VM_ID);
    if (!list)
        return NULL_BUFFER;
    // Only hosts with an agent can send pages. For hosts without an agent, the single request below always fails.
    const bool hasAgent = host.wwn[0] == HOST_OUT_OF_BAND;
    if (hasAgent && list->count > MAX_ENTRIES_IN_REPLY)
        return readVirtualMachinesInPages(host, port, list, __func__);
    Request request(LIST_MACHINES, host, port);
    uint32_t receivedCount = 0;
    const RM_STATUS failed =
        sendAndReadVirtualMachineCount(request.writeWord(ARGUMENT, list->count), list, receivedCount);
    return failed ? failed : copyWholeList(request, receivedCount, list->count, list);
}

// ---- Machines and virtual ports

SENT_FIELDS(RM_VM_NAME, FIELD(name), FIELD(text))

// Finds the virtual machine that uses a virtual port. The key contains the WWPNs of the physical and the virtual port.
RM_STATUS RRM_GetVMFromVPort(HBA_NAME host, HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine)
{
    return Request(FIND_MACHINE, host, port)
        .markFailedUnless(key && machine, NULL_BUFFER)
        .writeRecord(ARGUMENT, key, copyUnchanged)
        .readRecord(RECORD, machine, convertByFields);
}

// Lists the virtual ports of a virtual machine. The entries are copied as the agent has sent them, so the byte order of
// `fcId` depends on the remote host.
RM_STATUS RRM_GetVPortFromVM(HBA_NAME host, HBA_NAME port, const char* name, RM_VPORT_LIST* list)
{
    constexpr size_t FIELD_SIZE = RM_VM_LONGEST_NAME + 1;
    Request request(LIST_VPORTS, host, port);
    if (const RM_STATUS failed = request.markFailedUnless(name && list, NULL_BUFFER).status())
        return failed;
    request.markFailedUnless(strnlen(name, FIELD_SIZE) < FIELD_SIZE).writeText(ARGUMENT, name, FIELD_SIZE).send();
    // The reply contains the needed capacity. If the reply is too short, u32be() returns 0, and list->count must keep
    // its value.
    if (request.hasReply() && isListTooSmall(request.exchange()))
        list->count = std::max(list->count, request.readReplyPayloadFrom(COUNT).u32be());
    if (request.status() != RM_STATUS_OK)
        return request.status();

    ByteReader reply = request.readReplyPayloadFrom(ENTRIES);
    uint32_t count = 0;
    while (count < list->count && reply.ok() && reply.remaining() >= sizeof(RM_VPORT_ENTRY))
        list->entries[count++] = reply.raw<RM_VPORT_ENTRY>();
    list->count = count;
    return RM_STATUS_OK;
}
