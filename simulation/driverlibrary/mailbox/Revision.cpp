// Simulates mailbox command 0x11 (read revision), which reports the chip and the firmware of an adapter.
#include "common/Bytes.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Flash.h"
#include "simulation/driverlibrary/mailbox/Programs.h"

namespace sim {
namespace {

constexpr uint8_t READ_REVISION = 0x11;

// ---- Adapters below SLI-4

// Byte offsets in the mailbox.
constexpr size_t REQUEST_FLAGS = 4;
constexpr size_t REPLY_FLAGS = 7;
constexpr size_t CHIP = 8, SECOND_CHIP = 12;
constexpr size_t RUNNING_VERSION = 16, KERNEL = 28, FIRMWARE = 32, SLI1 = 52, SLI2_OR_SLI3 = 72;

constexpr uint32_t REQUEST_SLI3 = 1u << 27;
constexpr uint8_t IS_DETAILED = 0x40, HAS_SLI3 = 0x04;  // flags in the reply
constexpr int CHIP_SHIFT = 12;

// Most adapters report the id of their chip in word 2 of the mailbox. With the setting "chip-word = 3", the id is in
// word 3, and word 2 is 0. The adapter 0xF700 also uses word 3, but has a meaningless value in word 2.
void putChipId(const Port& port, Mailbox& mailbox)
{
    constexpr uint16_t MEANINGLESS_CHIP_DEVICE = 0xF700;
    constexpr uint32_t MEANINGLESS_CHIP = 0xABC;
    uint32_t chip = port->chipId, secondChip = 0;
    if (port->deviceId == MEANINGLESS_CHIP_DEVICE) {
        chip = MEANINGLESS_CHIP;
        secondChip = port->chipId;
    } else if (port.getNumericSetting("chip-word") == 3) {
        chip = 0;
        secondChip = port->chipId;
    }
    mailbox.put32(CHIP, chip << CHIP_SHIFT);
    mailbox.put32(SECOND_CHIP, secondChip << CHIP_SHIFT);
}

// Reports the ids of the chip and of the running programs. With the setting "old-revision = 1", the adapter reports
// only its firmware version instead of the programs, in an older format.
uint16_t readAdapterRevisionBelowSli4(const Port& port, Mailbox& mailbox)
{
    const bool sli3 = mailbox.u32(REQUEST_FLAGS) & REQUEST_SLI3;
    putChipId(port, mailbox);
    if (port.getNumericSetting("old-revision")) {
        const Version version = parseVersion(port->firmwareVersion);
        mailbox.u8(REPLY_FLAGS) = 0;
        mailbox.put32(RUNNING_VERSION, version.major << 24 | version.minor << 20 | version.third << 16 |
                                           static_cast<uint32_t>(version.kind) << 8 | version.release);
        return MAILBOX_OK;
    }
    const ProgramId firmware = findRunningProgramId(port, ProgramType::Firmware);
    // An overlay is the program for one version of the SLI interface. In the state WarmStart, the adapter runs no
    // overlay, and reports the version 0.
    const ProgramId overlay = findRunningProgramId(port, sli3 ? ProgramType::Sli3 : ProgramType::Sli2);
    const bool isOverlayRunning = getCurrentAdapterState(port) != AdapterState::WarmStart;
    mailbox.put32(RUNNING_VERSION, isOverlayRunning ? overlay.first : 0);
    mailbox.u8(REPLY_FLAGS) = static_cast<uint8_t>(IS_DETAILED | (sli3 ? HAS_SLI3 : 0));
    // A test can set another id for the kernel.
    mailbox.put32(KERNEL, static_cast<uint32_t>(port.getNumericSetting("kernel", getRunningPrograms(port).kernel)));
    mailbox.put32(FIRMWARE, firmware.first);
    mailbox.put32(SLI1, findRunningProgramId(port, ProgramType::Sli1).first);
    mailbox.put32(SLI2_OR_SLI3, overlay.first);
    return MAILBOX_OK;
}

// ---- SLI-4 adapters

constexpr size_t SECOND_FIRMWARE = 52;  // byte offset in the mailbox

// Writes the version as a number and as a text.
void putFirmwareVersion(Mailbox& mailbox, size_t offset, const char* version)
{
    constexpr size_t TEXT_SIZE = 16;
    mailbox.put32(offset, static_cast<uint32_t>(ProgramType::Firmware) << 24 | encodeVersion(version));
    strncpy(reinterpret_cast<char*>(mailbox.bytes) + offset + 4, version, TEXT_SIZE);
}

// Reports two firmware versions. They are equal, unless a test changes the second one with "second-firmware".
uint16_t readAdapterRevisionSli4(const Port& port, Mailbox& mailbox)
{
    mailbox.put32(CHIP, port->chipId << CHIP_SHIFT);
    putFirmwareVersion(mailbox, FIRMWARE, port->firmwareVersion);
    putFirmwareVersion(mailbox, SECOND_FIRMWARE, port.setting("second-firmware", port->firmwareVersion).c_str());
    return MAILBOX_OK;
}

const MailboxHandler handler(READ_REVISION, [](Port& port, Mailbox& mailbox) {
    return port->sliMode < 4 ? readAdapterRevisionBelowSli4(port, mailbox) : readAdapterRevisionSli4(port, mailbox);
});

}  // namespace
}  // namespace sim
