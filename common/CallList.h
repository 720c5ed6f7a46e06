// Lists that calls of the management API fill, for those who ask through it.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <span>

#include "RmTypes.h"
#include "common/Bytes.h"
#include "common/FreeMemory.h"
#include "common/Threads.h"

// Work that nobody can stop has no worker.
inline bool isEnabled(const CRizTpThread* worker)
{
    return !worker || worker->IsEnabled();
}

// Calls tell by either that a list needs more room; its count then says how much.
constexpr bool isBufferTooSmall(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_MORE_DATA || status == RM_STATUS_ERROR_BUFFER_TOO_SMALL;
}

// The list that a call fills: a head, which begins with a count, and entries. The count tells the room on the way in,
// and on the way out the number of entries, or the number that there would be.
template <typename List, typename Entry>
class CallList {
public:
    static constexpr uint32_t MAX_CAPACITY = 0x10000;  // more than any port has

    explicit CallList(uint32_t capacity) { Allocate(capacity); }

    bool Allocate(uint32_t capacity)  // false without memory, and beyond the limit
    {
        m_capacity = capacity;
        m_list.reset(capacity > MAX_CAPACITY ? nullptr : calloc(1, sizeof(List) + capacity * sizeof(Entry)));
        return m_list != nullptr;
    }
    explicit operator bool() const { return m_list != nullptr; }
    uint32_t GetCapacity() const { return m_capacity; }
    uint32_t GetCount() const { return loadLe<uint32_t>(m_list.get()); }

    // For a call.
    List* PrepareList()
    {
        storeLe(m_list.get(), m_capacity);
        return static_cast<List*>(m_list.get());
    }
    // After an answer: true when there was too little room and now there is enough for as many as it told. When that
    // cannot be had, there is no list any more.
    bool GrowIfTooSmall(RM_STATUS status) { return isBufferTooSmall(status) && Allocate(GetCount()); }

    // Has call(list) fill the list: once more when there was too little room, unless the worker is disabled by then.
    template <typename Call>
    RM_STATUS Fill(const CRizTpThread* worker, const Call& call)
    {
        const RM_STATUS status = call(PrepareList());
        return isEnabled(worker) && GrowIfTooSmall(status) ? call(PrepareList()) : status;
    }

    // For a call that may leave out, without a word, what finds no room: again with twice as much while the list comes
    // back full.
    template <typename Call>
    RM_STATUS FillCompletely(const CRizTpThread* worker, const Call& call)
    {
        for (;;) {
            const uint32_t oldCapacity = m_capacity;
            const RM_STATUS status = Fill(worker, call);
            const bool mayLackSome = status == RM_STATUS_OK && m_capacity == oldCapacity && GetCount() >= oldCapacity;
            if (!mayLackSome || oldCapacity == 0 || oldCapacity > MAX_CAPACITY / 2 || !isEnabled(worker) || !Allocate(2 * oldCapacity))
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
