// The settings of discovery and of its clients (DISC_SETTINGS_FILE). A change has them to itself, among threads and
// processes; before RM_InitLib, which tells where their lock lies, it goes without. A failure is told on standard
// output. Reading takes no lock, as the file is always replaced whole or written over in one piece.
#pragma once

#include <cstdint>

#include "common/Files.h"

// ---- The TCP port of agents

constexpr char AGENT_PORT_KEY[] = "TcpSocketPortNumber";

constexpr bool isValidAgentPort(long number)
{
    return number >= 1024 && number <= UINT16_MAX;
}

// ---- Seconds between cycles

struct IntervalSetting {
    const char* key;
    int32_t defaultSeconds;  // when the setting is missing
};
constexpr IntervalSetting IN_BAND_INTERVAL = {"DISC_INTERVAL", 45};
constexpr IntervalSetting OOB_INTERVAL = {"OOB_DISC_INTERVAL", 90};
constexpr uint32_t MIN_INTERVAL = 5;

// 0: only on request.
constexpr bool isAllowedInterval(uint32_t seconds)
{
    return seconds == 0 || seconds >= MIN_INTERVAL;
}

// ---- Reading and writing

// The log that two settings switch on and place, open for appending, with its mode. None when either is missing.
Descriptor openConfiguredLog(const char* modeKey, const char* pathKey, int32_t& mode);

extern "C" {
// Decimal, 0x... or 0...; the value stays as it is when the key is missing or empty.
void getDiscConfigIntValue(int32_t* value, const char* key);
// At most size - 1 characters; an empty text when the key is missing.
void getDiscConfigStrValue(char* value, uint32_t size, const char* key);
// 0 when the value was written. They wait 5 s for whoever holds the lock.
int setDiscConfigIntValue(int32_t value, const char* key);
int setDiscConfigStrValue(const char* value, const char* key);
}
