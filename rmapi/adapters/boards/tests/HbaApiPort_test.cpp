// CTest runs this file on a simulated host.
#include "rmapi/adapters/boards/HbaApiPort.h"

#include "simulation/testing/LocalAdapters.h"

class HbaApiPorts : public StartedAdapterTest {};

TEST_F(HbaApiPorts, AcceptsStaleStateOnlyWithPortName)
{
    constexpr uint32_t UNCHANGED = 77;
    const int board = port(DIREZOV_G5)->board;
    uint32_t state = UNCHANGED;

    // The HBA API reports that its data are stale, and does not return them.
    sim::injectFault(
        {.call = "HBA_GetAdapterPortAttributes", .times = sim::ALL_CALLS, .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(readPortState(board, state), RM_STATUS_ERROR);
    EXPECT_EQ(state, UNCHANGED);

    // The HBA API reports that its data are stale, but returns them. The data contain the name of the port, so
    // readPortState() uses them.
    sim::removeAllFaults();
    sim::injectFault({.call = "HBA_GetAdapterPortAttributes",
                      .times = sim::ALL_CALLS,
                      .result = HBA_STATUS_ERROR_STALE_DATA,
                      .callTakesEffect = true});
    EXPECT_EQ(readPortState(board, state), RM_STATUS_OK);
    EXPECT_EQ(state, uint32_t{HBA_PORTSTATE_ONLINE});
}
