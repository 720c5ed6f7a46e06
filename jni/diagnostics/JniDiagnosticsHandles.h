// Ends two kinds of tests that do not end by themselves:
// - Endless tests continue until they are cancelled.
// - Link tests (D_Port tests) release their port only when their results are read.
//
// Usually the front end ends these tests. To end a test, the front end needs its handle, which is stored in the Java
// object of the test. The functions below end a test whose handle could not be stored. When this library is unloaded,
// they also end all tests of these two kinds on remote hosts. They need not do this for tests on this host, because the
// management library cancels these tests itself when it ends.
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
void cancelTestOnUnloadIfRemote(const StartedTest& test);
// Erases a test from the list if `status` says that the test has ended. Then an unload of this library need not cancel
// the test. `status` is what the remote host has returned when the test was cancelled, or when its results were read.
void eraseRemoteTestIfFinished(const StartedTest& test, RM_STATUS status);
// Cancels all tests in the list, and waits until they have ended, but not longer than 10 seconds. From now on, each
// test that is added to the list is cancelled at once.
void cancelTestsOnRemoteHosts();
// Allows new tests again after cancelTestsOnRemoteHosts(). Called when this library is loaded.
void allowNewTestsOnRemoteHosts();

// Create an object of this class before you start an endless test or a link test. Destroy it after the handle of the
// test has been stored in its Java object. cancelTestsOnRemoteHosts() also waits until no such object exists.
class PendingTestStart {
public:
    explicit PendingTestStart(HBA_NAME port, bool isEndless = true);
    ~PendingTestStart();
    PendingTestStart(const PendingTestStart&) = delete;
    PendingTestStart& operator=(const PendingTestStart&) = delete;

private:
    const bool m_isCounted;
};
