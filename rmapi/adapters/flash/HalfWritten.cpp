#include "rmapi/adapters/flash/HalfWritten.h"

#include <optional>

#include "common/Bytes.h"
#include "common/locks/SemaphoresHolders.h"
#include "common/locks/SemaphoresMarks.h"
#include "common/locks/SemaphoresNotes.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/adapters/boards/NumberOwners.h"

uint8_t getFirmwarePartBit(const Aif_header& area)
{
    const uint32_t imageKind = area.zinit_br;
    switch (imageKind) {
        case FILE_TYPE_AWC:  // kernel
            return PART_KERNEL;
        case FILE_TYPE_DWC:  // programs
            return PART_PROGRAMS;
        case FILE_TYPE_BWC:  // boot code
            return PART_BOOT_CODE;
        default:
            return PART_OTHER_AREA;
    }
}

uint8_t getFirmwarePartBit(const ProgramId& program)
{
    switch (program.type()) {
        case PROGRAM_FIRMWARE:
            return PART_INITIAL_FIRMWARE;
        case PROGRAM_SLI1:
            return PART_SLI1;
        case PROGRAM_SLI2:
            return PART_SLI2;
        case PROGRAM_SLI3:
            return PART_SLI3;
        default:
            return 0;
    }
}

namespace {
// The values that identify an adapter. Each operation reads them only once, because the driver may report another name
// a moment later.
struct AdapterIdentity {
    // The last 3 bytes of the port's name, in the upper 24 bits. The lower 8 bits are 0; see combineNameAndParts().
    uint32_t name;
    uint32_t function;  // a number that identifies the adapter's PCI function; see findPciFunctionOfPort()
    // True if the driver has reported the name, and sysfs the PCI function of the port with this name. Otherwise name
    // and function are the last known values, and may be wrong.
    bool isUpToDate;
};
}  // namespace

static AdapterIdentity readAdapterIdentity(int board)
{
    HBA_NAME port;
    const bool isNameRead = readPortWwn(board, port) == KDL_OK;
    if (!isNameRead)
        port = getLastKnownWwpn(board);
    const uint32_t function = isNameRead ? findPciFunctionOfPort(port) : 0;
    // Only the last 3 bytes of the name are used, because the bytes before them are the same for all adapters of a
    // manufacturer.
    constexpr size_t SECOND_HALF = 4;
    const bool isFunctionFound = function != 0;
    return {
        .name = loadBe<uint32_t>(port.wwn + SECOND_HALF) << 8,
        .function = isFunctionFound ? function : getLastKnownPciFunction(board),
        .isUpToDate = isFunctionFound,
    };
}

// An adapter uses the entry of its board number in the table of half-written adapters (HalfWritten.h). The driver can
// change the numbers, so this entry may already belong to another adapter. Then the adapter uses one of the last
// entries, which are nearly always free.
static constexpr unsigned SEARCH_STEPS = SlotLock::PORT_COUNT + 1;
// Returns which entry a search must check in this step: first the entry of the board number, then all entries from the
// last one.
static unsigned getIndexForSearchStep(unsigned step, int board)
{
    const unsigned indexFromEnd = SlotLock::PORT_COUNT - step;
    return step == 0 ? unsigned(board) : indexFromEnd;
}

// Returns the first word of an entry: 24 bits with the end of the adapter's name, and 8 bits with the half-written
// parts.
static uint32_t combineNameAndParts(uint32_t name, uint8_t parts)
{
    return name | parts;
}

// Reads the half-written parts from an entry; see combineNameAndParts(). An entry without such parts is free.
static uint8_t readHalfWrittenFirmwarePartsFromEntry(unsigned index)
{
    return uint8_t(getPartsAndNameOfHalfWrittenAdapter(index));
}

// Reads the end of the adapter's name from an entry; see combineNameAndParts().
static uint32_t readAdapterNameFromEntry(unsigned index)
{
    return getPartsAndNameOfHalfWrittenAdapter(index) & ~uint32_t{ALL_PARTS};
}

static bool isAnyFirmwareHalfWritten()
{
    unsigned index = 0;
    while (index < SlotLock::PORT_COUNT && !readHalfWrittenFirmwarePartsFromEntry(index))
        ++index;
    return index < SlotLock::PORT_COUNT;
}

// Returns whether this entry in the table of adapters with half-written firmware belongs to the adapter. The board
// number or the name of the adapter may have changed since the entry was written.
static bool isEntryOfAdapter(unsigned index, const AdapterIdentity& adapter, int board)
{
    // First compare the PCI function in the entry with the PCI function of the adapter.
    const uint32_t function = getPciFunctionOfHalfWrittenAdapter(index);
    if (function && function == adapter.function)
        return true;
    if (function && adapter.isUpToDate && !isPciFunctionGone(function))
        return false;  // the entry belongs to another adapter, which is still present
    // One of the PCI functions is not known, or may have changed because the adapter was removed and inserted again. So
    // compare the names.
    if (readAdapterNameFromEntry(index) != adapter.name)
        return false;
    // An adapter normally uses the entry of its own board number.
    if (index == unsigned(board))
        return true;
    // An entry contains only the end of a name. If the port with the board number `index` has a name with the same end,
    // the entry belongs to that port.
    const bool belongsToPortWithThatNumber = readAdapterIdentity(int(index)).name == adapter.name;
    return !belongsToPortWithThatNumber;
}

