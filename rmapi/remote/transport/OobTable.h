// Keeps the connections of the client or of the server, and finds them by their handles.
#pragma once

#include <atomic>

#include "rmapi/remote/transport/OobConnection.h"

// Locks a mutex that other threads hold only for a few instructions. Tries this several times before it lets the thread
// sleep, because sleeping would take as long as a whole request.
inline std::unique_lock<std::mutex> spinThenLock(std::mutex& mutex)
{
    constexpr int TRIES = 100;
    for (int i = 0; i < TRIES; ++i)
        if (std::unique_lock lock(mutex, std::try_to_lock); lock)
            return lock;
    return std::unique_lock(mutex);
}

// A table with a slot for each connection. The low 16 bits of a handle are the number of the slot. The other bits
// change, so that an old handle does not find a new connection.
template <typename Connection, size_t SIZE>
class OobTable {
public:
    using Pointer = std::shared_ptr<Connection>;

    bool isFull()
    {
        std::lock_guard lock(m_mutex);
        return std::find(m_slots.begin(), m_slots.end(), nullptr) == m_slots.end();
    }

    // Stores the connection in a free slot, and gives it a handle. Returns false if there is no free slot, or if the
    // table is closed.
    bool add(const Pointer& connection)
    {
        std::lock_guard lock(m_mutex);
        const auto slot = std::find(m_slots.begin(), m_slots.end(), nullptr);
        if (slot == m_slots.end() || m_closed)
            return false;
        uint16_t opening = ++openingCount;
        if (opening == 0)
            opening = ++openingCount;  // otherwise, the handle could be 0, which means that there is no connection
        connection->handle = uint32_t(opening) << 16 | uint32_t(slot - m_slots.begin());
        *slot = connection;
        return true;
    }

    // Returns a copy of the table. It contains a null pointer for each free slot.
    std::array<Pointer, SIZE> copySlots()
    {
        std::lock_guard lock(m_mutex);
        return m_slots;
    }

    // Returns null if there is no connection with this handle, or if the connection has been removed.
    Pointer find(uint32_t handle)
    {
        const auto lock = spinThenLock(m_mutex);
        const Pointer* slot = findSlot(handle);
        return slot ? *slot : nullptr;
    }

    // Removes a connection from the table, and returns it. Returns null if there is no connection with this handle.
    Pointer remove(uint32_t handle)
    {
        std::lock_guard lock(m_mutex);
        Pointer* slot = findSlot(handle);
        return slot ? std::exchange(*slot, nullptr) : nullptr;
    }

    void lock() { m_mutex.lock(); }
    void unlock() { m_mutex.unlock(); }

    // Closes all connections. Afterwards, no connection can be added any more.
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

    // Counts all connections of the process. The count continues when the client or the server is restarted, because
    // callers can still have handles from before the restart.
    static inline std::atomic<uint16_t> openingCount;

    std::mutex m_mutex;
    std::array<Pointer, SIZE> m_slots;
    bool m_closed = false;
};

// Contains the only client or the only server of this process. A thread that has called get() can continue to use the
// result, even if another thread calls stop() in the meantime.
template <typename Side>
class OobInstance {
public:
    // Returns null if the client or server is not running.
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

    // Call lock() before a fork, and unlock() afterwards. Otherwise, the mutex of this object or of the table could
    // stay locked in the child.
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

// Lock the mutexes of the client before a fork, and unlock them afterwards. The caller must already have locked the
// connection cache.
void lockClientForFork();
void unlockClientAfterFork();

// Finds the connection that has this handle, among the connections of the client. Returns OOB_OK, OOB_NOT_RUNNING or
// OOB_BAD_HANDLE.
int findClientConnection(uint32_t handle, std::shared_ptr<OobConnection>& connection);
