#include "rmapi/adapters/boards/Sysfs.h"

#include <gtest/gtest.h>

TEST(NvmeNames, TextsOfSysfs)
{
    constexpr HBA_NAME NAME{{0x10, 0, 0, 0x02, 0xd0, 0xF0, 0x00, 0x01}};
    const struct {
        const char* text;
        int status;
    } cases[] = {
        {"0x10000002d0f00001", 0},       {"0X10000002D0F00001", 0}, {"0x10000002d0f0000", 1},
        {"10000002d0f0000100", 1},       {"0x10000002d0f0000g", 1}, {"", 1},
        {"0x10000002d0f00001000000", 1},
    };
    for (const auto& row : cases) {
        HBA_NAME name = NAME;
        EXPECT_EQ(strWwn2HbaName(&name, row.text), row.status) << row.text;
        EXPECT_EQ(name, row.status ? HBA_NAME{} : NAME) << row.text;
    }
}
