#include "rmapi/remote/requests/storage/RrmApiBindings.h"

#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Pages.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle TOLD = {.rule = rule::vendorByteOrUnknown};
constexpr RequestStyle UNTOLD = {.rule = rule::okOrError};
constexpr RequestStyle MISSPELT = {
    .rule = TOLD.rule,
    .traceFormats = {.before = "\n%.0sRRM_RemvoveAllPersistentBindings: Before call IssueMgmtCmd: rSize=%08x"}};

constexpr PagedList BINDINGS = {.opcode = 0x171, .tooSmallStatus = RM_STATUS_ERROR_MORE_DATA};
constexpr RequestRow SET = {TOLD, 0x172, 132, 112};  // both grow with the entries
constexpr RequestRow REMOVE = SET.withOpcode(0x173);
constexpr RequestRow REMOVE_ALL = {MISSPELT, 0x174, 128, 108};
constexpr RequestRow CAPABILITY = {TOLD, 0x175, 128, 112};
constexpr RequestRow SUPPORT = {TOLD, 0x176, 128, 112};
constexpr RequestRow SET_SUPPORT = {TOLD, 0x177, 132, 108, {12, 20}};
constexpr RequestRow RANGE = {UNTOLD, 0x179, 128};
constexpr RequestRow AUTOMATIC_STATE = {UNTOLD, 0x17A, 128, 112};
constexpr RequestRow SET_AUTOMATIC = {UNTOLD, 0x17B, 132, 108, {12, 20}};

// ---- What a port can bind, and how

RM_STATUS RRM_GetBindingCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    return Request(CAPABILITY, host, port).readWord(4, capability);
}

RM_STATUS RRM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support)
{
    return Request(SUPPORT, host, port).word(4, source == BINDINGS_CURRENT).readWord(4, support);
}

RM_STATUS RRM_SetBindingSupport(HBA_NAME host, HBA_NAME port, uint32_t support)
{
    return Request(SET_SUPPORT, host, port).word(8, support).send();
}

RM_STATUS RRM_GetRangeValue(HBA_NAME host, HBA_NAME port, RM_BindingRange* range)
{
    constexpr size_t EXTRA = offsetof(RM_BindingRange, extra);
    Request request(RANGE, host, port);
    if (const RM_STATUS failed = request.readWords(4, range, EXTRA / sizeof(uint32_t)))
        return failed;
    range->extra = request.replyAt(4 + EXTRA).u32be();  // 0 from older agents, whose reply ends before it
    return RM_STATUS_OK;
}

RM_STATUS RRM_AutoPBState(HBA_NAME host, HBA_NAME port, int32_t* state)
{
    return Request(AUTOMATIC_STATE, host, port).readWord(4, state);
}

RM_STATUS RRM_AutoPBConfigure(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    return Request(SET_AUTOMATIC, host, port).word(8, value).send();
}

// ---- Bindings

RM_STATUS RRM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list)
{
    constexpr uint32_t OF_RUNNING_DRIVER = 0x2;
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return readPagedList(BINDINGS, {host, port, source == BINDINGS_CURRENT ? OF_RUNNING_DRIVER : 0}, list,
                         SwapBindingData);
}

// The entries travel there and back, where they get their statuses. Both ways the last one ends with its status.
static RM_STATUS changeBindings(const RequestRow& row, const HBA_NAME& host, const HBA_NAME& port, uint32_t mode,
                                RM_BindingList* list, const char* builder = __builtin_FUNCTION())
{
    constexpr uint32_t MOST = 114;  // that fit into a request
    constexpr uint32_t PADDING = sizeof(RM_NodeInfoEntry) - offsetof(RM_NodeInfoEntry, isNvme);
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    const uint32_t count = list->NumberOfEntries;
    if (count > MOST)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t size = count * uint32_t(sizeof(RM_NodeInfoEntry));
    Request request(row.withSize(row.size + size).withReplyCapacity(row.replyCapacity + size), host, port, builder);
    trace(TRACE_DETAIL, "\n%s: NumberOfEntries=%08x, cSize=%08x, rSize=%08x", builder, count, row.size + size,
          row.replyCapacity + size);
    request.word(4, mode).word(24, count);
    if (count == 0)
        return request.send();

    const EntryList<RM_BindingList> wire = makeEntryList(&RM_BindingList::NumberOfEntries, count);
    if (!wire)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    SwapBindingData(wire->entries, list->entries, size);
    if (const RM_STATUS failed =
            request.bytes(32, wire->entries, size - PADDING).readBytes(12, wire->entries, size - PADDING))
        return failed;
    SwapBindingData(list->entries, wire->entries, size);
    return RM_STATUS_OK;
}

RM_STATUS RRM_SetPersistentBinding(HBA_NAME host, HBA_NAME port, uint32_t mode, RM_BindingList* list)
{
    return changeBindings(SET, host, port, mode <= (BIND_STORED | BIND_NOW) ? mode : 0, list);
}

RM_STATUS RRM_RemovePersistentBinding(HBA_NAME host, HBA_NAME port, RM_BindingList* list)
{
    return changeBindings(REMOVE, host, port, 0, list);
}

RM_STATUS RRM_RemoveAllPersistentBindings(HBA_NAME host, HBA_NAME port)
{
    return Request(REMOVE_ALL, host, port).send();
}
