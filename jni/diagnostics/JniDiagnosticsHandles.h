// Tests that go on until the holder of their handle ends them: endless ones, and D_Port tests, which give their port
// back only to who asks for their results. That is the front end, whose object has the handle.
#pragma once

#include "RmDiag.h"

struct StartedTest {
    HBA_NAME host, port;
    uint32_t handle;
    bool isOfLink = false;  // D_Port

    bool operator==(const StartedTest&) const = default;
};

void endTest(const StartedTest& test);  // cancels it, and asks a D_Port test for its results

// The library's end takes care of tests on this host alone. So those on others are remembered, until an answer of their
// host says that they are over, or the bridge is unloaded.
void rememberTest(const StartedTest& test);  // ends it once an unload has begun
void forgetIfOver(const StartedTest& test, RM_STATUS answer);
void endRememberedTests();  // returns after 10 seconds at the latest, and begins with no further one then
void allowTests();          // the bridge is loaded anew

// Lives from before the start of such a test until its holder has the handle. The unload waits for that, too, within
// its time.
class TestStart {
public:
    explicit TestStart(HBA_NAME port, bool isEndless = true);
    ~TestStart();
    TestStart(const TestStart&) = delete;
    TestStart& operator=(const TestStart&) = delete;

private:
    const bool m_isAwaited;
};
