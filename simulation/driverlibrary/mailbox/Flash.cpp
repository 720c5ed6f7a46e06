#include "simulation/driverlibrary/mailbox/Flash.h"

#include <algorithm>

#include "simulation/adapters/Adapter.h"
#include "simulation/driverlibrary/mailbox/Regions.h"

namespace sim {
namespace {

WakeUpRecord readWakeUpRecord(const Port& port)
{
    std::vector<uint8_t> region;
    readConfigRegion(port, REGION_WAKE_UP, region);
    return ByteReader(region.data(), region.size()).raw<WakeUpRecord>();
}

// Returns the id of the first program of this type, or an empty id.
ProgramId findProgramId(const LoadedPrograms& loaded, ProgramType type)
{
    for (uint32_t i = 0; i < loaded.count; ++i) {
        if (loaded.programs[i].id.type() == type)
            return loaded.programs[i].id;
    }
    return {};
}

// Returns the boot code that the adapter loads at its next start.
ProgramId findBootCodeIdOfNextStart(const Port& port, Flash& flash, const WakeUpRecord& record)
{
    const bool usesExpansionRom = record.expansionRom.first != 0;
    if (usesExpansionRom) {
        // If the boot area contains the program in the record, the adapter loads it from there. Otherwise the adapter
        // loads the only program in the expansion ROM, whatever the record contains.
        const bool isInBootArea = record.expansionRom.first == flash.area(Area::Boot).id;
        return isInBootArea ? record.expansionRom : flash.expansionRom;
    }
    // If the flash does not contain the boot BIOS whose id is in the record, the boot code does not change.
    const bool isBootBiosStored = record.bootBios.first && findProgram(port, record.bootBios);
    return isBootBiosStored ? record.bootBios : flash.running.bootCode;
}

// Lists the programs that the adapter loads at its next start, as the wake-up record says. Returns false if the adapter
// cannot start with them.
bool listProgramsOfNextStart(const Port& port, Flash& flash, LoadedPrograms& loaded)
{
    const WakeUpRecord record = readWakeUpRecord(port);
    // The id of this area is 0 until the area is written for the first time. Until then, the adapter loads the same
    // kernel as before.
    const uint32_t kernel = flash.area(Area::Kernel).id;
    loaded = {.kernel = kernel ? kernel : flash.running.kernel,
              .bootCode = findBootCodeIdOfNextStart(port, flash, record)};
    for (const ProgramId& id : {record.firmware, record.sli[0], record.sli[1], record.sli[2], record.sli[3]}) {
        const bool isEmpty = id.first == 0;
        if (isEmpty)
            continue;
        const Program* program = findProgram(port, id);
        if (!program || program->isDamaged)
            return false;
        loaded.programs[loaded.count++] = *program;
    }
    return record.firmware.first && std::ranges::none_of(flash.areas, &FlashArea::isDamaged);
}

// Returns the version that the port reports after its next start. If the id does not change, this is `currentVersion`,
// because the scenario can define any text.
std::string getProgramVersionAfterNextStart(ProgramId next, ProgramId running, const char* currentVersion)
{
    if (next.first == running.first)
        return currentVersion;
    return next.first ? decodeVersion(next.first) : "";
}

}  // namespace

// Returns the record of the flash, and updates the running programs in it if the port has started again.
Flash& getFlash(const Port& port)
{
    Flash& flash = port.record<Flash>("flash");
    if (!flash.changed)
        return flash;
    // After a start, the port runs the programs that the last change of the flash has determined for this start.
    const bool hasStartedSinceChange = !getFirmwareForNextStart(port).isPending;
    if (hasStartedSinceChange)
        flash.running = flash.next;
    return flash;
}

// Does not change the flash itself. Prepares the records of the simulation for the changes that the caller will make.
FlashChange::FlashChange(const Port& port) : flash(getFlash(port)), m_port(port)
{
    // Before the first change, the flash contains the programs that the factory has installed. This is the last chance
    // to record them.
    if (!flash.changed) {
        flash.factoryWakeUp = getFactoryWakeUpRecord(port);
        flash.running = getRunningFactoryPrograms(port);
        flash.expansionRom = flash.factoryWakeUp.expansionRom;
        flash.changed = true;
    }
    // Until the next start of the adapter, the flash and the running programs can differ. The destructor determines
    // which programs the adapter will load then.
    getFirmwareForNextStart(port).isPending = true;
}

// Runs after a change of the flash. Determines which programs the adapter loads at its next start, and which versions
// it reports then.
FlashChange::~FlashChange()
{
    constexpr ProgramType FIRMWARE = ProgramType::Firmware;
    NextStart& start = getFirmwareForNextStart(m_port);
    start.comesUp = listProgramsOfNextStart(m_port, flash, flash.next);
    copyText(start.firmwareVersion,
             getProgramVersionAfterNextStart(findProgramId(flash.next, FIRMWARE),
                                             findProgramId(flash.running, FIRMWARE), m_port->firmwareVersion));
    copyText(start.optionRomVersion,
             getProgramVersionAfterNextStart(flash.next.bootCode, flash.running.bootCode, m_port->optionRomVersion));
}

LoadedPrograms getRunningPrograms(const Port& port)
{
    // Until the first change of the flash, the adapter runs the programs from the factory.
    const Flash& flash = getFlash(port);
    return flash.changed ? flash.running : getRunningFactoryPrograms(port);
}

ProgramId findRunningProgramId(const Port& port, ProgramType type)
{
    return findProgramId(getRunningPrograms(port), type);
}

bool containsBootCode(const Port& port, ProgramId id)
{
    // Boot code can be written as a single program, or as the content of the whole boot area.
    const Program* program = findProgram(port, id);
    const bool isProgram = program && !program->isDamaged;
    const FlashArea& area = getFlash(port).area(Area::Boot);
    const bool isInBootArea = !area.isDamaged && area.id == id.first;  // an area stores only the first word of the id
    return id.type() == ProgramType::BootBios && (isProgram || isInBootArea);
}

}  // namespace sim
