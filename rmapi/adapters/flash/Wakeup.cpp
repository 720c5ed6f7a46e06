#include "rmapi/adapters/flash/Wakeup.h"

#include <chrono>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/adapters/inventory/Capabilities.h"

// Returns the entry of the record for this type of program, or null if the record has none.
static ProgramId* findWakeupRecordEntry(WakeupRecord& record, uint8_t type)
{
    switch (type) {
        case PROGRAM_FIRMWARE:
            return &record.initialProgram;
        case PROGRAM_BOOT_BIOS:
            return &record.bootBios;
        case PROGRAM_SLI1:
            return &record.sli1;
        case PROGRAM_SLI2:
            return &record.sli2;
        case PROGRAM_SLI3:
            return &record.sli3;
        default:
            return nullptr;
    }
}

static bool hasExpansionRom(int board)
{
    return HasExpansionRom(AdapterFamily(board)) == HAS_EXPANSION_ROM;  // not a bool: 0 means yes
}

// ---- The record in the adapter

uint32_t ReadWakeupParms(int board, WakeupRecord* record)
{
    constexpr uint32_t WORDS = sizeof *record / 4, START = 0;
    uint32_t bytesRead = 0;
    WakeupRecord read{};
    if (const uint32_t failed = DumpConfigurationData(board, &read, REGION_WAKEUP, WORDS, START, &bytesRead))
        return failed;
    // An incomplete record must not be used: if it were written back, the adapter would lose its firmware.
    if (bytesRead < sizeof read)
        return static_cast<uint32_t>(MBX_READ_FAILED);
    *record = read;
    return 0;
}

// Writes the wake-up record to the adapter. "function" is the name of the caller for the log.
static uint32_t writeWakeupRecord(int board, const WakeupRecord& record, const char* function)
{
    constexpr uint16_t LENGTH = sizeof record;  // the whole region is written
    constexpr uint32_t REGION_SIZE = sizeof record;
    const int result = UpdateConfig(board, &record, REGION_WAKEUP, LENGTH, REGION_SIZE);
    if (!isTracing(TRACE_ADAPTER))
        return static_cast<uint32_t>(result);

    LogMessage2(LogFp, "[%s] IssueMboxWithRetry (Board %d): returnStat %d, mbxComand= 0x%x, mbxStatus=0x%x\n", function,
                board, result, MBX_UPDATE_CONFIG, result ? gErrorData.load().status : 0);
    const struct {
        const char* name;
        const ProgramId& id;
    } slots[] = {{"boot_bios_wd", record.bootBios}, {"sli1_prog_id", record.sli1},
                 {"sli2_prog_id", record.sli2},     {"sli3_prog_id", record.sli3},
                 {"sli4_prog_id", record.sli4},     {"EROM_prog_wd", record.expansionRom}};
    rm_fprintf(LogFp, "Initial: 0x%x  0x%x\n", record.initialProgram.words[0], record.initialProgram.words[1]);
    for (const auto& slot : slots) {
        for (int i = 0; i < 2; ++i)
            rm_fprintf(LogFp, "    %s [%d]: 0x%x\n", slot.name, i, slot.id.words[i]);
    }
    return static_cast<uint32_t>(result);
}

// Replaces the wake-up record of the adapter by this record. When the adapter starts the next time, it loads the
// programs in the new record.
uint32_t UpdateAbsWakeupParms(int board, const WakeupRecord* record)
{
    return writeWakeupRecord(board, *record, __func__);
}

// Returns 1 if the adapter loads this program when it starts, 0 if it does not, and otherwise an error.
uint32_t IsWakeupImage(int board, const ProgramId* id)
{
    WakeupRecord record;
    if (const uint32_t failed = ReadWakeupParms(board, &record))
        return replaceAmbiguousFailure(failed);  // never 1, because 1 means that the adapter loads the program
    const ProgramId* slot = findWakeupRecordEntry(record, id->type());
    return slot && slot->words[0] == id->words[0];
}

// ---- Changes of the record

static bool belongsInExpansionRom(int board, const ProgramId& id)
{
    return id.type() == PROGRAM_BOOT_BIOS && hasExpansionRom(board);
}

