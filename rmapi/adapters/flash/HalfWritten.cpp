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
            return 0x08;
    }
}

uint8_t getFirmwarePartBit(const ProgramId& program)
{
    switch (program.type()) {
        case PROGRAM_FIRMWARE:
            return 0x10;
        case PROGRAM_SLI1:
            return 0x20;
        case PROGRAM_SLI2:
            return 0x40;
        case PROGRAM_SLI3:
            return 0x80;
        default:
            return 0;
    }
}

namespace {
// The values that identify an adapter. They are read once for each call, because the driver may report another name a
// moment later.
struct AdapterIdentity {
    // The last 3 bytes of the port's name, in the upper 24 bits. In a note, the lower 8 bits contain the parts.
    uint32_t name;
    uint32_t function;  // the PCI function
    // True if the driver reports the name and the kernel knows it. Otherwise these are the last known values.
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
    return {loadBe<uint32_t>(port.wwn + 4) << 8, function ? function : getLastPciFunction(board), function != 0};
}

// The notes of all adapters are in a table with one place for each port number. An adapter uses the place of its own
// number. If this place contains the note of another adapter, it uses one of the last places, because hardly any host
// has so many ports. A search begins with the place of the adapter's own number, and continues with all places from the
// last to the first.
static constexpr unsigned PLACES_TO_SEARCH = HolderLock::PORT_COUNT + 1;
static unsigned getPlaceToSearch(unsigned i, int board)
{
    return i ? HolderLock::PORT_COUNT - i : unsigned(board);
}

static uint8_t readParts(unsigned place)
{
    return uint8_t(halfWrittenFlashParts(place));
}

static bool isAnyHalfWritten()
{
    unsigned place = 0;
    while (place < HolderLock::PORT_COUNT && !readParts(place))
        ++place;
    return place < HolderLock::PORT_COUNT;
}

// Returns whether the note at this place belongs to the adapter. The adapter may have received another number or
// another name since the note was written:
// - Normally the PCI function identifies the adapter.
// - An adapter that was removed and inserted again has a new PCI function. Then its name identifies it. The same
//   applies if the PCI function is not known at the moment.
// - The note contains only the end of the name. If the port whose number belongs to this place has a name with the same
//   end, the note belongs to that port.
static bool isNoteOf(const AdapterIdentity& adapter, int board, unsigned place)
{
    const uint32_t function = halfWrittenFlashFunction(place);
    if (function && function == adapter.function)
        return true;
    if (function && adapter.isCurrent && !isPciFunctionGone(function))
        return false;
    return (halfWrittenFlashParts(place) & ~uint32_t{ALL_PARTS}) == adapter.name &&
           (place == unsigned(board) || identifyAdapter(int(place)).name != adapter.name);
}

static std::optional<unsigned> findNote(const AdapterIdentity& adapter, int board)
{
    for (unsigned i = 0; i < PLACES_TO_SEARCH; ++i)
        if (const unsigned place = getPlaceToSearch(i, board); readParts(place) && isNoteOf(adapter, board, place))
            return place;
    return {};
}

// Adds and removes parts in the note of an adapter, and returns the parts that are now half-written. Also stores the
// current name and PCI function in the note, because the adapter may lose either of them next. A note that does not
// exist yet gets a free place.
static uint8_t changeParts(int board, uint8_t begun, uint8_t ended)
{
    if (!readPortMarks(board) || (!begun && !isAnyHalfWritten()))
        return 0;
    const AdapterIdentity adapter = identifyAdapter(board);
    std::optional<unsigned> place = findNote(adapter, board);
    const auto parts = uint8_t(((place ? readParts(*place) : 0) | begun) & ~ended);
    for (unsigned i = 0; parts && !place && i < PLACES_TO_SEARCH; ++i) {
        std::atomic<uint32_t>& note = halfWrittenFlashParts(getPlaceToSearch(i, board));
        uint32_t former = note;
        // Processes that hold other ports may search for a free place at the same time.
        if (!uint8_t(former) && note.compare_exchange_strong(former, adapter.name | parts))
            place = getPlaceToSearch(i, board);
    }
    if (!place)
        return parts;
    if (adapter.isCurrent || !parts)  // if no parts are left, the place becomes free, and its function must be 0
        halfWrittenFlashFunction(*place) = parts ? adapter.function : 0;
    const uint32_t name = adapter.isCurrent ? adapter.name : halfWrittenFlashParts(*place) & ~uint32_t{ALL_PARTS};
    halfWrittenFlashParts(*place) = name | parts;
    return parts;
}

void beginPart(int board, uint8_t parts)
{
    changeParts(board, parts, 0);
}

void endPart(int board, uint8_t parts)
{
    changeParts(board, 0, parts);
}

uint8_t refreshHalfWrittenParts(int board)
{
    return changeParts(board, 0, 0);
}
