// run: simhost --scenario small_host.scn --net jni-diag-converged=10.123.0.1
// The event log and the cable test of converged adapters, which another host has.
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaTest.h"

namespace {

class JniConvergedDiagnostics : public LoadedJavaTest {
protected:
    Java modules() const
    {
        const Java info = createObject("BCEventLogInfo");
        EXPECT_EQ(callNative("JniGetBCEventLogInfo", {host, FIRST_NIC, info}), 0);
        EXPECT_EQ(info.lastArguments("setBCEventLogInfo"), (JavaList{2048, 96, "Circular", 3}));
        return info.call("getFatModuleList");
    }
    // Masks and level of the first two destinations, as the adapter has them.
    std::string held(int module) const
    {
        std::string text;
        for (const char* destination : {"/ExtFATMode0/", "/ExtFATMode1/"})
            for (const char* property : {"PortMask", "PCIFunctionMask", "TraceLevel"})
                text += " " + agent.query("property Bandcore1/ExtFATData/ExtFATModule" + std::to_string(module) +
                                          destination + property);
        return text.substr(1);
    }

    const sim::TestAgent& agent = resetConvergedAgent("jni-diag-converged=10.123.0.2");
    const HBA_NAME host = agent.host();
};

}  // namespace

// The levels 1, 7, 8 and 10 are the adapter's 255, 16, 32 and 64.
TEST_F(JniConvergedDiagnostics, TheEventLogIsReadChangedAndRestored)
{
    const std::string delivered = held(0);
    ASSERT_EQ(modules().size(), 3);
    const Java link = modules()[1];
    EXPECT_EQ(link.lastArguments("setBCEventLogModuleInfo"),
              (JavaList{"Link", 3, 1, 3, 7, 2, 0x5A, 10, 0, 0, 0, 0, 0, 0}));

    link.set("uartFunctionMask", 0x44).set("ramPortMask", 9).set("ramTraceLevel", 8);
    EXPECT_EQ(callNative("JniSetBCEventLogModuleInfo", {host, FIRST_NIC, link}), 0);
    EXPECT_EQ(held(2), "0x1 0x44 16 0x9 0x5a 32");
    EXPECT_EQ(held(0), delivered);
    EXPECT_NE(callNative("JniSetBCEventLogModuleInfo", {host, FIRST_NIC, link.set("moduleName", "Other")}), 0);

    EXPECT_EQ(callNative("JniSetBCEventLogTraceLevel", {host, FIRST_NIC, 1, 0, 1, 0, 0}), 0);
    EXPECT_EQ(held(2), "0x1 0x44 16 0x9 0x5a 255");
    EXPECT_EQ(modules()[2]["ramTraceLevel"], 1);

    EXPECT_EQ(callNative("JniSetBCEventLogDefault", {host, FIRST_NIC}), 0);
    EXPECT_EQ(held(2), delivered);
}

TEST_F(JniConvergedDiagnostics, ACableIsTestedWithTheVelocityThatWasSet)
{
    const Java test = createObject("DiagnosticTest").set("testType", 13);
    EXPECT_NE(callNative("JniRunDiagTest", {host, ROCE_NIC, test}), 0) << "its port has no such cable";
    ASSERT_EQ(callNative("JniDiagSetNvp", {host, SRIOV_NIC, createObject("GenericInt").set("value", 72)}), 0);
    EXPECT_NE(callNative("JniDiagSetNvp", {host, SRIOV_NIC, createObject("GenericInt").set("value", 101)}), 0);

    ASSERT_EQ(callNative("JniRunDiagTest", {host, SRIOV_NIC, test}), 0);
    ASSERT_EQ(callNative("JniGetDiagTestStatus", {host, SRIOV_NIC, test}), 0);
    EXPECT_EQ(test.lastArguments("setTDRStatus"), (JavaList{6, 1, 2, 3, 4, 41, 42, 17, 43}));
    EXPECT_EQ(agent.query("property Bandcore3/PortDiscoveryAndConfiguration4/BaseT10G/NVPUsed"), "72");
}
