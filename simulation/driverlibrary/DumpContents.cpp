#include "simulation/driverlibrary/DumpContents.h"

#include <utility>

#include "common/Bytes.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"

namespace sim {

// ---- Memory

uint32_t readDumpWord(const Port& port, uint32_t address)
{
    if (port->sliMode >= 4)
        return 0;
    if (address == DUMP_TABLE_POINTER)
        return port.settingNumber("dump-table", 1) ? DUMP_TABLE_ADDRESS : 0;
    if (address - DUMP_TABLE_ADDRESS < sizeof DUMP_TABLE)
        return DUMP_TABLE[(address - DUMP_TABLE_ADDRESS) / 4];
    if (address == DUMP_REGION_POINTER)
        return POINTED_REGION;
    return address >= DUMPED_MEMORY && address < DUMPED_MEMORY_END ? dumpedWord(port->board, address) : 0;
}

namespace {

// ---- 0x37, 0x38: the events in flash

uint32_t eventLogSize(const Port& port)
{
    const bool isPellix = port->deviceId == 0xF100 || port->deviceId == 0xF180 || port->deviceId == 0xFC40;
    return isPellix ? static_cast<uint32_t>(port.settingNumber("event-log-size", 2600)) : 0;
}

uint16_t tellEventLogSize(Port& port, Mailbox& mailbox)
{
    mailbox.put32(8, eventLogSize(port));
    return eventLogSize(port) ? MAILBOX_OK : MAILBOX_UNKNOWN_COMMAND;
}

// Into the memory of the caller: the offset in word 2, the size in word 3, the address in words 4 and 5.
uint16_t readEventLog(Port& port, Mailbox& mailbox)
{
    const uint64_t offset = mailbox.u32(8), size = mailbox.u32(12);
    if ((mailbox.u32(4) & 0xA0000000) != 0x80000000 || offset + size > eventLogSize(port) ||
        size > port.settingNumber("event-log-piece", size))
        return MAILBOX_FAILED;
    auto* to = loadLe<uint8_t*>(mailbox.bytes + 16);
    for (uint64_t i = 0; i < size; ++i)
        to[i] = loggedByte(offset + i);
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {{0x37, tellEventLogSize}, {0x38, readEventLog}};

// ---- The firmware log

enum { LOG_DISABLED = 3, LOG_BAD_ACTION, LOG_BAD_LEVEL, LOG_STARTED, LOG_NOT_STARTED, LOG_BAD_RANGE, LOG_CAPTURING };

struct FirmwareLog {
    bool capturing;
    uint8_t level;
    uint64_t written;
};

template <typename Block, typename Work>
int onFirmwareLog(int board, const char* call, Block* block, Work work)
{
    return runOnBoard(board, call, [&](Port& port) -> int {
        const auto size = static_cast<uint32_t>(port.settingNumber("firmware-log-size", 0x4000));
        if (!block)
            return KDL_FAILED;
        if (port->sliMode < 4)
            return KDL_NOT_SUPPORTED;
        return size ? work(port, port.record<FirmwareLog>("firmware log"), size) : LOG_DISABLED;
    });
}

int control(const Port& port, FirmwareLog& log, const KdlFwLogConfig& order)
{
    switch (order.action) {
        case KDL_FW_LOG_QUERY:
            return KDL_OK;
        case KDL_FW_LOG_STOP:
            if (!log.capturing)
                return LOG_NOT_STARTED;
            log.capturing = false;
            log.written += port.settingNumber("firmware-log-burst", 1001);
            return KDL_OK;
        case KDL_FW_LOG_START:
            if (order.level > 4)
                return LOG_BAD_LEVEL;
            if (log.capturing)
                return LOG_STARTED;
            log = {true, order.level, log.written};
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
    return onFirmwareLog(board, __func__, config, [&](const Port& port, FirmwareLog& log, uint32_t size) {
        const int result = control(port, log, *config);
        *config = {.action = config->action, .capturing = log.capturing, .level = log.level, .bufferSize = size};
        return result;
    });
}

int KDL_GetFwLog(int board, KdlFwLogRead* read)
{
    return onFirmwareLog(board, __func__, read, [&](const Port& port, const FirmwareLog& log, uint32_t size) -> int {
        if (log.capturing)
            return LOG_CAPTURING;
        if (uint64_t{read->offset} + read->size > size || (read->size && !read->data))
            return LOG_BAD_RANGE;
        const uint64_t newest = log.written ? log.written - 1 : 0;
        read->writeOffset = static_cast<uint32_t>(newest % size);
        read->wrapCount = static_cast<uint32_t>(newest / size);
        read->size = std::min<uint32_t>(read->size, port.settingNumber("firmware-log-piece", size));
        for (uint32_t i = 0; i < read->size; ++i) {
            const uint64_t age = (uint64_t{read->writeOffset} + size - (read->offset + i)) % size;
            static_cast<uint8_t*>(read->data)[i] = age < log.written ? loggedByte(newest - age) : 0;
        }
        return KDL_OK;
    });
}

// ---- What the driver shares with the adapter

int KDL_GetDriverDumpRegion(int board, uint32_t region, void* buffer, uint32_t* length)
{
    constexpr uint32_t SIZES[] = {16, 1024, 72, 256, 32, 40, 20 * 32, 412};
    constexpr int TOO_SMALL = 3;
    return runOnBoard(board, __func__, [&](Port&) -> int {
        if (!buffer || !length || region >= std::size(SIZES))
            return KDL_FAILED;
        const uint32_t room = std::exchange(*length, SIZES[region]);
        if (room < SIZES[region])
            return TOO_SMALL;
        fillUnusedBytes(buffer, *length, room);
        for (uint32_t at = 0; at < *length; at += 4)
            storeLe(static_cast<uint8_t*>(buffer) + at, dumpedWord(board, region << 16 | at));
        return KDL_OK;
    });
}
