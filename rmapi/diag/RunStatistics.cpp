// Reads the counters of a port, and calculates how much they have increased. The loopback test reports these
// differences.
#include "common/Bytes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/diag/Runs.h"

// Reads the counters of a port. The caller must hold the semaphore of the port.
RM_STATUS Diag_GetPortStatistics(int board, HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional)
{
    constexpr int CALLER_HOLDS_SEMAPHORE = 1;
    constexpr uint32_t FIRST_PORT = 0;
    if (!statistics || !additional)
        return RM_STATUS_ERROR_INVALID_ARG;
    HBA_NAME port;
    if (RizGetWwpn(board, &port) != RM_STATUS_OK)
        return RM_STATUS_ERROR_NOT_FOUND;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_NOT_FOUND;
    // The HBA API may report that its data are stale. Then they are refreshed, and read again.
    const HBA_STATUS status = readAndRefreshIfStale(
        adapter.handle(), [&] { return HBA_GetPortStatistics(adapter.handle(), FIRST_PORT, statistics); });
    // Counters that are still stale after the refresh are usable, too.
    if (status != HBA_STATUS_OK && status != HBA_STATUS_ERROR_STALE_DATA)
        return status;
    getAddlHbaStatistics(&port, adapter.handle(), additional, CALLER_HOLDS_SEMAPHORE);
    return RM_STATUS_OK;
}

static void subtractCounters(HBA_PORTSTATISTICS& after, const HBA_PORTSTATISTICS& before)
{
    using Port = HBA_PORTSTATISTICS;
    constexpr HBA_INT64 NOT_SUPPORTED = -1;  // the value of a counter that the driver does not support
    for (const auto counter :
         {&Port::SecondsSinceLastReset, &Port::TxFrames, &Port::TxWords, &Port::RxFrames, &Port::RxWords,
          &Port::LIPCount, &Port::NOSCount, &Port::ErrorFrames, &Port::DumpedFrames, &Port::LinkFailureCount,
          &Port::LossOfSyncCount, &Port::LossOfSignalCount, &Port::PrimitiveSeqProtocolErrCount,
          &Port::InvalidTxWordCount, &Port::InvalidCRCCount})
        after.*counter = after.*counter < 0 || before.*counter < 0 ? NOT_SUPPORTED : after.*counter - before.*counter;
}

// Subtracts the counters in `before` from the counters in `after`. Does not change linkStatusCount84 and
// linkStatusCount88, whose meaning is unknown. So callers receive the total values of these two counters.
static void subtractCounters(AddlHbaStatistics& after, const AddlHbaStatistics& before)
{
    using Adapter = AddlHbaStatistics;
    for (const auto counter :
         {&Adapter::exchangesOriginated, &Adapter::exchangesResponded, &Adapter::sequencesSent,
          &Adapter::sequencesReceived, &Adapter::linkTransitions, &Adapter::pBsyReceived, &Adapter::fBsyReceived,
          &Adapter::primitiveSeqTimeouts, &Adapter::elasticBufOverruns, &Adapter::arbitrationTimeouts})
        after.*counter -= before.*counter;
    for (const auto counter : {&Adapter::activeRpis, &Adapter::activeXris})
        after.*counter = uint16_t(after.*counter - before.*counter);
    for (const auto flag : {&Adapter::hasCounters, &Adapter::hasLinkCounters, &Adapter::hasLinkTransitions})
        after.*flag = after.*flag && before.*flag;
    // The four reserved words contain two more counters, each with 64 bits.
    for (const size_t word : {0, 2})
        storeLe(after.reserved + word,
                loadLe<uint64_t>(after.reserved + word) - loadLe<uint64_t>(before.reserved + word));
}

// Subtracts the "before" counters from the "after" counters. Then the "after" records contain the increase.
RM_STATUS Diag_GetDifferenceStatistics(HBA_PORTSTATISTICS* after, const HBA_PORTSTATISTICS* before,
                                       AddlHbaStatistics* additionalAfter, const AddlHbaStatistics* additionalBefore)
{
    if (!after || !before || !additionalAfter || !additionalBefore)
        return RM_STATUS_ERROR_INVALID_ARG;
    subtractCounters(*after, *before);
    subtractCounters(*additionalAfter, *additionalBefore);
    return RM_STATUS_OK;
}
