// Reads and writes the configuration files of drivers for Solaris:
//
//     nodev-tmo=30;
//     trvxs0-nodev-tmo=60;
//
// The first line is a global entry, for all ports. The second line is only for instance 0 of the driver "trvxs". Each
// port has its own instance.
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
// Parses one line of a configuration file. Returns no value if the line does not set a parameter, for example if it is
// a comment.
std::optional<SolarisEntry> parseSolarisConfigEntry(const std::string& line, const std::string& driverName);

struct SolarisFile {
    uint32_t driverType;
    std::string name;  // the name of the driver; for its legacy file (see SolarisParams.h), "_legacy" follows the name
    Lines lines = {};  // the lines of the file; write() omits lines that are empty
    Lines appended = {};  // new lines; write() inserts each of them next to the entries for the same parameter

    const char* path() const;
    // Reads the file into `lines`, or creates an empty file. For an unknown reason, the file of the driver type
    // SOLARIS_FRFC is not created. Returns RM_STATUS_ERROR_PARAM_FILE_OPEN if there is no file.
    RM_STATUS read();
    // Replaces the file, and keeps a copy of the old file with the ending ".old". The caller must hold
    // DRIVER_CONF_LOCK. Returns RM_STATUS_OK, or RM_STATUS_ERROR_PARAM_FILE_WRITE if the file could not be replaced.
    RM_STATUS write() const;
};

// An older interface for the same files. One array contains all lines, each in a *slot* of `width` bytes. After the
// `count` lines of the file follow `extraSlots` empty slots for new lines. `marks` contains a SolarisMark for each
// slot.
//
// SolarisReadConfFile() allocates both arrays, and SolarisWriteConfFile() frees them.
enum SolarisMark : uint8_t {
    SLOT_FREE = 0,  // the slot contains no line
    SLOT_TO_WRITE = 1,
    SLOT_DROPPED = 2,  // the line must be removed from the file
    SLOT_WRITTEN = 3,  // reserved: this library neither sets nor checks this mark
};
RM_STATUS SolarisReadConfFile(uint32_t* count, uint32_t* width, char** lines, uint8_t** marks, uint32_t extraSlots,
                              uint32_t driverType, const char* name);
RM_STATUS SolarisWriteConfFile(uint32_t count, uint32_t extraSlots, uint32_t width, char* lines, uint8_t* marks,
                               uint32_t driverType, const char* name);
