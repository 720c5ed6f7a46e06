// The temperature of an adapter.
#include "common/Log.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ObjectStore.h"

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
    const int result =
        issueRepeatedCommand(board, isExtended ? repeated::READ_SENSOR_SLI4 : repeated::READ_SENSOR, mailbox);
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
