// What an adapter counts itself.
#include "common/Bytes.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/readings/Readings.h"

static void readCounters(int board, AddlHbaStatistics& record)
{
    uint8_t answer[48];
    if (ReadStatus(board, answer, 0) != 0)
        return;
    ByteReader in(answer, sizeof answer);
    record.hasCounters = true;
    in.seek(4);
    record.activeRpis = in.u16le();
    record.activeXris = in.u16le();
    in.seek(24);
    record.sequencesSent = in.u32le();
    record.sequencesReceived = in.u32le();
    record.exchangesOriginated = in.u32le();
    record.exchangesResponded = in.u32le();
    record.pBsyReceived = in.u32le();
    record.fBsyReceived = in.u32le();
}

static void readLinkCounters(int board, AddlHbaStatistics& record)
{
    uint8_t answer[92];
    if (ReadLinkStatus(board, answer) != 0)
        return;
    ByteReader in(answer, sizeof answer);
    record.hasLinkCounters = true;
    in.seek(28);
    record.primitiveSeqTimeouts = in.u32le();
    record.elasticBufOverruns = in.u32le();
    record.arbitrationTimeouts = in.u32le();
    in.seek(84);
    record.linkStatusCount84 = in.u32le();
    record.linkStatusCount88 = in.u32le();
}

static void readStatistics(int board, AddlHbaStatistics& record)
{
    readCounters(board, record);
    readLinkCounters(board, record);
    KdlLinkEvents link{};
    record.hasLinkTransitions = GetLinkInfo(board, &link) == KDL_OK;
    record.linkTransitions = link.transitions;
}

RM_STATUS getAddlHbaStatistics(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaStatistics* record, int semaphoreHeld)
{
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    *record = {};
    if (semaphoreHeld == 1) {
        readStatistics(board, *record);
        return RM_STATUS_OK;
    }
    const PortSemaphore semaphore(*port, handle, __func__);
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    readStatistics(board, *record);
    return RM_STATUS_OK;
}

RM_STATUS RizGetFECRegisters(HBA_NAME port, uint8_t registers[144])
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    const PortSemaphore semaphore(port, 0, __func__);
    return semaphore ? SC_CommonGetFECErrRegs(board, registers, 0) : RM_STATUS_ERROR_HBA_BUSY;
}

RM_STATUS CRM_ResetPortStatistics(HBA_NAME port)
{
    const int board = RizGetBoardNumber(&port);
    const PortLock lock(board, __func__);
    if (!lock)
        return lock.status();
    const int failed = ResetPortStatistics(board);
    if (failed)
        trace(TRACE_ADAPTER, "CRM_ResetPortStatistics: ResetPortStatistics failed ");
    if (!isZevude(board))
        return RM_STATUS(failed);
    // Reading these clears them. They are set back even when the others were not.
    uint8_t registers[144];
    const RM_STATUS fecStatus = SC_CommonGetFECErrRegs(board, registers, 1);
    return failed ? RM_STATUS(failed) : fecStatus;
}
