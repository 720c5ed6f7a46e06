// What an adapter needs to come up and a download has begun to replace, but not ended.
//
// Such an adapter runs on, and would be lost with its next restart. So until a download has written the part whole,
// nobody restarts it (rmapi/adapters/outofservice/Restarts.h), not even for a user who asks for that by name.
//
// Parts are noted before anything is erased. The notes last as the marks of the port do, and only its holder has them
// (common/locks/SemaphoresMarks.h): for who cannot read the marks, nothing is half written. They stay with the adapter
// when a reloaded driver gives its number to another, or when it gets another name.
#pragma once

#include <cstdint>

#include "rmapi/adapters/flash/Images.h"

constexpr uint8_t PART_KERNEL = 0x01, PART_PROGRAMS = 0x02, PART_BOOT_CODE = 0x04;  // three of the areas
constexpr uint8_t ALL_OVERLAYS = 0xE0, ALL_PROGRAMS = 0xF0 | PART_PROGRAMS, ALL_PARTS = 0xFF;

uint8_t getFirmwarePartBit(const Aif_header& area);
uint8_t getFirmwarePartBit(const ProgramId& program);  // 0: the adapter comes up without one of this type

void beginPart(int board, uint8_t parts);
void endPart(int board, uint8_t parts);
uint8_t refreshHalfWrittenParts(int board);  // also brings the adapter's note up to date
