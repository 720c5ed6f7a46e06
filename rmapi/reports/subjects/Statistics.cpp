#include "rmapi/reports/subjects/Statistics.h"

#include <numeric>

#include "RmParams.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

Text formatKilobytes(Value value)
{
    return std::to_string(value.signedNumber() >> 10);  // the value is a number of bytes
}

// Returns the number of all commands. The driver divides them into classes, and counts each class separately.
static uint64_t countCommands(std::span<const uint64_t> classes)
{
    return std::accumulate(classes.begin(), classes.end(), uint64_t(0));
}

// Formats a number of commands as a signed number, like all 64-bit counters in reports.
Text formatCommandCount(Value value)
{
    using Classes = std::array<uint64_t, std::extent_v<decltype(RM_ComstarPortStats::readIOs)>>;
    return std::to_string(int64_t(countCommands(value.as<Classes>())));
}

Text formatTotalIoCount(Value value)
{
    const auto statistics = value.as<RM_ComstarPortStats>();
    return std::to_string(int64_t(countCommands(statistics.readIOs) + countCommands(statistics.writeIOs) +
                                  statistics.totals[COMSTAR_OTHER_IOS]));
}

// Reads the counters of a Fibre Channel port. A port with the COMSTAR driver is itself a target, and has more counters.
void HBAINFO_GetPortStatistics(_FCPORT& port, _HOSTINFO& host)
{
    port.set(PORT_STATISTICS, NA);  // replaced below by the values that can be read
    reportTrace("HBAINFO_GetPortStatistics(): for host " FIRST_29_CHARACTERS " ", host.hostName.c_str());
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
