#include "jni/discovery/JniDiscoveryQueues.h"

#include <algorithm>
#include <deque>
#include <mutex>

#include "jni/support/JniSupport.h"  // for jniTrace()

std::atomic<bool> terminating;

namespace {

struct EventQueue {
    bool queueInUse = false;
    bool showLocalHBAsOnly = false;
    std::deque<DiscoveryEventPtr> events;
};

struct EventQueues {
    EventQueue* findQueueInUse(int number)
    {
        return number >= 0 && number < EVENT_QUEUE_COUNT && queues[number].queueInUse ? queues + number : nullptr;
    }

    std::mutex discEventQueueMutex;
    EventQueue queues[EVENT_QUEUE_COUNT];
};

// The object is never destroyed, because the cached list of ports can still report events while the process ends.
EventQueues& getEventQueues()
{
    static EventQueues& all = *new EventQueues;
    return all;
}

}  // namespace

// ---- Event queues

void resetEventQueues()
{
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    // JniInitiateDiscovery() later sets whether a queue receives only the events of local ports.
    std::ranges::fill(getEventQueues().queues, EventQueue{.showLocalHBAsOnly = true});
}

// Returns a queue to its initial state: it is not in use, and has no events.
static void initializeDiscEventQueue(EventQueue& queue)
{
    jniTrace(" JNI: initializeDiscEventQueue()\n");
    queue = {};
    jniTrace(" JNI: initializeDiscEventQueue() Exit\n");
}

void releaseAllEventQueues()
{
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    std::ranges::for_each(getEventQueues().queues, initializeDiscEventQueue);  // also releases them
}

int reserveEventQueue()
{
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    EventQueue* const freeQueue = std::ranges::find(getEventQueues().queues, false, &EventQueue::queueInUse);
    if (freeQueue != std::end(getEventQueues().queues))
        freeQueue->queueInUse = true;
    // Return the index of the reserved queue. If all queues are in use, this is EVENT_QUEUE_COUNT.
    return int(freeQueue - getEventQueues().queues);
}

bool releaseEventQueue(int number)
{
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    EventQueue* const queue = getEventQueues().findQueueInUse(number);
    if (queue)
        *queue = {};
    // The pointer is null if the queue was not in use. The function then returns false.
    return queue;
}

bool setLocalPortsOnly(int number, bool isLocalOnly)
{
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    EventQueue* const queue = getEventQueues().findQueueInUse(number);
    if (queue)
        queue->showLocalHBAsOnly = isLocalOnly;
    // The pointer is null if the queue is not in use. The function then returns false.
    return queue;
}

// ---- Storing events

static void freeDiscEvent(const DiscoveryEvent* event)
{
    jniTrace(" JNI: freeDiscEvent()\n");
    delete event;
}

// Copies the port of an event, with its targets, virtual ports and virtual functions.
static void copyPortToEvent(const hbalist_entry_info_v5& record, DiscoveryEvent& event)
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

static DiscoveryEventPtr createEvent(uint32_t type, const hbalist_entry_info_v5* record)
{
    const std::shared_ptr<DiscoveryEvent> event(new DiscoveryEvent{type}, freeDiscEvent);
    if (record)
        copyPortToEvent(*record, *event);
    return event;
}

// Adds an event to each queue that expects it. `record` describes the port of the event. It is null for the end of a
// discovery cycle.
static void queueDiscEvent(uint32_t type, const hbalist_entry_info_v5* record)
try {
    jniTrace(" JNI: queueDiscEvent()\n");
    const bool isRemote = record && !record->discInfo.localPort;
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    // All queues share one event. It is only created if a queue expects it.
    DiscoveryEventPtr event;
    for (EventQueue& queue : getEventQueues().queues) {
        if (!queue.queueInUse || (queue.showLocalHBAsOnly && isRemote))
            continue;
        if (!event)
            event = createEvent(type, record);
        queue.events.push_back(event);
    }
} catch (const std::bad_alloc&) {
    // A callback cannot report this failure.
}

// The cached list of ports reports each event to this function, which adds it to the event queues.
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

bool hasDiscoveryEvent(int number)
{
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    const EventQueue* const queue = getEventQueues().findQueueInUse(number);
    return queue && !queue->events.empty();
}

DiscoveryEventPtr getNextDiscEvent(int number)
{
    jniTrace(" JNI: getNextDiscEvent()\n");
    const std::lock_guard lock(getEventQueues().discEventQueueMutex);
    EventQueue* const queue = getEventQueues().findQueueInUse(number);
    if (!queue || queue->events.empty())
        return nullptr;
    DiscoveryEventPtr event = std::move(queue->events.front());
    queue->events.pop_front();
    return event;
}
