// Reads and writes configuration regions and the NVRAM of an adapter.
#include <unistd.h>

#include <algorithm>

#include "common/FilesLinks.h"
#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/adapters/inventory/Capabilities.h"

// ---- Reading

// Reads a piece of a region, and appends it to the output.
static int readPiece(int board, uint16_t region, uint32_t words, uint32_t offset, uint8_t flags, uint8_t* out,
                     uint32_t& size)
{
    SliMailbox mailbox{};
    mailbox.command() = MBX_DUMP_MEMORY;
    mailbox.bytes[4] = KDL_DUMP_REGION | flags;
    storeLe(mailbox.bytes + 8, region);
    storeLe(mailbox.bytes + 10, static_cast<uint16_t>(offset));
    mailbox.setWord(4, words);
    if (const int failed = issueAndRecordFailure(board, mailbox, sizeof mailbox))
        return failed;
    const size_t returned =
        std::min({size_t{mailbox.word(4)}, size_t{words} * 4, sizeof mailbox - SliMailbox::DATA_START});
    memcpy(out + size, mailbox.data(), returned);
    size += static_cast<uint32_t>(returned);
    return 0;
}

uint32_t DumpConfigurationData(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                               uint32_t* returned)
{
    constexpr uint16_t REGION_IN_PIECES = 21;
    constexpr uint32_t PIECES = 3, PIECE_WORDS = 27;
    constexpr uint8_t FIRST_PIECE = 0x10;
    const bool inPieces = region == REGION_IN_PIECES;
    if (!inPieces && RizIsSli4(board))
        return DumpConfigurationData4(board, out, region, count, offset, returned);

    uint32_t size = 0;
    for (uint32_t i = 0; i < (inPieces ? PIECES : 1); ++i) {
        if (const int failed = readPiece(board, region, inPieces ? PIECE_WORDS : count, offset + size,
                                         i ? 0 : FIRST_PIECE, static_cast<uint8_t*>(out), size))
            return static_cast<uint32_t>(failed);
    }
    *returned = size;
    return 0;
}

uint32_t DumpConfigurationData4(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                                uint32_t* returned)
{
    *returned = count * 4;
    return static_cast<uint32_t>(KDL_IssueDumpMBox(board, KDL_DUMP_REGION, 0, region, offset, out, returned));
}

uint32_t ReadNvramParams(int board, void* mailbox)
{
    constexpr int OUT_SIZE = 40;
    SliMailbox& command = *static_cast<SliMailbox*>(mailbox);
    command = {};
    command.command() = MBX_READ_NV;
    for (size_t word = 1; word <= 3; ++word)
        command.setWord(word, 0xFFFFFFFF);
    return static_cast<uint32_t>(issueAndRecordFailure(board, command, OUT_SIZE));
}

uint32_t ReadNvramParamsSLI4(int board, void* buffer)
{
    constexpr uint32_t RETRIES = 10, DELAY_MS = 100;
    Sli4Mailbox& command = *static_cast<Sli4Mailbox*>(buffer);
    command = {};
    command.command() = MBX_READ_NV;
    const int result = KDL_IssueMboxWithRetryV2(board, &command, SLI4_MAILBOX_WORDS, RETRIES, DELAY_MS);
    if (result == 0)
        return 0;
    trace(TRACE_ADAPTER,
          "[ReadNvramParamsSLI4] KDL_IssueMboxWithRetryV2 (Board %d): returnStat %d, mbxCommand= 0x%x, "
          "mbxStatus=0x%x\n",
          board, result, command.command(), command.status());
    recordFailure(command);
    return static_cast<uint32_t>(result);
}

// ---- Writing

uint32_t LoadConfigImage(int board, const char* path, uint16_t region)
{
    constexpr struct {
        uint16_t first, last, length;  // the regions from first to last have this length in bytes
    } REGIONS[] = {{0, 4, 60}, {5, 7, 68}, {15, 15, 12}, {16, 16, 8}};
    const auto row = std::find_if(std::begin(REGIONS), std::end(REGIONS),
                                  [&](const auto& row) { return region >= row.first && region <= row.last; });
    if (row == std::end(REGIONS))
        return region | NO_REGION_IMAGE;

    const Descriptor file = openRegularFile(path ? path : "", true);
    if (!file)
        return IMAGE_CANNOT_OPEN;
    uint8_t data[68];
    if (const ssize_t got = read(file.get(), data, row->length); got != row->length)
        return got < 0 ? IMAGE_FILE_ERROR : IMAGE_END_OF_FILE;
    return static_cast<uint32_t>(UpdateConfig(board, data, region, row->length, row->length));
}

static uint32_t updateRegions(int board, uint8_t request, uint16_t region, uint32_t value)
{
    constexpr int OUT_SIZE = 32;
    SliMailbox mailbox{};
    mailbox.command() = MBX_UPDATE_CONFIG;
    mailbox.bytes[4] = request;
    storeLe(mailbox.bytes + 8, region);
    storeLe(mailbox.bytes + 10, static_cast<uint16_t>(value));
    mailbox.setWord(4, value);
    return static_cast<uint32_t>(issueAndRecordFailure(board, mailbox, OUT_SIZE));
}

uint32_t InitializeRegion(int board, uint16_t region, uint32_t value)
{
    return updateRegions(board, KDL_REGION_CREATE, region, value);
}

uint32_t CleanupRegionConfig(int board)
{
    return updateRegions(board, KDL_REGION_CLEAN_UP, 0, 0);
}
