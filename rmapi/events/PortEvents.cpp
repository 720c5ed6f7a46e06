// Keeps the list of registered callbacks, and calls them.
#include "rmapi/events/PortEvents.h"

#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/ProcessWide.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/events/NicLinkMonitor.h"

namespace {

struct Registration {
    uintptr_t number;  // The client receives this number as its handle.
    PortEventCallback callback;
    HBA_NAME port;
    CNA_PortEventType_s type;
    DriverEventId driver;
};

// A running call of a callback.
struct Call {
    uintptr_t registrationNumber;
    std::thread::id thread;
    bool isUnregistering;  // true while the callback itself is ending a registration
};

struct Registry {
    std::mutex mutex;  // guards the members below; not held during callbacks and calls of other libraries
    std::condition_variable callsChanged;
    std::list<Registration> registrations;
    std::list<Call> calls;
    // This number is static, so a forked child continues to count where its parent was. Therefore a handle of the
    // parent never identifies a registration of the child.
    static inline uintptr_t lastNumber = 0;

    Registration* find(const HBA_NAME& port, CNA_PortEventType_s type)
    {
        return findFirst(registrations,
                         [&](const Registration& each) { return each.port == port && each.type == type; });
    }
    Registration* find(uintptr_t number)
    {
        return findFirst(registrations, [=](const Registration& each) { return each.number == number; });
    }
    Call* findCallbackOfThisThread()
    {
        return findFirst(calls, [](const Call& each) { return each.thread == std::this_thread::get_id(); });
    }
    bool remove(uintptr_t number)
    {
        return registrations.remove_if([=](const Registration& each) { return each.number == number; }) != 0;
    }

private:
    template <typename T, typename Condition>
    static T* findFirst(std::list<T>& list, Condition condition)
    {
        const auto found = std::find_if(list.begin(), list.end(), condition);
        return found == list.end() ? nullptr : &*found;
    }
};

// A forked child starts with an empty registry, because it does not have the threads that report events.
ProcessWide<Registry, AfterFork::Recreate> gRegistry;

Registry& getEventCallbackRegistry()
{
    return gRegistry.get();
}

}  // namespace

// ---- Registering

// Starts the source of events of this type: the link monitor or the driver library. `driver` receives the id of the
// registration with the driver library.
static RM_STATUS startReceivingPortEvents(const HBA_NAME& port, CNA_PortEventType_s type, DriverEventId& driver)
{
    if (type != PORT_EVENT_LINK) {
        trace(TRACE_ADAPTER, "\nRegisterForAdapterPortEvents: Registering for %d \n", type);
        return RegisterForFCEvents(port, type, driver);
    }
    if (subscribeForEvents() == 0)
        return RM_STATUS_OK;
    trace(TRACE_ADAPTER, "\nRegisterForAdapterPortEvents ERROR: subscribeForEvents\n");
    return PORT_EVENT_NO_LINK_MONITOR;
}

// Returns the protocol of a port, for example CNA_NIC, or 0 if the port is unknown.
static uint32_t readProtocol(const HBA_NAME& port)
{
    uint32_t protocol = 0;
    if (RizGetCNAAttrInt32(port, FunctionType, &protocol) != RM_STATUS_OK)
        RizGetFCAttrInt32ByWwn(port, FunctionType, &protocol);
    return protocol;
}

RM_STATUS RegisterForAdapterPortEvents(PortEventCallback callback, HBA_NAME port, const CNA_PortEventType_s* eventType,
                                       void** handle)
{
    const auto refuse = [](RM_STATUS status, const char* reason) {
        trace(TRACE_ADAPTER, "\nRegisterForAdapterPortEvents ERROR: %s\n", reason);
        return status;
    };
    if (!callback)
        return refuse(PORT_EVENT_INVALID, "Invalid callback");
    const CNA_PortEventType_s type = *eventType;
    const uint32_t protocol = readProtocol(port);
    if (protocol == CNA_ISCSI)
        return refuse(RM_STATUS_ERROR_NOT_SUPPORTED, "iSCSI events not supported");
    if (protocol != CNA_NIC && type == PORT_EVENT_LINK)
        return refuse(RM_STATUS_ERROR_NOT_SUPPORTED, "LinkState events not supported for non-NIC ports");
    if (protocol == CNA_NIC && type != PORT_EVENT_LINK)
        return refuse(RM_STATUS_ERROR_NOT_SUPPORTED, "non-LinkState events not supported for NIC ports");

    // The registration is added before the source of the events is started. So no event is missed, and no other thread
    // can register for the same events in the meantime.
    Registry& all = getEventCallbackRegistry();
    std::unique_lock lock(all.mutex);
    if (all.find(port, type))
        return refuse(PORT_EVENT_REGISTERED_ALREADY, "Duplicate registration");
    const uintptr_t number = ++all.lastNumber;
    all.registrations.push_back({number, callback, port, type, {}});
    lock.unlock();

    DriverEventId driver{};
    const RM_STATUS status = startReceivingPortEvents(port, type, driver);
    lock.lock();
    if (status != RM_STATUS_OK) {
        all.remove(number);
        return status;
    }
    // The registration is missing if another thread has just ended all registrations. In this case, the driver library
    // can still report events, but notifyPortEvent() ignores them.
    if (Registration* added = all.find(number))
        added->driver = driver;
    *handle = reinterpret_cast<void*>(number);
    trace(TRACE_ADAPTER, "\nRegisterForAdapterPortEvents: Registered successfully \n");
    return RM_STATUS_OK;
}

// ---- Unregistering

