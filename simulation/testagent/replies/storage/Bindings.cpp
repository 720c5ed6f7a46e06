// Requests for persistent bindings. Unless a comment says otherwise, byte 8 of a request contains the port, and the
// data of the reply begin at byte 4.
#include <algorithm>
#include <map>

#include "RmBindings.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/adapters/Control.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/replies/Targets.h"

namespace agent {

// Request 0x171: byte 4 contains flags. The flag PAGE requests a page of the bindings, and not only their number. The
// flag RUNNING selects the bindings that the driver uses now, and not the stored ones.
static void listBindings(const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 1, RUNNING = 2;
    constexpr uint32_t INITIAL_CAPACITY = 16;  // readEntryList() allocates a larger list if there are more bindings
    const uint32_t flags = request.number(4);
    RM_STATUS status = RM_STATUS_OK;
    const auto list =
        readEntryList(&RM_BindingList::NumberOfEntries, INITIAL_CAPACITY, status, [&](RM_BindingList* buffer) {
            return LRM_GetPersistentBinding(request.name(16), (flags & RUNNING) != 0, buffer);
        });
    if (reply.refuseOnFailure(status))
        return;
    if (flags & PAGE)
        writePageOfNodeEntries(reply, *list, request.number(8));
    else
        reply.writeCount(16, list->NumberOfEntries);
}
static const Handler list(0x171, listBindings);

static RM_NodeInfoEntry readBinding(const Request& request, size_t offset)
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

static constexpr uint16_t SET_BINDINGS = 0x172;

// Requests 0x172 (set) and 0x173 (remove): byte 24 contains the number of bindings, and the bindings follow. The reply
// contains the same bindings, each with its status.
static void setOrRemoveBindings(const Request& request, Reply& reply)
{
    constexpr size_t FIRST_BINDING = 32, PADDING = 4;  // the last binding is sent without the padding at its end
    const uint32_t count = request.number(24);
    if (request.bytesFrom(0).size() != FIRST_BINDING + count * NODE_ENTRY_SIZE - PADDING)
        return reply.refuseWith(RM_STATUS_ERROR_BAD_DATA);
    const auto list = makeEntryList(&RM_BindingList::NumberOfEntries, count);
    for (uint32_t i = 0; i < count; ++i)
        list->entries[i] = readBinding(request, FIRST_BINDING + i * NODE_ENTRY_SIZE);
    const HBA_NAME port = request.name(8);
    if (reply.refuseOnFailure(request.opcode() == SET_BINDINGS
                                  ? LRM_SetPersistentBinding(port, request.number(4), list.get())
                                  : LRM_RemovePersistentBinding(port, list.get())))
        return;
    reply.writeNumber(4, count);
    for (uint32_t i = 0; i < count; ++i)
        writeNodeEntry(reply, 12 + i * NODE_ENTRY_SIZE, list->entries[i]);
}
static const Handler set(SET_BINDINGS, setOrRemoveBindings), removal(0x173, setOrRemoveBindings);

static void removeAllBindingsOfPort(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_RemoveAllPersistentBindings(request.name(8)));
}
static const Handler removalOfAll(0x174, removeAllBindingsOfPort);

// Request 0x175 reads by which methods a port can bind targets, for example by their names or by their addresses.
static void replySupportedBindingMethods(const Request& request, Reply& reply)
{
    uint32_t capability = 0;
    if (!reply.refuseOnFailure(LRM_GetBindingCapability(request.name(8), &capability)))
        reply.writeNumber(4, capability);
}
static const Handler capability(0x175, replySupportedBindingMethods);

// Request 0x176 reads by which method a port binds targets. Byte 4 selects the current or the configured method.
static void replyBindingMethod(const Request& request, Reply& reply)
{
    int32_t method = 0;
    if (!reply.refuseOnFailure(LRM_GetBindingSupport(request.name(8), int(request.number(4)), &method)))
        reply.writeNumber(4, uint32_t(method));
}
static const Handler bindingMethod(0x176, replyBindingMethod);

// Request 0x177 sets the method by which a port binds targets. The method (see RM_BindingSupport) is at byte 8, the
// port at byte 12.
static void setBindingMethod(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetBindingSupport(request.name(12), request.number(8)));
}
static const Handler newBindingMethod(0x177, setBindingMethod);

static void replyScsiAddressRangeForBindings(const Request& request, Reply& reply)
{
    RM_BindingRange range{};
    if (reply.refuseOnFailure(LRM_GetRangeValue(request.name(8), &range)))
        return;
    size_t offset = 4;
    for (const uint32_t word :
         {range.minBus, range.maxBus, range.minTarget, range.maxTarget, range.minLun, range.maxLun, range.extra}) {
        reply.writeNumber(offset, word);
        offset += 4;
    }
}
static const Handler range(0x179, replyScsiAddressRangeForBindings);

// Simulates a restart of the driver, after which the stored bindings take effect.
static std::string reloadDriver(const std::string&)
{
    sim::reloadDriver();
    return DONE_REPLY;
}
static const ControlCommand reloadOrder("reload-driver", reloadDriver);

// ---- Automatic binding. The library does not support this setting for local ports, so the agent stores the values
// that other hosts set.

static std::map<HBA_NAME, uint32_t> automaticBindingOfPorts;

// Request 0x17A: the port is at byte 8. The reply contains the value that setAutomaticBinding() has stored. Before the
// first change, it contains the value of the library, which is always "not supported".
static void replyAutomaticBindingState(const Request& request, Reply& reply)
{
    const HBA_NAME port = request.name(8);
    int32_t valueOfLibrary = 0;
    if (reply.refuseOnFailure(LRM_AutoPBState(port, &valueOfLibrary)))
        return;
    const bool wasChanged = automaticBindingOfPorts.contains(port);
    reply.writeNumber(4, wasChanged ? automaticBindingOfPorts[port] : uint32_t(valueOfLibrary));
}
static const Handler automaticState(0x17A, replyAutomaticBindingState);

// Request 0x17B: the new value is at byte 8, the port at byte 12.
static void setAutomaticBinding(const Request& request, Reply& reply)
{
    if (!findPort(request.name(12)))
        return reply.refuseWith(RM_STATUS_ERROR_WWN_FORMAT);
    automaticBindingOfPorts[request.name(12)] = request.number(8);
}
static const Handler newAutomatic(0x17B, setAutomaticBinding);

}  // namespace agent
