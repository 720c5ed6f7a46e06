// The mailbox commands that write the flash of the older adapters. All three of them have flags in word 1, an address
// in word 2 and a length in word 3. Each command carries a piece of at most 64 bytes.
#pragma once

#include <cstdio>

#include "rmapi/adapters/commands/Mailbox.h"

enum FlashFlag : uint8_t {
    FLASH_LAST_PIECE = 0x01,  // load_cmplt: ends the transfer
    FLASH_METHOD = 0x02,
    FLASH_UPDATE = 0x08,     // update_flash
    FLASH_ERASE = 0x10,      // erase_or_prog
    FLASH_TEMPORARY = 0x80,  // the adapter does not start with this program yet
};

// Mailbox status codes that a download handles.
constexpr uint32_t FLASH_NO_SPACE = 0xF1, FLASH_NOT_AUTHENTIC = 0xF01, FLASH_BAD_SIGNATURE = 0xF0B;

class FlashCommand : public SliMailbox {
public:
    static constexpr uint32_t PIECE_SIZE = 64;

    FlashCommand(MailboxCommand code, uint8_t flags, uint32_t address, uint32_t length);

    // Reads the next piece from the file. Its size is the length that the constructor received. asWords swaps the bytes
    // of each word from the order of the file to that of the host.
    bool readPiece(FILE* file, bool asWords = true);
    // Sends the command. Returns 0, the mailbox status if it is expectedStatus, or the result of
    // issueAndRecordFailure().
    uint32_t issue(int board, uint32_t expectedStatus = 0);
    // Sends the first command that erases flash, and before that notes the given parts as half written (see
    // HalfWritten.h). Removes the note again if the adapter has refused the command.
    uint32_t issueFirstErase(int board, uint8_t parts);
};

// Calls send(offset, length, isLast) for each piece of the given number of bytes. Stops at the first failure and
// returns it.
template <typename Send>
uint32_t forEachPiece(uint64_t size, Send send)
{
    for (uint64_t offset = 0; offset < size; offset += FlashCommand::PIECE_SIZE) {
        const bool last = size - offset <= FlashCommand::PIECE_SIZE;
        if (const uint32_t failed = send(static_cast<uint32_t>(offset),
                                         last ? static_cast<uint32_t>(size - offset) : FlashCommand::PIECE_SIZE, last))
            return failed;
    }
    return 0;
}
