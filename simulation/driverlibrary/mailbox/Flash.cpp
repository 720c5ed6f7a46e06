#include "simulation/driverlibrary/mailbox/Flash.h"

#include <algorithm>

#include "simulation/adapters/Adapter.h"
#include "simulation/driverlibrary/mailbox/Regions.h"

namespace sim {
namespace {

WakeUpRecord wakeUpOf(const Port& port)
{
    std::vector<uint8_t> region;
    readRegion(port, REGION_WAKE_UP, region);
    return ByteReader(region.data(), region.size()).raw<WakeUpRecord>();
}

ProgramId idIn(const LoadedPrograms& loaded, ProgramType type)
{
    for (uint32_t i = 0; i < loaded.count; ++i) {
        if (loaded.programs[i].id.type() == type)
            return loaded.programs[i].id;
    }
    return {};
}

// The boot area needs no copy.
ProgramId bootCodeOf(const Port& port, Flash& flash, const WakeUpRecord& record)
{
    if (!record.expansionRom.first)
        return record.bootBios.first && findProgram(port, record.bootBios) ? record.bootBios : flash.running.bootCode;
    return record.expansionRom.first == flash.area(Area::Boot).id ? record.expansionRom : flash.expansionRom;
}

// False when the adapter would not come up.
bool load(const Port& port, Flash& flash, LoadedPrograms& loaded)
{
    const WakeUpRecord record = wakeUpOf(port);
    const uint32_t kernel = flash.area(Area::Kernel).id;
    loaded = {.kernel = kernel ? kernel : flash.running.kernel, .bootCode = bootCodeOf(port, flash, record)};
    for (const ProgramId& id : {record.firmware, record.sli[0], record.sli[1], record.sli[2], record.sli[3]}) {
        if (!id.first)
            continue;
        const Program* program = findProgram(port, id);
        if (!program || program->isDamaged)
            return false;
        loaded.programs[loaded.count++] = *program;
    }
    return record.firmware.first && std::ranges::none_of(flash.areas, &FlashArea::isDamaged);
}

// A scenario's text stays as long as its program does.
std::string versionOf(ProgramId next, ProgramId running, const char* present)
{
    return next.first == running.first ? present : next.first ? decodeVersion(next.first) : "";
}

}  // namespace

Flash& flashOf(const Port& port)
{
    Flash& flash = port.record<Flash>("flash");
    if (flash.changed && !nextStartOf(port).isPending)
        flash.running = flash.next;
    return flash;
}

FlashChange::FlashChange(const Port& port) : flash(flashOf(port)), m_port(port)
{
    if (!flash.changed) {
        flash.factoryWakeUp = factoryWakeUp(port);
        flash.running = factoryLoadedPrograms(port);
        flash.expansionRom = flash.factoryWakeUp.expansionRom;
        flash.changed = true;
    }
    nextStartOf(port).isPending = true;
}

FlashChange::~FlashChange()
{
    constexpr ProgramType FIRMWARE = ProgramType::Firmware;
    NextStart& start = nextStartOf(m_port);
    start.comesUp = load(m_port, flash, flash.next);
    copyText(start.firmwareVersion,
             versionOf(idIn(flash.next, FIRMWARE), idIn(flash.running, FIRMWARE), m_port->firmwareVersion));
    copyText(start.optionRomVersion, versionOf(flash.next.bootCode, flash.running.bootCode, m_port->optionRomVersion));
}

LoadedPrograms loadedProgramsOf(const Port& port)
{
    const Flash& flash = flashOf(port);
    return flash.changed ? flash.running : factoryLoadedPrograms(port);
}

ProgramId runningProgram(const Port& port, ProgramType type)
{
    return idIn(loadedProgramsOf(port), type);
}

bool holdsBootCode(const Port& port, ProgramId id)
{
    const Program* program = findProgram(port, id);
    const FlashArea& area = flashOf(port).area(Area::Boot);
    return id.type() == ProgramType::BootBios &&
           ((program && !program->isDamaged) || (!area.isDamaged && area.id == id.first));
}

}  // namespace sim
