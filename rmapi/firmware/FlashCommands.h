// What the three mailbox commands share that write the flash of the older adapters: word 1 holds flags, word 2 an
// address, word 3 a length. Data go in pieces.
#pragma once

#include <cstdio>

#include "rmapi/adapters/commands/Mailbox.h"

enum FlashFlag : uint8_t {
    FLASH_LAST_PIECE = 0x01,  // load_cmplt
    FLASH_METHOD = 0x02,
    FLASH_UPDATE = 0x08,     // update_flash
    FLASH_ERASE = 0x10,      // erase_or_prog
    FLASH_TEMPORARY = 0x80,  // the program does not become the active one yet
};

// Statuses of the mailbox that a download acts on.
constexpr uint32_t FLASH_NO_SPACE = 0xF1, FLASH_NOT_AUTHENTIC = 0xF01, FLASH_BAD_SIGNATURE = 0xF0B;

class FlashCommand : public SliMailbox {
public:
    static constexpr uint32_t PIECE_SIZE = 64;

    FlashCommand(MailboxCommand code, uint8_t flags, uint32_t address, uint32_t length);

    // Takes as many bytes as the length says from the file, as words in the host's order unless they are to stay.
    bool readPiece(FILE* file, bool asWords = true);
    // As issueRecorded. A failure with this status of the mailbox gives that status.
    uint32_t issue(int board, uint32_t expectedStatus = 0);
    // The one that begins to erase these parts (HalfWritten.h). They are half written from then on, unless the adapter
    // refuses it.
    uint32_t issueFirstErase(int board, uint8_t parts);
};

// Calls send(offset, length, isLast) for each piece of so many bytes, until that gives something else than 0.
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
