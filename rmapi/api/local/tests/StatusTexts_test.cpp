#include <gtest/gtest.h>

#include <cstring>

#include "RmLibrary.h"

namespace {

struct StatusCase {
    RM_STATUS code;
    RM_STATUS result;
    const char* text;
};

constexpr StatusCase CASES[] = {
    {0, 0, "OK"},
    {400, 0, "OK"},
    {9, 0, "Not Supported for Target Mode Adapters"},
    {107, 0, "Action will exceed maximum allowed by CNA. "},
    {92, 0, "WWN Management: feature NOT AVAILABLE.\n"},
    {5, 0,
     "Invalid WWN detected.\n\nA valid WWN must have one of the following formats:\n10:00:xx:xx:xx:xx:xx:xx\n\nor\n\n"
     "Yx:xx:xx:xx:xx:xx:xx:xx\n\nwhere x is any hexadecimal character and Y is the hexadecimal value of 3, 5, C, D, "
     "E, or F."},
    {901, 0, "The firmware log capture is not started."},
    {9999, 4, ""},  // the end of the table
    {8, 4, ""},
    {65, 4, ""},
    {RM_STATUS(-1), 4, ""},
};

}  // namespace

TEST(StatusText, IsWholeOrEmpty)
{
    for (const StatusCase& row : CASES) {
        char text[256] = "something else";
        EXPECT_EQ(RM_StatusString(row.code, text, 255), row.result) << row.code;
        EXPECT_STREQ(text, row.text);
    }
}

TEST(StatusText, StaysInTheBuffer)
{
    char text[] = "1234567890";
    EXPECT_EQ(RM_StatusString(RM_STATUS_ERROR_NOT_SUPPORTED, text, 4), 0u);
    EXPECT_STREQ(text, "Not");
    EXPECT_STREQ(text + 4, "567890");
    EXPECT_NE(RM_StatusString(RM_STATUS_OK, nullptr, 0), 0u);
}
