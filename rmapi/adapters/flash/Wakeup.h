// The wake-up record of an older adapter, which lists the programs that the adapter loads when it starts. Also
// functions for the boot BIOS, secure firmware and configuration regions.
#pragma once

#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Images.h"

// The contents of configuration region 4.
struct WakeupRecord {
    ProgramId initialProgram;
    uint32_t reserved;
    ProgramId bootBios;  // the first word is 0 if the boot BIOS is disabled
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

// Replaces the failure 1, which means that the driver is busy, by MBX_READ_FAILED. Functions for which 1 is also a
// normal result need this.
constexpr uint32_t replaceAmbiguousFailure(uint32_t failure)
{
    return failure == 1 ? static_cast<uint32_t>(MBX_READ_FAILED) : failure;
}

// The address of the first program in the flash. It depends on the family of the adapter.
constexpr uint32_t FLASH_BASE = 0x20000, LARGE_FLASH_BASE = 0x40000;
constexpr uint32_t getFlashBase(uint32_t family)
{
    constexpr uint32_t OSKELT = 0xF980, OSKELT_S = 0xF098;
    return family == OSKELT || family == OSKELT_S ? LARGE_FLASH_BASE : FLASH_BASE;
}

// These functions enter one program, or all programs of an image, into a record in memory. They return false if the
// record has no entry for them. The image must be at the beginning of the file. flashBase is the address of the
// first program in the flash.
bool setProgramInWakeupRecord(int board, const ProgramId& id, WakeupRecord& record);
bool setWakeupProgramsFromImage(FILE* file, const Aif_header& header, uint32_t flashBase, WakeupRecord& record);

// Unless their comment says otherwise, the functions below return 0 or an error of the mailbox (see Mailbox.h). The
// caller must hold the semaphore of the port.
uint32_t ReadWakeupParms(int board, WakeupRecord* record);
// Returns 1 if the adapter loads this program when it starts, 0 if it does not, and otherwise an error.
uint32_t IsWakeupImage(int board, const ProgramId* id);
// Makes the adapter load this program when it starts, instead of another one of the same type. Returns WAKEUP_NO_SLOT
// if the record has no entry for this type. Also copies a boot BIOS to the expansion ROM.
uint32_t UpdateWakeupParms(int board, const ProgramId* id);
// Like UpdateWakeupParms, but changes only the record in memory. UpdateAbsWakeupParms later writes it to the adapter.
// For a program of the type PROGRAM_TEST, does nothing and returns 0.
uint32_t UpdateTempWakeupParms(int board, const ProgramId* id, WakeupRecord* record);
// Replaces the wake-up record of the adapter by a record that the caller has prepared in memory, for example with
// UpdateTempWakeupParms().
uint32_t UpdateAbsWakeupParms(int board, const WakeupRecord* record);
// Reads the wake-up record of the adapter, and replaces its program ids by those of an image. The file must be at the
// header of the image. Returns 1, or 0 if the image contains no program for the record, or an error.
uint32_t BuildWakeupParms(int board, FILE* file, Aif_header* header, WakeupRecord* record);
// Copies the boot BIOS of the record to the expansion ROM, and writes the record to the adapter. If noUpdate is set,
// writes the record only if there was nothing to copy. Returns EXPANSION_ROM_STUCK if the adapter makes no progress.
uint32_t processLoadExpRom(int board, WakeupRecord* record, int noUpdate);

uint32_t DisableBootBios(int board);
// These functions return 1 if the boot BIOS is enabled, 0 if it is disabled, and otherwise 2. IsBootBiosEnabled2Mb() is
// only for adapters with an expansion ROM.
int IsBootBiosEnabled(int board, BootBiosImages* images);
int IsBootBiosEnabled2Mb(int board, BootBiosImages* images);
// Like IsBootBiosEnabled, but stores the state in "state". Returns an error if the state is not certain, because
// something could not be read.
uint32_t readBootBiosState(int board, int& state, BootBiosImages& images);
// Reads whether secure firmware is enabled:
// - RM_STATUS_OK: the state is 1 (enabled) or 0 (disabled)
// - RM_STATUS_ERROR_LIBKDL: the state is 2 (unreadable)
// - RM_STATUS_ERROR_HW_NOT_SUPPORTED: the state is 0xFFFFFFFF
RM_STATUS IsSecureFwEnabled(int board, uint32_t* state);

// These functions read a part of a region. "offset" and "returned" are in bytes, but "count" is in 4-byte words.
// DumpConfigurationData4() is only for SLI-4 adapters. For region 21, DumpConfigurationData() ignores the count and
// returns up to 324 bytes.
uint32_t DumpConfigurationData(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                               uint32_t* returned);
uint32_t DumpConfigurationData4(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                                uint32_t* returned);
constexpr uint32_t NO_REGION_IMAGE = 0xFFF30000;
// Writes a region from a file that contains its data. Returns NO_REGION_IMAGE plus the number of the region if this
// region cannot be written from a file.
RM_API uint32_t LoadConfigImage(int board, const char* path, uint16_t region);
// These functions read the names of the port into a mailbox of 256 bytes, or 384 bytes for ReadNvramParamsSLI4(): the
// port name at byte 20, and the node name at byte 28.
uint32_t ReadNvramParams(int board, void* mailbox);
uint32_t ReadNvramParamsSLI4(int board, void* buffer);
// Creates a region, also if it already exists. The region is empty afterwards. The length is in bytes.
RM_API uint32_t InitializeRegion(int board, uint16_t region, uint32_t length);
// Sends the request KDL_REGION_CLEAN_UP. Call this function before InitializeRegion(). BFS_ReconstructRegion()
// (ConfigRegions.h) sends the requests of both functions itself.
RM_API uint32_t CleanupRegionConfig(int board);
