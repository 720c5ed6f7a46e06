// The fixtures of tests that call natives. Their files begin with "// run: simhost"; Java.h tells what they can do.
//
//     TEST_F(LoadedJavaTest, BeaconIsOff)
//     {
//         const Java state = make("GenericInt");
//         EXPECT_EQ(native("JniGetBeaconState", {HERE, nameOf(port(0xE200)), state}), 0);
//         EXPECT_EQ(state["value"], 2);
//         ...
//
// A test fails when the VM has found fault with the way in which a native uses JNI.
#pragma once

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Java.h"

class JavaTest : public AdapterTest, protected sim::FrontEnd {
protected:
    static constexpr HBA_NAME LOCAL_HOST{};

    ~JavaTest() override { EXPECT_EQ(takeJniWarnings(), ""); }
};

// Between JniLoadRmApi and JniUnloadRmApi, so that the test can make RM_* calls too. What the library is to find at its
// start is prepared in the constructor of a fixture that derives from this one.
class LoadedJavaTest : public JavaTest {
protected:
    void SetUp() override
    {
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        sim::resetCallCounts();
    }
    void TearDown() override { callNative("JniUnloadRmApi"); }
};
