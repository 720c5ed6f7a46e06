// run: simhost
#include <gmock/gmock.h>

#include "rmapi/firmware/Download.h"
#include "simulation/testing/LocalAdapters.h"

constexpr HBA_NAME UNKNOWN = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class ResetNeeded : public StartedAdapterTest {};

TEST_F(ResetNeeded, IsFalseWithoutNewFirmware)
{
    uint8_t record[4] = {};
    EXPECT_EQ(CRM_GetResetNeededStatus_V1(wwpnOf(port(0xE300)), record), RM_STATUS_OK);
    EXPECT_EQ(record[0], 0);
    EXPECT_EQ(CRM_GetResetNeededStatus_V1(UNKNOWN, record), RM_STATUS_ERROR_INVALID_HANDLE);
}
