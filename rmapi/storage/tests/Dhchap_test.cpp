// run: simhost
#include "rmapi/storage/Dhchap.h"

#include <gmock/gmock.h>

#include "platform/testing/AdapterTest.h"

class DhchapStatus : public AdapterTest {};

TEST_F(DhchapStatus, DriverStatusesOfAuthentication)
{
    constexpr std::pair<uint32_t, RM_STATUS> STATUSES[] = {
        {0, 0},      {0x8001, 70}, {0x8002, 87}, {0x8003, 88}, {0x8004, 71}, {0x800B, 78}, {0x800C, 79}, {0x8011, 84},
        {0x8012, 1}, {0x8030, 85}, {0x8032, 93}, {0x8033, 95}, {0x8034, 94}, {0x8040, 96}, {70, 1},
    };
    for (const auto& [driver, expected] : STATUSES) {
        uint32_t status = driver;
        mapDhchapStatus(&status);
        EXPECT_EQ(status, expected) << std::hex << driver;
    }
}
