// CTest runs this file on a simulated host.
#include <gmock/gmock.h>

#include "rmapi/firmware/Download.h"
#include "simulation/testing/LocalAdapters.h"

using ResetNeeded = StartedAdapterTest;

TEST_F(ResetNeeded, IsFalseWithoutNewFirmware)
{
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 0, 1, 2, 3, 4, 5}};
    uint8_t record[4] = {};  // the first byte says whether a reset is needed
    EXPECT_EQ(CRM_GetResetNeededStatus_V1(wwpnOf(port(DIREZOV_G6)), record), RM_STATUS_OK);
    EXPECT_EQ(record[0], 0);
    EXPECT_EQ(CRM_GetResetNeededStatus_V1(UNKNOWN_PORT, record), RM_STATUS_ERROR_INVALID_HANDLE);
}
