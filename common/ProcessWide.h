// An object that exists once in a process:
//
//     static ProcessWide<FoundPorts, AfterFork::Recreate> gFoundPorts;
//     gFoundPorts.get().add(port);
//
// The first use creates the object. It is never destroyed, because threads may still use it after main().
#pragma once

#include <atomic>
#include <memory>

#include "common/ThisProcess.h"

// Recreate gives a forked child a new object. Keep gives it a copy of its parent's object. This object must not contain
// locks, because they could remain locked in the child forever.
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

    // Discards an incomplete copy in a forked child, whose parent was changing the object during the fork. The next use
    // creates a new object.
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
