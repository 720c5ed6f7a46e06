// CTest runs this file on a simulated host: --scenario none --net rrm-firmware=10.34.0.1
#include "rmapi/remote/requests/RrmApiFirmware.h"

#include "rmapi/remote/requests/tests/RequestTest.h"

namespace {
class RemoteFirmware : public RequestTest {
protected:
    RemoteFirmware() : RequestTest("rrm-firmware") {}

    // Flags of a download. WITH_OPTION sets an option in the header of the request, whose meaning only agents know.
    static constexpr uint32_t TO_ADAPTER = 0, WITH_OPTION = 2, TO_CHIP = 8;

    const std::string portAndHost = formatHex(PORT) + formatHex(agent.host());
};
}  // namespace

TEST_F(RemoteFirmware, SendsTheNameOfTheFirmwareFile)
{
    // A download sends the flags, the names of port and host, and the name of the file. It fails, because the remote
    // host has no such port.
    EXPECT_EQ(sendFile("firmware"), RM_STATUS_OK);
    EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", WITH_OPTION), RM_STATUS_ERROR_FIRMWARE_DOWNLOAD);
    EXPECT_EQ(formatLastPayload(), PAYLOAD_MARK + formatWord(WITH_OPTION) + portAndHost + formatFileName("remote.bin"));
    constexpr size_t OPTIONS_POSITION = 4;
    EXPECT_EQ(formatHex(agent.receivedRequests().back().substr(OPTIONS_POSITION, 4)), "0a106000")
        << "the third byte must contain the option 0x40 for the flag WITH_OPTION, and the option 0x20 of all requests";

    // A download as a diagnostic test sends the length of the name before the name. It also returns the handle that the
    // agent has sent.
    constexpr uint32_t ANY_FLAGS = 0x01020304, HANDLE = 0x0A0B0C0D;
    const std::string unusedWord = formatWord(0);
    uint32_t handle = 0;
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DOWNLOAD_AS_TEST, unusedWord + formatWord(HANDLE)));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", ANY_FLAGS, &handle), RM_STATUS_OK);
    EXPECT_EQ(handle, HANDLE);
    EXPECT_EQ(formatLastPayload(), PAYLOAD_MARK + unusedWord + portAndHost + formatWord(ANY_FLAGS) +
                                       formatWord(strlen("remote.bin")) + formatTextField("remote.bin", 16));

    // The agent checks the file first, and then the port, which the remote host does not have.
    agent.replyNormally();
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "missing", 0, &handle), RM_STATUS_ERROR_OPENING_RESOURCE);
}

