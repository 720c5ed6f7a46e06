// Natives that read the statistics of a port, and clear some of its counters.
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
    // The next 15 values are not attributes. They are the counters of a port in target mode (see
    // readTargetModeCounters()).
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    valuePassedByCaller<jlong>(),
    number64(CnaStat1060),
    number64(CnaStat1061),
    number64(CnaStat1062),
    number64(CnaStat1063),
    number64(CnaStat1064),
};

// Reads the counters of a port in target mode, in which the driver offers disks to other hosts. This driver is called
// COMSTAR. For other drivers, the function returns RM_STATUS_OK and does not change `statistics`.
static RM_STATUS readTargetModeCounters(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats& statistics)
{
    uint32_t driver = 0;
    const bool isTarget = RM_GetDriverType(host, port, &driver) == RM_STATUS_OK && driver == SOLARIS_TARGET;
    return isTarget ? RM_GetComstarPortStatistics(host, port, &statistics) : RM_STATUS_OK;
}

jint Java_RmApiJni_JniGetPortStatistics(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject holder,
                                        jboolean isNewThread)
{
    return runNative(env, {.registersThread = isNewThread}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("HbaPortStatistics");
        type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const AttributeSetter setStatistics(type, "SetHbaPortStatistics", STATISTICS);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        constexpr uint32_t BLOCK_SIZE = 1024;  // in bytes; sufficient for all counters of a port
        AttributeBlock block(BLOCK_SIZE);
        if (const RM_STATUS failed = block.read(RM_GetPortStatistics, host, port))
            return failed;
        RM_ComstarPortStats targetStatistics{};
        if (const RM_STATUS failed = readTargetModeCounters(host, port, targetStatistics))
            return failed;

        // The driver counts read and write commands in several classes (buckets). Java receives their sum.
        using Long = Argument<jlong>;
        const auto addUp = [](const auto& buckets) {
            return std::accumulate(std::begin(buckets), std::end(buckets), uint64_t{0});
        };
        const auto kilobytes = [&](RM_ComstarTotal total) { return Long(targetStatistics.totals[total] / 1024); };
        const auto counter = [&](RM_ComstarCounter index) { return Long(jlong{targetStatistics.counters[index]}); };
        const uint64_t writes = addUp(targetStatistics.writeIOs), reads = addUp(targetStatistics.readIOs);
        // The Java method expects these 15 values in the middle of its arguments, after the first 29 attributes of the
        // block (see STATISTICS).
        setStatistics(holder, block.values(),
                      {Long(writes), Long(reads), kilobytes(COMSTAR_BYTES_WRITTEN), kilobytes(COMSTAR_BYTES_READ),
                       Long(writes + reads + targetStatistics.totals[COMSTAR_OTHER_IOS]), counter(BufferFullCount),
                       counter(QueuOverFlowCount), counter(DroppedIOCount), counter(AbortedIOCount),
                       counter(OutstandingIOCount), counter(ScsiStatusErrors), counter(ScsiQueueFullErrors),
                       counter(ScsiSenseErrors), counter(ScsiResidualOver), counter(ScsiResidualUnder)});
        return RM_STATUS_OK;
    });
}

// Clears the counters of the PHY. Only ports with a copper cable have a PHY.
jint Java_RmApiJni_JniClear10GBaseTCounters(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        jniTrace(" JNI: Java_RmApiJni_Jni_Clear10GBaseTCounter\n");
        java.throwIfFrontEndLacksMethod<jint()>("GenericInt", "getValue");  // refuses unsupported front ends
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_Clear10GBaseTCounter(host, port);
    });
}
