// The counters of a port.
#include <numeric>

#include "RmCna.h"
#include "RmParams.h"
#include "jni/support/JniSupportAttributes.h"

using namespace row;

constexpr AttributeRow STATISTICS[] = {
    number64(SecondsSinceLastReset),
    number64(TxFrames),
    number64(TxWords),
    number64(RxFrames),
    number64(RxWords),
    number64(LIPCount),
    number64(NOSCount),
    number64(ErrorFrames),
    number64(DumpedFrames),
    number64(LinkFailures),
    number64(LossOfSync),
    number64(LossOfSignal),
    number64(PrimSeqProtErrs),
    number64(InvalidTxWords),
    number64(InvalidCRCs),
    number64(TxKBCount),
    number64(RxKBCount),
    number64(TxSequences),
    number64(RxSequences),
    number64(ExCountOrig),
    number64(ExCountResp),
    number64(ActiveXRIs),
    number64(ActiveRPIs),
    number64(ReceiveP_BSY),
    number64(ReceiveF_BSY),
    number64(LinkTransitions),
    number64(PrimitiveSeqTimeouts),
    number64(ElasticBufOverruns),
    number64(ArbitrationTimeouts),
    // Of a port in target mode.
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    given<jlong>(),
    number64(CnaStat1060),
    number64(CnaStat1061),
    number64(CnaStat1062),
    number64(CnaStat1063),
    number64(CnaStat1064),
};

// Stays as it is for a port with another driver.
static RM_STATUS readTargetCounters(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats& statistics)
{
    uint32_t driver = 0;
    const bool isTarget = RM_GetDriverType(host, port, &driver) == RM_STATUS_OK && driver == SOLARIS_TARGET;
    return isTarget ? RM_GetComstarPortStatistics(host, port, &statistics) : RM_STATUS_OK;
}

jint Java_RmApiJni_JniGetPortStatistics(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                        jboolean ownThread)
{
    return runNative(env, {.threadFlag = ownThread}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("HbaPortStatistics");
        type.constructor<>();
        const AttributeSetter set(type, "SetHbaPortStatistics", STATISTICS);
        const auto [host, port] = java.address(hostArg, portArg);
        AttributeBlock block(1024);
        if (const RM_STATUS failed = block.read(RM_GetPortStatistics, host, port))
            return failed;
        RM_ComstarPortStats target{};
        if (const RM_STATUS failed = readTargetCounters(host, port, target))
            return failed;

        using Long = Argument<jlong>;
        const auto sum = [](const auto& buckets) { return std::accumulate(buckets, std::end(buckets), uint64_t{0}); };
        const auto kilobytes = [&](RM_ComstarTotal total) { return Long(target.totals[total] >> 10); };
        const auto counter = [&](RM_ComstarCounter place) { return Long(jlong{target.counters[place]}); };
        const uint64_t writes = sum(target.writeIOs), reads = sum(target.readIOs);
        set(holder, block.values(),
            {Long(writes), Long(reads), kilobytes(COMSTAR_BYTES_WRITTEN), kilobytes(COMSTAR_BYTES_READ),
             Long(writes + reads + target.totals[COMSTAR_OTHER_IOS]), counter(BufferFullCount),
             counter(QueuOverFlowCount), counter(DroppedIOCount), counter(AbortedIOCount), counter(OutstandingIOCount),
             counter(ScsiStatusErrors), counter(ScsiQueueFullErrors), counter(ScsiSenseErrors),
             counter(ScsiResidualOver), counter(ScsiResidualUnder)});
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniClear10GBaseTCounters(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        jniTrace(" JNI: Java_RmApiJni_Jni_Clear10GBaseTCounter\n");
        java.method<jint()>("GenericInt", "getValue");
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_Clear10GBaseTCounter(host, port);
    });
}