TEST_F(RemoteFirmware, ReturnsWhyADownloadWasRefused)
{
    // These vendor bytes say why a download was refused, if the reason is REASON_VENDOR and the explanation is 0.
    // STATUS_FOLLOWS is only for the FCoE chip: the first word of data is the status.
    constexpr uint8_t DOWNLOAD_FAILED = 0x03, WRONG_IMAGE_TYPE = 0x08, MAILBOX_BUSY = 0x13, MAILBOX_TIMEOUT = 0x14,
                      MAILBOX_FAILED = 0x15, STATUS_FOLLOWS = 0x17, REBOOT_NEEDED = 0x18;
    constexpr size_t FIRST_DATA_WORD = 108;
    const Refusal withStatus = {.vendorByte = STATUS_FOLLOWS,
                                .statusWord = RM_STATUS_ERROR_RIZSEC_MODULE,
                                .statusWordPosition = FIRST_DATA_WORD};
    const Refusal withStatusOk = {
        .vendorByte = STATUS_FOLLOWS, .statusWord = RM_STATUS_OK, .statusWordPosition = FIRST_DATA_WORD};
    const struct {
        const char* scenario;
        Refusal refusal;
        uint32_t flags;
        RM_STATUS status;
    } rows[] = {
        {"wrong image", {.vendorByte = WRONG_IMAGE_TYPE}, TO_ADAPTER, RM_STATUS_ERROR_RSC_TYPE},
        {"failed", {.vendorByte = DOWNLOAD_FAILED}, TO_ADAPTER, RM_STATUS_ERROR_FIRMWARE_DOWNLOAD},
        {"mailbox failed", {.vendorByte = MAILBOX_FAILED}, TO_ADAPTER, RM_STATUS_ERROR_MAILBOX_FAILED},
        {"mailbox busy", {.vendorByte = MAILBOX_BUSY}, TO_ADAPTER, RM_STATUS_ERROR_MAILBOX_BUSY},
        {"mailbox time-out", {.vendorByte = MAILBOX_TIMEOUT}, TO_ADAPTER, RM_STATUS_ERROR_MAILBOX_TIMEOUT},
        {"reboot needed", {.vendorByte = REBOOT_NEEDED}, TO_ADAPTER, RM_STATUS_ERROR_REBOOT_REQUIRED},
        {"no vendor byte", {}, TO_ADAPTER, RM_STATUS_ERROR},
        {"an explanation", {.explanation = 1, .vendorByte = WRONG_IMAGE_TYPE}, TO_ADAPTER, RM_STATUS_ERROR},
        {"another reason", {.reason = REASON_OTHER, .vendorByte = WRONG_IMAGE_TYPE}, TO_ADAPTER, RM_STATUS_ERROR},
        {"chip, with a status", withStatus, TO_CHIP, RM_STATUS_ERROR_RIZSEC_MODULE},
        {"chip, with the status RM_STATUS_OK", withStatusOk, TO_CHIP, RM_STATUS_ERROR},
        {"adapter, with the refusal of a chip", withStatus, TO_ADAPTER, RM_STATUS_ERROR},
        {"chip, with the refusal of an adapter", {.vendorByte = WRONG_IMAGE_TYPE}, TO_CHIP, RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        agent.sendOrder(formatRefuseOrder(opcodes::DOWNLOAD, row.refusal));
        EXPECT_EQ(RRM_DownloadFirmware(agent.host(), PORT, "remote.bin", row.flags), row.status) << row.scenario;
    }
}

TEST_F(RemoteFirmware, ReturnsWhyADownloadInTheBackgroundWasRefused)
{
    // RRM_DiagDownloadFirmware() starts a download that runs in the background, like a diagnostic test. Each row
    // contains a refusal of the agent, and the status that the function must return.
    const struct {
        const char* scenario;
        Refusal refusal;
        RM_STATUS status;
    } rows[] = {
        {"unknown command", {.reason = REASON_UNKNOWN_COMMAND}, RM_STATUS_ERROR_NOT_SUPPORTED},
        {"with a status", {.statusWord = RM_STATUS_ERROR_SHORT_FWIMAGE}, RM_STATUS_ERROR_SHORT_FWIMAGE},
        {"with the status RM_STATUS_OK", {.statusWord = RM_STATUS_OK}, RM_STATUS_ERROR},
        {"another reason", {.reason = REASON_OTHER}, RM_STATUS_ERROR},
    };
    constexpr uint32_t UNCHANGED = 99;
    uint32_t handle = UNCHANGED;
    for (const auto& row : rows) {
        agent.sendOrder(formatRefuseOrder(opcodes::DOWNLOAD_AS_TEST, row.refusal));
        EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), row.status) << row.scenario;
    }

    // The agent accepts the request, but its reply ends within the handle. The handle occupies the bytes 4 to 7 of the
    // payload.
    agent.replyNormally();
    agent.sendOrder(formatReplyOrder(opcodes::DOWNLOAD_AS_TEST, {.payload = formatZeros(4 + 3)}));
    EXPECT_EQ(RRM_DiagDownloadFirmware(agent.host(), PORT, "remote.bin", 0, &handle), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(handle, UNCHANGED);
}
