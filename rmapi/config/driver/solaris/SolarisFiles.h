// The configuration files of the Solaris drivers. Their entries are lines like
//
//     nodev-tmo=30;
//     trvxs0-nodev-tmo=60;
//
// The first is for all instances of the driver, the second for its instance 0.
#pragma once

#include <optional>
#include <string>

#include "RmParams.h"
#include "RmTypes.h"
#include "common/Lines.h"

struct SolarisEntry {
    std::string instance;  // "trvxs0"; empty for a global entry
    std::string name;
    std::optional<uint32_t> value;
};
// None for comments, bindings and other lines.
std::optional<SolarisEntry> parseSolarisEntry(const std::string& line, const std::string& driverName);

struct SolarisFile {
    uint32_t driverType;
    std::string name;     // the driver's; with "_legacy" behind it for the file in the old place
    Lines lines = {};     // one that is to go is made empty
    Lines appended = {};  // each gets its place beside the entries of its parameter

    const char* path() const;
    RM_STATUS read();  // 160. A file that is not there is made, but for SOLARIS_FRFC.
    // 159, and the file is as it was. Else that stays beside it as ".old". The caller holds DRIVER_CONF_LOCK.
    RM_STATUS write() const;
};

// The same with the lines in slots of width bytes, extraSlots empty ones for appended lines behind them, and a mark for
// each slot. The writer frees both arrays. 193 without memory, 186 without lines.
enum SolarisMark : uint8_t { SLOT_FREE = 0, SLOT_TO_WRITE = 1, SLOT_DROPPED = 2, SLOT_WRITTEN = 3 };
RM_STATUS SolarisReadConfFile(uint32_t* count, uint32_t* width, char** lines, uint8_t** marks, uint32_t extraSlots,
                              uint32_t driverType, const char* name);
RM_STATUS SolarisWriteConfFile(uint32_t count, uint32_t extraSlots, uint32_t width, char* lines, uint8_t* marks,
                               uint32_t driverType, const char* name);
