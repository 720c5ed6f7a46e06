#include "jni/discovery/JniDiscoveryQueues.h"

#include <algorithm>
#include <deque>
#include <mutex>

#include "jni/support/JniSupport.h"  // for jniTrace()

std::atomic<bool> terminating;

namespace {

struct Slot {
    bool queueInUse = false;
    bool showLocalHBAsOnly = false;
    std::deque<DiscEventPtr> events;
};

struct Queues {
    Slot* findSlotInUse(int slot)
    {
        return slot >= 0 && slot < DISC_EVENT_SLOTS && slots[slot].queueInUse ? slots + slot : nullptr;
    }

    std::mutex discEventQueueMutex;
    Slot slots[DISC_EVENT_SLOTS];
};

// The object is never destroyed, because the cached list of ports can still report events while the process ends.
Queues& queues()
{
    static Queues& queues = *new Queues;
    return queues;
}

}  // namespace

// ---- Slots

void openDiscEventQueues()
{
    const std::lock_guard lock(queues().discEventQueueMutex);
    std::ranges::fill(queues().slots, Slot{.showLocalHBAsOnly = true});
}

static void initializeDiscEventQueue(Slot& slot)
{
    jniTrace(" JNI: initializeDiscEventQueue()\n");
    slot = {};
    jniTrace(" JNI: initializeDiscEventQueue() Exit\n");
}

void closeDiscEventQueues()
{
    const std::lock_guard lock(queues().discEventQueueMutex);
    std::ranges::for_each(queues().slots, initializeDiscEventQueue);
}

int reserveDiscEventSlot()
{
    const std::lock_guard lock(queues().discEventQueueMutex);
    Slot* const freeSlot = std::ranges::find(queues().slots, false, &Slot::queueInUse);
    if (freeSlot != std::end(queues().slots))
        freeSlot->queueInUse = true;
    // Return the index of the reserved slot. If all slots are in use, this is DISC_EVENT_SLOTS.
    return int(freeSlot - queues().slots);
}

bool releaseDiscEventSlot(int number)
{
    const std::lock_guard lock(queues().discEventQueueMutex);
    Slot* const slot = queues().findSlotInUse(number);
    if (slot)
        *slot = {};
    // The pointer is null if the slot was not in use. The function then returns false.
    return slot;
}

bool setShowLocalHBAsOnly(int number, bool isLocalOnly)
{
    const std::lock_guard lock(queues().discEventQueueMutex);
    Slot* const slot = queues().findSlotInUse(number);
    if (slot)
        slot->showLocalHBAsOnly = isLocalOnly;
    // The pointer is null if the slot is not in use. The function then returns false.
    return slot;
}

// ---- Storing events

static void freeDiscEvent(const DiscEvent* event)
{
    jniTrace(" JNI: freeDiscEvent()\n");
    delete event;
}

static void copyPort(const hbalist_entry_info_v5& record, DiscEvent& event)
{
    event.port = record.discInfo;
    event.targets.assign(record.targets, record.targets + event.port.targetCount);
    if (record.iscsiNames)
        event.iscsiNames = *record.iscsiNames;
    // NICs have virtual functions. All other ports can have virtual ports.
    if (!event.isCnaFunction(FUNCTION_NIC)) {
        for (uint32_t i = 0; i < event.port.vportCount; ++i) {
            const RM_NodeInfoEntry* const targets = record.vportTargets[i];
            event.virtualPorts.push_back({record.vports[i], {targets, targets + record.vports[i].targetCount}});
        }
    } else if (const discovery_vf_addrs* const functions = record.vfAddrs) {
        event.virtualFunctions.assign(functions->addresses, functions->addresses + functions->count);
    }
}

static DiscEventPtr createEvent(uint32_t type, const hbalist_entry_info_v5* record)
{
    const std::shared_ptr<DiscEvent> event(new DiscEvent{type}, freeDiscEvent);
    if (record)
        copyPort(*record, *event);
    return event;
}

// Adds an event to each slot that expects it. `record` describes the port of the event. It is null if the event has no
// port: such an event reports the end of a discovery cycle.
static void queueDiscEvent(uint32_t type, const hbalist_entry_info_v5* record)
try {
    jniTrace(" JNI: queueDiscEvent()\n");
    const bool isRemote = record && !record->discInfo.localPort;
    const std::lock_guard lock(queues().discEventQueueMutex);
    DiscEventPtr event;
    for (Slot& slot : queues().slots) {
        if (!slot.queueInUse || (slot.showLocalHBAsOnly && isRemote))
            continue;
        if (!event)
            event = createEvent(type, record);
        slot.events.push_back(event);
    }
} catch (const std::bad_alloc&) {
    // The remaining slots do not receive this event. A callback cannot report the failure.
}

void HbaListCB(uint32_t type, hbalist_entry_info_v5* record, void*)
{
    static constexpr struct {
        HbaListEvent type;
        const char* trace;
    } EVENTS[] = {
        {HBALIST_ADDED, "addHba()"},
        {HBALIST_REMOVED, "deleteHba()"},
        {HBALIST_INFO_CHANGED, "updateHba"},
        {HBALIST_UNDISCOVERED, "undiscoveredHba()"},
        {HBALIST_REDISCOVERED, "rediscoveredHba() "},
        {HBALIST_TARGETS_CHANGED, "updateTargets()"},
        {HBALIST_VPORTS_CHANGED, "updateVports()"},
        {HBALIST_VPORT_TARGETS_CHANGED, "updateVportTargets()"},
        {HBALIST_ISCSI_NAMES_CHANGED, "updateIscsinames()"},
        {HBALIST_VFS_CHANGED, "updateVFs()"},
        {HBALIST_DIRECTED_DONE, "directedDiscoveryDone()"},
        {HBALIST_ON_DEMAND_CYCLE_DONE, "onDemandDiscoveryDone()"},
    };
    const auto event = std::ranges::find_if(EVENTS, [=](const auto& row) { return row.type == type; });
    if (terminating || event == std::end(EVENTS))
        return;
    // queueDiscEvent() prints a trace, too. At the end of a cycle, its trace comes first; for all other events, it
    // comes last. The reason for this difference is not known.
    const bool isEndOfCycle = type >= HBALIST_DIRECTED_DONE;
    if (isEndOfCycle)
        queueDiscEvent(type, nullptr);
    jniTrace(" JNI: %s\n", event->trace);
    if (!isEndOfCycle)
        queueDiscEvent(type, record);
}

// ---- Reading events

bool isDiscEventWaiting(int number)
{
    const std::lock_guard lock(queues().discEventQueueMutex);
    const Slot* const slot = queues().findSlotInUse(number);
    return slot && !slot->events.empty();
}

DiscEventPtr getNextDiscEvent(int number)
{
    jniTrace(" JNI: getNextDiscEvent()\n");
    const std::lock_guard lock(queues().discEventQueueMutex);
    Slot* const slot = queues().findSlotInUse(number);
    if (!slot || slot->events.empty())
        return nullptr;
    DiscEventPtr event = std::move(slot->events.front());
    slot->events.pop_front();
    return event;
}
