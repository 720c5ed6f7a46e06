// An object that exists once in a process:
//
//     static ProcessWide<FoundPorts, AfterFork::Recreate> gFoundPorts;
//     gFoundPorts.get().add(port);
//
// The object is created when it is first used. It is never destroyed, because other threads may still use it when
// main() has ended.
#pragma once

#include <atomic>
#include <memory>

#include "common/ThisProcess.h"

// Recreate means that a forked child gets a new object. Keep means that it gets a copy of its parent's object. Do not
// use Keep for an object that contains locks: if another thread holds a lock during the fork, the lock remains locked
// in the child forever.
enum class AfterFork { Recreate, Keep };

template <typename T, AfterFork afterFork>
class ProcessWide {
public:
    T& get()
    {
        Instance* last = m_last.load(std::memory_order_acquire);
        if (isPresent(last))
            return last->object;
        // Two threads can create an object at the same time. The first object is used, and the second one is deleted.
        auto created = std::make_unique<Instance>();
        created->previous = last;
        return m_last.compare_exchange_strong(last, created.get()) ? created.release()->object : last->object;
    }

    // Returns null if the object does not exist yet. Fork handlers need this, because they must not create the object.
    T* find()
    {
        Instance* last = m_last.load(std::memory_order_acquire);
        return isPresent(last) ? &last->object : nullptr;
    }

    // Discards the object, so that its next use creates a new one. A forked child calls this function if its parent was
    // changing the object during the fork, so that the copy is incomplete.
    void discardAfterFork() requires(afterFork == AfterFork::Keep)
    {
        if (Instance* last = m_last)
            last->isAbandoned = true;
    }

private:
    struct Instance {
        T object;
        const unsigned process = getForkDepth();
        std::atomic<bool> isAbandoned = false;
        Instance* previous = nullptr;  // never read; without this pointer, leak checkers would report the older object
    };

    static bool isPresent(const Instance* instance)
    {
        return instance && !instance->isAbandoned &&
               (afterFork == AfterFork::Keep || instance->process == getForkDepth());
    }

    std::atomic<Instance*> m_last{nullptr};
};
