// run: simhost --net jni-diag-exceptions=10.121.0.1 --speed 20
#include "jni/diagnostics/tests/ChangesTest.h"

namespace {

class JniDiagnosticExceptions : public ChangesTest {
protected:
    JniDiagnosticExceptions() : ChangesTest("jni-diag-exceptions=10.121.0.2") {}
};

}  // namespace

TEST_F(JniDiagnosticExceptions, SendsNoRequestAfterJavaException)
{
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        acceptRequest(native);
        const auto check = [&](const std::string& failedCall, const Java& result) {
            EXPECT_EQ(result, failedCall == "ArrayList.get" ? BRIDGE_NO_OBJECT : BRIDGE_EXCEPTION) << failedCall;
            // The handle of a test is only stored after the request that has started the test.
            EXPECT_EQ(getRequestPayloads({native.opcode}).size(), failedCall.ends_with("setTestHandle") ? 1u : 0u)
                << failedCall;
            agent.sendOrder("forget");
        };
        EXPECT_EQ(runWithEachCallFailing([&] { return callChangingNative(native); }, check), RM_STATUS_OK);
        EXPECT_EQ(getRequestPayloads({native.opcode}).size(), 1u);
    }
}
