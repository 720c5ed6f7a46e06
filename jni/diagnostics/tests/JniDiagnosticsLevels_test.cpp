// run: simhost --net jni-diag-levels=10.122.0.1
#include "jni/diagnostics/tests/DiagnosticsTest.h"

namespace {

class JniLevels : public DiagnosticsTest {
protected:
    JniLevels() : DiagnosticsTest("jni-diag-levels=10.122.0.2") {}
};

}  // namespace

TEST_F(JniLevels, RunsLoopbacksAtEachDiagnosticLevel)
{
    constexpr int START_TEST = 0x125;
    constexpr int LOOPBACK = RM_DIAG_TEST_LOOPBACK, PCI_LOOPBACK = RM_DIAG_TEST_PCI_LOOPBACK;
    const HBA_NAME name = getRemoteWwpn(0xF100);
    const struct {
        std::string level;
        int kind;
        const char* testCode;  // how the request names the test; it depends on the level
    } rows[] = {{"none", LOOPBACK, "00000002"},
                {"0", PCI_LOOPBACK, "00000003"},
                {"1", LOOPBACK, "00000002"},
                {"2", LOOPBACK, "00000005"},
                {"3", PCI_LOOPBACK, "00000006"}};
    for (const auto& [level, kind, testCode] : rows) {
        SCOPED_TRACE("level " + level);
        agent.sendOrder("adapterctl set " + std::to_string(port(0xF100)->board) + " diagnostic-level " + level);
        agent.sendOrder("forget");
        const Java test = createObject("DiagnosticTest").set("testType", kind).set("internalLoopbackFlag", 1);
        ASSERT_EQ(callNative("JniRunDiagTest", {host, name, test.set("testCycles", 3).set("testPattern", "A5")}),
                  RM_STATUS_OK);
        EXPECT_THAT(getRequestPayloads({START_TEST}), testing::ElementsAre(testing::StartsWith(testCode)));
        ASSERT_TRUE(waitUntil([&] {
            return callNative("JniGetDiagTestStatus", {host, name, test}) != RM_STATUS_ERROR_TEST_RUNNING;
        }));
        EXPECT_EQ((JavaList{test["diagState"], test["diagStatus"], test["complCycles"]}),
                  (JavaList{RM_DIAG_STATE_COMPLETE, RM_DIAG_STATUS_OK, 3}));
    }
}
