#include "rmapi/fcoechip/ChipLogs.h"

#include <new>

#include "common/Bytes.h"

// A response begins with a header: the chip's status (4 bytes), a number (2 bytes), and two unused bytes. In the table
// of the logs, this number is the number of logs. In a log, it is the index of the entry that the chip writes next.
constexpr size_t HEADER_SIZE = 8;
constexpr size_t NUMBER_OFFSET = 4;

// Reads a response of `size` bytes, and parses it. command(buffer, length) sends the command. parse(reader) parses the
// response, and returns false if the response contains less data than its header says.
template <typename Command, typename Parse>
static RM_STATUS sendCommandAndParseResponse(uint64_t size, Command command, Parse parse)
try {
    constexpr uint64_t MAX_SIZE = 16 << 20;  // much more than a correct response, which must fit into the chip's memory
    if (size < HEADER_SIZE || size > MAX_SIZE)
        return RM_STATUS_ERROR_BAD_DATA;
    std::vector<uint8_t> response(size);
    if (const RM_STATUS failed = command(response.data(), uint32_t(size)))
        return failed;
    return parse(ByteReader(response.data(), response.size())) ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_MEMORY;
}

// Returns the number in the header of a response, and skips the header.
static uint16_t readNumberAndSkipHeader(ByteReader& in)
{
    in.seek(NUMBER_OFFSET);
    const uint16_t number = in.u16le();
    in.seek(HEADER_SIZE);
    return number;
}

// Sorts the entries of a ring from the oldest to the newest. `head` is the index of the entry that the chip writes
// next. If the ring is full, this is the oldest entry. Returns false if the response is faulty.
static bool readLogRingBuffer(ByteReader& in, uint16_t count, uint16_t entrySize, uint16_t head, ChipLog& log)
{
    std::vector<std::string> texts;
    while (texts.size() < count && in.ok())
        texts.push_back(in.text(entrySize));
    if (!in.ok() || (head >= count && head != 0))
        return false;
    log = {.head = head};
    const bool isRingFull = count > 0 && !texts[head].empty();
    if (isRingFull)
        for (uint16_t index = head; index < count; ++index)
            log.entries.push_back({index, texts[index]});
    for (uint16_t index = 0; index < head; ++index)
        log.entries.push_back({index, texts[index]});
    return true;
}

static ChipLogInfo readLogInfo(ByteReader& in)
{
    constexpr size_t UNUSED_SIZE = 2, NAME_WIDTH = 20;
    ChipLogInfo info{.id = in.u16le(), .entries = in.u16le(), .entrySize = in.u16le()};
    in.skip(UNUSED_SIZE);
    info.name = in.text(NAME_WIDTH);
    return info;
}

RM_STATUS readChipLogTable(int board, const ZozoviConfig& config, std::vector<ChipLogInfo>& logs)
{
    return sendCommandAndParseResponse(
        uint64_t{config.LogConfigSize} + HEADER_SIZE,
        [&](void* response, uint32_t length) { return CRM_ZozoviCmd_GetLogConfig(board, response, length); },
        [&](ByteReader in) {
            logs.clear();
            const uint16_t count = readNumberAndSkipHeader(in);
            while (logs.size() < count && in.ok())
                logs.push_back(readLogInfo(in));
            return in.ok();
        });
}

RM_STATUS readChipLog(int board, uint32_t index, const ChipLogInfo& info, ChipLog& log)
{
    return sendCommandAndParseResponse(
        uint64_t{info.entries} * info.entrySize + HEADER_SIZE,
        [&](void* response, uint32_t length) { return CRM_ZozoviCmd_GetLogData(board, index, response, length); },
        [&](ByteReader in) {
            const uint16_t head = readNumberAndSkipHeader(in);  // the index of the entry that the chip writes next
            return readLogRingBuffer(in, info.entries, info.entrySize, head, log);
        });
}

RM_STATUS readChipPanicLog(int board, const ZozoviConfig& config, ZozoviPanicLog& panic, ChipLog& log)
{
    return sendCommandAndParseResponse(
        config.PanicLogSize,
        [&](void* response, uint32_t length) { return CRM_ZozoviCmd_GetPanicLog(board, response, length); },
        [&](ByteReader in) {
            panic = in.raw<ZozoviPanicLog>();
            return readLogRingBuffer(in, panic.NumEntries, panic.EntrySize, panic.HeadEntry, log);
        });
}
