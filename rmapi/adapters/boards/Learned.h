// Stores a value that is read from an adapter only once. If reading fails, the next caller tries again:
//
//     const ReadResult<PciIds> ids = m_ids.getOrRead([&](PciIds& result) { return readIds(m_board, result); });
//     if (!ids)
//         return ids.status;
#pragma once

#include <atomic>
#include <memory>

#include "RmTypes.h"
#include "rmapi/adapters/commands/Mailbox.h"

template <typename T>
struct ReadResult {
    const T* value = nullptr;  // null if reading has failed; status then says why
    RM_STATUS status = RM_STATUS_OK;

    explicit operator bool() const { return value; }
    const T& operator*() const { return *value; }
    const T* operator->() const { return value; }
};

// Stores the first value that was read successfully. This value never changes, so threads can use it without a lock.
template <typename T>
class CachedValue {
public:
    CachedValue() = default;
    ~CachedValue() { clear(); }
    CachedValue(const CachedValue&) = delete;
    CachedValue& operator=(const CachedValue&) = delete;

    // Returns null if the value has not been read yet.
    const T* getIfCached() const { return m_value.load(std::memory_order_acquire); }

    // Returns the stored value, or reads and stores it. Several threads can call read() at the same time; all of them
    // get the value that is stored first.
    template <typename Read>
    ReadResult<T> getOrRead(Read read)
    {
        if (const T* value = getIfCached())
            return {value};
        auto fresh = std::make_unique<T>();
        if (const RM_STATUS failed = read(*fresh))
            return {nullptr, failed};
        const T* stored = nullptr;  // if another thread has stored a value in the meantime, receives that value
        if (m_value.compare_exchange_strong(stored, fresh.get(), std::memory_order_acq_rel))
            stored = fresh.release();
        return {stored};
    }

    // Deletes the value. The caller must make sure that no other thread still uses it.
    void clear() { delete m_value.exchange(nullptr); }

private:
    std::atomic<const T*> m_value{nullptr};
};

// Finds out whether an adapter supports the command that sendCommand() sends. Firmware rejects unknown commands with
// different codes. So a command also counts as not supported if the adapter rejects it three times.
//
// Returns RM_STATUS_OK if the result is known. If the adapter does not reply, returns the reason, such as
// RM_STATUS_ERROR_MAILBOX_BUSY.
template <typename SendCommand>
[[nodiscard]] RM_STATUS checkSupportBySendingCommand(bool& isSupported, SendCommand sendCommand)
{
    constexpr int TRIES = 3;
    isSupported = false;
    for (int i = 0; i < TRIES; ++i) {
        const RM_STATUS status = sendCommand();
        isSupported = status == RM_STATUS_OK;
        if (isSupported)
            return RM_STATUS_OK;
        if (const RM_STATUS noResponse = getReasonForNoReplyToLastCommand())
            return noResponse;
        if (status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_HW_NOT_SUPPORTED ||
            status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED)
            return RM_STATUS_OK;
    }
    return RM_STATUS_OK;
}
