// The light by which a port is found in its rack: a configuration command from SLI-4 on, a mailbox of its own before.
#include "common/Log.h"
#include "rmapi/adapters/commands/ConfigMailbox.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/Runs.h"

namespace {

constexpr uint8_t COMMON = 1, SET_BEACON = 0x45, GET_BEACON = 0x46;
constexpr uint32_t REQUEST_LENGTH = 20;
constexpr uint8_t PORT_NUMBER_MASK = 0x3F, FIBRE_CHANNEL_LINK = 0x40, NO_PORT_NUMBER = 0xFF;
constexpr size_t LIGHT = 8;  // in the older mailbox

bool takesConfigCommands(int board)
{
    uint32_t mode = 0;
    RizGetFCAttrInt32ByBoardNum(board, SliMode, &mode);
    return mode >= KDL_SLI_4;
}

void traceAnswer(const char* function, int result, int configStatus, int commandStatus)
{
    trace(TRACE_ADAPTER, "[%s] MBX: dfcStat=%x, sliConfigStat=%x, beaconCmdStat=%d\n", function, result, configStatus,
          commandStatus);
}

RM_STATUS issueOlder(int board, SliMailbox& mailbox, const char* function)
{
    constexpr uint16_t UNKNOWN_COMMAND = 18;
    const int result = issueRepeatedCommand(board, repeated::BEACON, mailbox);
    traceAnswer(function, result, 0, result == KDL_OK ? 0 : mailbox.status());
    if (result == KDL_OK)
        return RM_STATUS_OK;
    if (result == KDL_OVERHEATED)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    return convertMailboxStatus(mailbox.status(),
                                mailbox.status() == UNKNOWN_COMMAND ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_ERROR);
}

RM_STATUS readOlder(int board, uint8_t& light)
{
    SliMailbox mailbox{};
    const RM_STATUS status = issueOlder(board, mailbox, "Diag_GetBeaconState");
    light = mailbox.bytes[LIGHT];
    return status;
}

RM_STATUS writeOlder(int board, bool on)
{
    constexpr uint32_t CHANGE = 1;
    SliMailbox mailbox{};
    mailbox.setWord(1, CHANGE);
    mailbox.bytes[LIGHT] = on;
    return issueOlder(board, mailbox, "Diag_SetBeaconState");
}

RM_STATUS readNewer(int board, uint8_t& light)
{
    const auto port = uint8_t(RizGetPortNumber(board));
    if (port == NO_PORT_NUMBER)
        return RM_STATUS_ERROR;
    ConfigMailbox mailbox({.subsystem = COMMON, .opcode = GET_BEACON, .length = REQUEST_LENGTH});
    mailbox.payload()[0] = (port & PORT_NUMBER_MASK) | FIBRE_CHANNEL_LINK;
    const int result = mailbox.issue(board);
    traceAnswer("Diag_GetBeaconState", result, mailbox.status(), mailbox.responseStatus());
    light = mailbox.payload()[0];
    if (result != KDL_OK)
        return result == KDL_OVERHEATED ? RM_STATUS_ERROR_HBA_OVERHEAT : RM_STATUS_ERROR;
    if (mailbox.status() != 0)
        return RM_STATUS_ERROR_INTERNAL_CALL;
    return mailbox.responseStatus() == 0 ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS outcomeOfWrite(int result, const ConfigMailbox& mailbox)
{
    constexpr uint8_t FAILED = 1, BAD_FIELD = 3, ALREADY_SET = 0x67;
    const bool shinesAlready = mailbox.responseStatus() == FAILED && mailbox.additionalStatus() == ALREADY_SET;
    if (result == KDL_OVERHEATED)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    if (result != KDL_OK)
        return shinesAlready ? RM_STATUS_ERROR_BEACON_ONE_PORT : RM_STATUS_ERROR;
    if (mailbox.status() != 0)
        return RM_STATUS_ERROR_INTERNAL_CALL;
    if (mailbox.responseStatus() == 0 || shinesAlready)
        return RM_STATUS_OK;
    return mailbox.responseStatus() == BAD_FIELD ? RM_STATUS_ERROR_PARAM_VALUE : RM_STATUS_ERROR;
}

// The version of the request that has a duration names no kind of link.
RM_STATUS writeNewer(int board, bool on, uint16_t seconds)
{
    const auto port = uint8_t(RizGetPortNumber(board));
    if (port == NO_PORT_NUMBER)
        return RM_STATUS_ERROR;
    ConfigMailbox mailbox(
        {.subsystem = COMMON, .opcode = SET_BEACON, .version = seconds != 0, .length = REQUEST_LENGTH});
    mailbox.payload()[0] = (port & PORT_NUMBER_MASK) | (seconds ? 0 : FIBRE_CHANNEL_LINK);
    mailbox.payload()[1] = on;
    storeLe(mailbox.payload() + 2, seconds);
    const int result = mailbox.issue(board);
    traceAnswer("Diag_SetBeaconState", result, mailbox.status(), mailbox.responseStatus());
    return outcomeOfWrite(result, mailbox);
}

}  // namespace

RM_STATUS Diag_GetBeaconState(int board, uint8_t* state)
{
    uint8_t light = 0;
    const RM_STATUS status = takesConfigCommands(board) ? readNewer(board, light) : readOlder(board, light);
    if (status != RM_STATUS_OK || light > 1)
        *state = RM_BEACON_UNKNOWN;
    else
        *state = light ? RM_BEACON_ON : RM_BEACON_OFF;
    return status;
}

RM_STATUS Diag_SetBeaconState(int board, uint8_t state, uint16_t seconds)
{
    const bool on = state == RM_BEACON_ON;
    return takesConfigCommands(board) ? writeNewer(board, on, seconds) : writeOlder(board, on);
}
