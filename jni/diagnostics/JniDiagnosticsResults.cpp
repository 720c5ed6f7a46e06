// Natives that read the progress and the results of a test. The front end calls these natives repeatedly until the test
// has ended.
#include "RmDiag.h"
#include "common/Bytes.h"
#include "jni/diagnostics/JniDiagnosticsHandles.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

namespace {

// Returns true if a read with this result has filled its record. A running test already has preliminary results.
bool hasResults(RM_STATUS status)
{
    return status == RM_STATUS_OK || status == RM_STATUS_ERROR_TEST_RUNNING;
}

class StatusSetter {
public:
    explicit StatusSetter(const JavaClass& type) : m_set(type.method<Signature>("setStatus")) {}

    void operator()(jobject test, const rm_diag_results& results) const
    {
        m_set(test, results.DiagState, results.TimeToExecute, results.DiagStatus, results.ComplCycles,
              results.CycleErrors, results.AddlErrInfo, results.XmitErrors, results.RecvErrors);
    }

private:
    using Signature = void(jint, jint, jint, jint, jint, jint, jint, jint);

    const Method<Signature> m_set;
};

}  // namespace

jint Java_RmApiJni_JniGetDiagTestStatus(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("DiagnosticTest");
        const auto getHandle = type.method<jint()>("getTestHandle"), getKind = type.method<jint()>("getTestType");
        const StatusSetter setStatus(type);
        const auto setCable =
            type.method<void(jint, jbyte, jbyte, jbyte, jbyte, jint, jint, jint, jint)>("setTDRStatus");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto handle = uint32_t(getHandle(test));
        const bool isCableTest = getKind(test) == RM_DIAG_TEST_TDR;

        rm_diag_results results{};
        const RM_STATUS status = RM_DiagGetResults(host, port, handle, &results);
        eraseRemoteTestIfFinished({host, port, handle}, status);
        if (!isCableTest && hasResults(status)) {
            setStatus(test, results);
        } else if (isCableTest && status == RM_STATUS_OK) {
            // The results of a cable test are stored inside the general record, from AddlErrInfo on.
            const auto [pairs, lengths] = loadLe<_RM_TDR_RESULTS>(reinterpret_cast<const char*>(&results) +
                                                                  offsetof(rm_diag_results, AddlErrInfo));
            setCable(test, results.DiagState, pairs[0], pairs[1], pairs[2], pairs[3], lengths[0], lengths[1],
                     lengths[2], lengths[3]);
        }
        return status;
    });
}

// ---- Trace route

// Reads the results of a trace route. Java receives the switches between the port and its target (hops).
jint Java_RmApiJni_JniGetFTRTestStatus(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    jniTrace("JNI: Java_RmApiJni_JniGetFTRStatus()\n");
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("DiagnosticTest"), hopType = java.lookUpClass("FTRHopInfo");
        const auto getHandle = type.method<jint()>("getTestHandle");
        const StatusSetter setStatus(type);
        const auto getHops = type.method<ArrayList()>("getFTRHopList");
        const auto newHop = hopType.constructor<>();
        const auto setHop = hopType.method<void(Wwn, jint, Wwn, jint, Wwn, jint)>("setFTRHopInfo");
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto handle = uint32_t(getHandle(test));

        jniTrace("JNI: Java_RmApiJni_JniGetFTRStatus() invoking RM_DiagGetResultsFTR()\n");
        rm_diag_results results{};
        _RM_DiagResultsFTR route{};
        const RM_STATUS status = RM_DiagGetResultsFTR(host, port, handle, &results, &route);
        if (hasResults(status))
            setStatus(test, results);
        // RM_STATUS_OK only says that the results could be read. The test itself can have failed, and then has no hops.
        if (status != RM_STATUS_OK || results.DiagState != RM_DIAG_STATE_COMPLETE ||
            results.DiagStatus != RM_DIAG_STATUS_OK)
            return status;
        java.wrapList(getHops(test)).fill(getUsedEntries(route.hops, route.HopCount), [&](const RM_TraceHop& hop) {
            // The fabric describes a switch by three names, each with a number. Java receives them in the same order.
            const auto& [first, second, third] = hop.entries;
            const jobject object = newHop();
            setHop(object, first.port, first.value, second.port, second.value, third.port, third.value);
            return object;
        });
        return status;
    });
}

