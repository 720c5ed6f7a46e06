#include "rmapi/remote/requests/RrmApiFirmware.h"

#include <cstring>
#include <string>

#include "RmFirmware.h"
#include "common/Log.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/ExchangeTraces.h"
#include "rmapi/remote/requests/FileNameBlock.h"

enum : uint16_t {
    REQUEST_DOWNLOAD = 0x123,
    REQUEST_DOWNLOAD_AS_TEST = 0x12C,
};

// Converts the vendor byte of a rejected download into a status. This function is only for downloads to the adapter
// itself. For downloads to the FCoE chip, the vendor byte has other values.
static RM_STATUS getStatusOfRejectedAdapterDownload(uint8_t vendorByte)
{
    switch (vendorByte) {
        case ADAPTER_DOWNLOAD_FAILED:
            return RM_STATUS_ERROR_FIRMWARE_DOWNLOAD;
        case ADAPTER_WRONG_IMAGE_TYPE:
            return RM_STATUS_ERROR_RSC_TYPE;
        case ADAPTER_MAILBOX_BUSY:
            return RM_STATUS_ERROR_MAILBOX_BUSY;
        case ADAPTER_MAILBOX_TIMEOUT:
            return RM_STATUS_ERROR_MAILBOX_TIMEOUT;
        case ADAPTER_MAILBOX_FAILED:
            return RM_STATUS_ERROR_MAILBOX_FAILED;
        case ADAPTER_REBOOT_NEEDED:
            return RM_STATUS_ERROR_REBOOT_REQUIRED;
        default:
            return RM_STATUS_ERROR;
    }
}

// Returns the status of the reply to a download. `flags` are the flags of the request.
static RM_STATUS getFirmwareDownloadReplyStatus(const CtExchange& exchange, uint32_t flags)
{
    constexpr uint8_t HAS_STATUS_WORD = 0x17;  // value of the vendor byte if the reply contains a status word
    if (exchange.isAccepted())
        return RM_STATUS_OK;
    if (exchange.reason() != CT_REASON_VENDOR || exchange.explanation() != 0)
        return RM_STATUS_ERROR;
    if (!(flags & DOWNLOAD_TO_CHIP))
        return getStatusOfRejectedAdapterDownload(exchange.vendorByte());
    if (exchange.vendorByte() != HAS_STATUS_WORD)
        return RM_STATUS_ERROR;
    const RM_STATUS status = exchange.readReplyFrom(CT_GS3_REPLY_DATA).u32be();
    return status != RM_STATUS_OK ? status : RM_STATUS(RM_STATUS_ERROR);  // never RM_STATUS_OK after a rejection
}

