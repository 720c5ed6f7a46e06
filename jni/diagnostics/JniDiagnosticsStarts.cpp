// Natives that start and cancel diagnostic tests. The Java object of a test stores the handle of the test.
#include <algorithm>
#include <chrono>
#include <thread>

#include "HbaApi.h"
#include "RmDiag.h"
#include "RmParams.h"
#include "common/Bytes.h"
#include "jni/diagnostics/JniDiagnosticsHandles.h"
#include "jni/support/JniSupportAttributes.h"
#include "jni/support/JniSupportMembers.h"

namespace {

// ---- The settings of a test

struct TestRequest {
    jint kind;                    // a value of RM_DIAG_TEST, or another number if Java passes an unknown kind
    std::optional<uint8_t> lane;  // the link to be tested, only if the port belongs to a trunk
    uint32_t cycles;
    uint8_t stopOnError, isInternal, isInfinite;  // flags, as Java has passed them
    char pattern[RM_DIAG_PATTERN_SIZE];
    HBA_NAME target;

    bool hasTarget() const { return kind == RM_DIAG_TEST_ECHO || kind == RM_DIAG_TEST_FTR; }
    bool needsLink() const { return hasTarget() || (kind == RM_DIAG_TEST_LOOPBACK && !isInternal); }
    bool isEndless() const { return isInfinite || cycles == RM_DIAG_UNTIL_CANCELED; }
};

struct TestClass {
    JavaClass type;
    Method<jint()> getKind = lookUp(type, "getTestType");
    Method<jbyte()> getInternal = lookUp(type, "getInternalLoopbackFlag");
    Method<Wwn()> getTarget = lookUp(type, "getTestTarget");
    Method<jboolean()> isInfinite = lookUp(type, "isInfinite");
    Method<String()> getPattern = lookUp(type, "getTestPattern");
    Method<jint()> getCycles = lookUp(type, "getTestCycles");
    Method<jbyte()> getErrorAction = lookUp(type, "getErrorAction");
    Method<void(jint)> setHandle = lookUp(type, "setTestHandle");
    Method<jint()> getLane = lookUp(type, "getPhysPort");

