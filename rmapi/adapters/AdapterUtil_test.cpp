// run: simhost
#include "rmapi/adapters/AdapterUtil.h"

#include <gmock/gmock.h>

#include <cstring>
#include <numeric>

#include "MakerIds.h"
#include "RmHost.h"
#include "platform/kdl/Kdl.h"
#include "platform/testing/AdapterTest.h"
#include "platform/testing/Processes.h"
#include "rmapi/adapters/Mailbox.h"

using testing::ElementsAre;

class AdapterUtilTest : public AdapterTest {};

TEST_F(AdapterUtilTest, DriverStatusesOfAuthentication)
{
    // 0x8012 has no row in the table, and 70 is a result, not a driver code; both must become the
    // general error 1.
    constexpr std::pair<uint32_t, RM_STATUS> STATUSES[] = {
        {0, 0},      {0x8001, 70}, {0x8002, 87}, {0x8003, 88}, {0x8004, 71}, {0x800B, 78}, {0x800C, 79}, {0x8011, 84},
        {0x8012, 1}, {0x8030, 85}, {0x8032, 93}, {0x8033, 95}, {0x8034, 94}, {0x8040, 96}, {70, 1},
    };
    for (const auto& [driver, expected] : STATUSES) {
        uint32_t status = driver;
        mapDhchapStatus(&status);
        EXPECT_EQ(status, expected) << std::hex << driver;
    }
}

TEST_F(AdapterUtilTest, OwnPortsAreKnownByTheCompanyInTheirName)
{
    HBA_NAME name;
    memcpy(name.wwn, port(0xE100)->wwpn, sizeof name.wwn);  // begins with 24:00
    EXPECT_TRUE(IsDovovePort(&name));
    // Byte 4 is the last one of the company id, so one changed bit there is enough to make the
    // port a foreign one.
    name.wwn[4] ^= 1;
    EXPECT_FALSE(IsDovovePort(&name));
}

TEST_F(AdapterUtilTest, LocalHostByItsAddress)
{
    EXPECT_TRUE(IsProxyLocalhost({{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, 1}}));
    EXPECT_FALSE(IsProxyLocalhost({{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, 2}}));
    EXPECT_FALSE(IsProxyLocalhost({{HOST_OUT_OF_BAND, HOST_IN_TABLE, 0, 0, 127, 0, 0, 1}}));  // an id that has no host
}

TEST_F(AdapterUtilTest, PrivilegesBelongToTheRealUser)
{
    constexpr uid_t NOBODY = 65534;
    EXPECT_TRUE(IsPrivilegedUser());
    // The user is changed in another process so that this one stays root for the other tests.
    // Giving up only the effective id leaves the real user root.
    EXPECT_TRUE(inOtherProcess([] { return seteuid(NOBODY) == 0 && IsPrivilegedUser(); }));
    // The reverse case: the effective user stays root while the real one is not, and that must not
    // be enough.
    EXPECT_TRUE(inOtherProcess([] { return setreuid(NOBODY, 0) == 0 && !IsPrivilegedUser(); }));
}

TEST_F(AdapterUtilTest, VpdRecordOfABoard)
{
    // The version has to be set before the call, as the driver library's record requires.
    KdlVpdInfo vpd{.version = 1};
    EXPECT_EQ(TVXKDLGetVPD(port(0xE200)->board, &vpd, sizeof vpd), 0);
    EXPECT_STREQ(vpd.model, port(0xE200)->model);
    EXPECT_NE(TVXKDLGetVPD(200, &vpd, sizeof vpd), 0);
}

TEST_F(AdapterUtilTest, ProgramTypesInVpdTexts)
{
    struct Case {
        std::string text;
        uint8_t type, value;
        int result;
    };
    // Types and values in the texts are hexadecimal, and only the last two digits count, so "2FF"
    // matches 0xFF. In the last two rows the limit matters: after 250 blanks the '1' is character
    // 253 and is found, while after 252 blanks the '1' is character 255, the last one read, and
    // the '5' at 257 is cut off.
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

TEST_F(AdapterUtilTest, WordsChangeTheirByteOrderInPlace)
{
    uint8_t bytes[10];
    std::iota(std::begin(bytes), std::end(bytes), 0);
    // Ten bytes hold two whole words; bytes 8 and 9 must keep their places.
    EXPECT_EQ(SwapDataBlock(bytes, bytes, sizeof bytes), 2);
    EXPECT_THAT(bytes, ElementsAre(3, 2, 1, 0, 7, 6, 5, 4, 8, 9));
}

TEST_F(AdapterUtilTest, OnlyTheNumbersOfSenseDataChangeTheirByteOrder)
{
    // Both arrays are two bytes longer than sense data, so a write past byte 17 would show in the
    // zeros at the end of the result.
    uint8_t sense[20];
    uint8_t swapped[20] = {};
    std::iota(std::begin(sense), std::end(sense), 0);
    SwapScsiSenseBlock(swapped, sense, 18);
    EXPECT_THAT(swapped, ElementsAre(0, 1, 2, 6, 5, 4, 3, 7, 11, 10, 9, 8, 12, 13, 14, 15, 16, 17, 0, 0));

    // Pretends that the host is big-endian, where the data must be copied unchanged. The flag is
    // global, so it is put back before the result is checked and before other tests run.
    gHostEndian = 1;
    SwapScsiSenseBlock(swapped, sense, 18);
    gHostEndian = 0;
    EXPECT_THAT(swapped, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 0, 0));
}
