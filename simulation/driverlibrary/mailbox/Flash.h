// The flash of adapters below SLI-4. It consists of several areas. A program can write a whole area, or single firmware
// programs, see Programs.h.
//
// When the adapter starts, it loads the programs in the wake-up record. It cannot start if one of them is missing or
// damaged, or if an area is damaged.
#pragma once

#include "simulation/driverlibrary/mailbox/Programs.h"

namespace sim {

struct FlashArea {
    bool isDamaged;  // true while the area is erased, and also if it was written with errors
    uint32_t id;     // first word of the id in the image that was written; 0 if the area still has its first content
};

struct Flash {
    // True after the first change of the flash. Until then, `factoryWakeUp`, `running`, `next` and `expansionRom` have
    // no values.
    bool changed;
    WakeUpRecord factoryWakeUp;
    LoadedPrograms running, next;  // the programs that are running, and those that will run after the next start
    FlashArea areas[4];
    ProgramId expansionRom;  // the boot code that was copied into the expansion ROM

    uint32_t key;             // index in DOWNLOAD_KEYS
    uint32_t keyChangeCount;  // number of commands that have changed the key

    FlashArea& area(Area which) { return areas[static_cast<size_t>(which) - 1]; }
};
Flash& getFlash(const Port& port);

inline std::string flashBlobNameOf(Area area)
{
    return "flash/area/" + std::to_string(static_cast<int>(area));
}

// Create a FlashChange object before you change the programs, the areas, the expansion ROM or the wake-up record. Its
// destructor determines which programs the adapter will load at its next start.
class FlashChange {
public:
    explicit FlashChange(const Port& port);
    ~FlashChange();
    FlashChange(const FlashChange&) = delete;
    FlashChange& operator=(const FlashChange&) = delete;

    Flash& flash;

private:
    const Port& m_port;
};

// Returns the programs that the adapter has loaded at its last start.
LoadedPrograms getRunningPrograms(const Port& port);
// Returns the program of this type that is running, or an empty id if there is none.
ProgramId findRunningProgramId(const Port& port, ProgramType type);
// Returns whether the flash contains undamaged boot code with this id, as a single program or in the area Area::Boot.
bool containsBootCode(const Port& port, ProgramId id);

// Returns whether the adapter accepts this firmware. If the scenario contains "signed-firmware = 1", the firmware must
// have a signature for the key of the adapter.
bool hasRequiredSignature(const Port& port, std::string_view bytes);

}  // namespace sim