    // Reads all settings except the target.
    TestRequest read(jobject test, HBA_NAME host, bool isTrunked) const
    {
        TestRequest request{.kind = getKind(test)};
        // The first lane is lane 0 in Java, and also for hosts with a CIM server. For all other hosts, it is lane 1.
        const int firstLane = host.wwn[0] == HOST_CIM ? 0 : 1;
        if (isTrunked)
            request.lane = uint8_t(uint8_t(getLane(test)) + firstLane);
        request.cycles = uint32_t(getCycles(test));
        request.stopOnError = uint8_t(getErrorAction(test));
        request.isInternal = uint8_t(getInternal(test));
        constexpr int HEXADECIMAL = 16;
        storeLe<int64_t>(request.pattern, strtoll(getPattern(test).c_str(), nullptr, HEXADECIMAL));
        request.isInfinite = isInfinite(test);
        return request;
    }
};

// ---- The state of the port

// Returns true if a port belongs to a trunk. Returns false if this cannot be read.
bool isTrunked(HBA_NAME host, HBA_NAME port)
{
    constexpr std::chrono::milliseconds RETRY_DELAY(100);
    // Without retries, a diagnostic test could use the wrong link of a trunk, and report success. A request to a remote
    // host can take 30 seconds, so it is not repeated.
    const int maxAttempts = isOnLocalHost(port) ? 3 : 1;
    const auto requestWithRetries = [&](auto request) {
        for (int attempt = 1; request() != RM_STATUS_OK; ++attempt) {
            if (attempt == maxAttempts)
                return false;
            std::this_thread::sleep_for(RETRY_DELAY);
        }
        return true;
    };
    const auto hasCapability = [&](uint32_t capability) {
        uint32_t value = 0;
        return requestWithRetries([&] { return RM_GetHBAFeature(host, port, capability, &value); }) && value == 1;
    };
    RM_TRUNK_INFO trunk{.version = TRUNK_INFO_WITH_LINK_MAP};
    // This function looks for trunks only on Zevude adapters that support them.
    return hasCapability(FEATURE_ZEVUDE) && hasCapability(FEATURE_TRUNKING_SUPPORTED) &&
           requestWithRetries([&] { return RM_GetTrunkInfo(host, port, &trunk); }) && trunk.trunkMode != TRUNK_NONE;
}

// Reads the diagnostic level of a port, which says which diagnostic calls the port supports. `level` becomes 0 if the
// port does not report its level.
RM_STATUS readDiagnosticSupportLevel(HBA_NAME host, HBA_NAME port, uint32_t& level)
{
    constexpr uint32_t BLOCK_SIZE = 4096;  // in bytes
    AttributeBlock block(BLOCK_SIZE);
    const RM_STATUS status = block.read(RM_GetHBAAttributes, host, port);
    level = block.values().number(DiagVersion);
    return status;
}

// Returns RM_STATUS_ERROR_LINK_UNAVAILABLE if the port has no link, or the code of a failed read. For a port of a
// trunk, the state is ignored, because it belongs to the whole trunk. Some FCoE ports do not report their state: the
// function then returns BRIDGE_NO_ATTRIBUTE.
jint checkLinkIsUp(HBA_NAME host, HBA_NAME port, bool isTrunked)
{
    constexpr uint32_t WITHOUT_LINK[] = {HBA_PORTSTATE_UNKNOWN, HBA_PORTSTATE_OFFLINE, HBA_PORTSTATE_LINKDOWN,
                                         HBA_PORTSTATE_ERROR};
    constexpr uint32_t BLOCK_SIZE = 2048;  // in bytes
    AttributeBlock block(BLOCK_SIZE);
    if (const RM_STATUS failed = block.read(RM_GetPortAttributes, host, port))
        return failed;
    const std::optional<uint32_t> state = block.values().findNumber32(PortState);
    if (!state)
        return BRIDGE_NO_ATTRIBUTE;
    return !isTrunked && std::ranges::count(WITHOUT_LINK, *state) ? RM_STATUS_ERROR_LINK_UNAVAILABLE : RM_STATUS_OK;
}

// ---- Calls of the management API that start a test

struct TestStarter {
    // The lowest diagnostic levels at which a port supports test patterns, and loopback tests of several types
    static constexpr uint32_t PATTERN_LEVEL = 2, LOOPBACK_TYPE_LEVEL = 4;

    HBA_NAME host, port;
    uint32_t level;
    const TestRequest& test;
    uint32_t* handle;

    RM_STATUS runPost() const { return RM_DiagRunPOST(host, port, handle); }
    RM_STATUS runMdioTest() const { return RM_DiagMDIOSelfTest(host, port, handle); }
    RM_STATUS runTraceRoute() const { return RM_DiagRunFTR(host, port, test.target, handle); }
    RM_STATUS runCableTest() const
    {
        _RM_TDR_RESULTS unused{};
        return RM_DiagRunTDR(host, port, handle, &unused);
    }

    RM_STATUS runLoopbackOfType(RM_DIAG_LB_TYPE type) const
    {
        return RM_DiagLoopBackTestV3(host, port, type, test.cycles, test.stopOnError, handle, test.isInfinite,
                                     test.pattern);
    }
    template <RM_DIAG_LB_TYPE TYPE>
    RM_STATUS runTypedLoopback() const
    {
        return runLoopbackOfType(TYPE);
    }
    RM_STATUS runLoopback() const
    {
        if (level < PATTERN_LEVEL)
            return RM_DiagLoopBackTest(host, port, test.isInternal, test.cycles, test.stopOnError, handle);
        if (level < LOOPBACK_TYPE_LEVEL)
            return RM_DiagLoopBackTestV2(host, port, test.isInternal, test.cycles, test.stopOnError, handle,
                                         test.isInfinite, test.pattern);
        const uint8_t type = test.isInternal ? RM_DIAG_LB_INTERNAL : RM_DIAG_LB_EXTERNAL;
        if (!test.lane)
            return runLoopbackOfType(type);
        return RM_DiagTrunkedLoopBackTest(host, port, type, *test.lane, test.cycles, test.stopOnError, handle,
                                          test.isInfinite, test.pattern);
    }