bool setProgramInWakeupRecord(int board, const ProgramId& id, WakeupRecord& record)
{
    ProgramId* slot = findWakeupRecordEntry(record, id.type());
    if (!slot)
        return false;
    *slot = id;
    if (belongsInExpansionRom(board, id))
        record.expansionRom = id;
    return true;
}

// Says whether processLoadExpRom() writes the record to the adapter. These are the values of its argument noUpdate.
enum RecordUpdate { WRITE_RECORD = 0, DO_NOT_WRITE_RECORD = 1 };

// Enters the program into the record in memory. Also copies a boot BIOS to the expansion ROM, if the adapter has one.
// WRITE_RECORD has an effect only in this case.
static uint32_t setProgramInWakeupRecordAndExpansionRom(int board, const ProgramId& id, WakeupRecord& record,
                                                        RecordUpdate update)
{
    if (!setProgramInWakeupRecord(board, id, record))
        return WAKEUP_NO_SLOT;
    return belongsInExpansionRom(board, id) ? processLoadExpRom(board, &record, update) : 0;
}

uint32_t UpdateWakeupParms(int board, const ProgramId* id)
{
    WakeupRecord record;
    if (const uint32_t failed = ReadWakeupParms(board, &record))
        return failed;
    if (const uint32_t failed = setProgramInWakeupRecordAndExpansionRom(board, *id, record, WRITE_RECORD))
        return failed;
    // The call above has written the record only if it has copied the program to the expansion ROM. In this case, the
    // record is written twice.
    return writeWakeupRecord(board, record, __func__);
}

// Like UpdateWakeupParms(), but changes only the record in memory. A boot BIOS is also copied to the expansion ROM, and
// then processLoadExpRom() can write the record to the adapter.
uint32_t UpdateTempWakeupParms(int board, const ProgramId* id, WakeupRecord* record)
{
    if (id->type() == PROGRAM_TEST)  // the record has no entry for test programs; for them, this is not a failure
        return 0;
    const uint32_t result = setProgramInWakeupRecordAndExpansionRom(board, *id, *record, DO_NOT_WRITE_RECORD);
    if (result == WAKEUP_NO_SLOT)
        trace(TRACE_ADAPTER, "\n[UpdateTempWakeupParms]UNKNOWN type = 0x%08x (not supported yet?)\n\n", id->type());
    return result;
}

uint32_t DisableBootBios(int board)
{
    WakeupRecord record;
    if (const uint32_t failed = ReadWakeupParms(board, &record))
        return failed;
    record.bootBios = {};
    return writeWakeupRecord(board, record, __func__);
}

bool setWakeupProgramsFromImage(FILE* file, const Aif_header& header, uint32_t flashBase, WakeupRecord& record)
{
    const uint64_t size = uint64_t{header.rosize} + header.rwsize;
    // In all adapters, the address of the first program is FLASH_BASE or higher. This image ends before that address.
    if (header.imagebase == 0 && size <= FLASH_BASE)
        return false;
    // With one of these base addresses, the image contains only programs. Any other image begins with the kernel, which
    // ends at the first program.
    const bool onlyPrograms = header.imagebase == FLASH_BASE || header.imagebase == LARGE_FLASH_BASE;
    const uint32_t kernelSize = onlyPrograms ? 0 : flashBase;
    ProgramWalker programs(file, sizeof header + kernelSize, sizeof header + size);
    bool hasChanged = false;
    for (Image_header program; programs.next(program);) {
        if (ProgramId* slot = findWakeupRecordEntry(record, program.id.type())) {
            *slot = program.id;
            hasChanged = true;
        }
    }
    return hasChanged;
}

// Returns 1 if the record has changed, and otherwise 0 or an error; see Wakeup.h.
uint32_t BuildWakeupParms(int board, FILE* file, Aif_header* header, WakeupRecord* record)
{
    WakeupRecord newRecord;
    if (const uint32_t failed = ReadWakeupParms(board, &newRecord))
        return replaceAmbiguousFailure(failed);  // never 1, because 1 means that the record was changed
    if (readImageWords(file, header, sizeof *header))
        return IMAGE_FILE_ERROR;
    if (!setWakeupProgramsFromImage(file, *header, getFlashBase(AdapterFamily(board)), newRecord))
        return 0;
    *record = newRecord;
    return 1;
}

// ---- Expansion ROM

