// The fixtures of tests that call natives. The test file begins with "// CTest runs this file on a simulated host."
// Java.h describes the functions that tests can use.
//
//     TEST_F(LoadedJavaTest, BeaconIsOffAtTheStart)
//     {
//         const Java state = createObject("GenericInt");
//         EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), state}), 0);
//         EXPECT_EQ(state["value"], RM_BEACON_OFF);
//         ...
//
// A test fails if the VM has found a wrong use of JNI in a native.
#pragma once

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Java.h"

class JavaTest : public AdapterTest, protected sim::FrontEnd {
protected:
    static constexpr HBA_NAME LOCAL_HOST{};

    ~JavaTest() override { EXPECT_EQ(takeJniWarnings(), ""); }
};

// Loads the library with JniLoadRmApi before each test, and unloads it afterwards. So the test can also call functions
// of the management API. If a test must prepare the host before the library starts, derive a fixture from this class,
// and prepare the host in its constructor.
class LoadedJavaTest : public JavaTest {
protected:
    void SetUp() override
    {
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        sim::resetCallCounts();
    }
    void TearDown() override { callNative("JniUnloadRmApi"); }
};
