// The wake-up record of an older adapter, which lists the programs that the adapter loads when it starts. This file
// also declares functions for the boot BIOS, for secure firmware and for other configuration regions.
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

// Replaces the failure 1 by MBX_READ_FAILED. The driver library returns the failure 1 if the driver is busy. Functions
// for which 1 is also a normal result call this function, so that their callers can distinguish the two cases.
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

// These functions enter the id of one program, or the ids of all programs of an image, into a record in memory. They
// return false if the record has no entry for these programs. The image must be at the beginning of the file. flashBase
// is the address of the first program in the flash of the adapter.
bool setProgramInWakeupRecord(int board, const ProgramId& id, WakeupRecord& record);
bool setWakeupProgramsFromImage(FILE* file, const Aif_header& header, uint32_t flashBase, WakeupRecord& record);

// Unless their comment says otherwise, the functions below return 0 or an error of the mailbox (see Mailbox.h). The
// caller must hold the semaphore of the port.
uint32_t ReadWakeupParms(int board, WakeupRecord* record);
// Returns 1 if the adapter loads this program when it starts, 0 if it does not, and otherwise an error.
uint32_t IsWakeupImage(int board, const ProgramId* id);
// Changes the wake-up record of the adapter, so that the adapter loads this program instead of another program of the
// same type. Returns WAKEUP_NO_SLOT if the record has no entry for this type. A boot BIOS is also copied to the
// expansion ROM of the adapter, unless the adapter has none.
uint32_t UpdateWakeupParms(int board, const ProgramId* id);
// Like UpdateWakeupParms, but changes only the record in memory. UpdateAbsWakeupParms later writes it to the adapter.
// For a program of the type PROGRAM_TEST, does nothing and returns 0.
uint32_t UpdateTempWakeupParms(int board, const ProgramId* id, WakeupRecord* record);
// Replaces the wake-up record of the adapter by a record that the caller has prepared in memory, for example with
// UpdateTempWakeupParms().
uint32_t UpdateAbsWakeupParms(int board, const WakeupRecord* record);
// Reads the wake-up record of the adapter, and replaces its program ids by those of the programs in an image. Stores
// the result in `record`, and returns 1. Returns 0 if the image contains no program for the record, and otherwise an
// error. The current position of the file must be the header of the image.
uint32_t BuildWakeupParms(int board, FILE* file, Aif_header* header, WakeupRecord* record);
// Copies a boot BIOS to the expansion ROM. The record contains the id of this boot BIOS. Then writes the record to the
// adapter, unless noUpdate is set. There is one exception: if the adapter reports that there is nothing to copy, the
// record is written even if noUpdate is set. Returns EXPANSION_ROM_STUCK if the adapter makes no progress.
uint32_t processLoadExpRom(int board, WakeupRecord* record, int noUpdate);

uint32_t DisableBootBios(int board);
// These functions return 1 if the boot BIOS is enabled, and 0 if it is disabled. They return 2 if there is no boot
// BIOS, or if its state cannot be read. IsBootBiosEnabled2Mb() is only for adapters with an expansion ROM.
int IsBootBiosEnabled(int board, BootBiosImages* images);
int IsBootBiosEnabled2Mb(int board, BootBiosImages* images);
// Like IsBootBiosEnabled, but stores the state in "state". Returns an error if the state is not certain, because
// something could not be read.
uint32_t readBootBiosState(int board, int& state, BootBiosImages& images);
// Reads whether secure firmware is enabled:
// - RM_STATUS_OK: the state is 1 (enabled) or 0 (disabled)
// - RM_STATUS_ERROR_LIBKDL: the port cannot be read. The state is 2.
// - RM_STATUS_ERROR_HW_NOT_SUPPORTED: the port does not support secure firmware. The state is 0xFFFFFFFF.
RM_STATUS IsSecureFwEnabled(int board, uint32_t* state);

// These functions read a part of a region. DumpConfigurationData4() works only for SLI-4 adapters, and
// DumpConfigurationData() for all adapters. "offset" is in bytes, and "count" in 4-byte words. "returned" receives the
// number of bytes read. For region 21, DumpConfigurationData ignores the count and returns up to 324 bytes.
uint32_t DumpConfigurationData(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                               uint32_t* returned);
uint32_t DumpConfigurationData4(int board, void* out, uint16_t region, uint32_t count, uint16_t offset,
                                uint32_t* returned);
constexpr uint32_t NO_REGION_IMAGE = 0xFFF30000;
// Writes a region from a file that contains its data. Returns IMAGE_CANNOT_OPEN, IMAGE_END_OF_FILE or IMAGE_FILE_ERROR
// if the file cannot be read. Returns NO_REGION_IMAGE plus the number of the region if this region cannot be written
// from a file.
RM_API uint32_t LoadConfigImage(int board, const char* path, uint16_t region);
// These functions read the names of the port. The reply fills the whole mailbox, which must have 256 bytes, or 384
// bytes for ReadNvramParamsSLI4(). The port name begins at byte 20 of the mailbox, and the node name at byte 28.
uint32_t ReadNvramParams(int board, void* mailbox);
uint32_t ReadNvramParamsSLI4(int board, void* buffer);
// Creates a region, also if it already exists. The region is empty afterwards. The length is in bytes.
RM_API uint32_t InitializeRegion(int board, uint16_t region, uint32_t length);
// Sends the request KDL_REGION_CLEAN_UP. Call this function before InitializeRegion(). BFS_ReconstructRegion()
// (ConfigRegions.h) sends the requests of both functions itself.
RM_API uint32_t CleanupRegionConfig(int board);
