// The log of discovery. The setting DISCO_LOG_PATH contains its path, and DISCO_LOG_MODE the sum of the DiscLogBit
// values to log. Without these settings, nothing is logged. Never log passwords or keys.
#pragma once

#include <string>

#include "RmAdapterInfo.h"

// The subjects of log lines. A line can have several subjects. It is written if DISCO_LOG_MODE contains at least one of
// them.
enum DiscLogBit : uint32_t {
    DISC_LOG_PORT_ERRORS = 0x1,  // errors of local ports and of worker threads
    DISC_LOG_IN_BAND = 0x2,
    DISC_LOG_SLOW = 0x4,
    DISC_LOG_OOB = 0x10,
    DISC_LOG_OOB_ERRORS = 0x20,
    DISC_LOG_OOB_SUMMARY = 0x40,
    DISC_LOG_OOB_HOSTS = 0x80,
    DISC_LOG_PORT_DETAILS = 0x100,
    // The start, the end and the requests of cycles. Each of these lines also has the subject DISC_LOG_IN_BAND or
    // DISC_LOG_OOB, so it is also written if DISCO_LOG_MODE contains only that bit.
    DISC_LOG_CYCLES = 0x200,
    // The start and the end of discovery. These lines are written if DISCO_LOG_MODE contains any of the bits above,
    // except for DISC_LOG_PORT_DETAILS and DISC_LOG_CYCLES.
    DISC_LOG_ALWAYS = 0xF7,
};

// Reads the settings and opens the log file. The file stays open until the process ends. If a log is already open, the
// function does nothing.
void OpenDiscoLog();

// Writes a line with the time and, if `port` is not null, the name of the port. `bits` are DiscLogBit flags. Lines are
// cut at 511 characters, and need no newline at the end.
void disco_printf(uint32_t bits, const HBA_NAME* port, const char* format, ...) __attribute__((format(printf, 3, 4)));

// Returns a description of a port for the log, such as "vpdport#=1, phyport#=0, type=FC, model=...".
std::string DescribePort(const HBA_info_v4& info);
