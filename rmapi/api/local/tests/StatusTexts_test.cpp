#include <gtest/gtest.h>

#include <cstring>

#include "RmLibrary.h"

TEST(StatusText, DescribesEachKnownCode)
{
    // These are some of the codes with a text. The codes are numbers here, and not constants, because other programs
    // also use these numbers.
    const struct {
        RM_STATUS code;
        const char* text;
    } knownCodes[] = {
        {0, "OK"},
        {400, "OK"},  // RM_STATUS_ERROR_CIM_OK, which has the same text as RM_STATUS_OK
        {9, "Not Supported for Target Mode Adapters"},
        {107, "Action will exceed maximum allowed by CNA. "},
        {92, "WWN Management: feature NOT AVAILABLE.\n"},
        {5,
         "Invalid WWN detected.\n\nA valid WWN must have one of the following formats:\n10:00:xx:xx:xx:xx:xx:xx\n\n"
         "or\n\nYx:xx:xx:xx:xx:xx:xx:xx\n\nwhere x is any hexadecimal character and Y is the hexadecimal value of "
         "3, 5, C, D, E, or F."},
        {901, "The firmware log capture is not started."},
    };
    for (const auto& row : knownCodes) {
        SCOPED_TRACE(row.code);
        char text[256] = "something else";
        EXPECT_EQ(RM_StatusString(row.code, text, sizeof text), RM_STATUS_OK);
        EXPECT_STREQ(text, row.text);
    }

    // There is no text for these codes. RM_StatusString() clears the buffer.
    constexpr RM_STATUS END_OF_CODES = 9999, MINUS_ONE = RM_STATUS(-1);
    for (const RM_STATUS unknownCode : {END_OF_CODES, RM_STATUS(8), RM_STATUS(65), MINUS_ONE}) {
        SCOPED_TRACE(unknownCode);
        char text[256] = "something else";
        EXPECT_EQ(RM_StatusString(unknownCode, text, sizeof text), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_STREQ(text, "");
    }
}

TEST(StatusText, IsShortenedToTheSizeOfTheBuffer)
{
    // The text begins with "Not Supported". The buffer has four bytes, and the last one is for the terminating NUL.
    constexpr uint32_t SIZE = 4;
    char text[] = "1234567890";
    EXPECT_EQ(RM_StatusString(RM_STATUS_ERROR_NOT_SUPPORTED, text, SIZE), RM_STATUS_OK);
    EXPECT_STREQ(text, "Not");
    EXPECT_STREQ(text + SIZE, "567890") << "the bytes behind the buffer must be unchanged";

    EXPECT_NE(RM_StatusString(RM_STATUS_OK, nullptr, 0), RM_STATUS_OK) << "a buffer is required";
}
