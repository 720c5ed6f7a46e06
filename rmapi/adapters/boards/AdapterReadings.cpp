// What an adapter tells of itself: its temperature and the VPD of the unit.
#include <algorithm>

#include "common/Log.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ObjectStore.h"

// ---- temperature

static bool hasSensor(int board)
{
    const uint32_t family = AdapterFamily(board);
    return isPellixBoard(family) || isSilvarBoard(family) || isDirezovFCBoard(family) || isZevudeBoard(family);
}

RM_STATUS GetBoardTemp(int board, uint32_t* temperature)
{
    if (!temperature)
        return RM_STATUS_ERROR;
    *temperature = 0;
    if (!hasSensor(board))
        return RM_STATUS_OK;

    Sli4Mailbox mailbox{};
    const bool isExtended = IsIssueMboxV2ExtSupported(board);
    const int result = issueRepeated(board, isExtended ? repeated::READ_SENSOR_SLI4 : repeated::READ_SENSOR, mailbox);
    if (result == KDL_OK) {
        const uint32_t now = mailbox.word(5), critical = mailbox.word(6), warning = mailbox.word(7);
        *temperature = (warning & 0xFF) << 16 | (critical & 0xFF) << 8 | (now & 0xFF);
        trace(TRACE_ADAPTER, "[GetBoardTemp]Board(%d) temp=0x%x (temp=%d,wrn=%d,cri=%d,fon=%d,foff=%d)\n", board,
              *temperature, now, warning, critical, mailbox.word(8), mailbox.word(9));
        return RM_STATUS_OK;
    }
    recordFailure(mailbox);
    if (result == KDL_OVERHEATED || mailbox.status() == MAILBOX_STATUS_OVERHEAT) {
        *temperature = TEMPERATURE_CRITICAL;
        trace(TRACE_ADAPTER,
              "[GetBoardTemp]Board(%d) temperature reached Critical threshold. ReturnStat=%d. MbxStatus=0x%x\n", board,
              result, mailbox.status());
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    }
    trace(TRACE_ADAPTER, "[GetBoardTemp]Board(%d) - failed to retrieve temperature. ReturnStat=%d. MbxStatus=0x%x\n",
          board, result, mailbox.status());
    return RM_STATUS_OK;
}

// ---- vital product data of the unit

RM_STATUS GetFRUVPD(int board, uint8_t* buffer, uint32_t* capacity)
{
    constexpr uint32_t PIECE = 116;
    constexpr uint32_t END = 1536;
    constexpr size_t DATA = 12;
    if (!buffer || !capacity)
        return RM_STATUS_ERROR_INVALID_ARG;

    size_t written = 0;
    for (uint32_t offset = 0; offset + PIECE < END; offset += PIECE) {
        SliMailbox mailbox{};
        mailbox.setWord(1, PIECE);
        mailbox.setWord(2, offset);
        const int result = issueRepeated(board, repeated::READ_FRU, mailbox);
        if (result != KDL_OK) {
            trace(TRACE_ADAPTER,
                  "[GetFRUVPD] kdlStatus = 0x%x, mbxStatus = 0x%x,                     mbxCommand = 0x%x\n", result,
                  mailbox.status(), mailbox.command());
            return result == KDL_NOT_SUPPORTED ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_ERROR;
        }
        if (*capacity < offset + PIECE) {
            trace(TRACE_ADAPTER, "[GetFRUVPD]Insufficient VPD Buffer Length");
            return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
        }
        const uint32_t received = std::min(mailbox.word(1), PIECE);
        memcpy(buffer + written, mailbox.bytes + DATA, received);
        written += received;
    }
    return RM_STATUS_OK;
}