RM_STATUS RRM_DownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t flags)
{
    constexpr uint32_t NAME_BLOCK = 24;        // offset of the file name in the payload (see FileNameBlock.h)
    constexpr uint8_t PREAMBLE_OPTION = 0x40;  // an option in the header; only agents know its meaning
    constexpr uint32_t TIMEOUT_SECONDS = 5, CHIP_TIMEOUT_SECONDS = 30;

    trace(TRACE_ENTRY, "\n\nRRM_DownloadFirmware: pResourceName=%s, Ccw=%08x", resource, flags);
    const std::string name = resource;
    CtExchange exchange(REQUEST_DOWNLOAD, uint32_t(CT_GS3_HEADER_SIZE + NAME_BLOCK + getFileNameBlockSize(name)),
                        CT_REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    if (flags & DOWNLOAD_WITH_OPTION)
        exchange.addHeaderOptions(PREAMBLE_OPTION);
    exchange.writePortAndHost(host, port, flags);  // the flags are sent in the parameter word before the port
    writeFileName(exchange.getPayloadWriterAt(NAME_BLOCK), name);

    constexpr ExchangeTrace TRACES = {
        .name = "RRM_DownloadFirmware", .flagsBefore = TRACE_ADAPTER, .flagsAfter = TRACE_ADAPTER};
    const RM_STATUS status =
        sendWithTraces(exchange, TRACES, host, port, flags & DOWNLOAD_TO_CHIP ? CHIP_TIMEOUT_SECONDS : TIMEOUT_SECONDS);
    if (status != RM_STATUS_OK) {
        LogMessage2(LogFp, "\nRRM_DownloadFirmware:IssueMgmtCmd error: rmStatus=%08x\n", status);
        return status;
    }
    return getFirmwareDownloadReplyStatus(exchange, flags);
}

static void logRejectedDiagDownload(const CtExchange& exchange, RM_STATUS status)
{
    if (exchange.reason() == CT_REASON_UNKNOWN_COMMAND)
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware: reject error: unsupported command\n");
    else if (exchange.reason() == CT_REASON_VENDOR)
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware: reject error: rmStatus=%08x\n", status);
    else
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware: reject error: unknown reason\n");
}

// Starts a firmware download that runs in the background, like a diagnostic test.
RM_STATUS RRM_DiagDownloadFirmware(HBA_NAME host, HBA_NAME port, const char* resource, uint32_t flags, uint32_t* handle)
{
    constexpr uint32_t FLAGS = 24, NAME = 32;  // offsets in the payload; the length of the name follows the flags
    constexpr uint32_t ZEROS_AFTER_NAME = 4;   // agents expect four zero bytes at the end of the request
    constexpr uint32_t TIMEOUT_SECONDS = 5;

    trace(TRACE_ENTRY, "\n\nRRM_DiagDownloadFirmware: pResourceName=%s", resource);
    const size_t length = strlen(resource);
    CtExchange exchange(REQUEST_DOWNLOAD_AS_TEST, uint32_t(CT_GS3_HEADER_SIZE + NAME + length + ZEROS_AFTER_NAME),
                        CT_REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    exchange.writePortAndHost(host, port);
    ByteWriter& payload = exchange.getPayloadWriterAt(FLAGS);
    payload.u32be(flags);
    payload.u32be(uint32_t(length));
    payload.bytes(resource, length);

    constexpr ExchangeTrace TRACES = {
        .name = "RRM_DiagDownloadFirmware", .flagsBefore = TRACE_ADAPTER, .flagsAfter = TRACE_ADAPTER};
    RM_STATUS status = sendWithTraces(exchange, TRACES, host, port, TIMEOUT_SECONDS);
    if (status != RM_STATUS_OK) {
        LogMessage2(LogFp, "\nRRM_DiagDownloadFirmware:IssueMgmtCmd error: rmStatus=%08x\n", status);
        return status;
    }
    if (exchange.isRejected()) {
        status = exchange.getStatusFromStatusWord();
        logRejectedDiagDownload(exchange, status);
        return status;
    }
    return exchange.readNumber(CT_GS3_REPLY_DATA, handle);
}

// Returns the status of the reply to RRM_UpgradeFirmware(). The vendor byte of a refusal says which error has occurred
// in the communication with the adapter.
static RM_STATUS getFirmwareUpgradeReplyStatus(const CtExchange& exchange)
{
    if (exchange.isAccepted() || exchange.reason() != CT_REASON_VENDOR || exchange.explanation() != 0)
        return exchange.getErrorIfRejected(CT_NO_ERROR_CODE);
    switch (exchange.vendorByte()) {
        case ADAPTER_MAILBOX_BUSY:
            return RM_STATUS_ERROR_MAILBOX_BUSY;
        case ADAPTER_MAILBOX_TIMEOUT:
            return RM_STATUS_ERROR_MAILBOX_TIMEOUT;
        case ADAPTER_MAILBOX_FAILED:
            return RM_STATUS_ERROR_MAILBOX_FAILED;
        default:
            return RM_STATUS_ERROR;
    }
}

// Sends an older form of the request for a firmware download (see RrmApiFirmware.h).
RM_STATUS RRM_UpgradeFirmware(HBA_NAME host, HBA_NAME valueForAgent, HBA_NAME port, const char* name, uint32_t flag)
{
    constexpr RequestFormat UPGRADE = {.style = {.rule = getFirmwareUpgradeReplyStatus},
                                       .opcode = 0x126,
                                       .nameOffsets = {.port = 16, .host = 24},
                                       .timeoutSeconds = 60};
    // Offsets in the payload. valueForAgent is not a name, but 8 bytes whose meaning only the agent knows. The name of
    // the firmware file follows its header (see FileNameBlock.h).
    constexpr uint32_t FLAG = 4, VALUE_FOR_AGENT = 8, NAME_HEADER = 32, NAME = NAME_HEADER + NAME_HEADER_SIZE;
    if (!name)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto nameSize = uint32_t(strlen(name) + 1);
    Request request(UPGRADE.withSize(CT_GS3_HEADER_SIZE + NAME + nameSize), host, port);
    request.writeWord(FLAG, flag)
        .writeName(VALUE_FOR_AGENT, valueForAgent)
        .writeWord(NAME_HEADER, NAME_HEADER_SIZE + nameSize)
        .writeBytes(NAME, name, nameSize);
    const RM_STATUS status = request.send();
    if (!request.hasReply())
        LogMessage2(LogFp, "\nRRM_UpgradeFirmware:IssueMgmtCmd status error: rmStatus=%08x", status);
    return status;
}

RM_STATUS RRM_CreateSoftwareResource(HBA_NAME, uint64_t, uint64_t)
{
    return RM_STATUS_OK;  // does nothing, and only remains for programs that call it
}

RM_STATUS RRM_VerifyFirmware()
{
    return RM_STATUS_OK;  // does nothing, and only remains for programs that call it
}
