// An object that a process has one of:
//
//     static ProcessWide<FoundPorts, InChild::BeginsAnew> gFoundPorts;
//     gFoundPorts.get().add(port);
//
// It is made at first use and never destroyed, since threads may outlive main.
#pragma once

#include <atomic>
#include <memory>

#include "common/ThisProcess.h"

// What a forked child finds. An object that is kept has its locks as the fork met them: a thread that the child does
// not have may hold one for good.
enum class AfterFork { Recreate, Keep };

template <typename T, AfterFork afterFork>
class ProcessWide {
public:
    T& get()
    {
        Instance* last = m_last.load(std::memory_order_acquire);
        if (isPresent(last))
            return last->object;
        auto made = std::make_unique<Instance>();  // two threads may both make one: the first stays
        made->previous = last;
        return m_last.compare_exchange_strong(last, made.get()) ? made.release()->object : last->object;
    }

    // Null where there is none yet: a fork handler makes nothing.
    T* find()
    {
        Instance* last = m_last.load(std::memory_order_acquire);
        return isPresent(last) ? &last->object : nullptr;
    }

    // For a child that was forked while one that is kept was half made: its next use makes another one.
    void abandon() requires(afterFork == AfterFork::Keep)
    {
        if (Instance* last = m_last)
            last->isAbandoned = true;
    }

private:
    struct Instance {
        T object;
        const unsigned process = thisProcess();
        std::atomic<bool> isAbandoned = false;
        Instance* previous = nullptr;  // stays as it is; for searches for leaks, which a child may make at its exit
    };

    static bool isPresent(const Instance* made)
    {
        return made && !made->isAbandoned && (afterFork == AfterFork::Keep || made->process == thisProcess());
    }

    std::atomic<Instance*> m_last{nullptr};
};
