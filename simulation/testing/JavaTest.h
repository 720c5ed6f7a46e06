// The fixtures of tests that call natives. Java.h describes the functions that tests can use. A test file must begin
// with the first comment below, which CMake reads:
//
//     // CTest runs this file on a simulated host.
//
//     TEST_F(LoadedJavaTest, BeaconIsOffAtTheStart)
//     {
//         const Java state = createObject("GenericInt");
//         EXPECT_EQ(callNative("JniGetBeaconState", {LOCAL_HOST, wwpnOf(port(DIREZOV_G5)), state}), 0);
//         EXPECT_EQ(state["value"], RM_BEACON_OFF);
//     }
#pragma once

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Java.h"

class JavaTest : public AdapterTest, protected sim::FrontEnd {
protected:
    static constexpr HBA_NAME LOCAL_HOST{};

    ~JavaTest() override { EXPECT_EQ(takeJniWarnings(), ""); }
};

// Loads the library before each test, so that the test can also call functions of the management API. To prepare the
// host before the library starts, derive a fixture from this class, and use its constructor.
class LoadedJavaTest : public JavaTest {
protected:
    void SetUp() override
    {
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        sim::resetCallCounts();
    }
    void TearDown() override { callNative("JniUnloadRmApi"); }
};
