// The settings of discovery and of its clients (DISC_SETTINGS_FILE). Each call has them to itself, among threads and
// processes; before RM_InitLib, which tells where their lock lies, it goes without. A failure is told on standard
// output.
#pragma once

#include <cstdint>

extern "C" {
// Decimal, 0x... or 0...; the value stays as it is when the key is missing or empty.
void getDiscConfigIntValue(int32_t* value, const char* key);
// At most size - 1 characters; an empty text when the key is missing.
void getDiscConfigStrValue(char* value, uint32_t size, const char* key);
// 0 when the value was written.
int setDiscConfigIntValue(int32_t value, const char* key);
int setDiscConfigStrValue(const char* value, const char* key);
}
