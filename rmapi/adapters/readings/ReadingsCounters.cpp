// Reads counters that the HBA API does not provide, and resets the counters of a port.
#include "common/Bytes.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/readings/Readings.h"

static void readTrafficCounters(int board, AddlHbaStatistics& record)
{
    constexpr int KEEP_COUNTERS = 0;
    constexpr size_t ACTIVE_RPIS = 4, SEQUENCES_SENT = 24;  // offsets in the reply
    uint8_t reply[48];
    if (ReadStatus(board, reply, KEEP_COUNTERS) != 0)
        return;
    ByteReader in(reply, sizeof reply);
    record.hasCounters = true;
    in.seek(ACTIVE_RPIS);
    record.activeRpis = in.u16le();
    record.activeXris = in.u16le();
    in.seek(SEQUENCES_SENT);
    record.sequencesSent = in.u32le();
    record.sequencesReceived = in.u32le();
    record.exchangesOriginated = in.u32le();
    record.exchangesResponded = in.u32le();
    record.pBsyReceived = in.u32le();
    record.fBsyReceived = in.u32le();
}

static void readLinkCounters(int board, AddlHbaStatistics& record)
{
    constexpr size_t PRIMITIVE_SEQ_TIMEOUTS = 28, UNKNOWN_COUNTERS = 84;  // offsets in the reply
    uint8_t reply[92];
    if (ReadLinkStatus(board, reply) != 0)
        return;
    ByteReader in(reply, sizeof reply);
    record.hasLinkCounters = true;
    in.seek(PRIMITIVE_SEQ_TIMEOUTS);
    record.primitiveSeqTimeouts = in.u32le();
    record.elasticBufOverruns = in.u32le();
    record.arbitrationTimeouts = in.u32le();
    in.seek(UNKNOWN_COUNTERS);
    record.linkStatusCount84 = in.u32le();
    record.linkStatusCount88 = in.u32le();
}

static void readTrafficAndLinkCounters(int board, AddlHbaStatistics& record)
{
    readTrafficCounters(board, record);
    readLinkCounters(board, record);
    KdlLinkEvents link{};
    record.hasLinkTransitions = GetLinkInfo(board, &link) == KDL_OK;
    record.linkTransitions = link.transitions;
}

// Reads additional counters, which the HBA API does not have. If semaphoreHeld is 1, the caller already holds the
// semaphore of the port.
RM_STATUS getAddlHbaStatistics(const HBA_NAME* port, HBA_HANDLE handle, AddlHbaStatistics* record, int semaphoreHeld)
{
    const int board = RizGetBoardNumber(port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    *record = {};
    if (semaphoreHeld == 1) {
        readTrafficAndLinkCounters(board, *record);
        return RM_STATUS_OK;
    }
    const PortSemaphore semaphore(*port, handle, __func__);
    if (!semaphore)
        return RM_STATUS_ERROR_HBA_BUSY;
    readTrafficAndLinkCounters(board, *record);
    return RM_STATUS_OK;
}

// Values for the last parameter of SC_CommonGetFECErrRegs().
static constexpr int KEEP_REGISTERS = 0, CLEAR_REGISTERS = 1;

// Reads the error registers of forward error correction (FEC), and does not reset them.
RM_STATUS RizGetFECRegisters(HBA_NAME port, uint8_t registers[144])
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    constexpr HBA_HANDLE NO_HANDLE = 0;
    const PortSemaphore semaphore(port, NO_HANDLE, __func__);
    return semaphore ? SC_CommonGetFECErrRegs(board, registers, KEEP_REGISTERS) : RM_STATUS_ERROR_HBA_BUSY;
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
    // Zevude adapters also have FEC registers. The command that reads these registers also clears them. It is sent even
    // if the other counters could not be reset.
    uint8_t registers[144];
    const RM_STATUS fecStatus = SC_CommonGetFECErrRegs(board, registers, CLEAR_REGISTERS);
    return failed ? RM_STATUS(failed) : fecStatus;
}
