// CTest runs this file on a simulated host: --net jni-diag-levels=10.122.0.1
// The network "jni-diag-levels" connects this host with the remote host of the tests (see docs/testing.md).
#include "jni/diagnostics/tests/DiagnosticsTest.h"

namespace {

class JniLevels : public DiagnosticsTest {
protected:
    JniLevels() : DiagnosticsTest("jni-diag-levels=10.122.0.2") {}
};

}  // namespace

TEST_F(JniLevels, RunsLoopbacksAtEachDiagnosticLevel)
{
    // From diagnostic level 2 on, requests contain a test pattern, and have other codes: 5 instead of 2 for a loopback,
    // and 6 instead of 3 for a PCI loopback.
    constexpr int LOOPBACK = RM_DIAG_TEST_LOOPBACK, PCI_LOOPBACK = RM_DIAG_TEST_PCI_LOOPBACK;
    const HBA_NAME name = getRemoteWwpn(PELLIX);
    const struct {
        std::string level;  // "none" means that the port does not report its level
        int testType;
        uint32_t expectedCode;  // the first number of the request, which says which test the port runs
    } rows[] = {
        {"none", LOOPBACK, 2}, {"0", PCI_LOOPBACK, 3}, {"1", LOOPBACK, 2}, {"2", LOOPBACK, 5}, {"3", PCI_LOOPBACK, 6}};
    for (const auto& row : rows) {
        SCOPED_TRACE("level " + row.level);
        agent.sendOrder("adapterctl set " + std::to_string(port(PELLIX)->board) + " diagnostic-level " + row.level);
        forgetReceivedRequests();

        // The native must start the test with the request that belongs to the diagnostic level.
        const Java test = createObject("DiagnosticTest")
                              .set("testType", row.testType)
                              .set("internalLoopbackFlag", 1)
                              .set("testCycles", 3)
                              .set("testPattern", "A5");
        ASSERT_EQ(callNative("JniRunDiagTest", {host, name, test}), RM_STATUS_OK);
        EXPECT_THAT(getRequestPayloads({opcodes::START_TEST}),
                    testing::ElementsAre(testing::StartsWith(formatWords({row.expectedCode}))));

        // The test completes its three cycles without an error.
        ASSERT_TRUE(waitUntil([&] {
            return callNative("JniGetDiagTestStatus", {host, name, test}) != RM_STATUS_ERROR_TEST_RUNNING;
        })) << "the test must end";
        EXPECT_EQ(test["diagState"], RM_DIAG_STATE_COMPLETE);
        EXPECT_EQ(test["diagStatus"], RM_DIAG_STATUS_OK);
        EXPECT_EQ(test["complCycles"], 3);
    }
}
