// Starting and cancelling tests. The handle of a test is kept in its Java object.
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

// ---- What is asked for

struct TestRequest {
    jint kind;                    // an RM_DIAG_TEST, or anything
    std::optional<uint8_t> lane;  // of a trunked port, as its host counts them
    uint32_t cycles;
    uint8_t stopOnError, internal, infinite;
    char pattern[RM_DIAG_PATTERN_SIZE];
    HBA_NAME target;

    bool hasTarget() const { return kind == RM_DIAG_TEST_ECHO || kind == RM_DIAG_TEST_FTR; }
    bool needsLink() const { return hasTarget() || (kind == RM_DIAG_TEST_LOOPBACK && !internal); }
    bool isEndless() const { return infinite || cycles == RM_DIAG_UNTIL_CANCELED; }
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

    // All but the target.
    TestRequest read(jobject test, HBA_NAME host, bool isTrunked) const
    {
        TestRequest request{.kind = getKind(test)};
        if (isTrunked)
            request.lane = uint8_t(uint8_t(getLane(test)) + (host.wwn[0] == HOST_CIM ? 0 : 1));
        request.cycles = uint32_t(getCycles(test));
        request.stopOnError = uint8_t(getErrorAction(test));
        request.internal = uint8_t(getInternal(test));
        storeLe<int64_t>(request.pattern, strtoll(getPattern(test).c_str(), nullptr, 16));
        request.infinite = isInfinite(test);
        return request;
    }
};

// ---- What the port can do

// Also false when it cannot be told. A port that is silent for a moment is asked again, else the test would pass for a
// link that it never saw; but not one of another host, where each question may take 30 s.
bool isTrunked(HBA_NAME host, HBA_NAME port)
{
    constexpr std::chrono::milliseconds PAUSE(100);
    const int attempts = isOnLocalHost(port) ? 3 : 1;
    const auto isAnswered = [&](auto ask) {
        for (int attempt = 1; ask() != RM_STATUS_OK; ++attempt) {
            if (attempt == attempts)
                return false;
            std::this_thread::sleep_for(PAUSE);
        }
        return true;
    };
    const auto has = [&](uint32_t feature) {
        uint32_t value = 0;
        return isAnswered([&] { return RM_GetHBAFeature(host, port, feature, &value); }) && value == 1;
    };
    RM_TRUNK_INFO trunk{.version = TRUNK_INFO_WITH_LINK_MAP};
    return has(FEATURE_ZEVUDE) && has(FEATURE_TRUNKING_SUPPORTED) &&
           isAnswered([&] { return RM_GetTrunkInfo(host, port, &trunk); }) && trunk.trunkMode != 0;
}

RM_STATUS readLevel(HBA_NAME host, HBA_NAME port, uint32_t& level)
{
    AttributeBlock block(4096);
    const RM_STATUS status = block.read(RM_GetHBAAttributes, host, port);
    level = block.values().number(DiagVersion);
    return status;
}

// The state of a trunked port tells nothing of the lane.
jint checkLink(HBA_NAME host, HBA_NAME port, bool isTrunked)
{
    constexpr uint32_t WITHOUT_LINK[] = {HBA_PORTSTATE_UNKNOWN, HBA_PORTSTATE_OFFLINE, HBA_PORTSTATE_LINKDOWN,
                                         HBA_PORTSTATE_ERROR};
    AttributeBlock block(2048);
    if (const RM_STATUS failed = block.read(RM_GetPortAttributes, host, port))
        return failed;
    const std::optional<uint32_t> state = block.values().find32(PortState);
    if (!state)
        return BRIDGE_NO_ATTRIBUTE;
    return !isTrunked && std::ranges::count(WITHOUT_LINK, *state) ? RM_STATUS_ERROR_LINK_UNAVAILABLE : RM_STATUS_OK;
}

// ---- The calls

struct Start {
    static constexpr uint32_t WITH_PATTERNS = 2, WITH_LOOPBACK_TYPES = 4;  // levels of the port's diagnostics

    HBA_NAME host, port;
    uint32_t level;
    const TestRequest& test;
    uint32_t* handle;