// Ends the registration with the driver library, which reports the events of Fibre Channel ports.
static RM_STATUS UnRegisterForFCEvents(const Registration& registration)
{
    const auto [board, id] = registration.driver;
    if (!id) {  // a registration for link events, which do not come from the driver library
        trace(TRACE_ADAPTER, "UnRegisterForAdapterPortEvents: Could not find the eventType in the map\n");
        return RM_STATUS_OK;
    }
    const int status = KDL_unRegisterForEvent(board, id);
    trace(TRACE_ADAPTER, "\nKDL_unRegisterForEvent cbhandle=%zx, boardNumber=%d, eventID=%d, status=%d",
          registration.number, board, id, status);
    return RM_STATUS(status);
}

// Removes a registration, and waits until its callback is no longer running. `inCallback` says whether this function is
// called by a callback.
static RM_STATUS endRegistration(const Registration& ended, bool inCallback, std::unique_lock<std::mutex>& lock)
{
    Registry& all = getEventCallbackRegistry();
    // Unlock the mutex, because the driver library may wait until a running callback returns, and this callback may
    // need the mutex.
    lock.unlock();
    const RM_STATUS failed = UnRegisterForFCEvents(ended);
    lock.lock();
    if (failed)
        return failed;
    if (!all.remove(ended.number))
        return RM_STATUS_ERROR;
    const auto mustWaitFor = [&](const Call& call) {
        // A callback must wait neither for itself, nor for another callback that may be waiting for it.
        const bool couldWaitForever = inCallback && call.isUnregistering;
        return call.registrationNumber == ended.number && !couldWaitForever;
    };
    all.callsChanged.wait(lock, [&] { return std::none_of(all.calls.begin(), all.calls.end(), mustWaitFor); });
    return RM_STATUS_OK;
}

static void traceRegistrations(const std::list<Registration>& registrations, uintptr_t wantedNumber)
{
    for (const Registration& each : registrations)
        trace(TRACE_ADAPTER, "\n UnRegisterForFCEvents callBackHandle 0x %zx, 0x%zx, eventType = %d", wantedNumber,
              each.number, each.type);
}

RM_STATUS UnRegisterForAdapterPortEvents(void* handle)
{
    Registry& all = getEventCallbackRegistry();
    std::unique_lock lock(all.mutex);
    const auto number = reinterpret_cast<uintptr_t>(handle);
    traceRegistrations(all.registrations, number);
    const Registration* found = all.find(number);
    if (!found) {
        trace(TRACE_ADAPTER, "UnRegisterForAdapterPortEvents: Could not find the callbackHandle\n");
        return RM_STATUS_ERROR;
    }
    const Registration ended = *found;
    // A callback can also call this function. Two callbacks that end the registrations of each other must not wait for
    // each other. With isUnregistering, this callback tells the other one not to wait.
    Call* const ownCall = all.findCallbackOfThisThread();  // null if no callback has called this function
    if (ownCall) {
        ownCall->isUnregistering = true;
        all.callsChanged.notify_all();
    }
    const RM_STATUS status = endRegistration(ended, ownCall, lock);  // releases the mutex while it waits
    if (ownCall)
        ownCall->isUnregistering = false;
    const bool isLast = all.registrations.empty();
    lock.unlock();

    trace(TRACE_ADAPTER, "\nUnRegisterForAdapterPortEvents status = %d", status);
    if (status != RM_STATUS_OK)
        return status;
    if (ended.type == PORT_EVENT_LINK) {
        // A callback for link events runs on the monitor's thread. This thread cannot wait for its own end.
        const bool waitForThread = !ownCall;
        unSubscribeForEvent(waitForThread);
    }
    if (isLast)
        trace(TRACE_ADAPTER, "UnRegisterForAdapterPortEvents: Unregistered all the callbacks successfully.\n");
    return RM_STATUS_OK;
}

void removeAllPortEventRegistrations()
{
    Registry& all = getEventCallbackRegistry();
    std::unique_lock lock(all.mutex);
    // Copy the list, because UnRegisterForAdapterPortEvents() removes its entries, and needs the mutex.
    const std::list<Registration> registrations = all.registrations;
    lock.unlock();
    for (const Registration& each : registrations)
        UnRegisterForAdapterPortEvents(reinterpret_cast<void*>(each.number));
}

// ---- Calling clients

bool isRegisteredForLinkEvents(const HBA_NAME& port)
{
    Registry& all = getEventCallbackRegistry();
    std::lock_guard lock(all.mutex);
    return all.find(port, PORT_EVENT_LINK);
}

bool hasLinkEventRegistrations()
{
    Registry& all = getEventCallbackRegistry();
    std::lock_guard lock(all.mutex);
    return std::any_of(all.registrations.begin(), all.registrations.end(),
                       [](const Registration& each) { return each.type == PORT_EVENT_LINK; });
}

void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, void* data, uint32_t length)
{
    Registry& all = getEventCallbackRegistry();
    std::unique_lock lock(all.mutex);
    const Registration* registration = all.find(port, type);
    if (!registration)
        return;
    const PortEventCallback callback = registration->callback;
    // While `calls` contains this call, UnRegisterForAdapterPortEvents() waits for the end of the callback.
    const Call newCall = {registration->number, std::this_thread::get_id(), /* isUnregistering */ false};
    const auto call = all.calls.insert(all.calls.end(), newCall);
    lock.unlock();
    callback(port, type, data, length);
    lock.lock();
    all.calls.erase(call);
    all.callsChanged.notify_all();
}

void notifyPortEvent(const HBA_NAME& port, CNA_PortEventType_s type, PortEventKind kind, const char* text)
{
    PortEventRecord record{.port = port, .kind = kind};
    copyText(record.text, text);
    notifyPortEvent(port, type, &record, sizeof record);
}
