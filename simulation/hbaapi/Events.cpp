// HBA API functions that register and remove callbacks for the events of a port.
#include <map>
#include <mutex>

#include "simulation/adapters/Subscriptions.h"
#include "simulation/hbaapi/VendorLibrary.h"

namespace {

using PortCallback = void (*)(void* data, HBA_WWN port, HBA_UINT32 event, HBA_UINT32 fabricPortId);

std::mutex g_mutex;  // protects g_callbacks

struct Callbacks {
    std::map<uint32_t, sim::Port*> ports;  // the key is the id of the subscription

    // Ends all subscriptions when this library is unloaded. Otherwise the next event would call a function that no
    // longer exists.
    ~Callbacks()
    {
        for (const auto& [id, port] : ports)
            sim::unsubscribeFromEvents(*port, id);
    }
} g_callbacks;

// Converts an event of the simulated port to an event of the HBA API, and calls the callback.
void convertEventAndCallBack(const sim::Event& event, PortCallback callback, void* data, const HBA_WWN& port)
{
    // The fabric announces new and removed targets. The value of the event contains the address of the target.
    if (event.change == sim::Change::Targets)
        callback(data, port, HBA_EVENT_PORT_FABRIC, event.value);
    else if (event.change == sim::Change::Link && event.value == static_cast<uint32_t>(sim::LinkState::Up))
        callback(data, port, HBA_EVENT_PORT_ONLINE, 0);
    else if (event.change == sim::Change::Link)
        callback(data, port, HBA_EVENT_PORT_OFFLINE, 0);
}

HBA_STATUS registerForPortEvents(PortCallback callback, void* data, HBA_HANDLE handle, HBA_WWN name,
                                 HBA_CALLBACKHANDLE* registration)
{
    return runOnPort(handle, name, "HBA_RegisterForAdapterPortEvents", [&](sim::Port& port) -> HBA_STATUS {
        std::lock_guard lock(g_mutex);
        const uint32_t id = sim::subscribeToEvents(
            port, [=](const sim::Event& event) { convertEventAndCallBack(event, callback, data, name); });
        g_callbacks.ports[id] = &port;
        *registration = reinterpret_cast<HBA_CALLBACKHANDLE>(uintptr_t{id});
        return HBA_STATUS_OK;
    });
}

HBA_STATUS removePortEventCallback(HBA_CALLBACKHANDLE registration)
{
    const auto id = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(registration));
    std::unique_lock lock(g_mutex);
    const auto found = g_callbacks.ports.find(id);
    if (found == g_callbacks.ports.end())
        return HBA_STATUS_ERROR_INVALID_HANDLE;
    sim::Port* const port = found->second;
    g_callbacks.ports.erase(found);
    // unsubscribeFromEvents() waits until a running callback has returned. This callback may need the mutex.
    lock.unlock();
    sim::unsubscribeFromEvents(*port, id);
    return HBA_STATUS_OK;
}

const ApiFunctions eventFunctions([](HBA_ENTRYPOINTSV2& table) {
    table.RegisterForAdapterPortEventsHandler = registerForPortEvents;
    table.RemoveCallbackHandler = removePortEventCallback;
});

}  // namespace
