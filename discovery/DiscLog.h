// The log of discovery: one text file per process, placed by DISCO_LOG_PATH and filtered by the bits of DISCO_LOG_MODE
// in the discovery settings. Without either nothing is written. It never carries secrets.
#pragma once

#include <string>

#include "RmAdapterInfo.h"

// What a line is about; it is written when the settings have one of its bits.
enum DiscLogBit : uint32_t {
    DISC_LOG_PORT_ERRORS = 0x1,  // of local ports and of workers
    DISC_LOG_IN_BAND = 0x2,
    DISC_LOG_SLOW = 0x4,
    DISC_LOG_OOB = 0x10,
    DISC_LOG_OOB_ERRORS = 0x20,
    DISC_LOG_OOB_SUMMARY = 0x40,
    DISC_LOG_OOB_HOSTS = 0x80,
    DISC_LOG_PORT_DETAILS = 0x100,
    DISC_LOG_CYCLES = 0x200,  // their start and end, and requests; with DISC_LOG_IN_BAND or DISC_LOG_OOB
    DISC_LOG_ALWAYS = 0xF7,   // start and end of discovery: nearly any setting shows them
};

// Reads the settings and opens the file, which stays open for the life of the process. Later calls do nothing once a
// log is open.
void OpenDiscoLog();

// A line with the time and, unless null, the port. Cut at 511 characters; it needs no line end.
void disco_printf(uint32_t bits, const HBA_NAME* port, const char* format, ...) __attribute__((format(printf, 3, 4)));

// "vpdport#=1, phyport#=0, type=FC, model=...", as lines about a port that was found end.
std::string DescribePort(const HBA_info_v4& info);
