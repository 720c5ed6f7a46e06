// Ends tests that would otherwise continue for ever, or would keep their port occupied: endless tests, and link tests
// (D_Port tests). A link test releases its port only when somebody reads its results. Usually the front end cancels
// such a test, because the Java object of the test contains the handle. The functions below end a test whose handle the
// front end has not received, and all tests on remote hosts when the bridge is unloaded.
#pragma once

#include "RmDiag.h"

struct StartedTest {
    HBA_NAME host, port;
    uint32_t handle;
    bool isDPort = false;  // true for a link test

    bool operator==(const StartedTest&) const = default;
};

// Cancels a test. If it is a link test, also reads its results until it has ended, for 10 seconds at most.
void cancelTestAndWait(const StartedTest& test);

// When the management library ends, it ends only the tests on this host. So the following functions keep a list of the
// tests on remote hosts. Tests on this host are ignored.

// Adds a test to the list. If the bridge is already being unloaded, also cancels the test.
void addRemoteTest(const StartedTest& test);
// Erases a test from the list if `status`, which the remote host has returned for the test, says that it has ended.
void eraseRemoteTestIfFinished(const StartedTest& test, RM_STATUS status);
// Cancels all tests of the list, and waits until they have ended. Returns after 10 seconds at the latest. Tests that
// are added later are cancelled at once.
void cancelRemoteTests();
// Ends the effect of cancelRemoteTests() on new tests. Called when the bridge is loaded again.
void allowRemoteTests();

// Exists while an endless test or a link test is being started, until the Java object of the test has the handle.
// cancelRemoteTests() also waits for this, within its 10 seconds.
class PendingTestStart {
public:
    explicit PendingTestStart(HBA_NAME port, bool isEndless = true);
    ~PendingTestStart();
    PendingTestStart(const PendingTestStart&) = delete;
    PendingTestStart& operator=(const PendingTestStart&) = delete;

private:
    const bool m_isCounted;
};
