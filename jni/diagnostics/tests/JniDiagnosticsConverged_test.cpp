// run: simhost --scenario small_host.scn --net jni-diag-converged=10.123.0.1
// Tests the natives for the event log and the cable test of converged adapters. Only the remote host has such adapters.
#include "RmDiag.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaTest.h"

namespace {

class JniConvergedDiagnostics : public LoadedJavaTest {
protected:
    Java readModules() const
    {
        const Java info = createObject("BCEventLogInfo");
        EXPECT_EQ(callNative("JniGetBCEventLogInfo", {host, FIRST_NIC, info}), RM_STATUS_OK);
        EXPECT_EQ(info.lastArguments("setBCEventLogInfo"), (JavaList{2048, 96, "Circular", 3}));
        return info.call("getFatModuleList");
    }
    // Returns the masks and the trace level of the module's first two destinations (UART and RAM), as the adapter has
    // stored them.
    std::string readDestinations(int module) const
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

// For trace levels, the adapter stores different numbers than Java: 255, 16, 32 and 64 for the levels 1, 7, 8 and 10.
TEST_F(JniConvergedDiagnostics, ReadsChangesAndRestoresEventLogSettings)
{
    const std::string defaultSettings = readDestinations(0);
    ASSERT_EQ(readModules().size(), 3);
    const Java link = readModules()[1];
    EXPECT_EQ(link.lastArguments("setBCEventLogModuleInfo"),
              (JavaList{"Link", 3, 1, 3, 7, 2, 0x5A, 10, 0, 0, 0, 0, 0, 0}));

    // Change one module. The other modules keep their settings. A module with an unknown name is refused.
    link.set("uartFunctionMask", 0x44).set("ramPortMask", 9).set("ramTraceLevel", 8);
    EXPECT_EQ(callNative("JniSetBCEventLogModuleInfo", {host, FIRST_NIC, link}), RM_STATUS_OK);
    EXPECT_EQ(readDestinations(2), "0x1 0x44 16 0x9 0x5a 32");
    EXPECT_EQ(readDestinations(0), defaultSettings);
    EXPECT_NE(callNative("JniSetBCEventLogModuleInfo", {host, FIRST_NIC, link.set("moduleName", "Other")}),
              RM_STATUS_OK);

    // Change the trace level of the RAM destination for all modules.
    EXPECT_EQ(callNative("JniSetBCEventLogTraceLevel", {host, FIRST_NIC, 1, 0, 1, 0, 0}), RM_STATUS_OK);
    EXPECT_EQ(readDestinations(2), "0x1 0x44 16 0x9 0x5a 255");
    EXPECT_EQ(readModules()[2]["ramTraceLevel"], 1);

    // Restore the default settings.
    EXPECT_EQ(callNative("JniSetBCEventLogDefault", {host, FIRST_NIC}), RM_STATUS_OK);
    EXPECT_EQ(readDestinations(2), defaultSettings);
}

TEST_F(JniConvergedDiagnostics, CableTestUsesConfiguredVelocity)
{
    const Java test = createObject("DiagnosticTest").set("testType", RM_DIAG_TEST_TDR);
    EXPECT_NE(callNative("JniRunDiagTest", {host, ROCE_NIC, test}), RM_STATUS_OK)
        << "this port has no copper cable to test";
    // Set the velocity, as a percentage. More than 100 is refused.
    ASSERT_EQ(callNative("JniDiagSetNvp", {host, SRIOV_NIC, createObject("GenericInt").set("value", 72)}),
              RM_STATUS_OK);
    EXPECT_NE(callNative("JniDiagSetNvp", {host, SRIOV_NIC, createObject("GenericInt").set("value", 101)}),
              RM_STATUS_OK);

    // The test reports the state, then results and lengths of the four wire pairs.
    ASSERT_EQ(callNative("JniRunDiagTest", {host, SRIOV_NIC, test}), RM_STATUS_OK);
    ASSERT_EQ(callNative("JniGetDiagTestStatus", {host, SRIOV_NIC, test}), RM_STATUS_OK);
    EXPECT_EQ(test.lastArguments("setTDRStatus"), (JavaList{RM_DIAG_STATE_COMPLETE, 1, 2, 3, 4, 41, 42, 17, 43}));
    EXPECT_EQ(agent.query("property Bandcore3/PortDiscoveryAndConfiguration4/BaseT10G/NVPUsed"), "72");
}
