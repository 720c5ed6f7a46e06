// The settings of discovery and of its clients, in DISC_SETTINGS_FILE.
//
// A lock file prevents two threads or processes from changing these settings at the same time. Its directory is known
// only after RM_InitLib(). Before that, the functions change settings without the lock. Reading needs no lock, because
// a change replaces the whole file, or overwrites it in one step. If the lock fails, the error is printed to standard
// output.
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

// Opens a log for appending. The settings with the keys modeKey and pathKey contain the mode and the path of the log.
// `mode` receives the mode. Returns an empty descriptor if the mode is 0 or missing, if the path is missing, or if the
// file cannot be opened.
Descriptor openConfiguredLog(const char* modeKey, const char* pathKey, int32_t& mode);

extern "C" {
// Reads a number: decimal, hexadecimal with 0x, or octal with 0. The value does not change if the key is missing or
// empty.
void getDiscConfigIntValue(int32_t* value, const char* key);
// Reads a text of at most size - 1 characters. The text is empty if the key is missing.
void getDiscConfigStrValue(char* value, uint32_t size, const char* key);
// These functions write a value. They return 0 on success, and another number on failure. If another thread or process
// is changing these settings, they wait up to 5 seconds for its lock file.
int setDiscConfigIntValue(int32_t value, const char* key);
int setDiscConfigStrValue(const char* value, const char* key);
}
