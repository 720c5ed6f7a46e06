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

// Updates the boot code in the expansion ROM. The entry expansionRom of the wake-up record names a boot BIOS program.
// The function copies this program from flash to the expansion ROM.
//
// If the flash does not contain this program, the function changes the entry to the boot area, whose version is
// areaVersion. If areaVersion is NO_BOOT_AREA, it does nothing.
//
// If updatesBootBiosEntry is true, the function also changes the entry bootBios, which enables the boot BIOS.
static uint32_t updateBootCodeInExpansionRom(int board, WakeupRecord& record, int& changed, bool updatesBootBiosEntry,
                                             uint32_t areaVersion = NO_BOOT_AREA)
{
    changed = 0;
    ProgramList table;
    if (const uint32_t failed = GetBootBiosImages(board, &table))
        return failed;
    const auto program = std::ranges::find(table, record.expansionRom.words[0], [](auto& id) { return id.words[0]; });
    if (program == table.end() && areaVersion == NO_BOOT_AREA)
        return 0;
    // The boot area has no program id. An entry for the boot area contains its version in place of the first word. The
    // second word keeps its value.
    const auto updateEntry = [&](ProgramId& entry) {
        entry = program != table.end() ? *program : ProgramId{{areaVersion, entry.words[1]}};
    };
    updateEntry(record.expansionRom);
    if (updatesBootBiosEntry)
        updateEntry(record.bootBios);
    changed = 1;
    return processLoadExpRom(board, &record, WITH_RECORD_UPDATE);
}

// Updates the boot code in the expansion ROM after new programs were written (DWC image). Does not change the entry
// bootBios, so a disabled boot BIOS stays disabled.
uint32_t maintainBootBios_DWC1(int board, WakeupRecord* record, int* changed)
{
    return updateBootCodeInExpansionRom(board, *record, *changed, KEEP_BOOT_BIOS_ENTRY);
}

// Updates the boot code in the expansion ROM after new programs were written (DWC image). Unlike
// maintainBootBios_DWC1(), also changes the entry bootBios, so that it names the same boot code as the entry
// expansionRom.
uint32_t maintainBootBios_DWC2(int board, WakeupRecord* record, int* changed)
{
    return updateBootCodeInExpansionRom(board, *record, *changed, UPDATE_BOOT_BIOS_ENTRY);
}

// Updates the boot code in the expansion ROM after a new boot area was written (BWC image). Does not enable or disable
// the boot BIOS.
uint32_t maintainBootBios_BWC(int board, WakeupRecord* record, int* changed, uint32_t version)
{
    const bool isBootBiosEnabled = record->bootBios.words[0] != 0;
    return updateBootCodeInExpansionRom(board, *record, *changed, isBootBiosEnabled, version);
}

// Enters a new boot area in the record, and updates the expansion ROM.
static uint32_t updateRecordAndRomForBootArea(int board, uint32_t version, WakeupRecord& record)
{
    const uint32_t versionInRom = record.expansionRom.words[0];
    int changed = 0;
    // If the expansion ROM contains other boot code, this can be a boot BIOS program that is still in flash. Such a
    // program has priority over the boot area. maintainBootBios_BWC() enters the boot area only if there is none.
    if (versionInRom != 0 && versionInRom != version)
        return maintainBootBios_BWC(board, &record, &changed, version);
    record.expansionRom = {{version, 0}};
    // The entry bootBios names the enabled boot BIOS, which is a copy in the expansion ROM. If the ROM was empty, there
    // was no such copy, so the entry does not change.
    const bool isBootBiosEnabled = record.bootBios.words[0] != 0;
    if (versionInRom == version && isBootBiosEnabled)
        record.bootBios = record.expansionRom;
    return processLoadExpRom(board, &record, WITH_RECORD_UPDATE);
}

// Enters the new boot area of a BWC image in the wake-up record. For a .all file, also updates the expansion ROM. "2Mb"
// stands for adapters with an expansion ROM.
uint32_t BuildWakeupParms2Mb_BWC(int board, int fileKind, FILE*, uint64_t, const Aif_header* header,
                                 WakeupRecord* record)
{
    // A .bwc file always enables the boot BIOS. A .all file does not enable or disable it. An entry for the boot area
    // contains the version of the area in place of a program id.
    if (fileKind == KIND_BWC)
        record->bootBios = record->expansionRom = {{header->AVersion, 0}};
    const uint32_t failed = fileKind == KIND_ALL ? updateRecordAndRomForBootArea(board, header->AVersion, *record) : 0;
    constexpr uint32_t SUCCEEDED = 1;  // not 0, unlike most functions
    return failed ? replaceAmbiguousFailure(failed) : SUCCEEDED;
}

// Copies the boot BIOS program that the record names in its entry expansionRom from flash to the expansion ROM. Does
// nothing if the ROM is empty, or if the record names one program for the ROM and a different one as the boot BIOS.
// Sets `changed` to 1 if the record has changed.
static uint32_t updateBootBiosInRom(int board, WakeupRecord& record, int& changed)
{
    if (record.expansionRom.words[0] == 0)
        return 0;
    const bool isBootBiosDisabled = record.bootBios.words[0] == 0;
    if (isBootBiosDisabled)
        return maintainBootBios_DWC1(board, &record, &changed);  // changes only the entry expansionRom
    // maintainBootBios_DWC2() changes both entries, so the boot BIOS stays enabled.
    return record.bootBios.words[0] == record.expansionRom.words[0] ? maintainBootBios_DWC2(board, &record, &changed)
                                                                    : 0;
}

// Reads the wake-up record of the adapter, enters the programs of a DWC image, and returns the new record in `out`. The
// name of the function calls this record "wake-up parameters"; "2Mb" stands for adapters with an expansion ROM. Returns
// 1 if the record has changed.
//
// If `mode` is ALWAYS_UPDATE_BOOT_BIOS, the function also updates the boot BIOS for files that are not .dwc files.
uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int /* unused */,
                                 WakeupRecord* out)
{
    // This function returns 0 or 1 after a success. So replaceAmbiguousFailure() replaces the failure 1.
    WakeupRecord record;
    if (const uint32_t failed = ReadWakeupParms(board, &record))
        return replaceAmbiguousFailure(failed);
    AbsoluteImage image{offset};
    if (!seekTo(file, offset) || readHeader(file, image.header))
        return IMAGE_FILE_ERROR;

    // All programs except the boot BIOS are always entered in the record.
    const bool updatesBootBios = fileKind == KIND_DWC || mode == ALWAYS_UPDATE_BOOT_BIOS;
    bool hasChanged = false;
    Image_header program;
    for (ProgramWalker programs = findProgramsInImage(file, image); programs.next(program);) {
        int changed = 0;
        if (program.id.type() != PROGRAM_BOOT_BIOS)
            changed = setProgramInWakeupRecord(board, program.id, record);
        else if (const uint32_t failed = updatesBootBios ? updateBootBiosInRom(board, record, changed) : 0)
            return replaceAmbiguousFailure(failed);
        hasChanged = hasChanged || changed;
    }
    *out = record;
    return hasChanged;
}
