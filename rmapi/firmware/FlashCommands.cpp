#include "rmapi/firmware/FlashCommands.h"

#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/flash/HalfWritten.h"

// Words of the mailbox
enum Word { FLAGS = 1, ADDRESS = 2, LENGTH = 3, DATA_OFFSET = 4 };

FlashCommand::FlashCommand(MailboxCommand code, uint8_t flags, uint32_t address, uint32_t length) : SliMailbox{}
{
    command() = code;
    setWord(FLAGS, FLASH_UPDATE | flags);
    setWord(ADDRESS, address);
    setWord(LENGTH, length);
}

bool FlashCommand::readPiece(FILE* file, bool asWords)
{
    setWord(DATA_OFFSET, DATA_START);
    if (fread(data(), word(LENGTH), 1, file) != 1)
        return false;
    // The last piece of a file can be shorter than PIECE_SIZE, and end within a word. So the function converts the
    // whole space for data. The bytes after a short piece are 0.
    if (asWords)
        SwapDataBlock(data(), data(), PIECE_SIZE);
    return true;
}

uint32_t FlashCommand::send(int board)
{
    constexpr int ERASE_REPLY_SIZE = 24, DATA_REPLY_SIZE = 32;
    const int replySize = word(FLAGS) & FLASH_ERASE ? ERASE_REPLY_SIZE : DATA_REPLY_SIZE;
    return static_cast<uint32_t>(sendMailboxAndRecordFailure(board, *this, replySize));
}

uint32_t FlashCommand::sendAndIdentifyFailure(int board, uint32_t identifiedStatus)
{
    const uint32_t failed = send(board);
    return failed && status() == identifiedStatus ? identifiedStatus : failed;
}

uint32_t FlashCommand::sendFirstEraseCommand(int board, uint8_t parts)
{
    const auto completeParts = static_cast<uint8_t>(parts & ~findHalfWrittenFirmwareParts(board));
    beginReplacingFirmwarePart(board, parts);  // marks the parts as half-written
    const uint32_t failed = send(board);
    // After a timeout or a hard failure, the adapter may have erased flash nevertheless.
    const bool isRefusedByAdapter =
        status() && status() != MAILBOX_STATUS_TIMEOUT && status() != MAILBOX_STATUS_HARD_FAILURE;
    if (failed && isRefusedByAdapter)
        endPart(board, completeParts);  // removes the marks, except those of earlier downloads
    return failed;
}