    RM_STATUS runPciLoopback() const
    {
        if (level < PATTERN_LEVEL)
            return RM_DiagPciLoopBackTest(host, port, test.cycles, test.stopOnError, handle);
        return RM_DiagPciLoopBackTestV2(host, port, test.cycles, test.stopOnError, handle, test.isInfinite,
                                        test.pattern);
    }
    RM_STATUS runEcho() const
    {
        if (level < PATTERN_LEVEL)
            return RM_DiagEchoTest(host, port, test.target, test.cycles, test.stopOnError, handle);
        return RM_DiagEchoTestV2(host, port, test.target, test.cycles, test.stopOnError, handle, test.isInfinite,
                                 test.pattern);
    }
};

constexpr struct TestKind {
    jint number;
    const char* label;
    RM_STATUS (TestStarter::*start)() const;
} KINDS[] = {
    {RM_DIAG_TEST_POST, "RM_DIAG_POST", &TestStarter::runPost},
    {RM_DIAG_TEST_LOOPBACK, "RM_DIAG_LOOPBACK", &TestStarter::runLoopback},
    {RM_DIAG_TEST_PCI_LOOPBACK, "RM_DIAG_PCILOOPBACK", &TestStarter::runPciLoopback},
    {RM_DIAG_TEST_ECHO, "RM_DIAG_ECHO", &TestStarter::runEcho},
    {RM_DIAG_TEST_DDR_DMA_LOOPBACK, "RM_DIAG_LOOPBACK", &TestStarter::runTypedLoopback<RM_DIAG_LB_DDR_DMA>},
    {RM_DIAG_TEST_MAC_LOOPBACK, "RM_DIAG_LOOPBACK", &TestStarter::runTypedLoopback<RM_DIAG_LB_MAC>},
    {RM_DIAG_TEST_PHY_LOOPBACK, "RM_DIAG_LOOPBACK", &TestStarter::runTypedLoopback<RM_DIAG_LB_PHY>},
    {RM_DIAG_TEST_EXTERNAL_LOOPBACK, "RM_DIAG_LOOPBACK", &TestStarter::runTypedLoopback<RM_DIAG_LB_EXTERNAL>},
    {RM_DIAG_TEST_MDIO, "RM_DIAG_MDIO", &TestStarter::runMdioTest},
    {RM_DIAG_TEST_TDR, "RM_DIAG_TDR", &TestStarter::runCableTest},
    {RM_DIAG_TEST_FTR, "RM_DIAG_FTR", &TestStarter::runTraceRoute},
};

// Starts the test. An unknown kind of test is not an error: if the table KINDS does not contain the kind, the function
// starts nothing, and returns RM_STATUS_OK.
RM_STATUS startTest(const TestStarter& start)
{
    const TestKind* kind = std::ranges::find(KINDS, start.test.kind, &TestKind::number);
    if (kind == std::end(KINDS))
        return RM_STATUS_OK;
    const auto runTest = kind->start;  // a member function of TestStarter
    const RM_STATUS status = (start.*runTest)();
    jniTrace(" \t\t%s\n", kind->label);
    return status;
}

// Stores the handle of a test in its Java object. If this fails, cancels the test, because the front end cannot cancel
// it without the handle.
void storeHandleOrCancelTest(const Method<void(jint)>& setHandle, jobject object, const StartedTest& test)
try {
    setHandle(object, test.handle);
} catch (const JavaFailure&) {
    cancelTestAndWait(test);
    throw;
}

StartedTest readStartedTestFromJava(Java& java, const char* type, jobject hostArg, jobject portArg, jobject object)
{
    const auto getHandle = java.method<jint()>(type, "getTestHandle");
    const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
    return {host, port, uint32_t(getHandle(object))};
}

}  // namespace

// ---- Tests