namespace {

// A copy to the expansion ROM consists of several steps. Each command requests the next step, and the adapter reports
// its progress in the reply.
enum RomStep : uint8_t { START_COPY = 8, CONTINUE_ERASE = 9, CONTINUE_COPY = 10 };
enum RomProgress : uint8_t { EROM_RSP_ERASE_STARTED = 8, EROM_RSP_ERASE_COMPLETE = 9, EROM_RSP_COPY_DONE = 11 };

}  // namespace

// Copies a boot BIOS to the expansion ROM. The record contains the id of this boot BIOS. Then writes the record to the
// adapter, unless noUpdate is set.
uint32_t processLoadExpRom(int board, WakeupRecord* record, int noUpdate)
{
    constexpr size_t PROGRESS_OFFSET = 5, STEP_OFFSET = 6;    // in the mailbox, in bytes
    constexpr size_t REPEATED_WORD = 2, PROGRAM_ID_WORD = 4;  // in the mailbox, in 32-bit words
    constexpr int OUT_SIZE = 32;
    constexpr std::chrono::minutes LIMIT{2};

    SliMailbox mailbox{};
    const auto send = [&](RomStep step) {
        // Each reply contains a word that the next command must repeat.
        const uint32_t wordToRepeat = mailbox.word(REPEATED_WORD);
        mailbox = {};
        mailbox.command() = MBX_EXPANSION_ROM;
        mailbox.bytes[STEP_OFFSET] = step;
        mailbox.setWord(REPEATED_WORD, wordToRepeat);
        mailbox.setWord(PROGRAM_ID_WORD, record->expansionRom.words[0]);
        mailbox.setWord(PROGRAM_ID_WORD + 1, record->expansionRom.words[1]);
        return sendMailboxAndRecordFailure(board, mailbox, OUT_SIZE);
    };
    if (const int failed = send(START_COPY))
        return static_cast<uint32_t>(failed);
    // If the adapter has nothing to copy, noUpdate has no effect: the record is always written. The reason for this
    // exception is not known.
    if (mailbox.bytes[PROGRESS_OFFSET] == EROM_RSP_COPY_DONE)
        return UpdateAbsWakeupParms(board, record);
    if (mailbox.bytes[PROGRESS_OFFSET] != EROM_RSP_ERASE_STARTED) {
        trace(TRACE_ADAPTER, "progress != EROM_RSP_ERASE_STARTED\n");
        return EXPANSION_ROM_STUCK;
    }

    const auto end = std::chrono::steady_clock::now() + LIMIT;
    RomStep step = CONTINUE_ERASE;
    while (mailbox.bytes[PROGRESS_OFFSET] != EROM_RSP_COPY_DONE) {
        if (std::chrono::steady_clock::now() > end)
            return EXPANSION_ROM_STUCK;
        if (mailbox.bytes[PROGRESS_OFFSET] == EROM_RSP_ERASE_COMPLETE)
            step = CONTINUE_COPY;
        if (const int failed = send(step))
            return static_cast<uint32_t>(failed);
    }
    return noUpdate ? 0 : UpdateAbsWakeupParms(board, record);
}

// ---- Boot BIOS

enum { DISABLED = 0, ENABLED = 1, NONE_OR_UNKNOWN = 2 };

// Converts the outcome of a function that reads the list of programs. An empty list or an invalid pointer in the list
// is not a failure.
static uint32_t getReadFailureOrZero(uint32_t outcome)
{
    return outcome == static_cast<uint32_t>(MBX_READ_FAILED) ? outcome : 0;
}

// Reads from the wake-up record whether the boot BIOS in the expansion ROM is enabled.
static uint32_t readBootRomState(int board, int& state, BootBiosImages& images)
{
    state = NONE_OR_UNKNOWN;
    WakeupRecord record;
    if (const uint32_t failed = ReadWakeupParms(board, &record))
        return failed;
    if (record.expansionRom.words[0] == 0)
        return 0;
    // To disable the boot BIOS, DisableBootBios() clears the entry bootBios.
    state = record.bootBios.words[0] ? ENABLED : DISABLED;
    images.images[0] = {.id = record.expansionRom, .enabled = state == ENABLED, .reserved = {}};
    uint32_t& count = state == ENABLED ? images.enabledCount : images.disabledCount;
    ++count;
    return 0;
}