    RM_STATUS post() const { return RM_DiagRunPOST(host, port, handle); }
    RM_STATUS mdio() const { return RM_DiagMDIOSelfTest(host, port, handle); }
    RM_STATUS traceRoute() const { return RM_DiagRunFTR(host, port, test.target, handle); }
    RM_STATUS cable() const
    {
        _RM_TDR_RESULTS unused{};
        return RM_DiagRunTDR(host, port, handle, &unused);
    }

    RM_STATUS loopbackOf(RM_DIAG_LB_TYPE type) const
    {
        return RM_DiagLoopBackTestV3(host, port, type, test.cycles, test.stopOnError, handle, test.infinite,
                                     test.pattern);
    }
    template <RM_DIAG_LB_TYPE TYPE>
    RM_STATUS typedLoopback() const
    {
        return loopbackOf(TYPE);
    }
    RM_STATUS loopback() const
    {
        if (level < WITH_PATTERNS)
            return RM_DiagLoopBackTest(host, port, test.internal, test.cycles, test.stopOnError, handle);
        if (level < WITH_LOOPBACK_TYPES)
            return RM_DiagLoopBackTestV2(host, port, test.internal, test.cycles, test.stopOnError, handle,
                                         test.infinite, test.pattern);
        const uint8_t type = test.internal ? RM_DIAG_LB_INTERNAL : RM_DIAG_LB_EXTERNAL;
        if (!test.lane)
            return loopbackOf(type);
        return RM_DiagTrunkedLoopBackTest(host, port, type, *test.lane, test.cycles, test.stopOnError, handle,
                                          test.infinite, test.pattern);
    }

    RM_STATUS pciLoopback() const
    {
        if (level < WITH_PATTERNS)
            return RM_DiagPciLoopBackTest(host, port, test.cycles, test.stopOnError, handle);
        return RM_DiagPciLoopBackTestV2(host, port, test.cycles, test.stopOnError, handle, test.infinite, test.pattern);
    }
    RM_STATUS echo() const
    {
        if (level < WITH_PATTERNS)
            return RM_DiagEchoTest(host, port, test.target, test.cycles, test.stopOnError, handle);
        return RM_DiagEchoTestV2(host, port, test.target, test.cycles, test.stopOnError, handle, test.infinite,
                                 test.pattern);
    }
};

constexpr struct TestKind {
    jint number;
    const char* label;
    RM_STATUS (Start::*start)() const;
} KINDS[] = {
    {RM_DIAG_TEST_POST, "RM_DIAG_POST", &Start::post},
    {RM_DIAG_TEST_LOOPBACK, "RM_DIAG_LOOPBACK", &Start::loopback},
    {RM_DIAG_TEST_PCI_LOOPBACK, "RM_DIAG_PCILOOPBACK", &Start::pciLoopback},
    {RM_DIAG_TEST_ECHO, "RM_DIAG_ECHO", &Start::echo},
    {RM_DIAG_TEST_DDR_DMA_LOOPBACK, "RM_DIAG_LOOPBACK", &Start::typedLoopback<RM_DIAG_LB_DDR_DMA>},
    {RM_DIAG_TEST_MAC_LOOPBACK, "RM_DIAG_LOOPBACK", &Start::typedLoopback<RM_DIAG_LB_MAC>},
    {RM_DIAG_TEST_PHY_LOOPBACK, "RM_DIAG_LOOPBACK", &Start::typedLoopback<RM_DIAG_LB_PHY>},
    {RM_DIAG_TEST_EXTERNAL_LOOPBACK, "RM_DIAG_LOOPBACK", &Start::typedLoopback<RM_DIAG_LB_EXTERNAL>},
    {RM_DIAG_TEST_MDIO, "RM_DIAG_MDIO", &Start::mdio},
    {RM_DIAG_TEST_TDR, "RM_DIAG_TDR", &Start::cable},
    {RM_DIAG_TEST_FTR, "RM_DIAG_FTR", &Start::traceRoute},
};

