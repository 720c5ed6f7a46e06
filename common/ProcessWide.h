// An object that a process has one of:
//
//     static ProcessWide<Inventory> gInventory;
//     gInventory.get().find(port);
//
// It is made at first use and never destroyed, since threads may outlive main.
#pragma once

#include <atomic>
#include <memory>

template <typename T>
class ProcessWide {
public:
    T& get()
    {
        T* object = m_object.load(std::memory_order_acquire);
        if (object)
            return *object;
        auto made = std::make_unique<T>();  // two threads may both make one: the first stays
        return m_object.compare_exchange_strong(object, made.get()) ? *made.release() : *object;
    }

    // For a forked child: its next use makes another one. The present one stays as it is, since threads that the child
    // does not have may have held its locks.
    void abandon()
    {
        if (T* present = m_object.exchange(nullptr))
            m_former = present;
    }

private:
    std::atomic<T*> m_object{nullptr};
    T* m_former = nullptr;  // for searches for leaks, which a child may make at its exit
};