// ---- Link tests (D_Port)

namespace {

constexpr jint NO_VALUE = -1;
constexpr jint DPORT_PASSED = 0, DPORT_FAILED = 1;

using PhaseConstructor = Constructor<jint, jint, jint, jint, jint>;

// Creates the Java object for a phase of a link test. The last three values are the latency, the local errors and the
// remote errors. In a phase with errors, PhaseLatency contains the local errors.
jobject createLinkTestPhase(const PhaseConstructor& make, const RM_DPortPhase& phase)
{
    const jint number = phase.Phase, result = phase.PhaseResult;
    return phase.flags & DPORT_PHASE_HAS_ERRORS ? make(number, result, NO_VALUE, phase.PhaseLatency, phase.RemDetErrs)
                                                : make(number, result, phase.PhaseLatency, NO_VALUE, NO_VALUE);
}

// Returns the number that Java shows as the result of the test: DPORT_PASSED, DPORT_FAILED, the state of a cancelled
// test, or the preliminary result of a running test.
jint getLinkTestOutcome(RM_STATUS status, const _RM_DIAG_RESULTS_DPORT& record)
{
    const uint32_t state = record.results.DiagState;
    if (status == RM_STATUS_ERROR_TEST_RUNNING)
        return record.OverallTestResult;
    if (state == RM_DIAG_STATE_CANCELING || state == RM_DIAG_STATE_CANCELED)
        return jint(state);
    return record.results.DiagStatus == RM_DIAG_STATUS_OK ? DPORT_PASSED : DPORT_FAILED;
}

}  // namespace

// Passes the status of RM_DiagGetResultsDPort() to the Java object, and returns RM_STATUS_OK in any case.
jint Java_RmApiJni_JniGetDPortTestStatus(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject test)
{
    jniTrace("JNI: Java_RmApiJni_JniGetDPortStatus()\n");
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("DPortTest"), phaseType = java.lookUpClass("DPortPhase");
        const auto getHandle = type.method<jint()>("getTestHandle");
        // The arguments are: status, outcome, frame size, buffers, latency, and length of the link.
        const auto update = type.method<void(jint, jint, jint, jint, jint, jint)>("update");
        const auto setPhases = type.method<void(ArrayOf<Object<"DPortPhase">>)>("setTestPhases");
        const PhaseConstructor newPhase = phaseType.constructor<jint, jint, jint, jint, jint>();
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const auto handle = uint32_t(getHandle(test));
        const jobjectArray phases = phaseType.newArray(DPORT_MOST_PHASES);

        jniTrace("JNI: Java_RmApiJni_JniGetDPortStatus() invoking RM_DiagGetResultsDPort()\n");
        _RM_DIAG_RESULTS_DPORT record{};
        const RM_STATUS status = RM_DiagGetResultsDPort(host, port, handle, &record);
        // A finished test need not be cancelled when this library is unloaded.
        eraseRemoteTestIfFinished({.host = host, .port = port, .handle = handle, .isLinkTest = true}, status);
        if (!hasResults(status)) {
            update(test, status, DPORT_FAILED, NO_VALUE, NO_VALUE, NO_VALUE, NO_VALUE);
            return RM_STATUS_OK;
        }
        for (size_t i = 0; i < DPORT_MOST_PHASES; ++i)  // Java also expects the phases that have not run
            java.runInReferenceScope(
                [&] { java.setElement(phases, i, createLinkTestPhase(newPhase, record.phases[i])); });
        setPhases(test, phases);
        update(test, status, getLinkTestOutcome(status, record), jint(record.FrameSize), jint(record.BuffersRequired),
               record.RoundTripLatency, record.LinkDistance);
        return RM_STATUS_OK;
    });
}
