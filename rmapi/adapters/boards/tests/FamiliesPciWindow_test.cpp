// run: simhost
#include <gmock/gmock.h>

#include "common/Bytes.h"
#include "rmapi/adapters/boards/Families.h"
#include "simulation/testing/LocalAdapters.h"

constexpr HBA_NAME UNKNOWN = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class PciWindow : public StartedAdapterTest {};

TEST_F(PciWindow, AWindowOfTheConfigurationSpace)
{
    const sim::Port& adapter = port(0xE200);
    uint8_t ids[6] = {};
    EXPECT_EQ(CRM_GetPCIConfigInfo(wwpnOf(adapter), ids, sizeof ids, 2, 2), 0u);
    EXPECT_EQ(loadLe<uint16_t>(ids), 0xE200);
    EXPECT_EQ(loadLe<uint16_t>(ids + 2), 0);
    EXPECT_EQ(CRM_GetPCIConfigInfo(wwpnOf(adapter), ids, sizeof ids, 5000, 2), 1u);
    EXPECT_EQ(CRM_GetPCIConfigInfo(UNKNOWN, ids, sizeof ids, 0, 2), 3u);
}
