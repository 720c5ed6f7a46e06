// Reads the temperature of an adapter.
#include "common/Log.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ObjectStore.h"

static bool hasTemperatureSensor(int board)
{
    const ReadResult<uint32_t> family = getOrReadAdapterFamily(board);
    if (!family && family.status != RM_STATUS_ERROR_HBA_OVERHEAT)
        return false;
    // If an SLI-3 adapter was already too hot when this process started, its family cannot be read. But the device id
    // also shows whether the adapter has a sensor.
    const uint32_t code = family ? *family : getBoardPciInfo(board).device;
    return isPellixBoard(code) || isSilvarBoard(code) || isDirezovFCBoard(code) || isZevudeBoard(code);
}

RM_STATUS GetBoardTemp(int board, uint32_t* temperature)
{
    if (!temperature)
        return RM_STATUS_ERROR;
    *temperature = 0;
    if (!hasTemperatureSensor(board))
        return RM_STATUS_OK;

    Sli4Mailbox mailbox{};
    const bool isExtended = IsIssueMboxV2ExtSupported(board);
    const int result =
        sendCommandWithRetries(board, isExtended ? repeated::READ_SENSOR_SLI4 : repeated::READ_SENSOR, mailbox);
    if (result == KDL_OK) {
        enum { CURRENT = 5, CRITICAL = 6, WARNING = 7, FAN_ON = 8, FAN_OFF = 9 };  // 32-bit words of the reply
        const uint32_t current = mailbox.word(CURRENT);
        const uint32_t critical = mailbox.word(CRITICAL), warning = mailbox.word(WARNING);
        // *temperature contains one byte for each of these temperatures. The lowest byte is the current temperature.
        *temperature = (warning & 0xFF) << 16 | (critical & 0xFF) << 8 | (current & 0xFF);
        trace(TRACE_ADAPTER, "[GetBoardTemp]Board(%d) temp=0x%x (temp=%d,wrn=%d,cri=%d,fon=%d,foff=%d)\n", board,
              *temperature, current, warning, critical, mailbox.word(FAN_ON), mailbox.word(FAN_OFF));
        return RM_STATUS_OK;
    }
    storeLastMailboxFailure(mailbox);
    if (result == KDL_OVERHEATED || mailbox.status() == MAILBOX_STATUS_OVERHEAT) {
        *temperature = TEMPERATURE_CRITICAL;
        trace(TRACE_ADAPTER,
              "[GetBoardTemp]Board(%d) temperature reached Critical threshold. ReturnStat=%d. MbxStatus=0x%x\n", board,
              result, mailbox.status());
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    }
    // Only overheating is reported as an error. After any other failure, the caller receives the temperature 0, which
    // means that it is unknown.
    trace(TRACE_ADAPTER, "[GetBoardTemp]Board(%d) - failed to retrieve temperature. ReturnStat=%d. MbxStatus=0x%x\n",
          board, result, mailbox.status());
    return RM_STATUS_OK;
}
