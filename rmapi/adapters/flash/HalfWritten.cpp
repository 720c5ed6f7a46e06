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
    switch (area.zinit_br) {
        case FILE_TYPE_AWC:
            return PART_KERNEL;
        case FILE_TYPE_DWC:
            return PART_PROGRAMS;
        case FILE_TYPE_BWC:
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
    // The last 3 bytes of the port's name, in the upper 24 bits. The lower 8 bits are 0. A note about half-written
    // firmware contains the name in the same form, with the half-written parts in the lower 8 bits.
    uint32_t name;
    uint32_t function;  // the PCI function, as findPciFunction() returns it
    // True if the driver reports the name, and sysfs contains it.
    // Otherwise name and function are the last known values.
    bool isCurrent;
};
}  // namespace

static AdapterIdentity identifyAdapter(int board)
{
    HBA_NAME port;
    const bool isNameRead = readPortWwn(board, port) == KDL_OK;
    if (!isNameRead)
        port = getLastPortWwn(board);
    const uint32_t function = isNameRead ? findPciFunction(port) : 0;
    constexpr size_t SECOND_HALF = 4;
    const uint32_t name = loadBe<uint32_t>(port.wwn + SECOND_HALF) << 8;  // the shift removes the first of the 4 bytes
    return {name, function ? function : getLastPciFunction(board), function != 0};
}

// All processes share a table of notes about half-written firmware (HalfWritten.h), with one entry for each board
// number. An adapter normally uses the entry of its own board number. But this entry may contain the note of another
// adapter, because the driver can change the numbers. Then the adapter uses one of the last entries, because hardly any
// host has so many ports.
//
// So a search begins with the entry of the adapter's own number, and continues with all entries from the last to the
// first. The parameter step counts the entries that were searched before.
static constexpr unsigned SEARCH_STEPS = HolderLock::PORT_COUNT + 1;
static unsigned getIndexToSearch(unsigned step, int board)
{
    return step == 0 ? unsigned(board) : HolderLock::PORT_COUNT - step;
}

static uint8_t readParts(unsigned index)
{
    return uint8_t(halfWrittenFlashParts(index));
}

static uint32_t readName(unsigned index)
{
    return halfWrittenFlashParts(index) & ~uint32_t{ALL_PARTS};
}

static bool isAnyHalfWritten()
{
    unsigned index = 0;
    while (index < HolderLock::PORT_COUNT && !readParts(index))
        ++index;
    return index < HolderLock::PORT_COUNT;
}

// Returns whether the note at this index of the table is about the adapter. Its board number or its name may have
// changed since the note was written.
static bool isNoteOfAdapter(unsigned index, const AdapterIdentity& adapter, int board)
{
    const uint32_t function = halfWrittenPciFunction(index);
    if (function && function == adapter.function)
        return true;
    if (function && adapter.isCurrent && !isPciFunctionGone(function))
        return false;
    // The PCI functions cannot be compared: one of them is not known, or the adapter of the note was removed, and may
    // have been inserted again with another PCI function. So the names are compared. But a note contains only the end
    // of a name. If the port whose board number is this index has a name with the same end, the note belongs to that
    // port.
    return readName(index) == adapter.name &&
           (index == unsigned(board) || identifyAdapter(int(index)).name != adapter.name);
}

static std::optional<unsigned> findHalfWrittenNote(const AdapterIdentity& adapter, int board)
{
    for (unsigned step = 0; step < SEARCH_STEPS; ++step) {
        const unsigned index = getIndexToSearch(step, board);
        if (readParts(index) && isNoteOfAdapter(index, adapter, board))
            return index;
    }
    return {};
}

// Writes a new note into a free entry of the table, and returns the index of this entry.
// Returns nothing if no entry is free.
static std::optional<unsigned> createHalfWrittenNote(int board, uint32_t note)
{
    for (unsigned step = 0; step < SEARCH_STEPS; ++step) {
        const unsigned index = getIndexToSearch(step, board);
        std::atomic<uint32_t>& entry = halfWrittenFlashParts(index);
        uint32_t current = entry;
        const bool isFree = !uint8_t(current);  // the lower 8 bits contain the half-written parts
        // Another process, which holds another port, may use the same free entry at the same time.
        if (isFree && entry.compare_exchange_strong(current, note))
            return index;
    }
    return {};
}

// Adds and removes parts in the note of an adapter, and returns the parts that are now half-written. Also stores the
// current name and PCI function in the note, because one of them may change later, and the other one then identifies
// the adapter. If the adapter has no note yet, creates one.
static uint8_t changeHalfWrittenParts(int board, uint8_t begun, uint8_t ended)
{
    if (!readPortMarks(board) || (!begun && !isAnyHalfWritten()))
        return 0;
    const AdapterIdentity adapter = identifyAdapter(board);
    std::optional<unsigned> index = findHalfWrittenNote(adapter, board);
    const uint8_t previousParts = index ? readParts(*index) : 0;
    const auto parts = uint8_t((previousParts | begun) & ~ended);
    if (parts && !index)
        index = createHalfWrittenNote(board, adapter.name | parts);
    if (!index)
        return parts;
    if (!parts)
        halfWrittenPciFunction(*index) = 0;  // the entry is free now
    else if (adapter.isCurrent)
        halfWrittenPciFunction(*index) = adapter.function;
    const uint32_t name = adapter.isCurrent ? adapter.name : readName(*index);
    halfWrittenFlashParts(*index) = name | parts;
    return parts;
}

void beginPart(int board, uint8_t parts)
{
    changeHalfWrittenParts(board, parts, 0);
}

void endPart(int board, uint8_t parts)
{
    changeHalfWrittenParts(board, 0, parts);
}

uint8_t refreshHalfWrittenParts(int board)
{
    return changeHalfWrittenParts(board, 0, 0);
}