// Returns the index of the adapter's entry in the table of adapters with half-written firmware, or nothing if it has no
// entry.
static std::optional<unsigned> findEntryOfHalfWrittenAdapter(const AdapterIdentity& adapter, int board)
{
    for (unsigned step = 0; step < SEARCH_STEPS; ++step) {
        const unsigned index = getIndexForSearchStep(step, board);
        if (readHalfWrittenFirmwarePartsFromEntry(index) && isEntryOfAdapter(index, adapter, board))
            return index;
    }
    return {};
}

// Records in the table of half-written adapters which parts of an adapter's firmware are half-written. Uses a free
// entry, and returns its index, or nothing if no entry is free.
static std::optional<unsigned> createEntryForHalfWrittenAdapter(int board, uint32_t nameAndParts)
{
    for (unsigned step = 0; step < SEARCH_STEPS; ++step) {
        const unsigned index = getIndexForSearchStep(step, board);
        std::atomic<uint32_t>& entry = getPartsAndNameOfHalfWrittenAdapter(index);
        uint32_t current = entry;
        const bool isFree = !uint8_t(current);  // the lower 8 bits, which contain the half-written parts
        // Another process, which holds another port, may use the same free entry at the same time.
        if (isFree && entry.compare_exchange_strong(current, nameAndParts))
            return index;
    }
    return {};
}

// Stores the half-written parts of an adapter in its entry, and also its name and PCI function if they are up to date.
// Without any parts, the entry becomes free.
static void updateEntryOfHalfWrittenAdapter(unsigned index, const AdapterIdentity& adapter, uint8_t parts)
{
    std::atomic<uint32_t>& functionInEntry = getPciFunctionOfHalfWrittenAdapter(index);
    if (!parts)
        functionInEntry = 0;
    else if (adapter.isUpToDate)
        functionInEntry = adapter.function;
    const uint32_t name = adapter.isUpToDate ? adapter.name : readAdapterNameFromEntry(index);
    std::atomic<uint32_t>& nameAndPartsInEntry = getPartsAndNameOfHalfWrittenAdapter(index);
    nameAndPartsInEntry = combineNameAndParts(name, parts);
}

// Changes which parts of an adapter's firmware are marked, and returns the marked parts. Also stores the current name
// and PCI function: if one of them changes, the other one identifies the adapter.
static uint8_t updateHalfWrittenFirmwareMarks(int board, uint8_t partsToAdd, uint8_t partsToRemove)
{
    // Only a process that holds the port may use the table of half-written adapters. readCrashRecoveryMarks() returns a
    // value only in this case.
    const bool canUseTable = readCrashRecoveryMarks(board).has_value();
    if (!canUseTable)
        return 0;
    if (!partsToAdd && !isAnyFirmwareHalfWritten())  // the table is empty, so there is nothing to remove
        return 0;
    const AdapterIdentity adapter = readAdapterIdentity(board);
    std::optional<unsigned> index = findEntryOfHalfWrittenAdapter(adapter, board);
    const uint8_t previousParts = index ? readHalfWrittenFirmwarePartsFromEntry(*index) : 0;
    const auto parts = uint8_t((previousParts | partsToAdd) & ~partsToRemove);
    if (parts && !index)
        index = createEntryForHalfWrittenAdapter(board, combineNameAndParts(adapter.name, parts));
    // Without an index, the adapter needs no entry, or the table is full. If it is full, later calls do not find the
    // marks.
    if (index)
        updateEntryOfHalfWrittenAdapter(*index, adapter, parts);
    return parts;
}

static constexpr uint8_t NO_PARTS = 0;

// A download calls beginReplacingFirmwarePart() before it replaces parts of the firmware, and endPart() when it has
// written them completely. Between these calls, the parts are marked as half-written.
void beginReplacingFirmwarePart(int board, uint8_t parts)
{
    updateHalfWrittenFirmwareMarks(board, parts, NO_PARTS);
}

// Removes the marks of parts that a download has written completely.
void endPart(int board, uint8_t parts)
{
    updateHalfWrittenFirmwareMarks(board, NO_PARTS, parts);
}

uint8_t findHalfWrittenFirmwareParts(int board)
{
    // This call changes no marks. But it stores the current name and PCI function of a half-written adapter, so that
    // later calls recognize the adapter even if one of them has changed.
    return updateHalfWrittenFirmwareMarks(board, NO_PARTS, NO_PARTS);
}
