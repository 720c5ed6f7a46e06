// LUNs that the driver serves first, and the priority levels that the fabric has for them.
#include "RmLuns.h"
#include "RmServices.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// 0x1E6: LUN, state and option from byte 4, the port at 16, initiator and target at 32.
static void setState(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetOASLunState(request.name(16), request.name(32), request.name(40), request.number(4),
                                             request.number(8), request.number(12)));
}
static const Handler state(0x1E6, setState);

// 0x1EB: version and priority at byte 4, LUN, state and option from 8, the port at 20, initiator and target at 36.
static void setInfo(const Request& request, Reply& reply)
{
    const RM_OAS_LUN_INFO info{request.byte(4), request.byte(5), {}, request.number(8), request.number(12)};
    reply.refuseOnFailure(
        LRM_SetOASLunInfo(request.name(20), request.name(36), request.name(44), request.numberLe(16), &info));
}
static const Handler info(0x1EB, setInfo);

// Selector, index and room from byte 4; port, initiator and target from 16. 0x1E7 gets the total at byte 8 and entries
// of 36 bytes behind it; 0x1E8 a version first, and entries of 24 bytes with their priority.
static void listLuns(const Request& request, Reply& reply)
{
    const bool isV2 = request.opcode() == 0x1E8;
    const auto number = [&](size_t offset) { return isV2 ? request.numberLe(offset) : request.number(offset); };
    RM_STATUS status = RM_STATUS_OK;
    const auto list = readEntryList(&RM_OAS_LUN_LIST_V2::count, 1, status, [&](RM_OAS_LUN_LIST_V2* room) {
        room->version = 1;
        return LRM_GetOASLunListV2(request.name(16), request.name(24), request.name(32), number(4), room);
    });
    if (reply.refuseOnFailure(status))
        return;

    const size_t entrySize = isV2 ? 24 : 36;
    size_t offset = isV2 ? 16 : 12;
    reply.number(8, 1u << 24);
    reply.count(offset - 4, list->count);
    if (list->count > number(12))
        return;
    for (uint32_t i = number(8); i < list->count && 104 + offset + entrySize <= MAX_REPLY_SIZE;
         ++i, offset += entrySize) {
        const RM_OAS_LUN_ENTRY_V2& entry = list->entries[i];
        const uint8_t rest[20] = {entry.driverByte, entry.state, isV2 ? entry.priority : uint8_t(0)};
        reply.bytes(offset, entry.fcpLun, 8);
        reply.bytes(offset + 8, &entry.lun, 8);
        reply.bytes(offset + 16, rest, entrySize - 16);
    }
}
static const Handler list(0x1E7, listLuns), listV2(0x1E8, listLuns);

// 0x750: the port at byte 8. The driver's value goes back at byte 8, also with a refusal; the number of levels at 12,
// the levels from 24, low byte first.
static void listLevels(const Request& request, Reply& reply)
{
    _RM_PRIORITY_LEVEL_LIST list{};
    const bool refused = reply.refuseOnFailure(LRM_GetPriorityLevelList(request.name(8), &list));
    reply.number(8, list.driverValue);
    if (refused)
        return;
    reply.count(12, list.levelCount);
    for (uint32_t i = 0; i < list.levelCount; ++i) {
        const uint8_t level[] = {uint8_t(list.levels[i]), uint8_t(list.levels[i] >> 8)};
        reply.bytes(24 + 2 * i, level, sizeof level);
    }
}
static const Handler levels(0x750, listLevels);

}  // namespace agent