jint Java_RmApiJni_JniRunDiagTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    return runNative(env, [&](Java& java) -> jint {
        const TestClass members{java.lookUpClass("DiagnosticTest")};
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const bool isPortOfTrunk = isTrunked(host, port);
        TestRequest request = members.read(test, host, isPortOfTrunk);
        // While this object exists, an unload of the library waits for the start of the test.
        const PendingTestStart pendingStart(port, request.isEndless());
        // The level says which call of the management API can start the test.
        uint32_t level = 0, handle = 0;
        if (const RM_STATUS failed = readDiagnosticSupportLevel(host, port, level))
            return failed;
        if (request.needsLink()) {
            const jint failed = checkLinkIsUp(host, port, isPortOfTrunk);
            // If the port does not report its state, a test with a target can start, because it leaves the port in
            // service. It fails if there is no link. An external loopback test would take the port out of service.
            const bool canStartWithoutState = failed == BRIDGE_NO_ATTRIBUTE && request.hasTarget();
            if (failed && !canStartWithoutState)
                return failed;
        }
        if (request.hasTarget())
            request.target = java.readWwn(members.getTarget(test));

        if (const RM_STATUS failed = startTest({host, port, level, request, &handle})) {
            jniTrace(" JNI: Java_RmApiJni_JniRunDiagTest()returning with error: %d\n", failed);
            return failed;
        }
        const StartedTest started{host, port, handle};
        // An endless test on a remote host would continue when this library is unloaded. So the unload must cancel it.
        if (request.isEndless())
            scheduleCancelOnUnloadIfRemote(started);
        storeHandleOrCancelTest(members.setHandle, test, started);
        java.traceNativeName("DONE");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniCancelDiagTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    return runNative(env, [&](Java& java) {
        // Always returns RM_STATUS_OK. The front end reads the state of the test with JniGetDiagTestStatus().
        cancelTestAndWait(readStartedTestFromJava(java, "DiagnosticTest", hostArg, portArg, test));
        jniTrace(" \t\tJava_RmApiJni_JniCancelDiagTest() done\n");
        return RM_STATUS_OK;
    });
}

// Sets the nominal velocity of propagation (NVP), from which the cable test calculates lengths.
jint Java_RmApiJni_JniDiagSetNvp(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject velocity)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_DiagSetNVP(host, port, uint32_t(java.wrapIntHolder(velocity).get()));
    });
}

// ---- Link tests (D_Port)

// Starts a link test (D_Port test), and stores its handle in the Java object `test`.
jint Java_RmApiJni_JniRunDPortTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    jniTrace("JNI: Java_RmApiJni_JniRunDPortTest()\n");
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const auto setHandle = java.method<void(jint)>("DPortTest", "setTestHandle");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        java.throwIfNull(test);
        // While this object exists, an unload of the library waits for the start of the test.
        const PendingTestStart pendingStart(port);
        jniTrace("JNI: Java_RmApiJni_JniRunDPortTest() invoking RM_DiagDPortTest()\n");
        uint32_t handle = 0;
        constexpr uint32_t UNUSED = 0;
        if (const RM_STATUS failed = RM_DiagDPortTest(host, port, UNUSED, &handle)) {
            jniTrace("JNI: Java_RmApiJni_JniRunDPortTest()::RM_DiagDPortTest() returning with error: %d\n", failed);
            return failed;
        }
        const StartedTest started{.host = host, .port = port, .handle = handle, .isLinkTest = true};
        scheduleCancelOnUnloadIfRemote(started);
        storeHandleOrCancelTest(setHandle, test, started);
        jniTrace("JNI: Java_RmApiJni_JniRunDPortTest() done\n");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniCancelDPortTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    jniTrace("JNI: Java_RmApiJni_JniCancelDPortTest()\n");
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const StartedTest started = readStartedTestFromJava(java, "DPortTest", hostArg, portArg, test);
        const RM_STATUS status = RM_DiagCancelDiagnostic(started.host, started.port, started.handle);
        jniTrace("Java_RmApiJni_JniCancelDPortTest() done\n");
        return status;
    });
}
