// Requests for the LUNs that the driver serves with priority (OAS), and for the priority levels of the fabric.
#include "RmLuns.h"
#include "RmServices.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Request 0x1E6: the request contains the LUN, the state and the option from byte 4 on, the port at byte 16, the
// initiator at byte 32 and the target at byte 40.
static void setOasStateOfLun(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetOASLunState(request.name(16), request.name(32), request.name(40), request.number(4),
                                             request.number(8), request.number(12)));
}
static const Handler state(0x1E6, setOasStateOfLun);

// Request 0x1EB: the library sends the option at byte 16 in little-endian byte order, unlike the LUN and the state at
// bytes 8 and 12.
static void setOasStateAndPriorityOfLun(const Request& request, Reply& reply)
{
    const RM_OAS_LUN_INFO info{request.byte(4), request.byte(5), {}, request.number(8), request.number(12)};
    reply.refuseOnFailure(
        LRM_SetOASLunInfo(request.name(20), request.name(36), request.name(44), request.numberLe(16), &info));
}
static const Handler info(0x1EB, setOasStateAndPriorityOfLun);

static constexpr uint16_t LIST_WITHOUT_PRIORITIES = 0x1E7, LIST_WITH_PRIORITIES = 0x1E8;  // opcodes

// Writes an entry of the list. Zeros follow the single bytes at its end.
static void writeLunWithPriority(Reply& reply, size_t offset, size_t entrySize, const RM_OAS_LUN_ENTRY_V2& entry,
                                 bool withPriority)
{
    constexpr size_t FCP_LUN = 0, LUN = 8, SINGLE_BYTES = 16;  // offsets in the entry
    reply.writeZeros(offset, entrySize);
    reply.writeBytes(offset + FCP_LUN, entry.fcpLun, 8);
    reply.writeBytes(offset + LUN, &entry.lun, 8);
    const uint8_t singleBytes[] = {entry.driverByte, entry.state, withPriority ? entry.priority : uint8_t(0)};
    reply.writeBytes(offset + SINGLE_BYTES, singleBytes, sizeof singleBytes);
}

// Requests 0x1E7 and 0x1E8 list the LUNs with priority. Only the entries for 0x1E8 contain the frame priority.
static void listLunsWithPriority(const Request& request, Reply& reply)
{
    constexpr size_t SELECTOR = 4, FIRST_INDEX = 8, CALLERS_CAPACITY = 12, PORT = 16, INITIATOR = 24, TARGET = 32;
    constexpr uint32_t LIST_VERSION = 1;
    constexpr uint32_t INITIAL_CAPACITY = 1;  // readEntryList() allocates a larger list if there are more LUNs
    constexpr struct {
        size_t countOffset, entrySize;
    } FORMAT_WITHOUT_PRIORITIES = {8, 36}, FORMAT_WITH_PRIORITIES = {12, 24};
    const bool withPriorities = request.opcode() == LIST_WITH_PRIORITIES;
    const auto [countOffset, entrySize] = withPriorities ? FORMAT_WITH_PRIORITIES : FORMAT_WITHOUT_PRIORITIES;
    // The numbers in request 0x1E8 are little-endian, and those in request 0x1E7 are big-endian.
    const auto readNumber = [&](size_t offset) {
        return withPriorities ? request.numberLe(offset) : request.number(offset);
    };
    RM_STATUS status = RM_STATUS_OK;
    const auto list =
        readEntryList(&RM_OAS_LUN_LIST_V2::count, INITIAL_CAPACITY, status, [&](RM_OAS_LUN_LIST_V2* buffer) {
            buffer->version = LIST_VERSION;
            return LRM_GetOASLunListV2(request.name(PORT), request.name(INITIATOR), request.name(TARGET),
                                       readNumber(SELECTOR), buffer);
        });
    if (reply.refuseOnFailure(status))
        return;

    if (withPriorities)
        reply.writeNumberLe(8, LIST_VERSION);
    reply.writeCount(countOffset, list->count);
    const bool fitsIntoCallersList = list->count <= readNumber(CALLERS_CAPACITY);
    if (!fitsIntoCallersList)
        return;  // the caller needs only the number of entries, to allocate a larger list
    size_t offset = countOffset + 4;
    for (uint32_t i = readNumber(FIRST_INDEX); i < list->count; ++i) {
        const bool fitsIntoReply = offset + entrySize <= MAX_PAYLOAD_SIZE;
        if (!fitsIntoReply)
            break;
        writeLunWithPriority(reply, offset, entrySize, list->entries[i], withPriorities);
        offset += entrySize;
    }
}
static const Handler list(LIST_WITHOUT_PRIORITIES, listLunsWithPriority),
    listV2(LIST_WITH_PRIORITIES, listLunsWithPriority);

// Request 0x750: byte 8 of the reply contains the value of the driver parameter VOzudPriority, even if the request is
// refused. The levels are little-endian.
static void listFabricPriorityLevels(const Request& request, Reply& reply)
{
    _RM_PRIORITY_LEVEL_LIST list{};
    const bool isRefused = reply.refuseOnFailure(LRM_GetPriorityLevelList(request.name(8), &list));
    reply.writeNumber(8, list.driverValue);
    if (isRefused)
        return;
    reply.writeCount(12, list.levelCount);
    for (uint32_t i = 0; i < list.levelCount; ++i) {
        const uint8_t level[] = {uint8_t(list.levels[i]), uint8_t(list.levels[i] >> 8)};
        reply.writeBytes(24 + 2 * i, level, sizeof level);
    }
}
static const Handler levels(0x750, listFabricPriorityLevels);

}  // namespace agent
