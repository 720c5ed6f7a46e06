#include "simulation/driverlibrary/mailbox/Programs.h"

#include <algorithm>
#include <cstring>

#include "common/Bytes.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Flash.h"

namespace sim {
namespace {

constexpr uint8_t DELETE_LOAD_ENTRY = 0x1D;

// A family of adapters. The second byte of a program's id says which family can run the program.
struct Family {
    uint16_t deviceId;
    uint8_t kernel, firmware, bootBios;  // the second byte of the id for each type of program
    bool hasExpansionRom;
};
constexpr Family FAMILIES[] = {{0xF900, 0x40, 0x41, 0x43, false}, {0xF980, 0x60, 0x63, 0x61, true},
                               {0xF100, 0x78, 0x73, 0x79, true},  {0xF180, 0x72, 0x72, 0x79, true},
                               {0xE100, 0xA0, 0xA1, 0xA1, true},  {0xFE00, 0xE0, 0xE3, 0xE1, true},
                               {0xFE05, 0x58, 0x53, 0x59, true}};
constexpr Family OTHER_FAMILY = {0, 0x40, 0x41, 0x43, true};
constexpr uint8_t TEST_PROGRAM = 0xF8;

const Family& familyOf(const Port& port)
{
    for (const Family& family : FAMILIES) {
        if (family.deviceId == port->deviceId)
            return family;
    }
    return OTHER_FAMILY;
}

const char* descriptionOf(ProgramType type)
{
    switch (type) {
        case ProgramType::Test:
            return "Test Program";
        case ProgramType::Firmware:
            return "Functional Firmware";
        case ProgramType::Sli1:
            return "SLI-1 Overlay";
        case ProgramType::Sli2:
            return "SLI-2 Overlay";
        case ProgramType::Sli3:
            return "SLI-3 Overlay";
        default:
            return "";
    }
}

// Returns the first word of a program's id, see ProgramId.
uint32_t makeProgramIdWord(ProgramType type, uint8_t family, uint16_t version)
{
    return static_cast<uint32_t>(type) << 24 | static_cast<uint32_t>(family) << 16 | version;
}

void appendProgram(Programs& programs, ProgramId id, size_t size, bool isDamaged = false)
{
    Program& program = programs.list[programs.count++];
    program = {.id = id, .size = static_cast<uint32_t>(size), .isDamaged = isDamaged};
    copyText(program.description, descriptionOf(id.type()));
}

void addFactoryProgram(Programs& programs, ProgramType type, uint8_t family, uint16_t version, uint32_t size)
{
    const uint32_t secondIdWord = programs.count + 1;  // different for each program
    appendProgram(programs, {makeProgramIdWord(type, family, version), secondIdWord}, size);
}

// Returns the id of the first program of this type, or an empty id if there is none.
ProgramId findFirstProgramId(const Port& port, ProgramType type)
{
    const Programs& programs = getFlashPrograms(port);
    for (uint32_t i = 0; i < programs.count; ++i) {
        if (programs.list[i].id.type() == type)
            return programs.list[i].id;
    }
    return {};
}

uint16_t removeRequestedFlashProgram(Port& port, Mailbox& mailbox)
{
    constexpr size_t PROGRAM = 8;  // byte offset in the mailbox
    // After the program is removed, the destructor of this object determines which programs the next start loads.
    const FlashChange change(port);
    const ProgramId program{mailbox.u32(PROGRAM), mailbox.u32(PROGRAM + 4)};
    return removeProgram(port, program) ? MAILBOX_OK : MAILBOX_FAILED;
}
const MailboxHandler handler(DELETE_LOAD_ENTRY, removeRequestedFlashProgram);

}  // namespace

Programs& getFlashPrograms(const Port& port)
{
    Programs& programs = port.record<Programs>("programs");
    // The first call creates the programs that the factory has installed. SLI-4 adapters have no such programs.
    if (programs.filled || port->sliMode >= 4)
        return programs;
    constexpr uint32_t FIRMWARE_SIZE = 0x8000, OVERLAY_SIZE = 0x4000, BOOT_BIOS_SIZE = 0xC000, TEST_SIZE = 0x1000;
    const Family& family = familyOf(port);  // its numbers are a part of the programs' ids
    const uint16_t firmware = encodeVersion(port->firmwareVersion);
    addFactoryProgram(programs, ProgramType::Firmware, family.firmware, firmware, FIRMWARE_SIZE);
    addFactoryProgram(programs, ProgramType::Sli1, family.firmware, firmware, OVERLAY_SIZE);
    addFactoryProgram(programs, ProgramType::Sli2, family.firmware, firmware, OVERLAY_SIZE);
    addFactoryProgram(programs, ProgramType::Sli3, family.firmware, firmware, OVERLAY_SIZE);
    if (port->optionRomVersion[0])
        addFactoryProgram(programs, ProgramType::BootBios, family.bootBios, encodeVersion(port->optionRomVersion),
                          BOOT_BIOS_SIZE);
    addFactoryProgram(programs, ProgramType::Test, TEST_PROGRAM, encodeVersion("1.00a1"), TEST_SIZE);
    programs.filled = 1;
    return programs;
}

const Program* findProgram(const Port& port, ProgramId id)
{
    const Programs& programs = getFlashPrograms(port);
    const Program* end = programs.list + programs.count;
    const Program* found = std::ranges::find(programs.list, end, id, &Program::id);
    return found == end ? nullptr : found;
}

bool removeProgram(const Port& port, ProgramId id)
{
    Programs& programs = getFlashPrograms(port);
    const auto removed = std::ranges::remove(programs.list, programs.list + programs.count, id, &Program::id);
    programs.count -= static_cast<uint32_t>(removed.size());
    port.removeBlob(flashBlobNameOf(id));
    return !removed.empty();
}

bool storeProgram(const Port& port, std::string_view bytes, bool isDamaged)
{
    ByteReader in(bytes.data(), bytes.size());
    in.seek(PROGRAM_ID_AT);
    const ProgramId id{in.u32be(), in.u32be()};
    // The new program replaces a program with the same id.
    removeProgram(port, id);
    Programs& programs = getFlashPrograms(port);
    if (programs.count == MAX_PROGRAMS)
        return false;
    const bool mustMarkAsDamaged = isDamaged || !hasValidChecksum(bytes);
    appendProgram(programs, id, bytes.size(), mustMarkAsDamaged);
    port.writeBlob(flashBlobNameOf(id), bytes.data(), bytes.size());
    return true;
}

bool hasFlashSpaceForProgram(const Port& port, size_t size)
{
    constexpr uint64_t DEFAULT_CAPACITY = 4 << 20;
    const Programs& programs = getFlashPrograms(port);
    for (uint32_t i = 0; i < programs.count; ++i)
        size += programs.list[i].size;
    return programs.count < MAX_PROGRAMS && size <= port.getNumericSetting("flash-capacity", DEFAULT_CAPACITY);
}

WakeUpRecord getFactoryWakeUpRecord(const Port& port)
{
    // After the first change of the flash, the current programs can differ from those that the factory has installed.
    if (const Flash& flash = getFlash(port); flash.changed)
        return flash.factoryWakeUp;
    // The factory has installed one program of each type.
    WakeUpRecord record{};
    record.firmware = findFirstProgramId(port, ProgramType::Firmware);
    record.bootBios = findFirstProgramId(port, ProgramType::BootBios);
    record.sli[0] = findFirstProgramId(port, ProgramType::Sli1);
    record.sli[1] = findFirstProgramId(port, ProgramType::Sli2);
    record.sli[2] = findFirstProgramId(port, ProgramType::Sli3);
    if (familyOf(port).hasExpansionRom)
        record.expansionRom = record.bootBios;
    return record;
}

LoadedPrograms getRunningFactoryPrograms(const Port& port)
{
    using enum ProgramType;
    // The kernel has its own area in the flash, so it is not in the list of programs. Its id has the type Utility.
    const uint32_t kernel = makeProgramIdWord(Utility, familyOf(port).kernel, encodeVersion(port->firmwareVersion));
    LoadedPrograms loaded{.kernel = kernel, .bootCode = findFirstProgramId(port, BootBios)};
    for (const ProgramType type : {Firmware, Sli1, Sli2, Sli3}) {
        if (const Program* program = findProgram(port, findFirstProgramId(port, type)))
            loaded.programs[loaded.count++] = *program;
    }
    return loaded;
}

}  // namespace sim
