// Stores which parts of an adapter's firmware are half-written: a download has begun to replace them, and has not
// finished.
//
// A half-written adapter still runs, but would not start again. So no function restarts it before a download has
// written the part completely (see rmapi/adapters/outofservice/Restarts.h).
//
// All processes of the host share a table of half-written adapters, which exists until the host restarts. Only a
// process that holds the port can use its entry. If the table cannot be read, no adapter counts as half-written. An
// adapter keeps its entry if its board number or its name changes.
#pragma once

#include <cstdint>

#include "rmapi/adapters/flash/Images.h"

constexpr uint8_t PART_KERNEL = 0x01, PART_PROGRAMS = 0x02, PART_BOOT_CODE = 0x04, PART_OTHER_AREA = 0x08;
constexpr uint8_t PART_INITIAL_FIRMWARE = 0x10, PART_SLI1 = 0x20, PART_SLI2 = 0x40, PART_SLI3 = 0x80;
constexpr uint8_t ALL_OVERLAYS = PART_SLI1 | PART_SLI2 | PART_SLI3;
constexpr uint8_t ALL_PROGRAMS = PART_PROGRAMS | PART_INITIAL_FIRMWARE | ALL_OVERLAYS;
constexpr uint8_t ALL_PARTS = 0xFF;

// These functions return the bit of the part to which an area or a program belongs. The second function returns 0 if
// the adapter does not need the program for its start.
uint8_t getFirmwarePartBit(const Aif_header& area);
uint8_t getFirmwarePartBit(const ProgramId& program);

// A download must call beginReplacingFirmwarePart() before it erases or replaces parts of the firmware, and endPart()
// when it has written them completely.
void beginReplacingFirmwarePart(int board, uint8_t parts);
void endPart(int board, uint8_t parts);
// Returns which parts of the adapter's firmware are half-written. Also stores the current name and PCI function, so
// that later calls recognize the adapter if one of them changes.
uint8_t findHalfWrittenFirmwareParts(int board);
