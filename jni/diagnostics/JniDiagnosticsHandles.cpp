#include "jni/diagnostics/JniDiagnosticsHandles.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "common/CallAnswers.h"

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr std::chrono::seconds PATIENCE = 10s;

// True when its end is still to be waited for.
static bool cancelTest(const StartedTest& test)
{
    const RM_STATUS status = RM_DiagCancelDiagnostic(test.host, test.port, test.handle);
    if (test.isDPort && status == RM_STATUS_OK)
        return true;
    eraseRemoteTestIfOver(test, status);
    return false;
}

// Reads the results of a cancelled link test, which releases its port. Returns false if the test is still running.
static bool finishLinkTest(const StartedTest& test)
{
    _RM_DIAG_RESULTS_DPORT unused{};
    const RM_STATUS status = RM_DiagGetResultsDPort(test.host, test.port, test.handle, &unused);
    eraseRemoteTestIfOver(test, status);
    return status != RM_STATUS_ERROR_TEST_RUNNING;
}

// Waits until the cancelled link tests have ended. Reads the results of each test at least once.
static void awaitEnds(std::vector<StartedTest> tests, Clock::time_point end)
{
    for (;; std::this_thread::sleep_for(250ms)) {
        std::erase_if(tests, finishLinkTest);
        if (tests.empty() || Clock::now() >= end)
            return;
    }
}

void cancelTestAndWait(const StartedTest& test)
{
    if (cancelTest(test))
        awaitEnds({test}, Clock::now() + PATIENCE);
}

// ---- On other hosts

namespace {

struct RememberedTests {
    std::mutex lock;
    std::vector<StartedTest> tests;
    std::condition_variable startsChanged;
    int starts = 0;  // under way
    bool areEnding = false;
};

RememberedTests& remembered()
{
    static RememberedTests& tests = *new RememberedTests;  // Java threads outlive the library's exit
    return tests;
}

}  // namespace

void addRemoteTest(const StartedTest& test)
{
    if (isOnLocalHost(test.port))
        return;
    std::unique_lock lock(remembered().lock);
    remembered().tests.push_back(test);
    const bool isEnding = remembered().areEnding;
    lock.unlock();
    if (isEnding)
        cancelTestAndWait(test);
}

void eraseRemoteTestIfOver(const StartedTest& test, RM_STATUS answer)
{
    if (answer != RM_STATUS_OK && answer != RM_STATUS_ERROR_NO_SUCH_TEST)
        return;
    const std::lock_guard lock(remembered().lock);
    std::erase(remembered().tests, test);
}

PendingTestStart::PendingTestStart(HBA_NAME port, bool isEndless) : m_isCounted(isEndless && !isOnLocalHost(port))
{
    const std::lock_guard lock(remembered().lock);
    remembered().starts += m_isCounted;
}

PendingTestStart::~PendingTestStart()
{
    const std::lock_guard lock(remembered().lock);
    remembered().starts -= m_isCounted;
    remembered().startsChanged.notify_all();
}

// Each ends its test itself, on its own thread.
static void awaitStarts(Clock::time_point end)
{
    std::unique_lock lock(remembered().lock);
    remembered().startsChanged.wait_until(lock, end, [] { return remembered().starts == 0; });
}

void allowRemoteTests()
{
    const std::lock_guard lock(remembered().lock);
    remembered().areEnding = false;
}

// A request to a host that has fallen silent may take minutes. When the time is over, it is left to its thread.
void cancelRemoteTests()
{
    struct Hosts {
        std::mutex lock;
        std::condition_variable done;
        int count = 0;
    };
    std::map<HBA_NAME, std::vector<StartedTest>> testsOf;
    {
        const std::lock_guard lock(remembered().lock);
        for (const StartedTest& test : remembered().tests)
            testsOf[test.host].push_back(test);
        remembered().areEnding = true;
    }
    const auto end = Clock::now() + PATIENCE;
    const auto hosts = std::make_shared<Hosts>();
    const auto endAll = [=](std::vector<StartedTest> tests) {
        // A slow host may not handle all tests in time. So link tests come last, because each needs a second request
        // before its port is released, and that request does not wait until the other tests are cancelled.
        std::ranges::stable_sort(tests, {}, &StartedTest::isDPort);
        std::vector<StartedTest> cancelledLinkTests;
        for (const StartedTest& test : tests) {
            if (Clock::now() >= end)
                break;
            if (cancelTest(test) && !finishLinkTest(test))
                cancelledLinkTests.push_back(test);
        }
        awaitEnds(cancelledLinkTests, end);
        const std::lock_guard lock(hosts->lock);
        --hosts->count;
        hosts->done.notify_all();
    };
    std::unique_lock lock(hosts->lock);
    for (const auto& [host, tests] : testsOf) {
        try {
            std::thread(endAll, tests).detach();
            ++hosts->count;
        } catch (const std::system_error&) {  // the system has no more threads; a later unload makes up for it
        }
    }
    hosts->done.wait_until(lock, end, [&] { return hosts->count == 0; });
    lock.unlock();
    awaitStarts(end);
}
