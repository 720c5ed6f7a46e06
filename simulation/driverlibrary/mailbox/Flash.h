// The flash of adapters below SLI-4 beside its programs: areas that are written as a whole, the expansion ROM, the key
// for signed firmware; and what the adapter has loaded from it. What was loaded runs until the next start, whatever
// becomes of the flash. An adapter does not come up when a program is missing or spoiled that the wake-up record names,
// or an area is not whole.
#pragma once

#include "simulation/driverlibrary/mailbox/Programs.h"

namespace sim {

struct FlashArea {
    bool isDamaged;  // erased and not written again, or not as it should
    uint32_t id;     // of its contents; 0: from the factory
};

struct Flash {
    bool changed;  // until then nothing below is filled in
    WakeUpRecord factoryWakeUp;
    LoadedPrograms running, next;
    FlashArea areas[4];
    ProgramId expansionRom;  // the boot code that was copied there

    uint32_t key;             // of DOWNLOAD_KEYS
    uint32_t keyChangeCount;  // how often it was changed by command

    FlashArea& area(Area which) { return areas[static_cast<size_t>(which) - 1]; }
};
Flash& flashOf(const Port& port);

// Where the bytes of an area lie that was written.
inline std::string blobOf(Area area)
{
    return "flash/area/" + std::to_string(static_cast<int>(area));
}

// Lives around every change of programs, areas, expansion ROM and wake-up record.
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
ProgramId runningProgram(const Port& port, ProgramType type);  // zero when there is none
bool holdsBootCode(const Port& port, ProgramId id);            // as a program or as the boot area

// Whether the adapter takes these bytes as firmware: with "signed-firmware = 1" only when they are signed for its key.
bool isAuthentic(const Port& port, std::string_view bytes);

}  // namespace sim
