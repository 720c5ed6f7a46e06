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

// Offsets in the mailbox commands MBX_DUMP_MEMORY and MBX_UPDATE_CONFIG.
static constexpr size_t REQUEST = 4, REGION = 8;
static constexpr size_t LENGTH_WORD = 4;  // the word with the length of the data

// Reads a piece of a region. pieceSize receives the number of bytes that were read.
static int readPieceOfRegion(int board, uint16_t region, uint32_t words, uint32_t offset, uint8_t flags, uint8_t* out,
                             uint32_t& pieceSize)
{
    constexpr size_t POSITION = 10;  // offset in the mailbox
    SliMailbox mailbox{};
    mailbox.command() = MBX_DUMP_MEMORY;
    mailbox.bytes[REQUEST] = KDL_DUMP_REGION | flags;
    storeLe(mailbox.bytes + REGION, region);
    storeLe(mailbox.bytes + POSITION, static_cast<uint16_t>(offset));
    mailbox.setWord(LENGTH_WORD, words);
    if (const int failed = sendMailboxAndRecordFailure(board, mailbox, sizeof mailbox))
        return failed;
    // The length in the reply is in bytes, and may be wrong. So copy no more than was requested, and no more than the
    // mailbox contains.
    const size_t reported = mailbox.word(LENGTH_WORD), requested = size_t{words} * 4;
    const size_t returned = std::min({reported, requested, sizeof mailbox - SliMailbox::DATA_START});
    memcpy(out, mailbox.data(), returned);
    pieceSize = static_cast<uint32_t>(returned);
    return 0;
}

uint32_t DumpConfigurationData(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                               uint32_t* returned)
{
    // This region does not fit into a mailbox, so it is read in three pieces. All other regions are read in one piece.
    constexpr uint16_t REGION_IN_PIECES = 21;
    constexpr uint32_t PIECES = 3, PIECE_WORDS = 27;
    constexpr uint8_t FIRST_PIECE = 0x10, LATER_PIECE = 0;  // flags of the command
    const bool inPieces = region == REGION_IN_PIECES;
    if (!inPieces && RizIsSli4(board))
        return DumpConfigurationData4(board, out, region, count, offset, returned);

    const uint32_t pieces = inPieces ? PIECES : 1;
    const uint32_t words = inPieces ? PIECE_WORDS : count;
    uint32_t size = 0;
    for (uint32_t i = 0; i < pieces; ++i) {
        const uint8_t flags = i == 0 ? FIRST_PIECE : LATER_PIECE;
        uint32_t pieceSize = 0;
        const int failed =
            readPieceOfRegion(board, region, words, offset + size, flags, static_cast<uint8_t*>(out) + size, pieceSize);
        if (failed)
            return static_cast<uint32_t>(failed);
        size += pieceSize;
    }
    *returned = size;
    return 0;
}

// Reads a part of a region of an SLI-4 adapter. "4" stands for SLI-4.
uint32_t DumpConfigurationData4(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                                uint32_t* returned)
{
    constexpr uint32_t ANY_PORT = 0;  // the port number does not matter for a region
    *returned = count * 4;
    return static_cast<uint32_t>(KDL_IssueDumpMBox(board, KDL_DUMP_REGION, ANY_PORT, region, offset, out, returned));
}

uint32_t ReadNvramParams(int board, void* mailbox)
{
    constexpr int OUT_SIZE = 40;
    constexpr uint32_t ALL_BITS = 0xFFFFFFFF;  // the adapter expects this value; its meaning is not known
    SliMailbox& command = *static_cast<SliMailbox*>(mailbox);
    command = {};
    command.command() = MBX_READ_NV;
    for (size_t word = 1; word <= 3; ++word)
        command.setWord(word, ALL_BITS);
    return static_cast<uint32_t>(sendMailboxAndRecordFailure(board, command, OUT_SIZE));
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
    storeLastMailboxFailure(command);
    return static_cast<uint32_t>(result);
}

// ---- Writing

// Writes a region of the adapter from a file that contains its data.
uint32_t LoadConfigImage(int board, const char* path, uint16_t region)
{
    constexpr struct {
        uint16_t first, last, length;  // the regions from first to last have this length in bytes
    } REGIONS[] = {{0, 4, 60}, {5, 7, 68}, {15, 15, 12}, {16, 16, 8}};
    const auto row = std::find_if(std::begin(REGIONS), std::end(REGIONS),
                                  [&](const auto& row) { return region >= row.first && region <= row.last; });
    if (row == std::end(REGIONS))
        return NO_REGION_IMAGE | region;  // the lower 16 bits contain the number of the region, for the caller

    // The caller has chosen the file. So the path may also contain symbolic links of other users.
    constexpr bool FOLLOWS_LINKS_OF_OTHER_USERS = true;
    const Descriptor file = openRegularFile(path ? path : "", FOLLOWS_LINKS_OF_OTHER_USERS);
    if (!file)
        return IMAGE_CANNOT_OPEN;
    uint8_t data[68];  // the size of the largest region in the table
    if (const ssize_t got = read(file.get(), data, row->length); got != row->length)
        return got < 0 ? IMAGE_FILE_ERROR : IMAGE_END_OF_FILE;
    const uint32_t regionSize = row->length;  // the file contains the whole region
    return static_cast<uint32_t>(UpdateConfig(board, data, region, row->length, regionSize));
}

// Sends the request KDL_REGION_CREATE or KDL_REGION_CLEAN_UP.
static uint32_t sendRegionRequest(int board, uint8_t request, uint16_t region, uint32_t length)
{
    constexpr int OUT_SIZE = 32;
    constexpr size_t LENGTH = 10;  // offset in the mailbox
    SliMailbox mailbox{};
    mailbox.command() = MBX_UPDATE_CONFIG;
    mailbox.bytes[REQUEST] = request;
    storeLe(mailbox.bytes + REGION, region);
    // The command contains the length in two fields.
    storeLe(mailbox.bytes + LENGTH, static_cast<uint16_t>(length));
    mailbox.setWord(LENGTH_WORD, length);
    return static_cast<uint32_t>(sendMailboxAndRecordFailure(board, mailbox, OUT_SIZE));
}

uint32_t InitializeRegion(int board, uint16_t region, uint32_t length)
{
    return sendRegionRequest(board, KDL_REGION_CREATE, region, length);
}

// Sends the clean-up request that precedes the creation of a region. What the adapter then does is not known.
uint32_t CleanupRegionConfig(int board)
{
    constexpr uint16_t NO_REGION = 0;
    constexpr uint32_t NO_LENGTH = 0;
    return sendRegionRequest(board, KDL_REGION_CLEAN_UP, NO_REGION, NO_LENGTH);
}
