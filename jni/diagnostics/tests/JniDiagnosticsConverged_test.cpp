// CTest runs this file on a simulated host: --scenario small_host.scn --net jni-diag-converged=10.123.0.1
// docs/testing.md explains these options.
//
// Tests the natives for the event log and the cable test of converged adapters.
#include "RmDiag.h"
#include "simulation/testing/ConvergedTest.h"
#include "simulation/testing/JavaTest.h"

namespace {

class JniConvergedDiagnostics : public LoadedJavaTest {
protected:
    // Numbers of two of the three modules of the firmware. The settings of a module are stored in properties of the
    // adapter, whose names contain this number: "ExtFATModule0" for the kernel.
    enum Module { KERNEL = 0, LINK = 2 };

    // Returns the settings of all three modules as Java objects. Also checks the settings of the whole log.
    Java readModules() const
    {
        constexpr int MAX_ENTRIES = 2048, ENTRY_SIZE = 96, UART_AND_RAM = 3;
        const Java info = createObject("BCEventLogInfo");
        EXPECT_EQ(callNative("JniGetBCEventLogInfo", {host, FIRST_NIC, info}), RM_STATUS_OK);
        EXPECT_EQ(info.lastArguments("setBCEventLogInfo"),
                  (JavaList{MAX_ENTRIES, ENTRY_SIZE, "Circular", UART_AND_RAM}));
        return info.call("getFatModuleList");
    }

    // Returns which ports and PCI functions write events to UART and RAM, and the trace levels. The adapter stores a
    // trace level as another number than Java, for example 32 for level 8.
    std::string readStoredSettings(Module module) const
    {
        const std::string path = "property Bandcore1/ExtFATData/ExtFATModule" + std::to_string(module);
        const auto readDestination = [&](const std::string& mode) {
            return "ports " + agent.query(path + mode + "/PortMask") + ", functions " +
                   agent.query(path + mode + "/PCIFunctionMask") + ", level " +
                   agent.query(path + mode + "/TraceLevel");
        };
        return "UART: " + readDestination("/ExtFATMode0") + "; RAM: " + readDestination("/ExtFATMode1");
    }

    const sim::TestAgent& agent = resetConvergedAgent("jni-diag-converged=10.123.0.2");
    const HBA_NAME host = agent.host();
};

}  // namespace

TEST_F(JniConvergedDiagnostics, EventLogSettingsCanBeReadChangedAndRestored)
{
    // At first, the module "Link" has its own settings (see simulation/scenarios/converged_service.tree). The module of
    // the kernel has the default settings.
    const std::string defaultSettings = readStoredSettings(KERNEL);
    ASSERT_EQ(readModules().size(), 3);
    const Java link = readModules()[1];
    EXPECT_EQ(link.lastArguments("setBCEventLogModuleInfo"),
              (JavaList{"Link", 3,    // name; bits of the supported destinations
                        1, 3, 7,      // UART: masks of ports and functions, trace level
                        2, 0x5A, 10,  // RAM
                        0, 0, 0,      // NVRAM, which the adapter does not have
                        0, 0, 0}));   // TFTP, which the adapter does not have

    // Change three values of the module "Link". Its other values and all other modules keep their settings. The adapter
    // stores the levels 7 and 8 as 16 and 32.
    link.set("uartFunctionMask", 0x44).set("ramPortMask", 9).set("ramTraceLevel", 8);
    EXPECT_EQ(callNative("JniSetBCEventLogModuleInfo", {host, FIRST_NIC, link}), RM_STATUS_OK);
    EXPECT_EQ(readStoredSettings(LINK),
              "UART: ports 0x1, functions 0x44, level 16; RAM: ports 0x9, functions 0x5a, level 32");
    EXPECT_EQ(readStoredSettings(KERNEL), defaultSettings);
    EXPECT_NE(callNative("JniSetBCEventLogModuleInfo", {host, FIRST_NIC, link.set("moduleName", "Other")}),
              RM_STATUS_OK)
        << "the adapter has no module with this name";

    // Set the trace level 1, which the adapter stores as 255, for the RAM destination of all modules.
    constexpr int LEVEL = 1, UART = 0, RAM = 1, NVRAM = 0, TFTP = 0;  // 1 selects a destination
    EXPECT_EQ(callNative("JniSetBCEventLogTraceLevel", {host, FIRST_NIC, LEVEL, UART, RAM, NVRAM, TFTP}), RM_STATUS_OK);
    EXPECT_EQ(readStoredSettings(LINK),
              "UART: ports 0x1, functions 0x44, level 16; RAM: ports 0x9, functions 0x5a, level 255");
    EXPECT_EQ(readModules()[2]["ramTraceLevel"], LEVEL) << "Java must not receive the stored number, 255";

    EXPECT_EQ(callNative("JniSetBCEventLogDefault", {host, FIRST_NIC}), RM_STATUS_OK);
    EXPECT_EQ(readStoredSettings(LINK), defaultSettings);
}

TEST_F(JniConvergedDiagnostics, CableTestUsesConfiguredVelocity)
{
    // The cable test measures lengths. For this, it needs the velocity of signals in the cable, as a percentage of the
    // velocity of light.
    const Java test = createObject("DiagnosticTest").set("testType", RM_DIAG_TEST_TDR);
    EXPECT_NE(callNative("JniRunDiagTest", {host, ROCE_NIC, test}), RM_STATUS_OK)
        << "this port has no copper cable to test";

    // Set the velocity. The second value is refused, because it is more than 100 %.
    constexpr int VELOCITY = 72, INVALID_VELOCITY = 101;
    const auto setVelocity = [&](int percentage) {
        return callNative("JniDiagSetNvp", {host, SRIOV_NIC, createObject("GenericInt").set("value", percentage)});
    };
    ASSERT_EQ(setVelocity(VELOCITY), RM_STATUS_OK);
    EXPECT_NE(setVelocity(INVALID_VELOCITY), RM_STATUS_OK);

    // The test uses the velocity. Java receives the state of the test, the results of the four wire pairs, and then
    // their lengths. The simulated cable has these results and lengths.
    ASSERT_EQ(callNative("JniRunDiagTest", {host, SRIOV_NIC, test}), RM_STATUS_OK);
    ASSERT_EQ(callNative("JniGetDiagTestStatus", {host, SRIOV_NIC, test}), RM_STATUS_OK);
    EXPECT_EQ(test.lastArguments("setTDRStatus"), (JavaList{RM_DIAG_STATE_COMPLETE, 1, 2, 3, 4, 41, 42, 17, 43}));
    EXPECT_EQ(agent.query("property Bandcore3/PortDiscoveryAndConfiguration4/BaseT10G/NVPUsed"),
              std::to_string(VELOCITY));
}
