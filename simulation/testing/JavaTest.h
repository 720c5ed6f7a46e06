// The fixtures of tests that call natives (the native methods of the Java class RmApiJni). Java.h describes the
// functions that tests can use. A test file that uses these fixtures must begin with the first comment below. CMake
// reads this comment, so that the tests run on a simulated host.
//
//     // CTest runs this file on a simulated host.
//
//     TEST_F(LoadedJavaTest, BeaconIsOffAtTheStart)
//     {
//         const Java state = createObject("GenericInt");
//         EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), state}), 0);
//         EXPECT_EQ(state["value"], RM_BEACON_OFF);
//         ...
//
// A test fails if the Java VM has found a wrong use of JNI in a native method.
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
