#include "rmapi/adapters/boards/Sysfs.h"

#include <gtest/gtest.h>

TEST(NvmeNames, ParsesNameFromSysfs)
{
    // A name in sysfs consists of "0x" and 16 hexadecimal digits. All valid texts below contain the name NAME. For any
    // other text, strWwn2HbaName() stores a zero name.
    constexpr HBA_NAME NAME{{0x10, 0, 0, 0x02, 0xd0, 0xF0, 0x00, 0x01}};
    constexpr int SUCCESS = 0, FAILURE = 1;
    const struct {
        const char* text;
        bool isValid;
    } cases[] = {
        {"0x10000002d0f00001", true},        {"0X10000002D0F00001", true},  {"0x10000002d0f0000", false},
        {"10000002d0f0000100", false},       {"0x10000002d0f0000g", false}, {"", false},
        {"0x10000002d0f00001000000", false},
    };
    for (const auto& row : cases) {
        HBA_NAME name = NAME;
        EXPECT_EQ(strWwn2HbaName(&name, row.text), row.isValid ? SUCCESS : FAILURE) << row.text;
        EXPECT_EQ(name, row.isValid ? NAME : HBA_NAME{}) << row.text;
    }
}
