#include "rmapi/adapters/flash/HalfWritten.h"

#include "common/Bytes.h"
#include "common/locks/SemaphoresHolders.h"
#include "common/locks/SemaphoresMarks.h"
#include "common/locks/SemaphoresNotes.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"

uint8_t partOf(const Aif_header& area)
{
    switch (area.zinit_br) {
        case FILE_TYPE_AWC:
            return HALF_KERNEL;
        case FILE_TYPE_DWC:
            return HALF_PROGRAMS;
        case FILE_TYPE_BWC:
            return HALF_BOOT_CODE;
        default:
            return 0x08;
    }
}

uint8_t partOf(const ProgramId& program)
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

// The end of the port's name, above the parts: a reloaded driver may have given the number to another adapter. The
// driver tells it, or has told it last when it is silent. 0 when nobody knows it.
static uint32_t ownerOf(int board)
{
    HBA_NAME port;
    if (readPortName(board, port) != KDL_OK)
        port = lastNameOf(board);
    return loadBe<uint32_t>(port.wwn + 4) << 8;
}

// A note stands at its port's number, or, when another one's stood there, in one of the last places, which hardly any
// host has ports for. So there is one more to look at than there are places.
static constexpr unsigned PLACES = HolderLock::PORTS + 1;
static unsigned placeAt(unsigned i, int board)
{
    return i ? HolderLock::PORTS - i : unsigned(board);
}

// The adapter's note, or null. The adapter may have had another number when it was made. Its name may end like that of
// the port which has that number now, and then the note is that port's.
static std::atomic<uint32_t>* findNote(int board)
{
    for (unsigned i = 0; i < PLACES; ++i) {
        const unsigned place = placeAt(i, board);
        std::atomic<uint32_t>& note = halfWrittenNoteOf(place);
        const uint32_t value = note, noted = value & ~uint32_t{ALL_PARTS};
        if (!uint8_t(value))
            continue;
        const uint32_t owner = ownerOf(board);
        const bool isKnown = noted && owner;
        if (isKnown ? noted == owner && (i == 0 || ownerOf(int(place)) != owner) : i == 0)
            return &note;
    }
    return nullptr;
}

static void setParts(int board, uint8_t parts)
{
    if (!marksOfHeldPort(board))
        return;
    const uint32_t own = ownerOf(board) | parts;
    if (std::atomic<uint32_t>* note = findNote(board)) {
        *note = own;
        return;
    }
    for (unsigned i = 0; i < PLACES; ++i) {
        std::atomic<uint32_t>& note = halfWrittenNoteOf(placeAt(i, board));
        uint32_t former = note;
        if (!uint8_t(former) && note.compare_exchange_strong(former, own))  // holders of other ports may look, too
            return;
    }
}

void beginPart(int board, uint8_t parts)
{
    setParts(board, halfWrittenParts(board) | parts);
}

void endPart(int board, uint8_t parts)
{
    setParts(board, halfWrittenParts(board) & ~parts);
}

uint8_t halfWrittenParts(int board)
{
    const std::atomic<uint32_t>* note = marksOfHeldPort(board) ? findNote(board) : nullptr;
    return note ? uint8_t(*note) : uint8_t{0};
}
