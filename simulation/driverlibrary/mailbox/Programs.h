// The firmware programs in the flash of an adapter below SLI-4, and the wake-up record. This record lists the programs
// that the adapter loads when it starts.
#pragma once

#include <cstdint>
#include <string>

#include "simulation/adapters/Store.h"
#include "simulation/images/Layout.h"

namespace sim {

struct Program {
    ProgramId id;
    uint32_t size;  // in bytes, including the header
    char description[24];
    bool isDamaged;  // true if the program was written with errors
};

inline constexpr uint32_t MAX_PROGRAMS = 32;
struct Programs {
    uint8_t filled;  // 0 until getFlashPrograms() has added the programs from the factory
    uint32_t count;
    Program list[MAX_PROGRAMS];
};
Programs& getFlashPrograms(const Port& port);

// Returns the name of the blob that stores the bytes of a program.
inline std::string flashBlobNameOf(ProgramId id)
{
    return "flash/program/" + std::to_string(id.first) + "." + std::to_string(id.second);
}
const Program* findProgram(const Port& port, ProgramId id);
// Stores a program, and replaces an older program with the same id. Returns false if there are too many programs. Marks
// a program with a wrong checksum as damaged.
bool storeProgram(const Port& port, std::string_view bytes, bool isDamaged);
// Returns false if there is no such program.
bool removeProgram(const Port& port, ProgramId id);
// Returns whether the flash has enough space for another program of this size. The setting "flash-capacity" is the
// capacity of the flash in bytes.
bool hasFlashSpaceForProgram(const Port& port, size_t size);

// The wake-up record, in the format of configuration region 4.
struct WakeUpRecord {
    ProgramId firmware;
    uint32_t flags;
    ProgramId bootBios;  // empty if the boot BIOS is disabled
    ProgramId sli[4];
    ProgramId expansionRom;
};
static_assert(sizeof(WakeUpRecord) == 60);
WakeUpRecord getFactoryWakeUpRecord(const Port& port);

// The programs that an adapter has loaded at its start.
struct LoadedPrograms {
    uint32_t kernel;  // first word of the kernel's id
    uint32_t count;
    Program programs[5];
    ProgramId bootCode;
};
// Returns the programs that the adapter runs until its flash is changed for the first time.
LoadedPrograms getRunningFactoryPrograms(const Port& port);

}  // namespace sim
