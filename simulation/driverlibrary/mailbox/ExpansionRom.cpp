// Simulates mailbox command 0x9C, which copies the boot BIOS into the expansion ROM. The caller sends the command
// repeatedly until the copy is complete. Each reply holds only the progress and a context word. The next command must
// contain this context word.
#include <algorithm>

#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Flash.h"
#include "simulation/driverlibrary/mailbox/Programs.h"

namespace sim {
namespace {

constexpr uint8_t COPY_EXPANSION_ROM = 0x9C;
// Byte offsets in the mailbox.
constexpr size_t PROGRESS = 5;
constexpr size_t STEP = 6;
constexpr size_t CONTEXT = 8;
constexpr size_t PROGRAM = 16;

enum Step : uint8_t { START = 8, CONTINUE_ERASE = 9, CONTINUE_COPY = 10 };
enum Progress : uint8_t { ERASE_STARTED = 8, ERASE_COMPLETE = 9, COPY_RUNNING = 10, COPY_DONE = 11 };

constexpr uint32_t STEPS_OF_EACH_PHASE = 2;  // the phases are the erase and the copy

struct CopyRecord {
    uint32_t context;  // 0 if no copy is running
    uint8_t progress;
    uint32_t stepsLeft;  // of the current phase
    ProgramId program;
};

uint16_t copyExpansionRom(Port& port, Mailbox& mailbox)
{
    CopyRecord& copy = port.record<CopyRecord>("expansion ROM");
    const uint8_t step = mailbox.u8(STEP);
    if (step == START) {
        const ProgramId program{mailbox.u32(PROGRAM), mailbox.u32(PROGRAM + 4)};
        if (!holdsBootCode(port, program))
            return MAILBOX_FAILED;
        FlashChange(port).flash.expansionRom = {};
        copy = {program.first ^ static_cast<uint32_t>(port.index() + 1), ERASE_STARTED, STEPS_OF_EACH_PHASE, program};
    } else if (!copy.context || mailbox.u32(CONTEXT) != copy.context ||
               step != (copy.progress == ERASE_STARTED ? CONTINUE_ERASE : CONTINUE_COPY)) {
        return MAILBOX_FAILED;
    } else if (--copy.stepsLeft == 0) {
        copy.progress = copy.progress == ERASE_STARTED ? ERASE_COMPLETE : COPY_DONE;
        copy.stepsLeft = STEPS_OF_EACH_PHASE;
    } else if (copy.progress == ERASE_COMPLETE) {
        copy.progress = COPY_RUNNING;
    }
    std::fill(mailbox.bytes + 4, mailbox.bytes + mailbox.size, uint8_t{0});
    mailbox.put32(CONTEXT, ++copy.context);
    mailbox.u8(PROGRESS) = copy.progress;
    if (copy.progress == COPY_DONE) {
        FlashChange(port).flash.expansionRom = copy.program;
        copy = {};
    }
    return MAILBOX_OK;
}
const MailboxHandler handler(COPY_EXPANSION_ROM, copyExpansionRom);

}  // namespace
}  // namespace sim
