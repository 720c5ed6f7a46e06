// CTest runs this file on a simulated host.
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
    EXPECT_EQ(TVXKDLGetVPD(port(DIREZOV_G5)->board, &vpd, sizeof vpd), KDL_OK);
    EXPECT_STREQ(vpd.model, port(DIREZOV_G5)->model);
    EXPECT_NE(TVXKDLGetVPD(UNKNOWN_BOARD, &vpd, sizeof vpd), KDL_OK);
}

TEST_F(DriverVpd, FindsProgramTypeInVpdText)
{
    // This text says that the adapter accepts programs of type 2 with the values 1 and 5, and of type 3 with the
    // value 7.
    constexpr char TWO_TYPES[] = "T2:0X01,0X05 T3:0X07";
    // Numbers without "0X" are valid, too, and only their last two digits count. For a type with two entries, only the
    // first one counts.
    constexpr char SHORT_FORM[] = "T1a:c,2FF,T1A:4";
    constexpr int CONTAINED = 0, MISSING = 1;
    struct Case {
        std::string text;
        uint8_t type, value;
        int result;
    };
    const Case CASES[] = {
        {TWO_TYPES, 2, 5, CONTAINED},
        {TWO_TYPES, 2, 1, CONTAINED},
        {TWO_TYPES, 3, 7, CONTAINED},
        {TWO_TYPES, 3, 5, MISSING},
        {TWO_TYPES, 4, 7, MISSING},
        {SHORT_FORM, 0x1A, 0x0C, CONTAINED},
        {SHORT_FORM, 0x1A, 0xFF, CONTAINED},
        {SHORT_FORM, 0x1A, 4, MISSING},
        {"T", 0, 0, MISSING},
        {"", 0, 0, MISSING},
        {std::string(300, 'x'), 0, 0, MISSING},
        {std::string(250, ' ') + "T2:1,5", 2, 1, CONTAINED},
        {std::string(252, ' ') + "T2:1,5", 2, 5, MISSING},  // the text ends after 256 characters
    };
    for (const Case& row : CASES)
        EXPECT_EQ(checkVPDProgType(row.text.c_str(), row.type, row.value), row.result)
            << "type " << int{row.type} << ", value " << int{row.value} << " in " << row.text;
}
