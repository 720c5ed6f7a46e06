#include "rmapi/diag/dumps/AwaitedDump.h"

#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "rmapi/adapters/commands/Guards.h"

namespace {

struct Dumps {
    std::mutex mutex;
    std::condition_variable ended;
    int count = 0;
    bool isEnding = false;
    std::atomic<pid_t> process = 0;  // a child does not wait for those of its parent
};

Dumps& underWay()
{
    static Dumps& dumps = *new Dumps;  // other threads go on during exit
    return dumps;
}

void await(bool isEnding)
{
    Dumps& dumps = underWay();
    if (dumps.process != getpid())
        return;
    std::unique_lock lock(dumps.mutex);
    dumps.isEnding |= isEnding;
    dumps.ended.wait(lock, [&] { return dumps.count == 0; });
}

}  // namespace

AwaitedDump::AwaitedDump() : m_blockedBefore(blockEndingSignals())
{
    // Registered this late, it runs before what a dump needs is taken down.
    [[maybe_unused]] static const int waitsAtExit = atexit([] { await(true); });
    Dumps& dumps = underWay();
    const std::lock_guard lock(dumps.mutex);
    if (dumps.process.exchange(getpid()) != getpid())
        dumps.count = 0;
    ++dumps.count;
    m_mayBegin = !dumps.isEnding;
}

AwaitedDump::~AwaitedDump()
{
    Dumps& dumps = underWay();
    {
        const std::lock_guard lock(dumps.mutex);
        --dumps.count;
    }
    dumps.ended.notify_all();
    pthread_sigmask(SIG_SETMASK, &m_blockedBefore, nullptr);
}

void AwaitedDump::awaitAll()
{
    await(false);
}