// Finds each boot BIOS in the flash, and reads whether it is enabled. If there are several, "state" contains the state
// of the last one.
static uint32_t findBootBiosesInFlash(int board, int& state, BootBiosImages& images)
{
    LoadList programs;
    if (const uint32_t outcome = ReadFlashLoadList(board, &programs))
        return getReadFailureOrZero(outcome);  // 0 for an empty list
    uint32_t failed = 0;
    for (uint32_t i = 0; i < programs.count; ++i) {
        const ProgramId& id = programs.entries[i].id;
        if (id.type() != PROGRAM_BOOT_BIOS)
            continue;
        const uint32_t result = IsWakeupImage(board, &id);  // 1 if the adapter loads it, 0 if not, otherwise an error
        const bool enabled = result == 1;
        if (result > 1)
            failed = result;
        images.images[images.enabledCount + images.disabledCount] = {.id = id, .enabled = enabled, .reserved = {}};
        uint32_t& count = enabled ? images.enabledCount : images.disabledCount;
        ++count;
        state = enabled ? ENABLED : DISABLED;
    }
    return failed;
}

// Stores DISABLED, ENABLED or NONE_OR_UNKNOWN in "state". Returns 0, or an error if the state is not certain, because
// something could not be read.
uint32_t readBootBiosState(int board, int& state, BootBiosImages& images)
{
    constexpr uint32_t SILVAR_KZ8131 = 0xE131;
    images = {};
    state = NONE_OR_UNKNOWN;
    const ReadResult<uint32_t> family = getOrReadAdapterFamily(board);
    if (!family)
        return static_cast<uint32_t>(MBX_READ_FAILED);
    // For this family, the boot BIOS counts as enabled if the flash contains no programs, or cannot be read.
    if (*family == SILVAR_KZ8131)
        state = ENABLED;
    if (HasExpansionRom(*family) == HAS_NO_EXPANSION_ROM)
        return findBootBiosesInFlash(board, state, images);
    // Only if the flash contains a program, the wake-up record says whether the boot BIOS is enabled.
    LoadListEntry first;
    uint32_t cursor = 0;
    const uint32_t outcome = GetNextFlashEntry(board, &first, &cursor);
    const bool hasProgram = outcome == 0;
    return hasProgram ? readBootRomState(board, state, images) : getReadFailureOrZero(outcome);
}

// Returns ENABLED, DISABLED or NONE_OR_UNKNOWN.
int IsBootBiosEnabled(int board, BootBiosImages* images)
{
    int state;
    readBootBiosState(board, state, *images);
    return state;
}

// Like IsBootBiosEnabled(), this function returns ENABLED, DISABLED or NONE_OR_UNKNOWN. But it is only for adapters
// with an expansion ROM ("2Mb"), and reads only the wake-up record.
int IsBootBiosEnabled2Mb(int board, BootBiosImages* images)
{
    *images = {};
    int state;
    readBootRomState(board, state, *images);
    return state;
}

// ---- Secure firmware

// Stores in "state" whether secure firmware is enabled. Returns an error if the port does not support secure
// firmware, or if the state cannot be read.
RM_STATUS IsSecureFwEnabled(int board, uint32_t* state)
{
    constexpr uint32_t NO_STATE = 0xFFFFFFFF, UNREADABLE = 2;
    constexpr uint32_t STATUS_REGISTER = 0x5C;
    if (!state)
        return RM_STATUS_ERROR_INVALID_ARG;
    *state = NO_STATE;
    HBA_NAME port;
    if (RizGetWwpn(board, &port) != 0 || !hasFeature(port, FEATURE_SECURE_FW_SUPPORTED))
        return RM_STATUS_ERROR_HW_NOT_SUPPORTED;
    uint32_t value = 0;
    if (KDL_ReadPciCfg(board, &value, STATUS_REGISTER, sizeof value)) {
        *state = UNREADABLE;
        return RM_STATUS_ERROR_LIBKDL;
    }
    *state = value & 1;
    trace(TRACE_ADAPTER, "[IsSecureFwEnabled]: Secure Firmware is %s. statReg.sj %d, rmStatus %d\n",
          *state ? "Enabled" : "Disabled", *state, RM_STATUS_OK);
    return RM_STATUS_OK;
}
