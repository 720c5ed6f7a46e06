// The settings of discovery and of its clients, in DISC_SETTINGS_FILE.
//
// A lock file prevents simultaneous changes. Its directory is not known before RM_InitLib(), so there is no lock then.
// Reading needs no lock, because a change replaces the content at once.
#pragma once

#include <cstdint>

#include "common/Files.h"

// ---- The TCP port of the agents

constexpr char AGENT_PORT_KEY[] = "TcpSocketPortNumber";

constexpr bool isValidAgentPort(long number)
{
    return number >= 1024 && number <= UINT16_MAX;
}

// ---- The time between two discovery cycles
//
// In-band cycles read the ports of this host. Out-of-band cycles (OOB) read the ports of remote hosts.

struct IntervalSetting {
    const char* key;
    int32_t defaultSeconds;
};
constexpr IntervalSetting IN_BAND_INTERVAL = {"DISC_INTERVAL", 45};
constexpr IntervalSetting OOB_INTERVAL = {"OOB_DISC_INTERVAL", 90};
constexpr uint32_t MIN_INTERVAL = 5;  // in seconds

// Returns whether discovery accepts this interval. 0 means that discovery runs only on request.
constexpr bool isAllowedInterval(uint32_t seconds)
{
    return seconds == 0 || seconds >= MIN_INTERVAL;
}

// ---- Reading and writing

// Opens the log whose mode and path are stored in these settings. Returns an empty descriptor if the mode is 0 or
// missing, or if the file cannot be opened.
Descriptor openConfiguredLog(const char* modeKey, const char* pathKey, int32_t& mode);

extern "C" {
// Reads a number: decimal, hexadecimal with 0x, or octal with 0. The value does not change if the key is missing or
// empty.
void getDiscConfigIntValue(int32_t* value, const char* key);
// Reads a text of at most size - 1 characters. The text is empty if the key is missing.
void getDiscConfigStrValue(char* value, uint32_t size, const char* key);
// These functions return 0 on success. If another thread or process is changing these settings, they wait up to 5
// seconds.
int setDiscConfigIntValue(int32_t value, const char* key);
int setDiscConfigStrValue(const char* value, const char* key);
}
