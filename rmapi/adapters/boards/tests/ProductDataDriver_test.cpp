// run: simhost
#include <gmock/gmock.h>

#include <cstring>

#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

class DriverVpd : public AdapterTest {};

TEST_F(DriverVpd, ReadsModelFromDriver)
{
    constexpr int UNKNOWN_BOARD = 200;
    KdlVpdInfo vpd{.version = 1};
    EXPECT_EQ(TVXKDLGetVPD(port(0xE200)->board, &vpd, sizeof vpd), KDL_OK);
    EXPECT_STREQ(vpd.model, port(0xE200)->model);
    EXPECT_NE(TVXKDLGetVPD(UNKNOWN_BOARD, &vpd, sizeof vpd), KDL_OK);
}

TEST_F(DriverVpd, FindsProgramTypeInVpdText)
{
    constexpr int CONTAINED = 0, MISSING = 1;
    struct Case {
        std::string text;
        uint8_t type, value;
        int result;
    };
    const Case CASES[] = {
        {"T2:0X01,0X05 T3:0X07", 2, 5, CONTAINED},
        {"T2:0X01,0X05 T3:0X07", 2, 1, CONTAINED},
        {"T2:0X01,0X05 T3:0X07", 3, 7, CONTAINED},
        {"T2:0X01,0X05 T3:0X07", 3, 5, MISSING},
        {"T2:0X01,0X05 T3:0X07", 4, 7, MISSING},
        {"T1a:c,2FF,T1A:4", 0x1A, 0x0C, CONTAINED},
        {"T1a:c,2FF,T1A:4", 0x1A, 0xFF, CONTAINED},
        {"T1a:c,2FF,T1A:4", 0x1A, 4, MISSING},  // only the first entry for a type is used
        {"T", 0, 0, MISSING},
        {"", 0, 0, MISSING},
        {std::string(300, 'x'), 0, 0, MISSING},
        {std::string(250, ' ') + "T2:1,5", 2, 1, CONTAINED},
        {std::string(252, ' ') + "T2:1,5", 2, 5, MISSING},  // the text ends after 256 characters
    };
    for (const Case& row : CASES)
        EXPECT_EQ(checkVPDProgType(row.text.c_str(), row.type, row.value), row.result)
            << row.text << " " << int(row.type) << ":" << int(row.value);
}
