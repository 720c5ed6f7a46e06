#include "rmapi/firmware/HalfWritten.h"

#include "common/locks/SemaphoresMarks.h"
#include "common/locks/SemaphoresNotes.h"

uint8_t partOf(const Aif_header& area)
{
    switch (area.zinit_br) {
        case FILE_TYPE_AWC:
            return HALF_KERNEL;
        case FILE_TYPE_DWC:
            return HALF_PROGRAMS;
        case FILE_TYPE_BWC:
            return 0x04;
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

void beginPart(int board, uint8_t parts)
{
    if (marksOfHeldPort(board))
        halfWrittenNoteOf(unsigned(board)) |= parts;
}

void endPart(int board, uint8_t parts)
{
    if (marksOfHeldPort(board))
        halfWrittenNoteOf(unsigned(board)) &= uint8_t(~parts);
}

uint8_t halfWrittenParts(int board)
{
    return marksOfHeldPort(board) ? halfWrittenNoteOf(unsigned(board)).load() : uint8_t{0};
}
