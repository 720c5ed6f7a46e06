// run: simhost --scenario none --net rrm-firmware=10.34.0.1
#include "rmapi/remote/requests/RrmApiFirmware.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteFirmware : public RequestTest {
protected:
    RemoteFirmware() : RequestTest("rrm-firmware") {}
};
}  // namespace

// As the port's name and the host's address travel.
static const std::string PORT_AND_HOST = parseHex("100002d0f0010203 ff00255b0a220002");

TEST_F(RemoteFirmware, DownloadsNameTheirFile)
{
    constexpr uint32_t WITH_OPTION = 2;
    EXPECT_EQ(sendFile("firmware"), 0u);
    EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", WITH_OPTION), 151u)
        << "that host has no such port";
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(4, 4)), "0a106000");
    EXPECT_EQ(formatHex(lastPayload()), formatHex(parseHex("000000c9 00000002") + PORT_AND_HOST + parseHex("0000002b") + zeros(28) +
                                  "remote.bin" + zeros(2)));

    uint32_t handle = 0;
    agent.sendOrder(formatAcceptOrder("12c", "00000000 01020300"));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0x01020304, &handle), 0u);
    EXPECT_EQ(handle, 0x01020300u);
    EXPECT_EQ(formatHex(lastPayload()),
              formatHex(parseHex("000000c9 00000000") + PORT_AND_HOST + parseHex("01020304 0000000a") + "remote.bin" + zeros(6)));

    agent.sendOrder("normal");
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), 190u) << "no port of that host";
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "missing", 0, &handle), 200u);
}

TEST_F(RemoteFirmware, DownloadsTellWhyTheyWereRefused)
{
    constexpr uint32_t TO_CHIP = 8;
    const struct {
        const char* refusal;
        uint32_t flags;
        RM_STATUS status;
    } rows[] = {
        {"ff 0 8", 0, 207},
        {"ff 0 3", 0, 151},
        {"ff 0 15", 0, 148},
        {"ff 0 13", 0, 150},
        {"ff 0 14", 0, 149},
        {"ff 0 18", 0, 247},
        {"ff 0 0", 0, 1},
        {"ff 1 8", 0, 1},
        {"9 0 8", 0, 1},
        {"ff 0 17 108 1f5", TO_CHIP, 501},
        {"ff 0 17 108 0", TO_CHIP, 1},
        {"ff 0 17 108 1f5", 0, 1},
        {"ff 0 8", TO_CHIP, 1},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 123 ") + row.refusal);
        EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", row.flags), row.status) << row.refusal;
    }
}

TEST_F(RemoteFirmware, DownloadsAsTestsTellWhyTheyWereRefused)
{
    const struct {
        const char* refusal;
        RM_STATUS status;
    } rows[] = {{"1 0 0", 2}, {"ff 0 0 112 c5", 197}, {"ff 0 0 112 0", 1}, {"9 0 0", 1}};
    uint32_t handle = 99;
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 12c ") + row.refusal);
        EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), row.status) << row.refusal;
    }
    agent.sendOrder("normal");
    agent.sendOrder("answer 12c " + formatHex(parseHex("02000000 0a102000 80024000") + zeros(99)));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), 188u);
    EXPECT_EQ(handle, 99u);
}
