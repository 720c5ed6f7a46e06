// The mailbox commands that write the flash of the older adapters (SLI-3). Each command transfers at most 64 bytes of
// data.
#pragma once

#include <cstdio>

#include "rmapi/adapters/commands/Mailbox.h"

// The flags in word 1 of the commands
enum FlashFlag : uint8_t {
    FLASH_LAST_PIECE = 0x01,       // ends the transfer
    FLASH_DATA_IN_MAILBOX = 0x02,  // the mailbox contains data; most erase commands also set this flag (reason unknown)
    FLASH_UPDATE = 0x08,           // changes the flash; FlashCommand always sets this flag
    FLASH_ERASE = 0x10,            // erases flash instead of writing data
    FLASH_TEMPORARY = 0x80,        // writes a program, but the adapter does not start with it yet
};

// Mailbox status codes that a download handles
constexpr uint32_t FLASH_NO_SPACE = 0xF1, FLASH_NOT_AUTHENTIC = 0xF01, FLASH_BAD_SIGNATURE = 0xF0B;

class FlashCommand : public SliMailbox {
public:
    static constexpr uint32_t PIECE_SIZE = 64;

    FlashCommand(MailboxCommand code, uint8_t flags, uint32_t address, uint32_t length);

    // Fills the command with the next bytes of the file. If asWords is true, converts big-endian words to the byte
    // order of the host.
    bool readPiece(FILE* file, bool asWords = true);
    // Sends the command to the adapter. Returns 0, or a failure code of IssueMboxWithRetry() (see Mailbox.h).
    uint32_t send(int board);
    // Like send(), but if the adapter replies with the mailbox status identifiedStatus, returns this status. So the
    // caller can distinguish this failure from all others.
    uint32_t sendAndIdentifyFailure(int board, uint32_t identifiedStatus);
    // Sends the first command that erases flash. Before that, the function marks the given parts as half-written (see
    // HalfWritten.h). If the adapter refuses the command, the function removes these marks again.
    uint32_t sendFirstEraseCommand(int board, uint8_t parts);
};

// Divides a transfer into pieces of at most PIECE_SIZE bytes, and calls send(offset, length, isLast) for each piece.
// Stops at the first failure and returns it.
template <typename Send>
uint32_t forEachPiece(uint64_t size, Send send)
{
    for (uint64_t offset = 0; offset < size; offset += FlashCommand::PIECE_SIZE) {
        const bool isLast = size - offset <= FlashCommand::PIECE_SIZE;
        const uint32_t length = isLast ? static_cast<uint32_t>(size - offset) : FlashCommand::PIECE_SIZE;
        if (const uint32_t failed = send(static_cast<uint32_t>(offset), length, isLast))
            return failed;
    }
    return 0;
}
