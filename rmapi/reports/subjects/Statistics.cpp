#include "rmapi/reports/subjects/Statistics.h"

#include <numeric>

#include "RmParams.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

Text formatBytesAsKilobytes(Value value)
{
    return std::to_string(value.signedNumber() >> 10);  // the value is a number of bytes
}

// Returns the number of all commands. The driver divides them into classes, and counts each class separately.
static uint64_t sumCommandCounts(std::span<const uint64_t> classes)
{
    return std::accumulate(classes.begin(), classes.end(), uint64_t(0));
}

// Formats the number of read or write commands. The value contains a counter for each class of commands. The result is
// a signed number, like all 64-bit counters in reports.
Text formatCommandCount(Value value)
{
    constexpr size_t CLASSES = std::size(RM_ComstarPortStats{}.readIOs);
    const auto counters = value.as<std::array<uint64_t, CLASSES>>();
    return std::to_string(int64_t(sumCommandCounts(counters)));
}

Text formatTotalIoCount(Value value)
{
    const auto statistics = value.as<RM_ComstarPortStats>();
    return std::to_string(int64_t(sumCommandCounts(statistics.readIOs) + sumCommandCounts(statistics.writeIOs) +
                                  statistics.totals[COMSTAR_OTHER_IOS]));
}

// Reads the counters of a Fibre Channel port. A port with the COMSTAR driver is itself a target, and has more counters.
void HBAINFO_GetPortStatistics(_FCPORT& port, _HOSTINFO& host)
{
    port.set(PORT_STATISTICS, NA);  // replaced below by the values that can be read
    reportTrace("HBAINFO_GetPortStatistics(): for host " SHORTER_HOST_NAME " ", host.hostName.c_str());
    const AttributeReply block(host, RM_GetPortStatistics, port.name);
    if (!block)
        return;
    port.fillFromAttributes(PORT_STATISTICS, block);
    if (readRecord<uint32_t>(host, RM_GetDriverType, port.name) != SOLARIS_TARGET)
        return;
    Record& comstar = port.add(List::comstarStatistics);
    comstar.set(COMSTAR_STATISTICS, NA);
    if (const auto counters = readRecord<RM_ComstarPortStats>(host, RM_GetComstarPortStatistics, port.name))
        comstar.fillFrom(COMSTAR_STATISTICS, *counters);
}

}  // namespace report
