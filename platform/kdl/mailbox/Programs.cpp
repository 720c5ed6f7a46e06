#include "platform/kdl/mailbox/Programs.h"

#include <cstdio>
#include <cstring>

#include "common/Bytes.h"
#include "platform/kdl/Handlers.h"
#include "platform/kdl/Status.h"

namespace sim {
namespace {

constexpr uint8_t DELETE_LOAD_ENTRY = 0x1D;

// The second byte of the ids of the programs that a family takes.
struct Family {
    uint16_t deviceId;
    uint8_t firmware, bootBios;
    bool expansionRom;
};
constexpr Family FAMILIES[] = {{0xF900, 0x41, 0x43, false},
                               {0xF100, 0x73, 0x79, true},
                               {0xE100, 0xA1, 0xA1, true},
                               {0xFE00, 0xE3, 0xE1, true},
                               {0xFE05, 0x53, 0x59, true}};
constexpr Family OTHER_FAMILY = {0, 0x41, 0x43, true};
constexpr uint8_t TEST_PROGRAM = 0xF8;

const Family& familyOf(const Port& port)
{
    for (const Family& family : FAMILIES) {
        if (family.deviceId == port->deviceId)
            return family;
    }
    return OTHER_FAMILY;
}

void add(Programs& programs, ProgramType type, uint8_t family, uint16_t version, uint32_t size, const char* text)
{
    Program& program = programs.list[programs.count++];
    program.id = {static_cast<uint32_t>(type) << 24 | static_cast<uint32_t>(family) << 16 | version, programs.count};
    program.size = size;
    copyText(program.text, text);
}

uint16_t deleteLoadEntry(Port& port, Mailbox& mailbox)
{
    const ProgramId id{mailbox.u32(8), mailbox.u32(12)};
    Programs& programs = programsOf(port);
    for (uint32_t i = 0; i < programs.count; ++i) {
        if (programs.list[i].id != id)
            continue;
        memmove(&programs.list[i], &programs.list[i + 1], (programs.count - i - 1) * sizeof(Program));
        --programs.count;
        return MAILBOX_OK;
    }
    return MAILBOX_FAILED;
}
const MailboxHandler handler(DELETE_LOAD_ENTRY, deleteLoadEntry);

}  // namespace

Programs& programsOf(const Port& port)
{
    Programs& programs = port.record<Programs>("programs");
    if (programs.filled || port->sliMode >= 4)
        return programs;
    const Family& family = familyOf(port);
    const uint16_t firmware = encodeVersion(port->firmwareVersion);
    add(programs, ProgramType::Firmware, family.firmware, firmware, 0x8000, "Functional Firmware");
    add(programs, ProgramType::Sli1, family.firmware, firmware, 0x4000, "SLI-1 Overlay");
    add(programs, ProgramType::Sli2, family.firmware, firmware, 0x4000, "SLI-2 Overlay");
    add(programs, ProgramType::Sli3, family.firmware, firmware, 0x4000, "SLI-3 Overlay");
    if (port->optionRomVersion[0])
        add(programs, ProgramType::BootBios, family.bootBios, encodeVersion(port->optionRomVersion), 0xC000, "");
    add(programs, ProgramType::Test, TEST_PROGRAM, encodeVersion("1.00a1"), 0x1000, "Test Program");
    programs.filled = 1;
    return programs;
}

ProgramId programOf(const Port& port, ProgramType type)
{
    const Programs& programs = programsOf(port);
    for (uint32_t i = 0; i < programs.count; ++i) {
        if (programs.list[i].id.type() == type)
            return programs.list[i].id;
    }
    return {};
}

WakeUpRecord factoryWakeUp(const Port& port)
{
    WakeUpRecord record{};
    record.firmware = programOf(port, ProgramType::Firmware);
    record.bootBios = programOf(port, ProgramType::BootBios);
    record.sli[0] = programOf(port, ProgramType::Sli1);
    record.sli[1] = programOf(port, ProgramType::Sli2);
    record.sli[2] = programOf(port, ProgramType::Sli3);
    if (familyOf(port).expansionRom)
        record.expansionRom = record.bootBios;
    return record;
}

Version readVersion(const std::string& text)
{
    Version version{.kind = 'n'};
    sscanf(text.c_str(), "%u.%1u%1u%c%u", &version.major, &version.minor, &version.third, &version.kind,
           &version.release);
    return version;
}

uint16_t encodeVersion(const std::string& text)
{
    const Version version = readVersion(text);
    const auto kind = static_cast<unsigned>(std::string("nabx").find(version.kind));
    return static_cast<uint16_t>((version.major & 0xF) << 12 | (version.minor & 0xF) << 8 | (version.third & 0x3) << 6 |
                                 (kind & 0x3) << 4 | (version.release & 0xF));
}

}  // namespace sim
