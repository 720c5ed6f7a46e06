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

#include "common/CallResults.h"

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr std::chrono::seconds MAX_WAIT = 10s;

// Cancels a test. Returns true if the caller must then call tryReadingResultsOfLinkTest(), which releases the port of a
// cancelled link test.
static bool cancelTest(const StartedTest& test)
{
    const RM_STATUS status = RM_DiagCancelDiagnostic(test.host, test.port, test.handle);
    if (test.isLinkTest && status == RM_STATUS_OK)
        return true;
    eraseRemoteTestIfFinished(test, status);
    return false;
}

// Reads the results of a cancelled link test. This releases the port of the test. If the test is still running, the
// function returns false, and the caller must try again later.
static bool tryReadingResultsOfLinkTest(const StartedTest& test)
{
    _RM_DIAG_RESULTS_DPORT unused{};
    const RM_STATUS status = RM_DiagGetResultsDPort(test.host, test.port, test.handle, &unused);
    eraseRemoteTestIfFinished(test, status);
    return status != RM_STATUS_ERROR_TEST_RUNNING;
}

// Reads the results of the cancelled link tests until all of them have ended, or until `end`. Reads the results of each
// test at least once.
static void waitForCancelledLinkTests(std::vector<StartedTest> tests, Clock::time_point end)
{
    for (;; std::this_thread::sleep_for(250ms)) {
        std::erase_if(tests, tryReadingResultsOfLinkTest);  // erases the tests that have ended
        if (tests.empty() || Clock::now() >= end)
            return;
    }
}

void cancelTestAndWait(const StartedTest& test)
{
    const bool mustReadResults = cancelTest(test);
    if (mustReadResults)
        waitForCancelledLinkTests({test}, Clock::now() + MAX_WAIT);
}

// ---- Tests on remote hosts

namespace {

struct RemoteTests {
    std::mutex lock;
    std::vector<StartedTest> tests;
    std::condition_variable pendingStartsChanged;
    int pendingStarts = 0;     // number of PendingTestStart objects for remote hosts
    bool isUnloading = false;  // true from cancelTestsOnRemoteHosts() until allowNewTestsOnRemoteHosts()
};

RemoteTests& getTestsOnRemoteHosts()
{
    static RemoteTests& tests = *new RemoteTests;  // never destroyed, because Java threads can use it until the end
    return tests;
}

}  // namespace

// Adds a test on a remote host to the list of tests that an unload of this library cancels. If the library is already
// being unloaded, the function cancels the test itself.
void scheduleCancelOnUnloadIfRemote(const StartedTest& test)
{
    if (isOnLocalHost(test.port))
        return;
    std::unique_lock lock(getTestsOnRemoteHosts().lock);
    getTestsOnRemoteHosts().tests.push_back(test);
    const bool isUnloading = getTestsOnRemoteHosts().isUnloading;
    lock.unlock();
    // cancelTestsOnRemoteHosts() cancels only the tests that were in the list when it was called.
    if (isUnloading)
        cancelTestAndWait(test);
}

void eraseRemoteTestIfFinished(const StartedTest& test, RM_STATUS status)
{
    // `status` is the result of cancelling the test, or of reading its results.
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_NO_SUCH_TEST)
        return;
    const std::lock_guard lock(getTestsOnRemoteHosts().lock);
    std::erase(getTestsOnRemoteHosts().tests, test);
}

// Counts the start of a test on a remote host until the object is destroyed. Tests that end by themselves are not
// counted, because an unload does not have to cancel them.
PendingTestStart::PendingTestStart(HBA_NAME port, bool isEndless) : m_isCounted(isEndless && !isOnLocalHost(port))
{
    const std::lock_guard lock(getTestsOnRemoteHosts().lock);
    getTestsOnRemoteHosts().pendingStarts += m_isCounted;
}

PendingTestStart::~PendingTestStart()
{
    const std::lock_guard lock(getTestsOnRemoteHosts().lock);
    getTestsOnRemoteHosts().pendingStarts -= m_isCounted;
    getTestsOnRemoteHosts().pendingStartsChanged.notify_all();
}

// Waits until no test is being started on a remote host. Tests that are being started need not be cancelled here: while
// the library is being unloaded, scheduleCancelOnUnloadIfRemote() cancels each new test.
static void waitForPendingTestStarts(Clock::time_point end)
{
    std::unique_lock lock(getTestsOnRemoteHosts().lock);
    getTestsOnRemoteHosts().pendingStartsChanged.wait_until(lock, end,
                                                            [] { return getTestsOnRemoteHosts().pendingStarts == 0; });
}

void allowNewTestsOnRemoteHosts()
{
    const std::lock_guard lock(getTestsOnRemoteHosts().lock);
    getTestsOnRemoteHosts().isUnloading = false;
}

// Cancels tests that are running on the same host, and waits until they have ended, but not longer than until `end`.
static void cancelTestsAndWaitUntil(std::vector<StartedTest> tests, Clock::time_point end)
{
    // Cancel the link tests last, because each of them needs a second request to release its port. On a slow host, no
    // time would remain for the endless loopbacks.
    std::ranges::stable_sort(tests, {}, &StartedTest::isLinkTest);
    std::vector<StartedTest> runningLinkTests;
    for (const StartedTest& test : tests) {
        if (Clock::now() >= end)
            break;
        const bool mustReadResults = cancelTest(test);
        if (mustReadResults && !tryReadingResultsOfLinkTest(test))
            runningLinkTests.push_back(test);
    }
    waitForCancelledLinkTests(runningLinkTests, end);
}

using TestsByHost = std::map<HBA_NAME, std::vector<StartedTest>>;

// Returns the tests that are running. From now on, scheduleCancelOnUnloadIfRemote() cancels each new test.
static TestsByHost startUnloadingAndListTests()
{
    TestsByHost testsByHost;
    const std::lock_guard lock(getTestsOnRemoteHosts().lock);
    for (const StartedTest& test : getTestsOnRemoteHosts().tests)
        testsByHost[test.host].push_back(test);
    getTestsOnRemoteHosts().isUnloading = true;
    return testsByHost;
}

// Called when this library is unloaded. Cancels the tests of each host in a separate thread, because a host that does
// not reply can delay a request for minutes. After 10 seconds, the remaining threads continue in the background.
void cancelTestsOnRemoteHosts()
{
    struct Progress {
        std::mutex lock;
        std::condition_variable hostFinished;
        int pendingHosts = 0;
    };
    const TestsByHost testsByHost = startUnloadingAndListTests();
    const auto end = Clock::now() + MAX_WAIT;
    const auto progress = std::make_shared<Progress>();
    const auto runThread = [=](const std::vector<StartedTest>& tests) {
        cancelTestsAndWaitUntil(tests, end);
        const std::lock_guard lock(progress->lock);
        --progress->pendingHosts;
        progress->hostFinished.notify_all();
    };
    // This lock is held until all threads have been counted. Only then can a thread reduce `pendingHosts`.
    std::unique_lock lock(progress->lock);
    for (const auto& [host, tests] : testsByHost) {
        try {
            std::thread(runThread, tests).detach();
            ++progress->pendingHosts;
        } catch (const std::system_error&) {
            // The system cannot create more threads, so the tests of this host continue. They are still in the list. If
            // the library is loaded again, its next unload cancels them.
        }
    }
    progress->hostFinished.wait_until(lock, end, [&] { return progress->pendingHosts == 0; });
    lock.unlock();
    // `testsByHost` does not contain the tests that are still being started. Each of these tests is cancelled as soon
    // as it has started. Wait for them, too.
    waitForPendingTestStarts(end);
}
