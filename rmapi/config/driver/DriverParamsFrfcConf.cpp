// Reads and writes the configuration file of drivers up to version 7. A line sets an option for all ports, or for one
// instance of the driver:
//
//     int frfc_nodev_tmo = 30;
//     int frfc0_nodev_tmo = -1;
//
// Each port has its own instance. The value -1 means that the port uses the value for all ports.
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "common/Files.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/driver/DriverParamsFiles.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

namespace fs = std::filesystem;

// Returns the name of the option that a line sets, which is the last word before the first '='. Returns an empty text
// for comments and other lines.
static std::string parseOptionName(const std::string& line)
{
    const size_t sign = line.find('=');
    if (sign == std::string::npos || IsCommentLine(line.c_str()))
        return {};
    std::string option = line.substr(0, sign);
    option.erase(option.find_last_not_of(" \t") + 1);
    return option.substr(option.find_last_of(" \t") + 1);
}

// Returns the text after the first '='. If the line contains no '=', returns the whole line.
static const char* getValueText(const std::string& line)
{
    return line.c_str() + line.find('=') + 1;
}

// ---- Reading

// Reads FRFC_CONF_FILE, the configuration file of drivers up to version 7. Returns one block with all lines, which the
// caller must free. `width` receives the number of bytes that each line occupies.
char* LinuxReadConfFile(uint32_t* count, uint32_t* width, RM_STATUS* status)
{
    constexpr size_t SPACE_FOR_NULL_CHARACTER = 1;  // each line in the block needs one more byte than in the file
    *count = *width = 0;
    *status = RM_STATUS_ERROR_PARAM_FILE_OPEN;
    Lines lines;
    if (!readLines(FRFC_CONF_FILE, lines))
        return nullptr;
    return allocateBlockWithLines(lines, SPACE_FOR_NULL_CHARACTER, count, width, status);  // also sets *status
}

// For drivers up to version 7 ("V1"): writes the parameters with their default values to gDriverParamsBuf1, and then
// replaces these values by those in FRFC_CONF_FILE.
RM_STATUS GetDriverParamsGlobalLinuxV1(HBA_NAME port, uint32_t* count)
{
    if (const RM_STATUS status = listChangeableParams(port, PARAM_GLOBAL, count))
        return status;
    // Without a file, the parameters keep their default values.
    Lines lines;
    if (!readLines(FRFC_CONF_FILE, lines) && errno != ENOENT)
        return RM_STATUS_ERROR_PARAM_FILE_OPEN;
    for (const std::string& line : lines)
        setValueInParamList(parseOptionName(line), getValueText(line), *count);
    return RM_STATUS_OK;
}

// ---- Writing

// Replaces the file to which the link FRFC_CONF_FILE leads, and keeps a copy. Fails if this path is not a link.
RM_STATUS LinuxWriteConfFile(const std::vector<std::string>& lines)
{
    std::error_code failed;
    const fs::path target = fs::read_symlink(FRFC_CONF_FILE, failed);
    if (failed)
        return RM_STATUS_ERROR_PARAM_FILE_WRITE;
    const std::string file = fs::path(FRFC_CONF_FILE).parent_path() / target;
    std::string old;
    if (!readWholeFile(file.c_str(), old))
        return RM_STATUS_ERROR_PARAM_FILE_OPEN;
    const bool isWritten = writeDriverOptionsFile(file + ".old", old) && replaceFile(file.c_str(), joinLines(lines));
    return isWritten ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_FILE_WRITE;
}

RM_STATUS changeDriverConfigFile(const std::function<bool(const std::string& option, std::string& line)>& change)
{
    const FileLock lock(DRIVER_CONF_LOCK);
    if (!lock)
        return RM_STATUS_ERROR_PARAM_FILE_WRITE;
    Lines lines;
    if (!readLines(FRFC_CONF_FILE, lines))
        return RM_STATUS_ERROR_PARAM_FILE_OPEN;
    // `change` can edit the line. It returns true if the line sets the option that the caller wants to change.
    bool hasLineForOption = false;
    for (std::string& line : lines)
        if (const std::string option = parseOptionName(line); !option.empty())
            hasLineForOption |= change(option, line);
    // The function never adds a line. So without a line for the option, the new value cannot be written.
    return hasLineForOption ? LinuxWriteConfFile(lines) : RM_STATUS_ERROR_PARAM_FILE_WRITE;
}

