// Reads the counters of a Fibre Channel port. A port with the COMSTAR driver, which is a target itself, has more
// counters.
#pragma once

#include "RmCna.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

inline constexpr Format COUNTER = formattedBy(formatCounter);

inline constexpr Field PORT_STATISTICS[] = {
    {"TxFrames", TxFrames, COUNTER},
    {"TxWords", TxWords, COUNTER},
    {"TxKBCount", TxKBCount, COUNTER},
    {"TxSequences", TxSequences, COUNTER},
    {"LIPCount", LIPCount, COUNTER},
    {"ErrorFrames", ErrorFrames, COUNTER},
    {"LinkFailures", LinkFailures, COUNTER},
    {"LossOfSignal", LossOfSignal, COUNTER},
    {"InvalidTxWords", InvalidTxWords, COUNTER},
    {"ExCountOrig", ExCountOrig, COUNTER},
    {"ActiveXRIs", ActiveXRIs, COUNTER},
    {"ReceiveP_BSY", ReceiveP_BSY, COUNTER},
    {"LinkTransitions", LinkTransitions, COUNTER},
    {"ElasticBufOverruns", ElasticBufOverruns, COUNTER},
    {"RxFrames", RxFrames, COUNTER},
    {"RxWords", RxWords, COUNTER},
    {"RxKBCount", RxKBCount, COUNTER},
    {"RxSequences", RxSequences, COUNTER},
    {"NOSCount", NOSCount, COUNTER},
    {"DumpedFrames", DumpedFrames, COUNTER},
    {"LossOfSync", LossOfSync, COUNTER},
    {"PrimSeqProtErrs", PrimSeqProtErrs, COUNTER},
    {"InvalidCRCs", InvalidCRCs, COUNTER},
    {"ExCountResp", ExCountResp, COUNTER},
    {"ActiveRPIs", ActiveRPIs, COUNTER},
    {"ReceiveF_BSY", ReceiveF_BSY, COUNTER},
    {"PrimitiveSeqTimeouts", PrimitiveSeqTimeouts, COUNTER},
    {"ArbitrationTimeouts", ArbitrationTimeouts, COUNTER},
};

Text formatBytesAsKilobytes(Value value);
Text formatCommandCount(Value value);
Text formatTotalIoCount(Value value);

inline constexpr Field COMSTAR_STATISTICS[] = {
    {"ReadKBCount", MEMBER(RM_ComstarPortStats, totals[COMSTAR_BYTES_READ]), formattedBy(formatBytesAsKilobytes)},
    {"WriteKBCount", MEMBER(RM_ComstarPortStats, totals[COMSTAR_BYTES_WRITTEN]), formattedBy(formatBytesAsKilobytes)},
    {"ReadIOCount", MEMBER(RM_ComstarPortStats, readIOs), formattedBy(formatCommandCount)},
    {"WriteIOCount", MEMBER(RM_ComstarPortStats, writeIOs), formattedBy(formatCommandCount)},
    {"TotalIOCount", WHOLE(RM_ComstarPortStats), formattedBy(formatTotalIoCount)},
    {"DroppedIOCount", MEMBER(RM_ComstarPortStats, counters[DroppedIOCount]), DECIMAL},
    {"OutstandingIOCount", MEMBER(RM_ComstarPortStats, counters[OutstandingIOCount]), DECIMAL},
    {"QueuOverFlowCount", MEMBER(RM_ComstarPortStats, counters[QueuOverFlowCount]), DECIMAL},
    {"BufferFullCount", MEMBER(RM_ComstarPortStats, counters[BufferFullCount]), DECIMAL},
    {"AbortedIOCount", MEMBER(RM_ComstarPortStats, counters[AbortedIOCount]), DECIMAL},
    {"ScsiStatusErrors", MEMBER(RM_ComstarPortStats, counters[ScsiStatusErrors]), DECIMAL},
    {"ScsiQueueFullErrors", MEMBER(RM_ComstarPortStats, counters[ScsiQueueFullErrors]), DECIMAL},
    {"ScsiSenseErrors", MEMBER(RM_ComstarPortStats, counters[ScsiSenseErrors]), DECIMAL},
    {"ScsiResidualOver", MEMBER(RM_ComstarPortStats, counters[ScsiResidualOver]), DECIMAL},
    {"ScsiResidualUnder", MEMBER(RM_ComstarPortStats, counters[ScsiResidualUnder]), DECIMAL},
};
inline constexpr Fields comstarCounters =
    Fields(COMSTAR_STATISTICS).repeatedForEach(List::comstarStatistics).when(isNot<isOnCimHost>);

inline constexpr View PortStatHeader = {adapterName, portWwn, PORT_STATISTICS, comstarCounters};

void HBAINFO_GetPortStatistics(_FCPORT& port, _HOSTINFO& host);

}  // namespace report
