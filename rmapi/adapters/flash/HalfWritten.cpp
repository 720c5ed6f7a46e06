#include "rmapi/adapters/flash/HalfWritten.h"

#include "common/Bytes.h"
#include "common/locks/SemaphoresMarks.h"
#include "common/locks/SemaphoresNotes.h"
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

// The end of the port's name, above the parts: a reloaded driver may have given the number to another adapter. 0 when
// it is not known. The driver tells it, as the board map of an older process has the names from before.
static uint32_t ownerOf(int board)
{
    HBA_NAME port;
    return readPortName(board, port) == KDL_OK ? loadBe<uint32_t>(port.wwn + 4) << 8 : 0;
}

static void setParts(int board, uint8_t parts)
{
    if (marksOfHeldPort(board))
        halfWrittenNoteOf(unsigned(board)) = ownerOf(board) | parts;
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
    if (!marksOfHeldPort(board))
        return 0;
    const uint32_t note = halfWrittenNoteOf(unsigned(board)), noted = note & ~uint32_t{ALL_PARTS};
    if (!uint8_t(note))
        return 0;
    const uint32_t owner = ownerOf(board);
    const bool isOfAnother = noted && owner && noted != owner;
    return isOfAnother ? uint8_t{0} : uint8_t(note);
}