static bool hasHexValue(const std::string& line)
{
    return line.find("0x") != std::string::npos;
}

// Replaces the value in a line. Afterwards the line is for example "int frfc_nodev_tmo = 45;". A decimal number above
// 0x7FFFFFFF is written as a negative number, for example 0xFFFFFFFF as -1.
static void setValue(std::string& line, uint32_t value, bool useHex)
{
    char text[16];
    snprintf(text, sizeof text, useHex ? "0x%x" : "%d", value);
    line = line.substr(0, line.find('=') + 1) + ' ' + text + ";\n";
}

// Returns whether an option sets the parameter `name` for a single instance of the driver. For example, the option
// "frfc0_nodev_tmo" sets "nodev_tmo" for instance 0.
static bool isOptionForSingleDriverInstance(const std::string& option, const std::string& name)
{
    constexpr std::string_view DRIVER = "frfc";
    const size_t endOfNumber = option.find_first_not_of("0123456789", DRIVER.size());
    return option.starts_with(DRIVER) && endOfNumber > DRIVER.size() && endOfNumber != std::string::npos &&
           option.substr(endOfNumber) == '_' + name;
}

// Changes a parameter for all ports in FRFC_CONF_FILE. The options for single ports become -1, so that these ports use
// the same value.
RM_STATUS SdpLinuxPermGlobalV1(HBA_NAME port, const char* request, uint32_t)
{
    constexpr auto SAME_AS_ALL_PORTS = static_cast<uint32_t>(-1);
    constexpr bool AS_DECIMAL = false;
    // BOARD_OF_PORT means that the limits of the parameter are read from the board of `port`.
    RequestedParam param;
    if (const RM_STATUS status = parseRequestAndFindParam(BOARD_OF_PORT, port, request, param))
        return status;
    if (!param.isInRange())
        return RM_STATUS_ERROR_PARAM_RANGE;
    const std::string name = formatParamNameForConfigFile(param.record);
    return changeDriverConfigFile([&](const std::string& option, std::string& line) {
        const bool isForAll = option == "frfc_" + name;
        if (isForAll)
            setValue(line, param.value, hasHexValue(line));
        else if (isOptionForSingleDriverInstance(option, name))
            setValue(line, SAME_AS_ALL_PORTS, AS_DECIMAL);
        return isForAll;  // changeDriverConfigFile() fails if the file has no line for all ports
    });
}

// Makes a permanent change for SetDriverParam() ("Sdp"): changes a parameter for one port in FRFC_CONF_FILE. Each port
// has its own instance of the driver, and its options contain the number of this instance.
RM_STATUS SdpLinuxPermSpecific(HBA_NAME port, const char* request, uint32_t)
{
    RequestedParam param;
    if (const RM_STATUS status = parseRequestAndFindParam(BOARD_OF_PORT, port, request, param))
        return status;
    if (!param.isInRange())
        return RM_STATUS_ERROR_PARAM_RANGE;
    int board;
    if (const RM_STATUS status = findBoardOfPort(port, board))
        return status;
    const std::string name = formatParamNameForConfigFile(param.record);
    const std::string instanceOption = "frfc" + std::to_string(adapters[board].driverInstance) + '_' + name;
    // The new value is hexadecimal if the value for all ports is hexadecimal. The line for all ports comes earlier in
    // the file, so it sets `useHex` in time.
    bool useHex = false;
    return changeDriverConfigFile([&](const std::string& option, std::string& line) {
        if (option == "frfc_" + name)
            useHex = hasHexValue(line);
        else if (option == instanceOption)
            setValue(line, param.value, useHex);
        return option == instanceOption;  // changeDriverConfigFile() fails if the file has no such line
    });
}
