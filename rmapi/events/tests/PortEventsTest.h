// Provides a callback for tests of port events. The callback stores the events that it receives.
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <optional>
#include <vector>

#include "rmapi/events/PortEvents.h"

struct ReceivedEvent {
    HBA_NAME port;
    CNA_PortEventType_s type;
    std::vector<uint8_t> data;
    std::chrono::steady_clock::time_point time;

    // Returns the data as a record of this type. Only RSCN events have another type than PortEventRecord.
    template <typename T = PortEventRecord>
    T getRecord() const
    {
        T value{};
        memcpy(&value, data.data(), std::min(sizeof value, data.size()));
        return value;
    }
};

inline std::mutex receivedEventsMutex;
inline std::condition_variable eventReceived;
inline std::deque<ReceivedEvent> receivedEvents;

// A callback for RegisterForAdapterPortEvents(). waitForEvent() returns the events that it has received.
inline void storeReceivedEvent(HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length)
{
    const auto* bytes = static_cast<uint8_t*>(data);
    std::lock_guard lock(receivedEventsMutex);
    receivedEvents.push_back({port, type, {bytes, bytes + length}, std::chrono::steady_clock::now()});
    eventReceived.notify_all();
}

// Waits for the next event, and removes it from the queue. Returns an empty value if there is none within the limit.
inline std::optional<ReceivedEvent> waitForEvent(std::chrono::milliseconds limit = std::chrono::seconds(20))
{
    std::unique_lock lock(receivedEventsMutex);
    if (!eventReceived.wait_for(lock, limit, [] { return !receivedEvents.empty(); }))
        return {};
    const ReceivedEvent event = receivedEvents.front();
    receivedEvents.pop_front();
    return event;
}

// Registers callbacks for port events. The destructor ends the registrations, so that they do not outlive the test.
class Registrations {
public:
    ~Registrations()
    {
        for (void* handle : handles)
            UnRegisterForAdapterPortEvents(handle);
        std::lock_guard lock(receivedEventsMutex);
        receivedEvents.clear();
    }
    RM_STATUS add(HBA_NAME port, uint32_t type, PortEventCallback callback = storeReceivedEvent)
    {
        const auto eventType = static_cast<CNA_PortEventType_s>(type);
        void* handle = nullptr;
        const RM_STATUS status = RegisterForAdapterPortEvents(callback, port, &eventType, &handle);
        if (status == RM_STATUS_OK)
            handles.push_back(handle);
        return status;
    }

    std::vector<void*> handles;
};
