#include <gtest/gtest.h>

#include <cstring>

#include "RmLibrary.h"

namespace {

struct StatusCase {
    RM_STATUS code;
    RM_STATUS result;  // of RM_StatusString()
    const char* text;
};

constexpr RM_STATUS FOUND = RM_STATUS_OK, HAS_NO_TEXT = RM_STATUS_ERROR_INVALID_ARG;

constexpr StatusCase CASES[] = {
    {0, FOUND, "OK"},
    {400, FOUND, "OK"},
    {9, FOUND, "Not Supported for Target Mode Adapters"},
    {107, FOUND, "Action will exceed maximum allowed by CNA. "},
    {92, FOUND, "WWN Management: feature NOT AVAILABLE.\n"},
    {5, FOUND,
     "Invalid WWN detected.\n\nA valid WWN must have one of the following formats:\n10:00:xx:xx:xx:xx:xx:xx\n\nor\n\n"
     "Yx:xx:xx:xx:xx:xx:xx:xx\n\nwhere x is any hexadecimal character and Y is the hexadecimal value of 3, 5, C, D, "
     "E, or F."},
    {901, FOUND, "The firmware log capture is not started."},
    {9999, HAS_NO_TEXT, ""},  // RM_STATUS_END marks the end of the list of codes
    {8, HAS_NO_TEXT, ""},
    {65, HAS_NO_TEXT, ""},
    {RM_STATUS(-1), HAS_NO_TEXT, ""},
};

}  // namespace

TEST(StatusText, IsEmptyForAnUnknownCode)
{
    for (const StatusCase& row : CASES) {
        char text[256] = "something else";
        EXPECT_EQ(RM_StatusString(row.code, text, 255), row.result) << "status code " << row.code;
        EXPECT_STREQ(text, row.text);
    }
}

TEST(StatusText, IsShortenedToTheSizeOfTheBuffer)
{
    char text[] = "1234567890";
    EXPECT_EQ(RM_StatusString(RM_STATUS_ERROR_NOT_SUPPORTED, text, 4), RM_STATUS_OK);
    EXPECT_STREQ(text, "Not");
    EXPECT_STREQ(text + 4, "567890") << "the bytes behind the buffer must be unchanged";
    EXPECT_NE(RM_StatusString(RM_STATUS_OK, nullptr, 0), RM_STATUS_OK);
}
