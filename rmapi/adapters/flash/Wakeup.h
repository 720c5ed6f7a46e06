// Which programs an older adapter starts with, its boot BIOS, and its configuration regions.
#pragma once

#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Images.h"

// Configuration region 4.
struct WakeupRecord {
    ProgramId initialProgram;
    uint32_t reserved;
    ProgramId bootBios;  // first word 0: disabled
    ProgramId sli1;
    ProgramId sli2;
    ProgramId sli3;
    ProgramId sli4;
    ProgramId expansionRom;

    bool operator==(const WakeupRecord&) const = default;
};
static_assert(sizeof(WakeupRecord) == 60);

struct BootBiosImage {
    ProgramId id;
    uint8_t enabled;
    uint8_t reserved[3];
};

struct BootBiosImages {
    uint32_t enabledCount;
    uint32_t disabledCount;
    BootBiosImage images[20];
};

constexpr uint32_t WAKEUP_NO_SLOT = 0xFFF10000;
constexpr uint32_t EXPANSION_ROM_STUCK = FLASH_STUCK;

// For functions to whom 1 is an answer: a busy driver's failure is 1, too.
constexpr uint32_t replaceFailureOne(uint32_t failure)
{
    return failure == 1 ? static_cast<uint32_t>(MBX_READ_FAILED) : failure;
}

// Where the programs begin in the flash of the oldest adapters.
constexpr uint32_t FLASH_BASE = 0x20000, LARGE_FLASH_BASE = 0x40000;
constexpr uint32_t flashBaseOf(uint32_t family)
{
    return family == 0xF980 || family == 0xF098 ? LARGE_FLASH_BASE : FLASH_BASE;
}

// These change only the record, and tell whether they have set a slot. The image is the first of its file, and for an
// adapter whose programs begin at this base.
bool setWakeupProgram(int board, const ProgramId& id, WakeupRecord& record);
bool setWakeupProgramsFromImage(FILE* file, const Aif_header& header, uint32_t flashBase, WakeupRecord& record);

// Results are 0, an error of the mailbox (Mailbox.h) or what a comment names. The caller holds the port's semaphore.
uint32_t ReadWakeupParms(int board, WakeupRecord* record);
uint32_t IsWakeupImage(int board, const ProgramId* id);  // 1 yes, 0 no, or an error: only 1 counts
// Makes a program the one of its type that the adapter starts with; WAKEUP_NO_SLOT for types that it never starts with.
// A boot BIOS is also copied into the expansion ROM, where there is one, which may fail too.
uint32_t UpdateWakeupParms(int board, const ProgramId* id);
// The same in the caller's record only, which UpdateAbsWakeupParms writes; test programs change nothing.
uint32_t UpdateTempWakeupParms(int board, const ProgramId* id, WakeupRecord* record);
uint32_t UpdateAbsWakeupParms(int board, const WakeupRecord* record);
// The adapter's record with the programs that an image brings, whose header is the next in the file: 1 with the record,
// 0 when it brings none, or an error.
uint32_t BuildWakeupParms(int board, FILE* file, Aif_header* header, WakeupRecord* record);
// Copies the record's boot BIOS into the expansion ROM, then writes the record unless noUpdate is set.
// EXPANSION_ROM_STUCK when the adapter does not get on with it.
uint32_t processLoadExpRom(int board, WakeupRecord* record, int noUpdate);

uint32_t DisableBootBios(int board);
int IsBootBiosEnabled(int board, BootBiosImages* images);  // 1, 0, 2 none or unknown
int IsBootBiosEnabled2Mb(int board, BootBiosImages* images);
// The same state, and an error when it is not sure because something could not be read.
uint32_t readBootBiosState(int board, int& state, BootBiosImages& images);
// The state is 1, 0, 2 for a port that cannot be read (12), and all ones without the capability (248).
RM_STATUS IsSecureFwEnabled(int board, uint32_t* state);

// offset in bytes, count in words; at most 4 bytes for each word come back. Region 21 always brings up to 324 bytes.
uint32_t DumpConfigurationData(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                               uint32_t* returned);
uint32_t DumpConfigurationData4(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                                uint32_t* returned);
// Writes a region from a file that begins with its contents; IMAGE_CANNOT_OPEN, IMAGE_END_OF_FILE, or the region in
// NO_REGION_IMAGE when it is not one that files hold.
constexpr uint32_t NO_REGION_IMAGE = 0xFFF30000;
RM_API uint32_t LoadConfigImage(int board, const char* path, uint16_t region);
// The answer is the whole mailbox: 256 bytes, and 384 for SLI-4.
uint32_t ReadNvramParams(int board, void* mailbox);
uint32_t ReadNvramParamsSLI4(int board, void* buffer);
RM_API uint32_t InitializeRegion(int board, uint16_t region, uint32_t value);
RM_API uint32_t CleanupRegionConfig(int board);
