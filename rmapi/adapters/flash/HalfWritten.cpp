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
// What an adapter is known by. It is read once for each call: a moment later the driver may tell another port's name.
struct Signs {
    uint32_t name;  // its end, above the parts
    uint32_t function;
    bool areSure;  // the driver tells the name and the kernel shows it, else what was known last stands for either
};
}  // namespace

static Signs signsOf(int board)
{
    HBA_NAME port;
    const bool isTold = readPortWwn(board, port) == KDL_OK;
    if (!isTold)
        port = getLastPortWwn(board);
    const uint32_t function = isTold ? findPciFunction(port) : 0;
    return {loadBe<uint32_t>(port.wwn + 4) << 8, function ? function : getLastPciFunction(board), function != 0};
}

// A note stands at its port's number, or, when another one's stood there, in one of the last places, which hardly any
// host has ports for. So there is one more to look at than there are places.
static constexpr unsigned PLACES = HolderLock::PORT_COUNT + 1;
static unsigned placeAt(unsigned i, int board)
{
    return i ? HolderLock::PORT_COUNT - i : unsigned(board);
}

static uint8_t partsAt(unsigned place)
{
    return uint8_t(halfWrittenFlashParts(place));
}

static bool isAnyHalfWritten()
{
    unsigned place = 0;
    while (place < HolderLock::PORT_COUNT && !partsAt(place))
        ++place;
    return place < HolderLock::PORT_COUNT;
}

// Since the note was made the adapter may have got another number or another name, but has its PCI function. One that
// was removed and found again has a new one, and is known by its name, as is one whose function is not known for now.
// The port that has the place's number may have a name that ends alike, and then the note is that port's.
static bool isNoteOf(const Signs& adapter, int board, unsigned place)
{
    const uint32_t function = halfWrittenFlashFunction(place);
    if (function && function == adapter.function)
        return true;
    if (function && adapter.areSure && !isPciFunctionGone(function))
        return false;
    return (halfWrittenFlashParts(place) & ~uint32_t{ALL_PARTS}) == adapter.name &&
           (place == unsigned(board) || signsOf(int(place)).name != adapter.name);
}

static std::optional<unsigned> findNote(const Signs& adapter, int board)
{
    for (unsigned i = 0; i < PLACES; ++i)
        if (const unsigned place = placeAt(i, board); partsAt(place) && isNoteOf(adapter, board, place))
            return place;
    return {};
}

// Returns what is half written then. The note always gets the adapter's signs of today if they are sure, as it may lose
// either next.
static uint8_t changeParts(int board, uint8_t begun, uint8_t ended)
{
    if (!readPortMarks(board) || (!begun && !isAnyHalfWritten()))
        return 0;
    const Signs adapter = signsOf(board);
    std::optional<unsigned> place = findNote(adapter, board);
    const auto parts = uint8_t(((place ? partsAt(*place) : 0) | begun) & ~ended);
    for (unsigned i = 0; parts && !place && i < PLACES; ++i) {
        std::atomic<uint32_t>& note = halfWrittenFlashParts(placeAt(i, board));
        uint32_t former = note;
        // Holders of other ports may look, too.
        if (!uint8_t(former) && note.compare_exchange_strong(former, adapter.name | parts))
            place = placeAt(i, board);
    }
    if (!place)
        return parts;
    if (adapter.areSure || !parts)  // no free place keeps a function
        halfWrittenFlashFunction(*place) = parts ? adapter.function : 0;
    const uint32_t name = adapter.areSure ? adapter.name : halfWrittenFlashParts(*place) & ~uint32_t{ALL_PARTS};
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
