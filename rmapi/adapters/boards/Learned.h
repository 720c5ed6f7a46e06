// What an adapter tells once, and is asked for again until it has told it:
//
//     Answer<PciIds> Ids() { return m_ids.ask([&](PciIds& ids) { return readIds(m_board, ids); }); }
//
//     const Answer<PciIds> ids = port.Ids();
//     if (!ids)
//         return ids.status;
#pragma once

#include <atomic>
#include <memory>

#include "RmTypes.h"
#include "rmapi/adapters/commands/Mailbox.h"

template <typename T>
struct ReadResult {
    const T* value = nullptr;  // null: it could not be read just now
    RM_STATUS status = RM_STATUS_OK;

    explicit operator bool() const { return value; }
    const T& operator*() const { return *value; }
    const T* operator->() const { return value; }
};

// The first value that is read stays as it is until the end, so threads look at it without a lock.
template <typename T>
class CachedValue {
public:
    CachedValue() = default;
    ~CachedValue() { clear(); }
    CachedValue(const CachedValue&) = delete;
    CachedValue& operator=(const CachedValue&) = delete;

    const T* getIfCached() const { return m_value.load(std::memory_order_acquire); }  // null while it is not

    // What is known, or else what read(value) finds out. Only a success is kept. Several threads may read at once.
    template <typename Read>
    ReadResult<T> getOrRead(Read read)
    {
        if (const T* value = getIfCached())
            return {value};
        auto fresh = std::make_unique<T>();
        if (const RM_STATUS failed = read(*fresh))
            return {nullptr, failed};
        const T* first = nullptr;
        if (m_value.compare_exchange_strong(first, fresh.get(), std::memory_order_acq_rel))
            first = fresh.release();
        return {first};
    }

    void clear() { delete m_value.exchange(nullptr); }  // when nobody else uses it

private:
    std::atomic<const T*> m_value{nullptr};
};

// Asks an adapter for what not every firmware knows. question() sends a command and gives its status. Firmware differs
// in how it refuses what it does not know, so a refusal counts as "no" when it is one of those statuses, or comes three
// times running. An adapter that does not answer has not said "no": its status, and nothing is known.
template <typename SendCommand>
[[nodiscard]] RM_STATUS checkCommandSupport(bool& isSupported, SendCommand sendCommand)
{
    constexpr int TRIES = 3;
    isSupported = false;
    for (int i = 0; i < TRIES; ++i) {
        const RM_STATUS status = sendCommand();
        isSupported = status == RM_STATUS_OK;
        if (isSupported)
            return RM_STATUS_OK;
        if (const RM_STATUS silence = getNoResponseStatus())
            return silence;
        if (status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_HW_NOT_SUPPORTED ||
            status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
            return RM_STATUS_OK;
    }
    return RM_STATUS_OK;
}
