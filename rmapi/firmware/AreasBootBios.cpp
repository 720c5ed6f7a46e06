// Updates the entries for boot code in the wake-up record, and the expansion ROM, after a download.
#include <algorithm>

#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/firmware/Areas.h"
#include "rmapi/firmware/checks/ImageFile.h"

uint32_t GetBootBiosImages(int board, ProgramList* table)
{
    constexpr size_t MAX_IMAGES = 10;
    constexpr uint32_t NO_PROGRAMS = 1;
    const uint32_t failed = readFlashProgramIds(board, *table);
    std::erase_if(*table, [](const ProgramId& id) { return id.type() != PROGRAM_BOOT_BIOS; });
    table->resize(std::min(table->size(), MAX_IMAGES));
    return failed == NO_PROGRAMS ? 0 : failed;
}

// Copies the boot BIOS that the record names for the expansion ROM from flash to the ROM. If this program is not in
// flash, the function enters the boot area with the given version. Version 0 means that there is no boot area.
static uint32_t updateExpansionRom(int board, WakeupRecord& record, int& changed, bool isEnabled, uint32_t version = 0)
{
    changed = 0;
    ProgramList table;
    if (const uint32_t failed = GetBootBiosImages(board, &table))
        return failed;
    const auto program = std::ranges::find(table, record.expansionRom.words[0], [](auto& id) { return id.words[0]; });
    if (program == table.end() && !version)
        return 0;
    const auto enterProgram = [&](ProgramId& slot) {
        slot = program != table.end() ? *program : ProgramId{{version, slot.words[1]}};
    };
    enterProgram(record.expansionRom);
    if (isEnabled)
        enterProgram(record.bootBios);
    changed = 1;
    return processLoadExpRom(board, &record, 0);
}

uint32_t maintainBootBios_DWC1(int board, WakeupRecord* record, int* changed)
{
    return updateExpansionRom(board, *record, *changed, false);
}

uint32_t maintainBootBios_DWC2(int board, WakeupRecord* record, int* changed)
{
    return updateExpansionRom(board, *record, *changed, true);
}

uint32_t maintainBootBios_BWC(int board, WakeupRecord* record, int* changed, uint32_t version)
{
    return updateExpansionRom(board, *record, *changed, record->bootBios.words[0] != 0, version);
}

static uint32_t enterBootArea(int board, uint32_t version, WakeupRecord& record)
{
    const uint32_t inRom = record.expansionRom.words[0];
    int changed = 0;
    if (inRom != 0 && inRom != version)
        return maintainBootBios_BWC(board, &record, &changed, version);
    record.expansionRom = {{version, 0}};
    if (inRom == version && record.bootBios.words[0] != 0)
        record.bootBios = record.expansionRom;
    return processLoadExpRom(board, &record, 0);
}

uint32_t BuildWakeupParms2Mb_BWC(int board, int fileKind, FILE*, uint64_t, const Aif_header* header,
                                 WakeupRecord* record)
{
    if (fileKind == KIND_BWC)
        record->bootBios = record->expansionRom = {{header->AVersion, 0}};
    const uint32_t failed = fileKind == KIND_ALL ? enterBootArea(board, header->AVersion, *record) : 0;
    return failed ? replaceAmbiguousFailure(failed) : 1;
}

static uint32_t updateBootBios(int board, WakeupRecord& record, int& changed)
{
    if (record.expansionRom.words[0] == 0)
        return 0;
    if (record.bootBios.words[0] == 0)
        return maintainBootBios_DWC1(board, &record, &changed);
    return record.bootBios.words[0] == record.expansionRom.words[0] ? maintainBootBios_DWC2(board, &record, &changed)
                                                                    : 0;
}

uint32_t BuildWakeupParms2Mb_DWC(int board, int fileKind, int mode, FILE* file, uint32_t offset, int, WakeupRecord* out)
{
    WakeupRecord record;
    if (const uint32_t failed = ReadWakeupParms(board, &record))
        return replaceAmbiguousFailure(failed);
    AbsoluteImage image{offset};
    if (!seekTo(file, offset) || readHeader(file, image.header))
        return IMAGE_FILE_ERROR;

    bool hasChanged = false;
    Image_header program;
    for (ProgramWalker programs = programsOf(file, image); programs.next(program);) {
        int changed = 0;
        if (program.id.type() != PROGRAM_BOOT_BIOS)
            changed = setWakeupProgram(board, program.id, record);
        else if (const uint32_t failed = fileKind == KIND_DWC || mode == 1 ? updateBootBios(board, record, changed) : 0)
            return replaceAmbiguousFailure(failed);
        hasChanged = hasChanged || changed;
    }
    *out = record;
    return hasChanged;
}
