// Keeps a note of the parts of an adapter's firmware that a download has begun to replace, and has not finished.
//
// An adapter with such a part is half-written: it still runs, but would not start again. So no function restarts it
// until a download has written the part completely (see rmapi/adapters/outofservice/Restarts.h). This is also true for
// a restart that a user requests.
//
// A download notes a part before it erases anything. The notes exist as long as the marks of the port, and only the
// holder of the port can read them (see common/locks/SemaphoresMarks.h). If the marks cannot be read, no adapter counts
// as half-written. A note stays with its adapter if the driver changes the adapter's number, or if the port gets
// another name.
#pragma once

#include <cstdint>

#include "rmapi/adapters/flash/Images.h"

// Each part of the firmware has a bit.
constexpr uint8_t PART_KERNEL = 0x01, PART_PROGRAMS = 0x02, PART_BOOT_CODE = 0x04, PART_OTHER_AREA = 0x08;
constexpr uint8_t PART_INITIAL_FIRMWARE = 0x10, PART_SLI1 = 0x20, PART_SLI2 = 0x40, PART_SLI3 = 0x80;
constexpr uint8_t ALL_OVERLAYS = PART_SLI1 | PART_SLI2 | PART_SLI3;
constexpr uint8_t ALL_PROGRAMS = PART_PROGRAMS | PART_INITIAL_FIRMWARE | ALL_OVERLAYS;
constexpr uint8_t ALL_PARTS = 0xFF;

// These functions return the bit of the part to which an area or a program belongs. They return 0 for a program without
// which the adapter can start.
uint8_t getFirmwarePartBit(const Aif_header& area);
uint8_t getFirmwarePartBit(const ProgramId& program);

// A download must call beginPart() before it erases or replaces parts,
// and endPart() when it has written them completely.
void beginPart(int board, uint8_t parts);
void endPart(int board, uint8_t parts);
// Returns the parts that are half-written, and updates the name and the PCI function in the adapter's note.
uint8_t refreshHalfWrittenParts(int board);
