#include "rmapi/reports/subjects/Statistics.h"

#include <numeric>

#include "RmParams.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

Text formatKilobytes(Value value)
{
    return std::to_string(value.signedNumber() >> 10);
}

// Returns the number of all commands. The driver divides them into classes, and counts each class in its own bucket.
static uint64_t sumBuckets(std::span<const uint64_t> buckets)
{
    return std::accumulate(buckets.begin(), buckets.end(), uint64_t(0));
}

Text formatSumOfBuckets(Value value)
{
    using Buckets = std::array<uint64_t, std::extent_v<decltype(RM_ComstarPortStats::readIOs)>>;
    return std::to_string(int64_t(sumBuckets(value.as<Buckets>())));
}

Text formatTotalIoCount(Value value)
{
    const auto statistics = value.as<RM_ComstarPortStats>();
    return std::to_string(int64_t(sumBuckets(statistics.readIOs) + sumBuckets(statistics.writeIOs) +
                                  statistics.totals[COMSTAR_OTHER_IOS]));
}

void HBAINFO_GetPortStatistics(_FCPORT& port, _HOSTINFO& host)
{
    port.set(PORT_STATISTICS, NA);  // replaced below by the values that can be read
    reportTrace("HBAINFO_GetPortStatistics(): for host " SHORT_NAME_29 " ", host.hostName.c_str());
    const AttributeReply block(host, RM_GetPortStatistics, port.name);
    if (!block)
        return;
    port.fill(PORT_STATISTICS, block);
    if (readRecord<uint32_t>(host, RM_GetDriverType, port.name) != SOLARIS_TARGET)
        return;
    Record& comstar = port.add(List::comstarStatistics);
    comstar.set(COMSTAR_STATISTICS, NA);
    if (const auto counters = readRecord<RM_ComstarPortStats>(host, RM_GetComstarPortStatistics, port.name))
        comstar.fillFrom(COMSTAR_STATISTICS, *counters);
}

}  // namespace report
