// Reads and writes the configuration files of drivers for Solaris. A line of such a file sets a parameter:
//
//     nodev-tmo=30;
//     trvxs0-nodev-tmo=60;
//
// The first line is a global entry, for all instances of the driver. The second line is only for instance 0 of the
// driver "trvxs". The driver has one instance for each port.
#pragma once

#include <optional>
#include <string>

#include "RmParams.h"
#include "RmTypes.h"
#include "common/Lines.h"

struct SolarisEntry {
    std::string instance;  // for example "trvxs0", or empty for a global entry
    std::string name;
    std::optional<uint32_t> value;
};
// Returns no value for a line that does not set a parameter, for example a comment.
std::optional<SolarisEntry> parseSolarisEntry(const std::string& line, const std::string& driverName);

struct SolarisFile {
    uint32_t driverType;
    std::string name;     // the name of the driver, followed by "_legacy" for the legacy file (see SolarisParams.h)
    Lines lines = {};     // to remove a line, make it empty
    Lines appended = {};  // new lines; write() puts each one next to the entries of the same parameter

    const char* path() const;
    // Reads `lines`. If the file does not exist, creates it, except for the driver type SOLARIS_FRFC. Returns
    // RM_STATUS_ERROR_PARAM_FILE_OPEN if it fails.
    RM_STATUS read();
    // Replaces the file, and keeps a copy of the old file with the ending ".old". The caller holds DRIVER_CONF_LOCK.
    // Returns RM_STATUS_ERROR_PARAM_FILE_WRITE if it fails. Then the file has not changed.
    RM_STATUS write() const;
};

// Read and write such a file by another interface. Each line occupies a *slot* of `width` bytes. After the `count`
// lines of the file there are `extraSlots` empty slots for new lines. `marks` contains a SolarisMark for each slot.
//
// SolarisWriteConfFile() frees both arrays. They return RM_STATUS_ERROR_BUFFER_ALLOC if there is no memory,
// RM_STATUS_ERROR_NULL_BUFFER if an array is missing, or a failure of SolarisFile.
enum SolarisMark : uint8_t { SLOT_FREE = 0, SLOT_TO_WRITE = 1, SLOT_DROPPED = 2, SLOT_WRITTEN = 3 };
RM_STATUS SolarisReadConfFile(uint32_t* count, uint32_t* width, char** lines, uint8_t** marks, uint32_t extraSlots,
                              uint32_t driverType, const char* name);
RM_STATUS SolarisWriteConfFile(uint32_t count, uint32_t extraSlots, uint32_t width, char* lines, uint8_t* marks,
                               uint32_t driverType, const char* name);
