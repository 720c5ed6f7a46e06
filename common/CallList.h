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
constexpr bool lacksRoom(RM_STATUS status)
{
    return status == RM_STATUS_ERROR_MORE_DATA || status == RM_STATUS_ERROR_BUFFER_TOO_SMALL;
}

// The list that a call fills: a head, which begins with a count, and entries. The count tells the room on the way in,
// and on the way out the number of entries, or the number that there would be.
template <typename List, typename Entry>
class CallList {
public:
    static constexpr uint32_t LIMIT = 0x10000;  // more than any port has

    explicit CallList(uint32_t room) { MakeRoom(room); }

    bool MakeRoom(uint32_t room)  // false without memory, and beyond the limit
    {
        m_room = room;
        m_list.reset(room > LIMIT ? nullptr : calloc(1, sizeof(List) + room * sizeof(Entry)));
        return m_list != nullptr;
    }
    explicit operator bool() const { return m_list != nullptr; }
    uint32_t GetRoom() const { return m_room; }
    uint32_t GetCount() const { return loadLe<uint32_t>(m_list.get()); }

    // For a call.
    List* Get()
    {
        storeLe(m_list.get(), m_room);
        return static_cast<List*>(m_list.get());
    }
    // After an answer: true when there was too little room and now there is enough for as many as it told. When that
    // cannot be had, there is no list any more.
    bool Grow(RM_STATUS status) { return lacksRoom(status) && MakeRoom(GetCount()); }

    // Has call(list) fill the list: once more when there was too little room, unless the worker is disabled by then.
    template <typename Call>
    RM_STATUS Fill(const CRizTpThread* worker, const Call& call)
    {
        const RM_STATUS status = call(Get());
        return isEnabled(worker) && Grow(status) ? call(Get()) : status;
    }

    // For a call that may leave out, without a word, what finds no room: again with twice as much while the list comes
    // back full.
    template <typename Call>
    RM_STATUS FillWhole(const CRizTpThread* worker, const Call& call)
    {
        for (;;) {
            const uint32_t room = m_room;
            const RM_STATUS status = Fill(worker, call);
            const bool mayLackSome = status == RM_STATUS_OK && m_room == room && GetCount() >= room;
            if (!mayLackSome || room == 0 || room > LIMIT / 2 || !isEnabled(worker) || !MakeRoom(2 * room))
                return status;
        }
    }

    std::span<const Entry> GetEntries() const
    {
        const auto* first = reinterpret_cast<const Entry*>(static_cast<const char*>(m_list.get()) + sizeof(List));
        return {first, std::min(GetCount(), m_room)};
    }

private:
    uint32_t m_room;
    std::unique_ptr<void, FreeMemory> m_list;
};
