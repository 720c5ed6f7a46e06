// Ends two kinds of tests that do not end by themselves:
// - Endless tests continue until they are cancelled.
// - Link tests (D_Port tests) release their port only when their results are read.
//
// Usually the front end does this with the handle of the test. The functions below end a test whose handle could not be
// stored in its Java object. They also end the tests on remote hosts when this library is unloaded. On this host, the
// management library does this itself.
#pragma once

#include "RmDiag.h"

struct StartedTest {
    HBA_NAME host, port;
    uint32_t handle;
    bool isLinkTest = false;  // false for a loopback or any other test

    bool operator==(const StartedTest&) const = default;
};

// Cancels a test. If it is a link test, the function then reads its results until the test has ended, but not longer
// than 10 seconds.
void cancelTestAndWait(const StartedTest& test);

// ---- The list of tests that run on remote hosts

// Adds a test to the list. Does nothing for a test on this host. If this library is already being unloaded, the
// function also cancels the test.
void scheduleCancelOnUnloadIfRemote(const StartedTest& test);
// Erases a test from the list if `status` says that the test has ended. `status` is the result of cancelling the test,
// or of reading its results.
void eraseRemoteTestIfFinished(const StartedTest& test, RM_STATUS status);
// Cancels all tests in the list, and waits until they have ended, but not longer than 10 seconds. From now on, each
// test that is added to the list is cancelled at once.
void cancelTestsOnRemoteHosts();
// Allows new tests again after cancelTestsOnRemoteHosts(). Called when this library is loaded.
void allowNewTestsOnRemoteHosts();

// Must exist while an endless test or a link test is started, until the handle is stored in the Java object.
// cancelTestsOnRemoteHosts() waits until no such object exists.
class PendingTestStart {
public:
    explicit PendingTestStart(HBA_NAME port, bool isEndless = true);
    ~PendingTestStart();
    PendingTestStart(const PendingTestStart&) = delete;
    PendingTestStart& operator=(const PendingTestStart&) = delete;

private:
    const bool m_isCounted;
};
