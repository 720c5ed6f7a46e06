// Reads and sets the beacon of a port. SLI-4 adapters receive a configuration command, and SLI-3 adapters receive a
// mailbox command.
#include "common/Log.h"
#include "rmapi/adapters/commands/ConfigMailbox.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/Runs.h"

namespace {

constexpr uint8_t SUBSYSTEM_COMMON = 1, SET_BEACON = 0x45, GET_BEACON = 0x46;
constexpr uint32_t REQUEST_LENGTH = 20;
constexpr uint8_t PORT_NUMBER_MASK = 0x3F, FIBRE_CHANNEL_LINK = 0x40, NO_PORT_NUMBER = 0xFF;
constexpr size_t SLI3_STATE_OFFSET = 8;  // the offset of the beacon state in the mailbox

bool supportsConfigCommands(int board)
{
    uint32_t mode = 0;
    RizGetFCAttrInt32ByBoardNum(board, SliMode, &mode);
    return mode >= KDL_SLI_4;
}

void traceBeaconReply(const char* function, int result, int configStatus, int commandStatus)
{
    trace(TRACE_ADAPTER, "[%s] MBX: dfcStat=%x, sliConfigStat=%x, beaconCmdStat=%d\n", function, result, configStatus,
          commandStatus);
}

// Sends the command that reads or changes the beacon of an SLI-3 adapter. The argument `function` is the name of the
// calling function for the trace.
RM_STATUS sendSli3BeaconCommand(int board, SliMailbox& mailbox, const char* function)
{
    constexpr uint16_t UNKNOWN_COMMAND = 18;
    const int result = sendCommandWithRetries(board, repeated::BEACON, mailbox);
    constexpr int NO_CONFIG_STATUS = 0;  // only configuration commands of SLI-4 adapters have this status
    traceBeaconReply(function, result, NO_CONFIG_STATUS, result == KDL_OK ? 0 : mailbox.status());
    if (result == KDL_OK)
        return RM_STATUS_OK;
    if (result == KDL_OVERHEATED)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    return convertMailboxStatusToRmStatus(
        mailbox.status(), mailbox.status() == UNKNOWN_COMMAND ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR);
}

RM_STATUS readSli3Beacon(int board, uint8_t& isOn)
{
    SliMailbox mailbox{};
    const RM_STATUS status = sendSli3BeaconCommand(board, mailbox, "Diag_GetBeaconState");
    isOn = mailbox.bytes[SLI3_STATE_OFFSET];
    return status;
}

RM_STATUS writeSli3Beacon(int board, bool on)
{
    constexpr size_t ACTION_WORD = 1;
    constexpr uint32_t CHANGE_STATE = 1;
    SliMailbox mailbox{};
    mailbox.setWord(ACTION_WORD, CHANGE_STATE);
    mailbox.bytes[SLI3_STATE_OFFSET] = on;
    return sendSli3BeaconCommand(board, mailbox, "Diag_SetBeaconState");
}

RM_STATUS readSli4Beacon(int board, uint8_t& isOn)
{
    const auto port = uint8_t(RizGetPortNumber(board));
    if (port == NO_PORT_NUMBER)
        return RM_STATUS_ERROR;
    ConfigMailbox mailbox({.subsystem = SUBSYSTEM_COMMON, .opcode = GET_BEACON, .length = REQUEST_LENGTH});
    mailbox.payload()[0] = (port & PORT_NUMBER_MASK) | FIBRE_CHANNEL_LINK;
    const int result = mailbox.send(board);
    traceBeaconReply("Diag_GetBeaconState", result, mailbox.status(), mailbox.responseStatus());
    // The reply contains the beacon state in the byte in which the request contained the port number.
    isOn = mailbox.payload()[0];
    if (result != KDL_OK)
        return result == KDL_OVERHEATED ? RM_STATUS_ERROR_HBA_OVERHEAT : RM_STATUS_ERROR;
    if (mailbox.status() != 0)
        return RM_STATUS_ERROR_INTERNAL_CALL;
    return mailbox.responseStatus() == 0 ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// Converts the result of the command that switches the beacon of an SLI-4 adapter.
RM_STATUS convertBeaconWriteResult(int result, const ConfigMailbox& mailbox)
{
    constexpr uint8_t FAILED = 1, BAD_FIELD = 3, ALREADY_SET = 0x67;
    // If `result` is KDL_OK, ALREADY_SET means that the beacon of this port was already on. Otherwise, the beacon of
    // another port of the adapter is on.
    const bool isBeaconAlreadyOn = mailbox.responseStatus() == FAILED && mailbox.additionalStatus() == ALREADY_SET;
    if (result == KDL_OVERHEATED)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    if (result != KDL_OK)
        return isBeaconAlreadyOn ? RM_STATUS_ERROR_BEACON_ONE_PORT : RM_STATUS_ERROR;
    if (mailbox.status() != 0)
        return RM_STATUS_ERROR_INTERNAL_CALL;
    if (mailbox.responseStatus() == 0 || isBeaconAlreadyOn)
        return RM_STATUS_OK;
    return mailbox.responseStatus() == BAD_FIELD ? RM_STATUS_ERROR_PARAM_VALUE : RM_STATUS_ERROR;
}

// Switches the beacon on or off. There are two versions of the request: version 1 contains a duration in seconds, and
// version 0 contains the type of the link instead.
RM_STATUS writeSli4Beacon(int board, bool on, uint16_t seconds)
{
    const auto port = uint8_t(RizGetPortNumber(board));
    if (port == NO_PORT_NUMBER)
        return RM_STATUS_ERROR;
    const bool hasDuration = seconds != 0;
    ConfigMailbox mailbox(
        {.subsystem = SUBSYSTEM_COMMON, .opcode = SET_BEACON, .version = hasDuration, .length = REQUEST_LENGTH});
    mailbox.payload()[0] = (port & PORT_NUMBER_MASK) | (hasDuration ? 0 : FIBRE_CHANNEL_LINK);
    mailbox.payload()[1] = on;
    storeLe(mailbox.payload() + 2, seconds);
    const int result = mailbox.send(board);
    traceBeaconReply("Diag_SetBeaconState", result, mailbox.status(), mailbox.responseStatus());
    return convertBeaconWriteResult(result, mailbox);
}

}  // namespace

RM_STATUS Diag_GetBeaconState(int board, uint8_t* state)
{
    uint8_t isOn = 0;
    const RM_STATUS status = supportsConfigCommands(board) ? readSli4Beacon(board, isOn) : readSli3Beacon(board, isOn);
    const bool isValid = isOn <= 1;
    if (status != RM_STATUS_OK || !isValid)
        *state = RM_BEACON_UNKNOWN;
    else
        *state = isOn ? RM_BEACON_ON : RM_BEACON_OFF;
    return status;
}

RM_STATUS Diag_SetBeaconState(int board, uint8_t state, uint16_t seconds)
{
    const bool on = state == RM_BEACON_ON;
    return supportsConfigCommands(board) ? writeSli4Beacon(board, on, seconds) : writeSli3Beacon(board, on);
}
