// run: simhost
#include <gmock/gmock.h>

#include <cstring>

#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

class DriverVpd : public AdapterTest {};

TEST_F(DriverVpd, VpdRecordOfABoard)
{
    KdlVpdInfo vpd{.version = 1};
    EXPECT_EQ(TVXKDLGetVPD(port(0xE200)->board, &vpd, sizeof vpd), 0);
    EXPECT_STREQ(vpd.model, port(0xE200)->model);
    EXPECT_NE(TVXKDLGetVPD(200, &vpd, sizeof vpd), 0);
}

TEST_F(DriverVpd, ProgramTypesInVpdTexts)
{
    struct Case {
        std::string text;
        uint8_t type, value;
        int result;
    };
    const Case CASES[] = {
        {"T2:0X01,0X05 T3:0X07", 2, 5, 0},
        {"T2:0X01,0X05 T3:0X07", 2, 1, 0},
        {"T2:0X01,0X05 T3:0X07", 3, 7, 0},
        {"T2:0X01,0X05 T3:0X07", 3, 5, 1},
        {"T2:0X01,0X05 T3:0X07", 4, 7, 1},
        {"T1a:c,2FF,T1A:4", 0x1A, 0x0C, 0},
        {"T1a:c,2FF,T1A:4", 0x1A, 0xFF, 0},
        {"T1a:c,2FF,T1A:4", 0x1A, 4, 1},  // only the first entry of a type counts
        {"T", 0, 0, 1},
        {"", 0, 0, 1},
        {std::string(300, 'x'), 0, 0, 1},
        {std::string(250, ' ') + "T2:1,5", 2, 1, 0},
        {std::string(252, ' ') + "T2:1,5", 2, 5, 1},  // beyond the 256 characters of the field
    };
    for (const Case& row : CASES)
        EXPECT_EQ(checkVPDProgType(row.text.c_str(), row.type, row.value), row.result)
            << row.text << " " << int(row.type) << ":" << int(row.value);
}
