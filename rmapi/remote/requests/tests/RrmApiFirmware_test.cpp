// run: simhost --scenario none --net rrm-firmware=10.34.0.1
#include "rmapi/remote/requests/RrmApiFirmware.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteFirmware : public RequestTest {
protected:
    RemoteFirmware() : RequestTest("rrm-firmware") {}
};
}  // namespace

// The name of the port and the address of the host, as they appear in a request.
static const std::string PORT_AND_HOST = parseHex("100002d0f0010203 ff00255b0a220002");

TEST_F(RemoteFirmware, SendsTheNameOfTheFirmwareFile)
{
    // A download sends the flags, the names of port and host, and the name of the file. It fails because the agent has
    // no such port.
    constexpr uint32_t WITH_OPTION = 2;
    EXPECT_EQ(sendFile("firmware"), RM_STATUS_OK);
    EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", WITH_OPTION), RM_STATUS_ERROR_FIRMWARE_DOWNLOAD);
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(4, 4)), "0a106000");
    EXPECT_EQ(formatHex(lastPayload()), formatHex(parseHex("000000c9 00000002") + PORT_AND_HOST + parseHex("0000002b") +
                                                  zeros(28) + "remote.bin" + zeros(2)));

    // A download as a diagnostic test also returns a handle.
    uint32_t handle = 0;
    agent.sendOrder(formatAcceptOrder("12c", "00000000 01020300"));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0x01020304, &handle), RM_STATUS_OK);
    EXPECT_EQ(handle, 0x01020300u);
    EXPECT_EQ(formatHex(lastPayload()), formatHex(parseHex("000000c9 00000000") + PORT_AND_HOST +
                                                  parseHex("01020304 0000000a") + "remote.bin" + zeros(6)));

    // The agent checks the file first, and then the port, which the remote host does not have.
    agent.sendOrder("normal");
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "missing", 0, &handle), RM_STATUS_ERROR_OPENING_RESOURCE);
}

TEST_F(RemoteFirmware, ReturnsWhyADownloadWasRefused)
{
    constexpr uint32_t TO_CHIP = 8;
    const struct {
        const char* refusal;  // reason, explanation, vendor byte, and a word at a position of the reply
        uint32_t flags;
        RM_STATUS status;
    } rows[] = {
        {.refusal = "ff 0 8", .flags = 0, .status = RM_STATUS_ERROR_RSC_TYPE},
        {.refusal = "ff 0 3", .flags = 0, .status = RM_STATUS_ERROR_FIRMWARE_DOWNLOAD},
        {.refusal = "ff 0 15", .flags = 0, .status = RM_STATUS_ERROR_MAILBOX_FAILED},
        {.refusal = "ff 0 13", .flags = 0, .status = RM_STATUS_ERROR_MAILBOX_BUSY},
        {.refusal = "ff 0 14", .flags = 0, .status = RM_STATUS_ERROR_MAILBOX_TIMEOUT},
        {.refusal = "ff 0 18", .flags = 0, .status = RM_STATUS_ERROR_REBOOT_REQUIRED},
        {.refusal = "ff 0 0", .flags = 0, .status = RM_STATUS_ERROR},
        {.refusal = "ff 1 8", .flags = 0, .status = RM_STATUS_ERROR},
        {.refusal = "9 0 8", .flags = 0, .status = RM_STATUS_ERROR},
        {.refusal = "ff 0 17 108 1f5", .flags = TO_CHIP, .status = RM_STATUS_ERROR_RIZSEC_MODULE},
        {.refusal = "ff 0 17 108 0", .flags = TO_CHIP, .status = RM_STATUS_ERROR},
        {.refusal = "ff 0 17 108 1f5", .flags = 0, .status = RM_STATUS_ERROR},
        {.refusal = "ff 0 8", .flags = TO_CHIP, .status = RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 123 ") + row.refusal);
        EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", row.flags), row.status) << row.refusal;
    }
}

TEST_F(RemoteFirmware, ReturnsWhyADownloadAsATestWasRefused)
{
    const struct {
        const char* refusal;  // reason, explanation, vendor byte, and a word at a position of the reply
        RM_STATUS status;
    } rows[] = {{"1 0 0", RM_STATUS_ERROR_NOT_SUPPORTED},
                {"ff 0 0 112 c5", RM_STATUS_ERROR_SHORT_FWIMAGE},
                {"ff 0 0 112 0", RM_STATUS_ERROR},
                {"9 0 0", RM_STATUS_ERROR}};
    uint32_t handle = 99;
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 12c ") + row.refusal);
        EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), row.status) << row.refusal;
    }

    // The agent accepts the request, but its reply is too short for a handle.
    agent.sendOrder("normal");
    agent.sendOrder("answer 12c " + formatHex(parseHex("02000000 0a102000 80024000") + zeros(99)));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(handle, 99u);
}
