// Programs in the flash of adapters below SLI-4, which they keep as separate entries, and the wake-up record that says
// which of them run.
#pragma once

#include <cstdint>
#include <string>

#include "simulation/adapters/Store.h"
#include "simulation/images/Layout.h"

namespace sim {

struct Program {
    ProgramId id;
    uint32_t size;  // in bytes, header included
    char text[24];
    bool isDamaged;  // it was not written as it should
};

inline constexpr uint32_t MAX_PROGRAMS = 32;
struct Programs {
    uint8_t filled;
    uint32_t count;
    Program list[MAX_PROGRAMS];  // in the order of the flash load list
};
Programs& programsOf(const Port& port);

// Where the bytes of a program lie that was written.
inline std::string blobOf(ProgramId id)
{
    return "flash/program/" + std::to_string(id.first) + "." + std::to_string(id.second);
}
const Program* findProgram(const Port& port, ProgramId id);
// It replaces one of the same id. False when the list is full.
bool storeProgram(const Port& port, std::string_view bytes, bool spoiled);
bool removeProgram(const Port& port, ProgramId id);
bool hasSpaceFor(const Port& port, size_t size);  // "flash-capacity = BYTES"

// Configuration region 4, 15 words.
struct WakeUpRecord {
    ProgramId firmware;
    uint32_t flags;
    ProgramId bootBios;  // zero: switched off
    ProgramId sli[4];
    ProgramId expansionRom;
};
static_assert(sizeof(WakeUpRecord) == 60);
WakeUpRecord factoryWakeUp(const Port& port);

// What an adapter has loaded at a start.
struct LoadedPrograms {
    uint32_t kernel;  // its id
    uint32_t count;
    Program programs[5];
    ProgramId bootCode;
};
LoadedPrograms factoryLoadedPrograms(const Port& port);

}  // namespace sim
