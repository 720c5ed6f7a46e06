// CTest runs this file on a simulated host.
#include <gmock/gmock.h>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/Families.h"
#include "simulation/testing/LocalAdapters.h"

constexpr HBA_NAME UNKNOWN = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class PciWindow : public StartedAdapterTest {};

TEST_F(PciWindow, ReadsPartOfConfigurationSpace)
{
    // The configuration space of a PCI device contains the device id at byte 2.
    constexpr int DEVICE_ID = 2, BEYOND_END = 5000;  // offsets
    constexpr int COUNT = 2;                         // number of bytes to read
    const sim::Port& adapter = port(DIREZOV_G5);
    uint8_t data[6] = {};
    EXPECT_EQ(CRM_GetPCIConfigInfo(wwpnOf(adapter), data, sizeof data, DEVICE_ID, COUNT), RM_STATUS_OK);
    EXPECT_EQ(loadLe<uint16_t>(data), DIREZOV_G5);
    EXPECT_EQ(loadLe<uint16_t>(data + 2), 0) << "only two bytes may be read";

    // The offset is too large, or the port is unknown.
    EXPECT_EQ(CRM_GetPCIConfigInfo(wwpnOf(adapter), data, sizeof data, BEYOND_END, COUNT), RM_STATUS_ERROR);
    EXPECT_EQ(CRM_GetPCIConfigInfo(UNKNOWN, data, sizeof data, 0, COUNT), RM_STATUS_ERROR_INVALID_HANDLE);
}