// Any other kind starts nothing, and does not fail.
RM_STATUS startTest(const Start& start)
{
    const TestKind* kind = std::ranges::find(KINDS, start.test.kind, &TestKind::number);
    if (kind == std::end(KINDS))
        return RM_STATUS_OK;
    const RM_STATUS status = (start.*kind->start)();
    jniTrace(" \t\t%s\n", kind->label);
    return status;
}

// A test whose handle is lost must not go on.
void storeHandle(const Method<void(jint)>& setHandle, jobject object, const StartedTest& test)
try {
    setHandle(object, test.handle);
} catch (const JavaFailure&) {
    cancelTestAndWait(test);
    throw;
}

StartedTest startedTest(Java& java, const char* type, jobject hostArg, jobject portArg, jobject object)
{
    const auto getHandle = java.method<jint()>(type, "getTestHandle");
    const auto [host, port] = java.address(hostArg, portArg);
    return {host, port, uint32_t(getHandle(object))};
}

}  // namespace

// ---- Tests

jint Java_RmApiJni_JniRunDiagTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    return runNative(env, [&](Java& java) -> jint {
        const TestClass members{java.lookUpClass("DiagnosticTest")};
        const auto [host, port] = java.address(hostArg, portArg);
        TestRequest request = members.read(test, host, isTrunked(host, port));
        const PendingTestStart start(port, request.isEndless());
        uint32_t level = 0, handle = 0;
        if (const RM_STATUS failed = readLevel(host, port, level))
            return failed;
        if (const jint refused = request.needsLink() ? checkLink(host, port, request.lane.has_value()) : 0)
            return refused;
        if (request.hasTarget())
            request.target = java.wwn(members.getTarget(test));

        if (const RM_STATUS failed = startTest({host, port, level, request, &handle})) {
            jniTrace(" JNI: Java_RmApiJni_JniRunDiagTest()returning with error: %d\n", failed);
            return failed;
        }
        const StartedTest started{host, port, handle};
        if (request.isEndless())
            addRemoteTest(started);
        storeHandle(members.setHandle, test, started);
        java.traceNativeName("DONE");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniCancelDiagTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    return runNative(env, [&](Java& java) {
        cancelTestAndWait(
            startedTest(java, "DiagnosticTest", hostArg, portArg, test));  // the next poll tells what became of it
        jniTrace(" \t\tJava_RmApiJni_JniCancelDiagTest() done\n");
        return RM_STATUS_OK;
    });
}

// The cable test reckons with it.
jint Java_RmApiJni_JniDiagSetNvp(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject velocity)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_DiagSetNVP(host, port, uint32_t(java.intHolder(velocity).get()));
    });
}

// ---- D_Port

jint Java_RmApiJni_JniRunDPortTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    jniTrace("JNI: Java_RmApiJni_JniRunDPortTest()\n");
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const auto setHandle = java.method<void(jint)>("DPortTest", "setTestHandle");
        const auto [host, port] = java.address(hostArg, portArg);
        java.requireNotNull(test);
        const PendingTestStart start(port);
        jniTrace("JNI: Java_RmApiJni_JniRunDPortTest() invoking RM_DiagDPortTest()\n");
        uint32_t handle = 0;
        if (const RM_STATUS failed = RM_DiagDPortTest(host, port, 0, &handle)) {
            jniTrace("JNI: Java_RmApiJni_JniRunDPortTest()::RM_DiagDPortTest() returning with error: %d\n", failed);
            return failed;
        }
        const StartedTest started{host, port, handle, true};
        addRemoteTest(started);
        storeHandle(setHandle, test, started);
        jniTrace("JNI: Java_RmApiJni_JniRunDPortTest() done\n");
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniCancelDPortTest(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    jniTrace("JNI: Java_RmApiJni_JniCancelDPortTest()\n");
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const StartedTest started = startedTest(java, "DPortTest", hostArg, portArg, test);
        const RM_STATUS status = RM_DiagCancelDiagnostic(started.host, started.port, started.handle);
        jniTrace("Java_RmApiJni_JniCancelDPortTest() done\n");
        return status;
    });
}
