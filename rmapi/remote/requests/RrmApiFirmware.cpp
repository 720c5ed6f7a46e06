#include "rmapi/remote/requests/RrmApiFirmware.h"

#include "rmapi/remote/ct/Request.h"

static RM_STATUS upgradeRefusal(const CtExchange& exchange)
{
    if (exchange.accepted() || exchange.reason() != CT_REASON_VENDOR || exchange.explanation() != 0)
        return exchange.refusal(0);
    switch (exchange.vendorUnique()) {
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

RM_STATUS RRM_UpgradeFirmware(HBA_NAME host, HBA_NAME passed, HBA_NAME port, const char* name, uint32_t flag)
{
    constexpr RequestRow UPGRADE = {{.rule = upgradeRefusal}, 0x126, 0, CT_REPLY_SIZE, {16, 24}, 60};
    constexpr uint32_t FILE_BLOCK = 32, NAME = 64;
    if (!name)
        return RM_STATUS_ERROR_INVALID_ARG;
    const auto nameSize = uint32_t(strlen(name) + 1);
    Request request(UPGRADE.withSize(CT_GS3_HEADER_SIZE + NAME + nameSize), host, port);
    request.word(4, flag).name(8, passed).word(FILE_BLOCK, NAME - FILE_BLOCK + nameSize).bytes(NAME, name, nameSize);
    const RM_STATUS status = request.send();
    if (!request.answered())
        LogMessage2(LogFp, "\nRRM_UpgradeFirmware:IssueMgmtCmd status error: rmStatus=%08x", status);
    return status;
}

RM_STATUS RRM_CreateSoftwareResource(HBA_NAME, uint64_t, uint64_t)
{
    return RM_STATUS_OK;
}

RM_STATUS RRM_VerifyFirmware()
{
    return RM_STATUS_OK;
}
