#include "rmapi/remote/requests/storage/RrmApiBindings.h"

#include <span>

#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Pages.h"
#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle WITH_STATUS = {.rule = rule::getVendorByteOrNotSupported};
constexpr RequestStyle WITHOUT_STATUS = {.rule = rule::getGeneralErrorIfRejected};
// This trace line contains a misspelt name, because texts in the log must not change. "%.0s" skips the correct name,
// which is the first argument of the line.
constexpr RequestStyle WITH_MISSPELT_TRACE = {
    .rule = WITH_STATUS.rule,
    .traceFormats = {.before = "\n%.0sRRM_RemvoveAllPersistentBindings: Before call IssueMgmtCmd: rSize=%08x"}};

constexpr PagedListFormat BINDINGS = {.opcode = 0x171, .tooSmallStatus = RM_STATUS_ERROR_MORE_DATA};
// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat). The sizes of SET and REMOVE do not include the entries of the list.
constexpr RequestFormat SET = {WITH_STATUS, 0x172, 132, 112};
constexpr RequestFormat REMOVE = SET.withOpcode(0x173);
constexpr RequestFormat REMOVE_ALL = {WITH_MISSPELT_TRACE, 0x174, 128, 108};
constexpr RequestFormat CAPABILITY = {WITH_STATUS, 0x175, 128, 112};
constexpr RequestFormat SUPPORT = {WITH_STATUS, 0x176, 128, 112};
constexpr RequestFormat SET_SUPPORT = {WITH_STATUS, 0x177, 132, 108, {12, 20}};
constexpr RequestFormat RANGE = {WITHOUT_STATUS, 0x179, 128};
constexpr RequestFormat AUTOMATIC_STATE = {WITHOUT_STATUS, 0x17A, 128, 112};
constexpr RequestFormat SET_AUTOMATIC = {WITHOUT_STATUS, 0x17B, 132, 108, {12, 20}};

// ---- Settings for bindings

RM_STATUS RRM_GetBindingCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    return Request(CAPABILITY, host, port).readWord(FIRST_FIELD, capability);
}

RM_STATUS RRM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support)
{
    return Request(SUPPORT, host, port)
        .writeWord(FIRST_FIELD, source == BINDINGS_CURRENT)
        .readWord(FIRST_FIELD, support);
}

RM_STATUS RRM_SetBindingSupport(HBA_NAME host, HBA_NAME port, uint32_t support)
{
    constexpr uint32_t SUPPORT_VALUE = 8;  // offset in the payload
    return Request(SET_SUPPORT, host, port).writeWord(SUPPORT_VALUE, support).send();
}

// Reads which SCSI bus numbers and SCSI target numbers the bindings of a port can use.
RM_STATUS RRM_GetRangeValue(HBA_NAME host, HBA_NAME port, RM_BindingRange* range)
{
    constexpr uint32_t RECORD = 4;  // offset in the payload
    constexpr size_t EXTRA = offsetof(RM_BindingRange, extra);
    Request request(RANGE, host, port);
    if (const RM_STATUS failed = request.readWords(RECORD, range, EXTRA / sizeof(uint32_t)))
        return failed;
    // Older agents do not send this value. Then u32be() returns 0.
    range->extra = request.readReplyPayloadFrom(RECORD + EXTRA).u32be();
    return RM_STATUS_OK;
}

// Reads whether the driver creates persistent bindings automatically.
RM_STATUS RRM_AutoPBState(HBA_NAME host, HBA_NAME port, int32_t* state)
{
    return Request(AUTOMATIC_STATE, host, port).readWord(FIRST_FIELD, state);
}

// Configures whether the driver creates persistent bindings automatically.
RM_STATUS RRM_AutoPBConfigure(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    constexpr uint32_t VALUE = 8;  // offset in the payload
    return Request(SET_AUTOMATIC, host, port).writeWord(VALUE, value).send();
}

// ---- Bindings

