// run: simhost --net jni-diag-levels=10.122.0.1
#include "jni/diagnostics/tests/DiagnosticsTest.h"

namespace {

class JniLevels : public DiagnosticsTest {
protected:
    JniLevels() : DiagnosticsTest("jni-diag-levels=10.122.0.2") {}
};

}  // namespace

TEST_F(JniLevels, AHostOfEachLevelRunsTheLoopbacksThatItKnows)
{
    constexpr int LOOPBACK = 2, PCI_LOOPBACK = 3;
    const HBA_NAME name = remoteWwpnOf(0xF100);
    const struct {
        std::string level;
        int kind;
        const char* code;  // in the request
    } rows[] = {{"none", LOOPBACK, "00000002"},
                {"0", PCI_LOOPBACK, "00000003"},
                {"1", LOOPBACK, "00000002"},
                {"2", LOOPBACK, "00000005"},
                {"3", PCI_LOOPBACK, "00000006"}};
    for (const auto& [level, kind, code] : rows) {
        SCOPED_TRACE("level " + level);
        agent.sendOrder("adapterctl set " + std::to_string(port(0xF100)->board) + " diagnostic-level " + level);
        agent.sendOrder("forget");
        const Java test = createObject("DiagnosticTest").set("testType", kind).set("internalLoopbackFlag", 1);
        ASSERT_EQ(callNative("JniRunDiagTest", {host, name, test.set("testCycles", 3).set("testPattern", "A5")}), 0);
        EXPECT_THAT(getRequestPayloads({0x125}), testing::ElementsAre(testing::StartsWith(code)));
        ASSERT_TRUE(waitUntil([&] { return callNative("JniGetDiagTestStatus", {host, name, test}) != 60; }));
        EXPECT_EQ((JavaList{test["diagState"], test["diagStatus"], test["complCycles"]}), (JavaList{6, 0, 3}));
    }
}
