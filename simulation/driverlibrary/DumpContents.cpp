#include "simulation/driverlibrary/DumpContents.h"

#include "common/Bytes.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"

namespace sim {

// ---- Memory of adapters below SLI-4

uint32_t readAdapterMemoryWord(const Port& port, uint32_t address)
{
    if (port->sliMode >= 4)
        return 0;  // SLI-4 adapters do not have this memory
    // A program that creates a dump reads this pointer first. It leads to a table of the memory regions to dump.
    if (address == DUMP_TABLE_POINTER)
        return port.getNumericSetting("dump-table", 1) ? DUMP_TABLE_ADDRESS : 0;
    // For an address before the table, the subtraction results in a very large number.
    if (address - DUMP_TABLE_ADDRESS < sizeof DUMP_TABLE)
        return DUMP_TABLE[(address - DUMP_TABLE_ADDRESS) / 4];
    // One entry of DUMP_TABLE refers to this word, which contains the address of the region.
    if (address == DUMP_REGION_POINTER)
        return POINTED_REGION_ADDRESS;
    return address >= DUMPED_MEMORY && address < DUMPED_MEMORY_END ? dumpedWord(port->board, address) : 0;
}

namespace {

// ---- Mailbox commands 0x37 and 0x38: the event log in flash

// Returns 0 if the adapter has no event log. Only Pellix adapters have an event log.
uint32_t getEventLogSize(const Port& port)
{
    // The PCI device ids of all Pellix adapters.
    const bool isPellix = port->deviceId == 0xF100 || port->deviceId == 0xF180 || port->deviceId == 0xFC40;
    constexpr uint64_t DEFAULT_SIZE = 2600;  // an invented number of bytes
    return isPellix ? static_cast<uint32_t>(port.getNumericSetting("event-log-size", DEFAULT_SIZE)) : 0;
}

uint16_t readEventLogSize(Port& port, Mailbox& mailbox)
{
    constexpr size_t SIZE = 8;  // byte offset in the mailbox
    mailbox.put32(SIZE, getEventLogSize(port));
    return getEventLogSize(port) ? MAILBOX_OK : MAILBOX_UNKNOWN_COMMAND;
}

// Copies a part of the log into a buffer of the caller. The mailbox contains the address of this buffer.
uint16_t readEventLog(Port& port, Mailbox& mailbox)
{
    // Byte offsets in the mailbox.
    constexpr size_t DESTINATION = 4, LOG_OFFSET = 8, SIZE = 12, BUFFER_ADDRESS = 16;
    // The adapter must write the log into the memory of the host. The simulation supports no other destination.
    constexpr uint32_t DESTINATION_MASK = 0xA0000000, HOST_MEMORY = 0x80000000;
    const uint64_t offset = mailbox.u32(LOG_OFFSET), size = mailbox.u32(SIZE);
    if ((mailbox.u32(DESTINATION) & DESTINATION_MASK) != HOST_MEMORY || offset + size > getEventLogSize(port) ||
        size > port.getNumericSetting("event-log-piece", size))
        return MAILBOX_FAILED;
    auto* to = loadLe<uint8_t*>(mailbox.bytes + BUFFER_ADDRESS);
    for (uint64_t i = 0; i < size; ++i)
        to[i] = loggedByte(offset + i);
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {{0x37, readEventLogSize}, {0x38, readEventLog}};

// ---- The firmware log

// The return values of failed calls for the firmware log.
enum { LOG_DISABLED = 3, LOG_BAD_ACTION, LOG_BAD_LEVEL, LOG_STARTED, LOG_NOT_STARTED, LOG_BAD_RANGE, LOG_CAPTURING };

struct FirmwareLog {
    bool capturing;
    uint8_t level;
    uint64_t written;  // number of bytes that were written since the start of the simulated host
};

// Locks the port, and runs work(port, log, size of the log). Returns a failure if `callerRecord` is null, or if the
// port has no firmware log.
template <typename Record, typename Work>
int runOnFirmwareLog(int board, const char* call, Record* callerRecord, Work work)
{
    return runOnBoard(board, call, [&](Port& port) -> int {
        constexpr uint64_t DEFAULT_SIZE = 0x4000;  // an invented number of bytes
        const auto size = static_cast<uint32_t>(port.getNumericSetting("firmware-log-size", DEFAULT_SIZE));
        if (!callerRecord)
            return KDL_FAILED;
        if (port->sliMode < 4)
            return KDL_NOT_SUPPORTED;
        return size ? work(port, port.record<FirmwareLog>("firmware log"), size) : LOG_DISABLED;
    });
}

// Returns the number of bytes that the firmware has written to the ring buffer after the byte at `offset`.
// `newestOffset` is the offset of the newest byte.
uint64_t countNewerLogBytes(uint32_t offset, uint32_t newestOffset, uint32_t bufferSize)
{
    return (uint64_t{newestOffset} + bufferSize - offset) % bufferSize;
}

// Starts or stops the capture of the firmware log, or does nothing if the caller only queries its state.
int startOrStopLogCapture(const Port& port, FirmwareLog& log, const KdlFwLogConfig& request)
{
    constexpr uint32_t MAX_LEVEL = 4;
    constexpr uint64_t DEFAULT_BURST = 1001;  // an invented number of bytes
    switch (request.action) {
        case KDL_FW_LOG_QUERY:
            return KDL_OK;
        case KDL_FW_LOG_STOP:
            if (!log.capturing)
                return LOG_NOT_STARTED;
            log.capturing = false;
            // The firmware writes its log during the capture. The simulation adds all bytes at once, at the end.
            log.written += port.getNumericSetting("firmware-log-burst", DEFAULT_BURST);
            return KDL_OK;
        case KDL_FW_LOG_START:
            if (request.level > MAX_LEVEL)
                return LOG_BAD_LEVEL;
            if (log.capturing)
                return LOG_STARTED;
            log.capturing = true;
            log.level = request.level;
            return KDL_OK;
        default:
            return LOG_BAD_ACTION;
    }
}

}  // namespace
}  // namespace sim

using namespace sim;

int KDL_FwLogConfig(int board, KdlFwLogConfig* config)
{
    return runOnFirmwareLog(board, __func__, config, [&](const Port& port, FirmwareLog& log, uint32_t size) {
        const int result = startOrStopLogCapture(port, log, *config);
        // The caller receives the new state of the log, even if the action has failed.
        *config = {.action = config->action, .capturing = log.capturing, .level = log.level, .bufferSize = size};
        return result;
    });
}

int KDL_GetFwLog(int board, KdlFwLogRead* read)
{
    return runOnFirmwareLog(board, __func__, read, [&](const Port& port, const FirmwareLog& log, uint32_t size) -> int {
        if (log.capturing)
            return LOG_CAPTURING;
        if (uint64_t{read->offset} + read->size > size || (read->size && !read->data))
            return LOG_BAD_RANGE;
        const uint64_t bytesBeforeNewest = log.written ? log.written - 1 : 0;
        read->writeOffset = static_cast<uint32_t>(bytesBeforeNewest % size);  // the offset of the newest byte
        read->wrapCount = static_cast<uint32_t>(bytesBeforeNewest / size);
        read->size = std::min<uint32_t>(read->size, port.getNumericSetting("firmware-log-piece", size));
        for (uint32_t i = 0; i < read->size; ++i) {
            const uint64_t age = countNewerLogBytes(read->offset + i, read->writeOffset, size);
            const bool isWritten = age < log.written;
            static_cast<uint8_t*>(read->data)[i] = isWritten ? loggedByte(bytesBeforeNewest - age) : 0;
        }
        return KDL_OK;
    });
}

// ---- The data structures that the driver shares with the adapter. They are numbered from 0 to 7.

int KDL_GetDriverDumpRegion(int board, uint32_t region, void* buffer, uint32_t* length)
{
    // The size of each data structure, in bytes. A dump file uses these names for the structures. The sizes are
    // examples: a program first reads the size, and then the content.
    constexpr uint32_t SIZES[] = {
        16,       // SLI registers
        1024,     // SLIM
        72,       // PCB
        256,      // mailbox
        32,       // host pointers
        40,       // port pointers
        20 * 32,  // command and response rings, 32 bytes each
        412,      // internal data of the driver
    };
    constexpr int TOO_SMALL = 3;
    return runOnBoard(board, __func__, [&](Port&) -> int {
        if (!buffer || !length || region >= std::size(SIZES))
            return KDL_FAILED;
        const uint32_t bufferSize = *length;
        *length = SIZES[region];
        if (bufferSize < SIZES[region])
            return TOO_SMALL;
        fillRestWithMeaninglessBytes(buffer, *length, bufferSize);
        // Fill the buffer with invented words, which are different for each region and each offset.
        for (uint32_t offset = 0; offset < *length; offset += 4)
            storeLe(static_cast<uint8_t*>(buffer) + offset, dumpedWord(board, region << 16 | offset));
        return KDL_OK;
    });
}
