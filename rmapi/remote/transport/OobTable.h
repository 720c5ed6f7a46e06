// The connections of one side, by their handles.
#pragma once

#include <atomic>

#include "rmapi/remote/transport/OobConnection.h"

// For a lock that every request takes and that is held for a few instructions: who finds it taken tries again for a
// moment, since a sleep would cost as much as the whole request.
inline std::unique_lock<std::mutex> spinThenLock(std::mutex& mutex)
{
    constexpr int TRIES = 100;
    for (int i = 0; i < TRIES; ++i)
        if (std::unique_lock lock(mutex, std::try_to_lock); lock)
            return lock;
    return std::unique_lock(mutex);
}

// The high half of a handle counts the openings, the low half is the slot: the handle of an earlier connection is not
// taken for that of the present one in its slot.
template <typename Connection, size_t SIZE>
class OobTable {
public:
    using Pointer = std::shared_ptr<Connection>;

    bool isFull()
    {
        std::lock_guard lock(m_mutex);
        return std::find(m_slots.begin(), m_slots.end(), nullptr) == m_slots.end();
    }

    bool add(const Pointer& connection)
    {
        std::lock_guard lock(m_mutex);
        const auto slot = std::find(m_slots.begin(), m_slots.end(), nullptr);
        if (slot == m_slots.end() || m_closed)
            return false;
        uint16_t opening = ++openingCount;
        if (opening == 0)
            opening = ++openingCount;  // no handle is 0
        connection->handle = uint32_t(opening) << 16 | uint32_t(slot - m_slots.begin());
        *slot = connection;
        return true;
    }

    std::array<Pointer, SIZE> copySlots()  // with a null for each slot that is free
    {
        std::lock_guard lock(m_mutex);
        return m_slots;
    }

    // Null for a handle that is not, or no longer, good.
    Pointer find(uint32_t handle)
    {
        const auto lock = spinThenLock(m_mutex);
        const Pointer* slot = findSlot(handle);
        return slot ? *slot : nullptr;
    }

    Pointer remove(uint32_t handle)
    {
        std::lock_guard lock(m_mutex);
        Pointer* slot = findSlot(handle);
        return slot ? std::exchange(*slot, nullptr) : nullptr;
    }

    void lock() { m_mutex.lock(); }
    void unlock() { m_mutex.unlock(); }

    // Closes all connections and takes no new ones.
    void close()
    {
        std::unique_lock lock(m_mutex);
        m_closed = true;
        const std::array<Pointer, SIZE> connections = std::exchange(m_slots, {});
        lock.unlock();
        for (const Pointer& connection : connections)
            if (connection)
                connection->close();
    }

private:
    Pointer* findSlot(uint32_t handle)
    {
        const size_t slot = handle & 0xFFFF;
        return slot < SIZE && m_slots[slot] && m_slots[slot]->handle == handle ? &m_slots[slot] : nullptr;
    }

    // Goes on when client or server start anew: somebody may still have a handle from before.
    static inline std::atomic<uint16_t> openingCount;

    std::mutex m_mutex;
    std::array<Pointer, SIZE> m_slots;
    bool m_closed = false;
};

// The client or the server of the process, as long as it runs. Who uses it keeps it until he is done.
template <typename Side>
class OobInstance {
public:
    std::shared_ptr<Side> get()
    {
        const auto lock = spinThenLock(m_mutex);
        return m_side;
    }

    template <typename... Arguments>
    int start(Arguments... arguments)
    {
        std::lock_guard lock(m_mutex);
        if (m_side)
            return OOB_ALREADY_RUNNING;
        auto side = std::make_shared<Side>();
        const int status = side->start(arguments...);
        if (status == OOB_OK)
            m_side = std::move(side);
        return status;
    }

    int stop()
    {
        std::unique_lock lock(m_mutex);
        const std::shared_ptr<Side> side = std::exchange(m_side, nullptr);
        lock.unlock();
        if (!side)
            return OOB_NOT_RUNNING;
        side->stop();
        return OOB_OK;
    }

    // For a fork, with all that threads hold for a moment.
    void lock()
    {
        m_mutex.lock();
        if (m_side)
            m_side->connections.lock();
    }
    void unlock()
    {
        if (m_side)
            m_side->connections.unlock();
        m_mutex.unlock();
    }

private:
    std::mutex m_mutex;
    std::shared_ptr<Side> m_side;
};

// For a fork, by who has the lock of the cache already.
void lockClient();
void unlockClient();

// OOB_OK, OOB_NOT_RUNNING or OOB_HANDLE.
int findClientConnection(uint32_t handle, std::shared_ptr<OobConnection>& connection);
