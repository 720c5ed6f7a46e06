// Simulates the congestion statistics of a port. Settings of a port in the scenario:
//   congestion.cn, congestion.pn, congestion.li, congestion.dn   the four counters
//   congestion-version                                           the version number in the reply
#include "common/Bytes.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

// Copies the statistics of congestion management into the buffer.
int KDL_GetCongestionBuffer(int board, void* buffer, uint32_t* length, uint8_t mode)
{
    constexpr uint8_t READ_STATISTICS = 0;  // the only mode that the simulation supports
    constexpr int BAD_ARGUMENT = 4;
    constexpr uint32_t SIZE = 1412;
    // Offsets in the buffer.
    constexpr size_t VERSION = 2, STATISTICS = 1364;
    constexpr size_t FIRST_COUNTER = STATISTICS + 8;  // the 8 bytes before the counters stay 0
    // The names of the counters are those in the trace of CRM_GetCongestionStats(). What they count is not documented.
    constexpr const char* COUNTERS[] = {"congestion.cn", "congestion.pn", "congestion.li", "congestion.dn"};
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!(port->features & KDL_FEATURE_CONGESTION))
            return int{KDL_NOT_SUPPORTED};
        if (mode != READ_STATISTICS || !length)
            return BAD_ARGUMENT;
        if (!buffer || *length < SIZE) {
            *length = SIZE;
            return int{KDL_MORE_DATA};
        }
        *length = SIZE;
        auto* to = static_cast<uint8_t*>(buffer);
        memset(to, 0, SIZE);
        to[VERSION] = static_cast<uint8_t>(port.getNumericSetting("congestion-version", 3));
        for (size_t i = 0; i < std::size(COUNTERS); ++i)
            storeLe(to + FIRST_COUNTER + 4 * i, static_cast<uint32_t>(port.getNumericSetting(COUNTERS[i])));
        return int{KDL_OK};
    });
}
