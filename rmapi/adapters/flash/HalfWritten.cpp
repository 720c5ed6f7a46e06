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
    // The last 3 bytes of the port's name, in the upper 24 bits. The lower 8 bits are 0. In the table of half-written
    // adapters (HalfWritten.h), the lower 8 bits of the same word contain the half-written parts.
    uint32_t name;
    uint32_t function;  // a number that identifies the adapter's PCI function; see findPciFunction()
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
        port = getLastKnownWwpn(board);
    const uint32_t function = isNameRead ? findPciFunction(port) : 0;
    constexpr size_t SECOND_HALF = 4;
    const uint32_t name = loadBe<uint32_t>(port.wwn + SECOND_HALF) << 8;  // the shift removes the first of the 4 bytes
    return {name, function ? function : getLastKnownPciFunction(board), function != 0};
}

// All processes share a table of half-written adapters (HalfWritten.h). The index of an entry is a board number. An
// adapter normally uses the entry of its own board number. But another adapter may already use this entry, because the
// driver can change the numbers. Then the adapter uses one of the last entries, which are nearly always free, because
// hardly any host has so many ports.
//
// So a search begins with the entry of the adapter's own number, and continues with all entries from the last to the
// first. The parameter step counts the entries that were searched before.
static constexpr unsigned SEARCH_STEPS = HolderLock::PORT_COUNT + 1;
static unsigned getIndexToSearch(unsigned step, int board)
{
    return step == 0 ? unsigned(board) : HolderLock::PORT_COUNT - step;
}

// The lower 8 bits of an entry contain the half-written parts. An entry without such parts is free.
static uint8_t readHalfWrittenParts(unsigned index)
{
    return uint8_t(halfWrittenFlashParts(index));
}

// The upper 24 bits of an entry contain the end of the port's name; see AdapterIdentity::name.
static uint32_t readAdapterName(unsigned index)
{
    return halfWrittenFlashParts(index) & ~uint32_t{ALL_PARTS};
}

static bool isAnyHalfWritten()
{
    unsigned index = 0;
    while (index < HolderLock::PORT_COUNT && !readHalfWrittenParts(index))
        ++index;
    return index < HolderLock::PORT_COUNT;
}

// Returns whether the entry with this index belongs to the adapter. The board number or the name of the adapter may
// have changed since the entry was written.
static bool isEntryOfAdapter(unsigned index, const AdapterIdentity& adapter, int board)
{
    const uint32_t function = halfWrittenPciFunction(index);
    if (function && function == adapter.function)
        return true;
    if (function && adapter.isCurrent && !isPciFunctionGone(function))
        return false;
    // The PCI functions cannot be compared: one of them is not known, or the adapter of the entry was removed, and may
    // have been inserted again with another PCI function. So the names are compared. But an entry contains only the end
    // of a name, and two ports can have names with the same end. In this case, the entry belongs to the port whose
    // board number is the index of the entry.
    return readAdapterName(index) == adapter.name &&
           (index == unsigned(board) || identifyAdapter(int(index)).name != adapter.name);
}

// Returns the index of the adapter's entry, or nothing if the adapter has no entry.
static std::optional<unsigned> findEntry(const AdapterIdentity& adapter, int board)
{
    for (unsigned step = 0; step < SEARCH_STEPS; ++step) {
        const unsigned index = getIndexToSearch(step, board);
        if (readHalfWrittenParts(index) && isEntryOfAdapter(index, adapter, board))
            return index;
    }
    return {};
}

// Writes the name and the half-written parts of an adapter into a free entry, and returns the index of this entry.
// Returns nothing if no entry is free.
static std::optional<unsigned> createEntry(int board, uint32_t nameAndParts)
{
    for (unsigned step = 0; step < SEARCH_STEPS; ++step) {
        const unsigned index = getIndexToSearch(step, board);
        std::atomic<uint32_t>& entry = halfWrittenFlashParts(index);
        uint32_t current = entry;
        const bool isFree = !uint8_t(current);  // the lower 8 bits, which contain the half-written parts
        // Another process, which holds another port, may use the same free entry at the same time.
        if (isFree && entry.compare_exchange_strong(current, nameAndParts))
            return index;
    }
    return {};
}

// Changes which parts of an adapter are stored as half-written, and returns the parts that are now half-written. Also
// stores the current name and PCI function, because one of them may change later, and the other one then identifies the
// adapter. If the adapter has no entry in the table yet, creates one.
static uint8_t changeHalfWrittenParts(int board, uint8_t partsToAdd, uint8_t partsToRemove)
{
    // The table can be used only if this process holds the port. Then it can also read the marks of the port.
    const bool canUseTable = readPortMarks(board).has_value();
    if (!canUseTable || (!partsToAdd && !isAnyHalfWritten()))
        return 0;
    const AdapterIdentity adapter = identifyAdapter(board);
    std::optional<unsigned> index = findEntry(adapter, board);
    const uint8_t previousParts = index ? readHalfWrittenParts(*index) : 0;
    const auto parts = uint8_t((previousParts | partsToAdd) & ~partsToRemove);
    if (parts && !index)
        index = createEntry(board, adapter.name | parts);
    if (!index)
        return parts;
    if (!parts)
        halfWrittenPciFunction(*index) = 0;  // the entry is free now
    else if (adapter.isCurrent)
        halfWrittenPciFunction(*index) = adapter.function;
    const uint32_t name = adapter.isCurrent ? adapter.name : readAdapterName(*index);
    halfWrittenFlashParts(*index) = name | parts;
    return parts;
}

static constexpr uint8_t NO_PARTS = 0;

void beginPart(int board, uint8_t parts)
{
    changeHalfWrittenParts(board, parts, NO_PARTS);
}

void endPart(int board, uint8_t parts)
{
    changeHalfWrittenParts(board, NO_PARTS, parts);
}

uint8_t refreshHalfWrittenParts(int board)
{
    return changeHalfWrittenParts(board, NO_PARTS, NO_PARTS);
}
