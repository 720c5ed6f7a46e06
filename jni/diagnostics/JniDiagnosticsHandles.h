// Tests that go on until the holder of their handle ends them: endless ones, and D_Port tests, which give their port
// back only to who asks for their results. That is the front end, whose object has the handle.
#pragma once

#include "RmDiag.h"

struct StartedTest {
    HBA_NAME host, port;
    uint32_t handle;
    bool isDPort = false;  // D_Port

    bool operator==(const StartedTest&) const = default;
};

void cancelTestAndWait(const StartedTest& test);  // cancels it, and asks a D_Port test for its results

// The library's end takes care of tests on this host alone. So those on others are remembered, until an answer of their
// host says that they are over, or the bridge is unloaded.
void addRemoteTest(const StartedTest& test);  // ends it once an unload has begun
void eraseRemoteTestIfOver(const StartedTest& test, RM_STATUS answer);
void cancelRemoteTests();  // returns after 10 seconds at the latest, and begins with no further one then
void allowRemoteTests();          // the bridge is loaded anew

// Lives from before the start of such a test until its holder has the handle. The unload waits for that, too, within
// its time.
class PendingTestStart {
public:
    explicit PendingTestStart(HBA_NAME port, bool isEndless = true);
    ~PendingTestStart();
    PendingTestStart(const PendingTestStart&) = delete;
    PendingTestStart& operator=(const PendingTestStart&) = delete;

private:
    const bool m_isCounted;
};
