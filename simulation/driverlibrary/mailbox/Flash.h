// The flash of adapters below SLI-4: areas that are written as a whole, the expansion ROM, and the key for signed
// firmware. Programs.h has the programs in the flash.
//
// An adapter loads its programs when it starts. A change of the flash takes effect at the next start. The adapter
// cannot start if an area is damaged, or if a program that the wake-up record names is missing or damaged.
#pragma once

#include "simulation/driverlibrary/mailbox/Programs.h"

namespace sim {

struct FlashArea {
    bool isDamaged;  // erased and not written again, or written with errors
    uint32_t id;     // identifies the contents; 0 for the contents from the factory
};

struct Flash {
    bool changed;  // false until the first change of the flash; the members below are not set before
    WakeUpRecord factoryWakeUp;
    LoadedPrograms running, next;
    FlashArea areas[4];
    ProgramId expansionRom;  // the boot code that was copied into the expansion ROM

    uint32_t key;             // index in DOWNLOAD_KEYS
    uint32_t keyChangeCount;  // number of commands that have changed the key

    FlashArea& area(Area which) { return areas[static_cast<size_t>(which) - 1]; }
};
Flash& flashOf(const Port& port);

// Returns the name of the blob that stores the contents of an area.
inline std::string blobOf(Area area)
{
    return "flash/area/" + std::to_string(static_cast<int>(area));
}

// Must exist during every change of programs, areas, expansion ROM or wake-up record. Its destructor computes what the
// adapter loads at its next start.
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

LoadedPrograms loadedProgramsOf(const Port& port);
ProgramId runningProgram(const Port& port, ProgramType type);  // returns an empty id if no program of this type runs
bool holdsBootCode(const Port& port, ProgramId id);            // checks the programs and the boot area

// Returns whether the adapter accepts this firmware. With the setting "signed-firmware = 1", the firmware must be
// signed for the adapter's key.
bool isAuthentic(const Port& port, std::string_view bytes);

}  // namespace sim
