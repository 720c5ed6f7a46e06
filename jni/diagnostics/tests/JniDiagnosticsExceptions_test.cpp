// CTest runs this file on a simulated host: --net jni-diag-exceptions=10.121.0.1 --clock-speed 20
// docs/testing.md explains these options.
#include "jni/diagnostics/tests/ChangesTest.h"

namespace {

class JniDiagnosticExceptions : public ChangesTest {
protected:
    JniDiagnosticExceptions() : ChangesTest("jni-diag-exceptions=10.121.0.2") {}
};

}  // namespace

TEST_F(JniDiagnosticExceptions, SendsNoRequestAfterJavaException)
{
    // Natives read their settings from Java objects. If Java throws an exception while a native reads them, the native
    // must fail before it changes anything.
    for (const NativeCall& native : listChangingNatives()) {
        SCOPED_TRACE(native.name);
        acceptRequest(native);
        const auto expectFailureBeforeRequest = [&](const std::string& failedCall, const Java& result) {
            SCOPED_TRACE("Java throws an exception in " + failedCall);
            // Only JniGetDumpFiles() reads a list. It returns a different code if an element cannot be read.
            EXPECT_EQ(result, failedCall == "ArrayList.get" ? BRIDGE_NO_OBJECT : BRIDGE_EXCEPTION);

            // A native that starts a test calls setTestHandle() after its request, because the remote host chooses the
            // handle. All other calls into Java must come before the request.
            const size_t expectedRequests = failedCall.ends_with("setTestHandle") ? 1 : 0;
            EXPECT_EQ(getRequestPayloads({native.opcode}).size(), expectedRequests);
            forgetReceivedRequests();
        };
        // After the failures, the native runs once without an exception, and succeeds.
        EXPECT_EQ(repeatWithEachJavaCallFailing([&] { return callChangingNative(native); }, expectFailureBeforeRequest),
                  RM_STATUS_OK);
        EXPECT_EQ(getRequestPayloads({native.opcode}).size(), 1u)
            << "without an exception, the native must send its request";
    }
}
