// Persistent bindings. Unless it says otherwise, a request has its port at byte 8 and gets its answer at byte 4.
#include <algorithm>
#include <map>

#include "RmBindings.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/adapters/Control.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/answers/Targets.h"

namespace agent {

// 0x171: flags at byte 4, the index of a page at 8, the port at 16.
static void listBindings(const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 1, RUNNING = 2;
    const uint32_t flags = request.number(4);
    RM_STATUS status = RM_STATUS_OK;
    const auto list = readEntryList(&RM_BindingList::NumberOfEntries, 16, status, [&](RM_BindingList* room) {
        return LRM_GetPersistentBinding(request.name(16), (flags & RUNNING) != 0, room);
    });
    if (reply.refuseOnFailure(status))
        return;
    if (flags & PAGE)
        putNodeEntries(reply, *list, request.number(8));
    else
        reply.count(16, list->NumberOfEntries);
}
static const Handler list(0x171, listBindings);

static RM_NodeInfoEntry bindingAt(const Request& request, size_t offset)
{
    RM_NodeInfoEntry entry{};
    entry.Type = request.number(offset);
    request.text(offset + 4, 255).copy(entry.OSDeviceName, 255);
    entry.pathID = request.number(offset + 260);
    entry.targetID = request.number(offset + 264);
    entry.lun = request.number(offset + 268);
    entry.d_id = request.number(offset + 272);
    entry.wwnn = request.name(offset + 276);
    entry.wwpn = request.name(offset + 284);
    entry.FcpLun = uint64_t(request.number(offset + 296)) << 32 | request.number(offset + 300);
    request.text(offset + 304, 255).copy(entry.LUID, 255);
    entry.nodeState = request.number(offset + 560);
    return entry;
}

// 0x172 sets, with the mode at byte 4, and 0x173 removes: their number at 24, the entries from 32. They go back from
// byte 12, each with its status.
static void changeBindings(const Request& request, Reply& reply)
{
    const uint32_t count = request.number(24);
    if (request.bytesFrom(0).size() != 28 + count * NODE_ENTRY_SIZE)
        return reply.refuseWith(RM_STATUS_ERROR_BAD_DATA);
    const auto list = makeEntryList(&RM_BindingList::NumberOfEntries, count);
    for (uint32_t i = 0; i < count; ++i)
        list->entries[i] = bindingAt(request, 32 + i * NODE_ENTRY_SIZE);
    const HBA_NAME port = request.name(8);
    if (reply.refuseOnFailure(request.opcode() == 0x172 ? LRM_SetPersistentBinding(port, request.number(4), list.get())
                                                        : LRM_RemovePersistentBinding(port, list.get())))
        return;
    reply.number(4, count);
    for (uint32_t i = 0; i < count; ++i)
        putNodeEntry(reply, 12 + i * NODE_ENTRY_SIZE, list->entries[i]);
}
static const Handler set(0x172, changeBindings), removal(0x173, changeBindings);

// 0x174
static void removeAll(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_RemoveAllPersistentBindings(request.name(8)));
}
static const Handler removalOfAll(0x174, removeAll);

// 0x175
static void tellCapability(const Request& request, Reply& reply)
{
    uint32_t capability = 0;
    if (!reply.refuseOnFailure(LRM_GetBindingCapability(request.name(8), &capability)))
        reply.number(4, capability);
}
static const Handler capability(0x175, tellCapability);

// 0x176: the source at byte 4.
static void tellSupport(const Request& request, Reply& reply)
{
    int32_t support = 0;
    if (!reply.refuseOnFailure(LRM_GetBindingSupport(request.name(8), int(request.number(4)), &support)))
        reply.number(4, uint32_t(support));
}
static const Handler support(0x176, tellSupport);

// 0x177: the flags at byte 8, the port at 12.
static void setSupport(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetBindingSupport(request.name(12), request.number(8)));
}
static const Handler newSupport(0x177, setSupport);

// 0x179
static void tellRange(const Request& request, Reply& reply)
{
    RM_BindingRange range{};
    if (reply.refuseOnFailure(LRM_GetRangeValue(request.name(8), &range)))
        return;
    size_t offset = 0;
    for (const uint32_t word :
         {range.minBus, range.maxBus, range.minTarget, range.maxTarget, range.minLun, range.maxLun, range.extra})
        reply.number(offset += 4, word);
}
static const Handler range(0x179, tellRange);

// Brings the stored bindings into force.
static std::string reloadDriver(const std::string&)
{
    sim::reloadDriver();
    return "ok";
}
static const Query reloadOrder("reload-driver", reloadDriver);

// ---- Automatic binding, which the library does not offer: the agent only keeps what it is told.

static std::map<HBA_NAME, uint32_t> automatic;

// 0x17A
static void tellAutomatic(const Request& request, Reply& reply)
{
    const HBA_NAME port = request.name(8);
    int32_t state = 0;
    if (!reply.refuseOnFailure(LRM_AutoPBState(port, &state)))
        reply.number(4, automatic.contains(port) ? automatic[port] : uint32_t(state));
}
static const Handler automaticState(0x17A, tellAutomatic);

// 0x17B: the value at byte 8, the port at 12.
static void setAutomatic(const Request& request, Reply& reply)
{
    if (!findPort(request.name(12)))
        return reply.refuseWith(RM_STATUS_ERROR_WWN_FORMAT);
    automatic[request.name(12)] = request.number(8);
}
static const Handler newAutomatic(0x17B, setAutomatic);

}  // namespace agent
