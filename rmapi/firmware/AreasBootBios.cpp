// Updates the expansion ROM and the entries for boot code in the wake-up record after a download.
#include <algorithm>

#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/firmware/Areas.h"
#include "rmapi/firmware/checks/ImageFile.h"

uint32_t GetBootBiosImages(int board, ProgramList* table)
{
    constexpr size_t MAX_IMAGES = 10;    // a limit of this list, and not of the adapter
    constexpr uint32_t NO_PROGRAMS = 1;  // readFlashProgramIds() returns 1 for an empty flash, which is no failure here
    const uint32_t failed = readFlashProgramIds(board, *table);
    std::erase_if(*table, [](const ProgramId& id) { return id.type() != PROGRAM_BOOT_BIOS; });
    table->resize(std::min(table->size(), MAX_IMAGES));
    return failed == NO_PROGRAMS ? 0 : failed;
}

constexpr int WITH_RECORD_UPDATE = 0;  // makes processLoadExpRom() also write the record to the adapter
constexpr uint32_t NO_BOOT_AREA = 0;
constexpr bool KEEP_BOOT_BIOS_ENTRY = false, UPDATE_BOOT_BIOS_ENTRY = true;  // values for updatesBootBiosEntry

// Copies boot code from flash to the expansion ROM. The entry expansionRom of the wake-up record names the boot BIOS
// program that is copied. If the flash does not contain this program, copies the boot area, whose version is
// areaVersion, or does nothing if areaVersion is NO_BOOT_AREA.
//
// If updatesBootBiosEntry is true, also changes the entry bootBios, which enables the boot BIOS.
static uint32_t updateBootCodeInExpansionRom(int board, WakeupRecord& record, int& changed, bool updatesBootBiosEntry,
                                             uint32_t areaVersion = NO_BOOT_AREA)
{
    changed = 0;
    ProgramList programsInFlash;
    if (const uint32_t failed = GetBootBiosImages(board, &programsInFlash))
        return failed;
    const auto program =
        std::ranges::find(programsInFlash, record.expansionRom.words[0], [](auto& id) { return id.words[0]; });
    const bool isProgramInFlash = program != programsInFlash.end();
    if (!isProgramInFlash && areaVersion == NO_BOOT_AREA)
        return 0;
    // The second word of the program's id can differ from the entry, so the whole id is copied. For the boot area, the
    // first word becomes its version.
    const auto updateEntry = [&](ProgramId& entry) {
        entry = isProgramInFlash ? *program : ProgramId{{areaVersion, entry.words[1]}};
    };
    updateEntry(record.expansionRom);
    if (updatesBootBiosEntry)
        updateEntry(record.bootBios);
    changed = 1;
    return processLoadExpRom(board, &record, WITH_RECORD_UPDATE);
}

// Updates the boot code in the expansion ROM after new programs were written. Does not change the entry bootBios, so a
// disabled boot BIOS stays disabled.
uint32_t maintainBootBios_DWC1(int board, WakeupRecord* record, int* changed)
{
    return updateBootCodeInExpansionRom(board, *record, *changed, KEEP_BOOT_BIOS_ENTRY);
}

// Updates the boot code in the expansion ROM after new programs were written. Unlike maintainBootBios_DWC1(), also
// changes the entry bootBios, so that it names the same boot code as the entry expansionRom.
uint32_t maintainBootBios_DWC2(int board, WakeupRecord* record, int* changed)
{
    return updateBootCodeInExpansionRom(board, *record, *changed, UPDATE_BOOT_BIOS_ENTRY);
}

// Updates the boot code in the expansion ROM after a new boot area was written. Does not enable or disable the boot
// BIOS.
uint32_t maintainBootBios_BWC(int board, WakeupRecord* record, int* changed, uint32_t version)
{
    const bool isBootBiosEnabled = record->bootBios.words[0] != 0;
    return updateBootCodeInExpansionRom(board, *record, *changed, isBootBiosEnabled, version);
}