// Lists the stored bindings, or those of the running driver if `source` is BINDINGS_CURRENT.
RM_STATUS RRM_GetPersistentBinding(HBA_NAME host, HBA_NAME port, int source, RM_BindingList* list)
{
    constexpr uint32_t OF_RUNNING_DRIVER = 0x2;
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return readPagedList(BINDINGS, {host, port, source == BINDINGS_CURRENT ? OF_RUNNING_DRIVER : 0}, list,
                         SwapBindingData);
}

// Sends the entries of the list, and replaces them with the entries of the reply, which contain a status for each
// binding.
static RM_STATUS sendBindingsAndReadResults(const RequestFormat& format, const HBA_NAME& host, const HBA_NAME& port,
                                            uint32_t mode, RM_BindingList* list,
                                            const char* callerName = __builtin_FUNCTION())
{
    constexpr uint32_t MODE = 4, COUNT = 24, ENTRIES = 32, RECEIVED_ENTRIES = 12;  // offsets in the payload
    constexpr uint32_t MAX_ENTRIES = 114;  // the largest number of entries that fit into a request
    constexpr uint32_t LAST_FIELD_SIZE = sizeof(RM_NodeInfoEntry) - offsetof(RM_NodeInfoEntry, isNvme);
    if (!list)
        return RM_STATUS_ERROR_NULL_BUFFER;
    const uint32_t count = list->NumberOfEntries;
    if (count > MAX_ENTRIES)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t size = count * uint32_t(sizeof(RM_NodeInfoEntry));
    Request request(format.withSize(format.size + size).withReplyCapacity(format.replyCapacity + size), host, port,
                    callerName);
    trace(TRACE_DETAIL, "\n%s: NumberOfEntries=%08x, cSize=%08x, rSize=%08x", callerName, count, format.size + size,
          format.replyCapacity + size);
    request.writeWord(MODE, mode).writeWord(COUNT, count);
    if (count == 0)
        return request.send();

    const EntryList<RM_BindingList> wire = makeEntryList(&RM_BindingList::NumberOfEntries, count);
    if (!wire)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    SwapBindingData(wire->entries, list->entries, size);  // copies the entries, and converts the copies
    // The last entry is sent and received without its last field, isNvme, which is only used for ports of this host.
    const uint32_t sentSize = size - LAST_FIELD_SIZE;
    request.writeBytes(ENTRIES, wire->entries, sentSize);
    // readBytes() sends the request, and reads the entries of the reply.
    if (const RM_STATUS failed = request.readBytes(RECEIVED_ENTRIES, wire->entries, sentSize))
        return failed;
    SwapBindingData(list->entries, wire->entries, size);
    return RM_STATUS_OK;
}

RM_STATUS RRM_SetPersistentBinding(HBA_NAME host, HBA_NAME port, uint32_t mode, RM_BindingList* list)
{
    // For an unknown mode, the agent receives the mode 0. The agent then stores nothing, and reports success.
    constexpr uint32_t NO_MODE = 0;
    const uint32_t sentMode = mode <= (BIND_STORED | BIND_NOW) ? mode : NO_MODE;
    const RM_STATUS status = sendBindingsAndReadResults(SET, host, port, sentMode, list);
    if (status == RM_STATUS_OK && sentMode == NO_MODE)
        for (RM_NodeInfoEntry& entry : std::span(list->entries, list->NumberOfEntries))
            entry.nodeState = RM_STATUS_ERROR_INVALID_ARG;
    return status;
}

RM_STATUS RRM_RemovePersistentBinding(HBA_NAME host, HBA_NAME port, RM_BindingList* list)
{
    constexpr uint32_t NO_MODE = 0;
    return sendBindingsAndReadResults(REMOVE, host, port, NO_MODE, list);
}

RM_STATUS RRM_RemoveAllPersistentBindings(HBA_NAME host, HBA_NAME port)
{
    return Request(REMOVE_ALL, host, port).send();
}
