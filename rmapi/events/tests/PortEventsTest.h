// For tests of port events: a client that keeps what it is told.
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

struct ToldEvent {
    HBA_NAME port;
    CNA_PortEventType_s type;
    std::vector<uint8_t> data;
    std::chrono::steady_clock::time_point time;

    template <typename T = PortEventRecord>
    T as() const
    {
        T value{};
        memcpy(&value, data.data(), std::min(sizeof value, data.size()));
        return value;
    }
};

inline std::mutex toldMutex;
inline std::condition_variable toldArrived;
inline std::deque<ToldEvent> toldEvents;

// The client's callback.
inline void keepEvent(HBA_NAME port, CNA_PortEventType_s type, void* data, uint32_t length)
{
    const auto* bytes = static_cast<uint8_t*>(data);
    std::lock_guard lock(toldMutex);
    toldEvents.push_back({port, type, {bytes, bytes + length}, std::chrono::steady_clock::now()});
    toldArrived.notify_all();
}

inline std::optional<ToldEvent> nextEvent(std::chrono::milliseconds limit = std::chrono::seconds(20))
{
    std::unique_lock lock(toldMutex);
    if (!toldArrived.wait_for(lock, limit, [] { return !toldEvents.empty(); }))
        return {};
    const ToldEvent event = toldEvents.front();
    toldEvents.pop_front();
    return event;
}

// Registrations that end with the test.
class Registrations {
public:
    ~Registrations()
    {
        for (void* handle : handles)
            UnRegisterForAdapterPortEvents(handle);
        std::lock_guard lock(toldMutex);
        toldEvents.clear();
    }
    RM_STATUS add(HBA_NAME port, uint32_t type, PortEventCallback callback = keepEvent)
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
