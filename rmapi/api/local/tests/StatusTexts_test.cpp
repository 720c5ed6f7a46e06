#include <gtest/gtest.h>

#include <algorithm>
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

// Other programs and remote hosts use the numbers of the status codes, so these numbers must not change. Tests use the
// names, and this table compares the names with the numbers.
constexpr struct {
    RM_STATUS name, number;
} NUMBERS[] = {
    {RM_STATUS_OK, 0},
    {RM_STATUS_ERROR, 1},
    {RM_STATUS_ERROR_NOT_SUPPORTED, 2},
    {RM_STATUS_ERROR_INVALID_ARG, 4},
    {RM_STATUS_ERROR_WWN_FORMAT, 5},
    {RM_STATUS_ERROR_MORE_DATA, 7},
    {RM_STATUS_ERROR_NO_RESOURCE, 8},
    {RM_STATUS_ERROR_VERSION_TYPE, 11},
    {RM_STATUS_ERROR_LIBKDL, 12},
    {RM_STATUS_ERROR_PARAM_VALUE, 21},
    {RM_STATUS_ERROR_SMALL_BUFFER, 29},
    {RM_STATUS_ERROR_PATH_LENGTH, 31},
    {RM_STATUS_ERROR_PARTIAL_DATA, 32},
    {RM_STATUS_ERROR_HBA_BUSY, 64},
    {RM_STATUS_ERROR_NOT_PRIVILEGED, 65},
    {RM_STATUS_ERROR_WWN_NOT_SUPPORTED, 89},
    {RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS, 97},
    {RM_STATUS_ERROR_MAL, 114},
    {RM_STATUS_ERROR_NULL_BUFFER, 186},
    {RM_STATUS_ERROR_NOT_DOVOVE_PORT, 190},
    {RM_STATUS_ERROR_BUFFER_TOO_SMALL, 191},
    {RM_STATUS_ERROR_NO_LOCAL_HBA, 192},
    {RM_STATUS_ERROR_INCOMP_IMAGE, 194},
    {RM_STATUS_ERROR_CHECKSUM, 195},
    {RM_STATUS_ERROR_OPENING_RESOURCE, 200},
    {RM_STATUS_ERROR_BOOT_ENABLED, 221},
    {RM_STATUS_ERROR_NO_DCB, 222},
    {RM_STATUS_ERROR_HBA_OVERHEAT, 231},
    {RM_STATUS_ERROR_REBOOT_REQUIRED, 247},
    {RM_STATUS_ERROR_HW_NOT_SUPPORTED, 248},
    {RM_STATUS_ERROR_INVALID_WWN, 249},
    {RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, 251},
    {RM_STATUS_ERROR_BUFFER_OVERFLOW, 255},
    {RM_STATUS_ERROR_AVAILABLE_PERSONALITIES, 311},
    {RM_STATUS_ERROR_CONFIGURED_PERSONALITY, 312},
    {RM_STATUS_ERROR_PERSONALITY, 320},
    {RM_STATUS_ERROR_LINK_DOWN, 351},
    {RM_STATUS_ERROR_PORT_TOO_SLOW, 710},
    {RM_STATUS_END, 9999},
};
static_assert(std::ranges::all_of(NUMBERS, [](const auto& row) { return row.name == row.number; }));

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