// Enters a new boot area in the record, and updates the copy of the boot code in the expansion ROM.
static uint32_t updateRecordAndRomForBootArea(int board, uint32_t version, WakeupRecord& record)
{
    const uint32_t versionInRom = record.expansionRom.words[0];
    int changed = 0;
    // If the ROM contains a copy of a boot BIOS program that is still in flash, this program has priority over the boot
    // area.
    const bool hasOtherBootCodeInRom = versionInRom != 0 && versionInRom != version;
    if (hasOtherBootCodeInRom)
        return maintainBootBios_BWC(board, &record, &changed, version);
    record.expansionRom = {{version, 0}};
    // The ROM was empty, or contained boot code with the same version. Only in the second case, an enabled boot BIOS is
    // the copy in the ROM. So its entry changes, too.
    const bool isBootBiosEnabled = record.bootBios.words[0] != 0;
    if (versionInRom == version && isBootBiosEnabled)
        record.bootBios = record.expansionRom;
    return processLoadExpRom(board, &record, WITH_RECORD_UPDATE);
}

// Enters the new boot area in the wake-up record, after an image with boot code (BWC image) was written. For a .all
// file, also updates the expansion ROM.
uint32_t BuildWakeupParms2Mb_BWC(int board, int fileKind, FILE*, uint64_t, const Aif_header* header,
                                 WakeupRecord* record)
{
    if (fileKind == KIND_BWC) {
        const ProgramId bootArea = {{header->AVersion, 0}};  // the boot area has a version, and no program id
        record->expansionRom = bootArea;
        record->bootBios = bootArea;  // enables the boot BIOS
    }
    // The boot area of a .all file does not enable or disable the boot BIOS. But if the file also contains a boot BIOS
    // program, this program is enabled (see ProcessDWCviaPRGs()).
    const uint32_t failed = fileKind == KIND_ALL ? updateRecordAndRomForBootArea(board, header->AVersion, *record) : 0;
    constexpr uint32_t SUCCEEDED = 1;  // so a failure with the value 1 must be replaced
    return failed ? replaceAmbiguousFailure(failed) : SUCCEEDED;
}

// Copies the boot BIOS program that the entry expansionRom names from flash to the expansion ROM. Does nothing if the
// ROM is empty, or if a different program is enabled as the boot BIOS.
static uint32_t updateBootBiosInRom(int board, WakeupRecord& record, int& changed)
{
    const uint32_t programInRom = record.expansionRom.words[0], enabledProgram = record.bootBios.words[0];
    if (programInRom == 0)
        return 0;
    // Both functions copy the program to the ROM, and update the entry expansionRom. The second function also updates
    // the entry bootBios, so that the boot BIOS stays enabled.
    if (enabledProgram == 0)
        return maintainBootBios_DWC1(board, &record, &changed);
    return enabledProgram == programInRom ? maintainBootBios_DWC2(board, &record, &changed) : 0;
}

// Enters a new program in the record. If it is a boot BIOS, also updates the expansion ROM, but does nothing if
// updatesBootBios is false.
static uint32_t enterNewProgram(int board, const ProgramId& program, bool updatesBootBios, WakeupRecord& record,
                                bool& hasChanged)
{
    if (program.type() != PROGRAM_BOOT_BIOS) {
        const bool isEntered = setProgramInWakeupRecord(board, program, record);
        hasChanged = hasChanged || isEntered;
        return 0;
    }
    if (!updatesBootBios)
        return 0;
    int isRomUpdated = 0;
    const uint32_t failed = updateBootBiosInRom(board, record, isRomUpdated);
    hasChanged = hasChanged || isRomUpdated;
    return failed;
}

// Enters the programs of a DWC image in a copy of the adapter's wake-up record. Can also copy a new boot BIOS to the
// expansion ROM. Returns 1 if the record has changed (see Areas.h). "2Mb" stands for adapters with an expansion ROM.
uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int /* unused */,
                                 WakeupRecord* out)
{
    // This function returns 0 or 1 after a success. So replaceAmbiguousFailure() replaces the failure 1.
    WakeupRecord record;
    if (const uint32_t failed = ReadWakeupParms(board, &record))
        return replaceAmbiguousFailure(failed);
    AbsoluteImage image{offset};
    if (!seekTo(file, offset) || readHeader(file, image.header) != 0)
        return IMAGE_FILE_ERROR;

    // The boot BIOS is updated only for a .dwc file, or if the caller requests it.
    const bool updatesBootBios = fileKind == KIND_DWC || mode == ALWAYS_UPDATE_BOOT_BIOS;
    bool hasChanged = false;
    Image_header program;
    for (ProgramWalker programs = findProgramsInImage(file, image); programs.next(program);) {
        if (const uint32_t failed = enterNewProgram(board, program.id, updatesBootBios, record, hasChanged))
            return replaceAmbiguousFailure(failed);
    }
    *out = record;
    return hasChanged;
}
