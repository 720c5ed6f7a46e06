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

constexpr uint32_t REQUEST_SLI3 = 1u << 27;  // flag in word 1 of the request
constexpr uint8_t DETAILED = 0x40;           // flag in byte 7 of the reply
constexpr uint8_t HAS_SLI3 = 0x04;           // flag in byte 7 of the reply
// Most adapters report the chip in word 2. The device 0xF700 reports it in word 3, and has a different value in word 2.
// With the setting "chip-word = 3", any adapter reports it in word 3, and word 2 is 0.
constexpr uint16_t CHIP_IN_WORD_3 = 0xF700;
constexpr uint32_t NO_CHIP = 0xABC;

uint16_t readRevision(const Port& port, Mailbox& mailbox)
{
    const bool sli3 = mailbox.u32(4) & REQUEST_SLI3;
    const bool hasOtherValueInWord2 = port->deviceId == CHIP_IN_WORD_3;
    const bool inWord3 = hasOtherValueInWord2 || port.settingNumber("chip-word") == 3;
    mailbox.put32(8, (hasOtherValueInWord2 ? NO_CHIP : inWord3 ? 0 : port->chipId) << 12);
    mailbox.put32(12, inWord3 ? port->chipId << 12 : 0);
    if (port.settingNumber("old-revision")) {
        const Version version = parseVersion(port->firmwareVersion);
        mailbox.u8(7) = 0;
        mailbox.put32(16, version.major << 24 | version.minor << 20 | version.third << 16 |
                              static_cast<uint32_t>(version.kind) << 8 | version.release);
        return MAILBOX_OK;
    }
    const ProgramId firmware = runningProgram(port, ProgramType::Firmware);
    const ProgramId overlay = runningProgram(port, sli3 ? ProgramType::Sli3 : ProgramType::Sli2);
    const bool runs = adapterStateOf(port) != AdapterState::WarmStart;
    mailbox.put32(16, runs ? overlay.first : 0);
    mailbox.u8(7) = static_cast<uint8_t>(DETAILED | (sli3 ? HAS_SLI3 : 0));
    mailbox.put32(28, static_cast<uint32_t>(port.settingNumber("kernel", firmware.first)));
    mailbox.put32(32, firmware.first);
    mailbox.put32(52, runningProgram(port, ProgramType::Sli1).first);
    mailbox.put32(72, overlay.first);
    return MAILBOX_OK;
}

// ---- SLI-4 adapters

constexpr size_t NAME_SIZE = 16;

void putFirmware(Mailbox& mailbox, size_t offset, const char* version)
{
    mailbox.put32(offset, static_cast<uint32_t>(ProgramType::Firmware) << 24 | encodeVersion(version));
    strncpy(reinterpret_cast<char*>(mailbox.bytes) + offset + 4, version, NAME_SIZE);
}

uint16_t readRevisionSli4(const Port& port, Mailbox& mailbox)
{
    mailbox.put32(8, port->chipId << 12);
    putFirmware(mailbox, 32, port->firmwareVersion);
    putFirmware(mailbox, 52, port.setting("second-firmware", port->firmwareVersion).c_str());
    return MAILBOX_OK;
}

const MailboxHandler handler(READ_REVISION, [](Port& port, Mailbox& mailbox) {
    return port->sliMode < 4 ? readRevision(port, mailbox) : readRevisionSli4(port, mailbox);
});

}  // namespace
}  // namespace sim
