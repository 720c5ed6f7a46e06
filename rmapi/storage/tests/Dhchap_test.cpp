// CTest runs this file on a simulated host.
#include "rmapi/storage/Dhchap.h"

#include <gmock/gmock.h>

#include "RmDhchap.h"
#include "simulation/testing/AdapterTest.h"

class DhchapStatus : public AdapterTest {};

TEST_F(DhchapStatus, ReplacesStatusOfDriver)
{
    // mapDhchapStatus() replaces a status of the driver by a status of this library. Most of the numbers below have no
    // names, because only the driver knows their meaning.
    constexpr uint32_t UNKNOWN_STATUS = 0x8012;  // the driver never returns this number
    constexpr uint32_t ALREADY_CONVERTED = 70;   // a status of this library, and not of the driver
    constexpr struct {
        uint32_t driverStatus;
        RM_STATUS expectedStatus;
    } rows[] = {
        {0, RM_STATUS_OK},
        {0x8001, DHCHAP_STATUS_NOT_CONFIGURED},
        {0x8002, 87},
        {0x8003, 88},
        {0x8004, 71},
        {0x800B, 78},
        {0x800C, 79},
        {0x8011, 84},
        {0x8030, 85},
        {0x8032, DHCHAP_STATUS_PARTLY_DONE},
        {0x8033, 95},
        {0x8034, 94},
        {0x8040, 96},
        {UNKNOWN_STATUS, RM_STATUS_ERROR},
        {ALREADY_CONVERTED, RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        uint32_t status = row.driverStatus;
        mapDhchapStatus(&status);
        EXPECT_EQ(status, row.expectedStatus) << "driver status 0x" << std::hex << row.driverStatus;
    }
}
