// Allocates the lists that calls of the management API fill, and makes them larger if necessary.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <span>

#include "RmTypes.h"
#include "common/Bytes.h"
#include "common/FreeMemory.h"
#include "common/Threads.h"

// Returns false if this worker thread has been disabled, and must stop its work. Pass null for work that cannot be
// cancelled.
inline bool isEnabled(const CRizTpThread* worker)
{
    return !worker || worker->IsEnabled();
}

// Returns whether a call failed because its list was too small. The status depends on the call. The list then contains
// the number of entries that are needed.
constexpr bool isBufferTooSmall(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_MORE_DATA || status == RM_STATUS_ERROR_BUFFER_TOO_SMALL;
}

// A list that a call of the management API fills: a header, which begins with a count, and the entries. Before the
// call, the count is the capacity. After the call, it is the number of entries, or the required capacity if the list
// was too small.
template <typename List, typename Entry>
class CallList {
public:
    static constexpr uint32_t MAX_CAPACITY = 0x10000;  // prevents huge allocations; no port has so many entries

    explicit CallList(uint32_t capacity) { Allocate(capacity); }

    // Allocates an empty list. Returns false, and leaves no list, if the capacity is above MAX_CAPACITY or if there is
    // not enough memory.
    bool Allocate(uint32_t capacity)
    {
        m_capacity = capacity;
        m_list.reset(capacity > MAX_CAPACITY ? nullptr : calloc(1, sizeof(List) + capacity * sizeof(Entry)));
        return m_list != nullptr;
    }
    explicit operator bool() const { return m_list != nullptr; }
    uint32_t GetCapacity() const { return m_capacity; }
    uint32_t GetCount() const { return loadLe<uint32_t>(m_list.get()); }

    // Writes the capacity into the header of the list, and returns the list. Use this function before each call of the
    // management API that fills the list.
    List* PrepareList()
    {
        storeLe(m_list.get(), m_capacity);
        return static_cast<List*>(m_list.get());
    }
    // If the list was too small, allocates a larger one. Returns true if the caller can repeat the call. If the
    // allocation fails, there is no list any more.
    bool GrowIfTooSmall(RM_STATUS status) { return isBufferTooSmall(status) && Allocate(GetCount()); }

    // Runs call(list), which fills the list. If the list was too small, the function allocates a larger list and
    // repeats the call, unless the worker has been disabled meanwhile.
    template <typename Call>
    RM_STATUS Fill(const CRizTpThread* worker, const Call& call)
    {
        const RM_STATUS status = call(PrepareList());
        return isEnabled(worker) && GrowIfTooSmall(status) ? call(PrepareList()) : status;
    }

    // Like Fill(), for a call that succeeds even if some entries did not fit. If the list is full, the call is repeated
    // with twice the capacity.
    template <typename Call>
    RM_STATUS FillCompletely(const CRizTpThread* worker, const Call& call)
    {
        for (;;) {
            const uint32_t oldCapacity = m_capacity;
            const RM_STATUS status = Fill(worker, call);
            const bool mayLackEntries =
                status == RM_STATUS_OK && m_capacity == oldCapacity && GetCount() >= oldCapacity;
            const bool canBeDoubled = oldCapacity != 0 && oldCapacity <= MAX_CAPACITY / 2;
            if (!mayLackEntries || !canBeDoubled || !isEnabled(worker) || !Allocate(2 * oldCapacity))
                return status;
        }
    }

    std::span<const Entry> GetEntries() const
    {
        const auto* first = reinterpret_cast<const Entry*>(static_cast<const char*>(m_list.get()) + sizeof(List));
        return {first, std::min(GetCount(), m_capacity)};
    }

private:
    uint32_t m_capacity;
    std::unique_ptr<void, FreeMemory> m_list;
};
