// Simulates mailbox command 0x9C, which copies the boot BIOS into the expansion ROM. The caller repeats the command
// until the copy is complete. Each command must contain the context word from the previous reply.
#include <algorithm>

#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Flash.h"
#include "simulation/driverlibrary/mailbox/Programs.h"

namespace sim {
namespace {

constexpr uint8_t COPY_EXPANSION_ROM = 0x9C;
constexpr size_t HEADER_SIZE = 4;  // the command code and the mailbox status
// Byte offsets in the mailbox.
constexpr size_t PROGRESS = 5;
constexpr size_t STEP = 6;
constexpr size_t CONTEXT = 8;
constexpr size_t PROGRAM = 16;

enum Step : uint8_t { START = 8, CONTINUE_ERASE = 9, CONTINUE_COPY = 10 };
enum Progress : uint8_t { ERASE_STARTED = 8, ERASE_COMPLETE = 9, COPY_RUNNING = 10, COPY_DONE = 11 };

// The caller sends five commands, with these steps in this order. The reply to each command reports the progress.
// clang-format off
constexpr struct {
    Step step;
    Progress progress;
} EXPECTED_COMMANDS[] = {
    {START, ERASE_STARTED},
    {CONTINUE_ERASE, ERASE_STARTED},
    {CONTINUE_ERASE, ERASE_COMPLETE},
    {CONTINUE_COPY, COPY_RUNNING},
    {CONTINUE_COPY, COPY_DONE},
};
// clang-format on

struct CopyRecord {
    uint32_t context;           // the context word that the next command must contain; 0 if no copy is running
    uint32_t lastCommandIndex;  // index in EXPECTED_COMMANDS
    ProgramId program;
};

// Copies the boot BIOS from the programs in the flash into the expansion ROM. The first command says which program.
uint16_t copyBootBiosToExpansionRom(Port& port, Mailbox& mailbox)
{
    CopyRecord& copy = port.record<CopyRecord>("expansion ROM");
    const uint8_t step = mailbox.u8(STEP);
    if (step == START) {
        const ProgramId program{mailbox.u32(PROGRAM), mailbox.u32(PROGRAM + 4)};
        if (!containsBootCode(port, program))
            return MAILBOX_FAILED;
        // The copy begins by erasing the ROM.
        FlashChange(port).flash.expansionRom = {};
        // The context word can be any number except 0. This number is different for each program and each port.
        const uint32_t context = program.first ^ static_cast<uint32_t>(port.index() + 1);
        copy = {.context = context, .lastCommandIndex = 0, .program = program};
    } else {
        const bool isContextRight = copy.context && mailbox.u32(CONTEXT) == copy.context;
        const bool isStepRight = step == EXPECTED_COMMANDS[copy.lastCommandIndex + 1].step;
        if (!isContextRight || !isStepRight)
            return MAILBOX_FAILED;
        ++copy.lastCommandIndex;
    }
    // Each reply contains a new context word, which the next command must contain.
    ++copy.context;
    const Progress progress = EXPECTED_COMMANDS[copy.lastCommandIndex].progress;
    std::fill(mailbox.bytes + HEADER_SIZE, mailbox.bytes + mailbox.size, uint8_t{0});
    mailbox.put32(CONTEXT, copy.context);
    mailbox.u8(PROGRESS) = progress;
    if (progress == COPY_DONE) {
        FlashChange(port).flash.expansionRom = copy.program;
        copy = {};
    }
    return MAILBOX_OK;
}
const MailboxHandler handler(COPY_EXPANSION_ROM, copyBootBiosToExpansionRom);

}  // namespace
}  // namespace sim
