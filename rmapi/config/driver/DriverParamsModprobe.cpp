// Reads and writes the options that modprobe passes to drivers from version 8. The library writes all options into one
// line after a header, and does not change the lines of other drivers:
//
//     # Dovove frfc options
//     options frfc frfc_log_verbose=0x0 frfc_nodev_tmo=45
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <iterator>

#include "common/Files.h"
#include "common/locks/Semaphores.h"
#include "rmapi/config/driver/DriverParamsFiles.h"
#include "rmapi/config/driver/DriverParamsRecords.h"

static constexpr char OPTIONS_HEADER[] = "# Dovove frfc options";

// ---- Finding the file

// The files that can contain the options, in the order in which they are searched. The backups and the temporary file
// are not in the directory /etc/modprobe.d, because modprobe might read them there.
static constexpr struct {
    const char* path;
    const char* backup;
} FILES[] = {
    {"/etc/modprobe.d/riz-frfc.conf", "/etc/riz-frfc.conf.old"},
    {"/etc/modprobe.conf", "/etc/modprobe.conf.old"},
};
static constexpr char NEW_FILE[] = "/etc/modprobe.conf.new";

// Creates the file riz-frfc.conf with only a comment. If another process has just created the file, keeps its content,
// because it can already contain options.
static bool createModprobeOptionsFile()
{
    constexpr std::string_view CONTENT = "# This file is used to configure frfc parameters and aliases\n";
    constexpr mode_t MODE = 0644;
    const char* path = FILES[0].path;  // riz-frfc.conf
    const Descriptor file(open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, MODE));
    if (!file)
        return errno == EEXIST;
    // open() removes the permissions in the umask from the mode. So set the mode again.
    return fchmod(file.get(), MODE) == 0 && writeAll(file.get(), CONTENT);
}

// Finds the file with the options for modprobe, or creates it. `kind` receives the number of its row in FILES,
// beginning with 1. Returns 0, or 1 if there is no file.
int getDriverParamFileType(uint32_t* kind)
{
    std::error_code ignored;
    const auto* file = std::find_if(std::begin(FILES), std::end(FILES), [&](const auto& each) {
        return std::filesystem::is_regular_file(each.path, ignored);
    });
    if (file == std::end(FILES) && createModprobeOptionsFile())
        file = FILES;
    const bool found = file != std::end(FILES);
    *kind = found ? static_cast<uint32_t>(file - FILES) + 1 : 0;
    return found ? 0 : 1;
}

const char* findOrCreateOptionsFile()
{
    uint32_t kind;
    // In spite of its name, getDriverParamFileType() also creates the file if there is none.
    const bool isFoundOrCreated = getDriverParamFileType(&kind) == 0;
    return isFoundOrCreated ? FILES[kind - 1].path : nullptr;  // the kinds begin with 1
}

// ---- Reading

// Ends the last line of a file, so that lines can be appended. After a backslash, modprobe would ignore the newline.
static void addMissingLineEnd(std::string& line)
{
    while (!line.ends_with('\n') || line.ends_with("\\\n"))
        line += '\n';
}

// Reads the lines of a file in the same way as modprobe: if a line ends with a backslash, joins this line with
// the next one.
static bool readModprobeLines(const char* path, Lines& lines)
{
    Lines fileLines;
    if (!readLines(path, fileLines))
        return false;
    lines.clear();
    for (const std::string& line : fileLines) {
        if (!lines.empty() && lines.back().ends_with("\\\n"))
            lines.back() += line;
        else
            lines.push_back(line);
    }
    if (!lines.empty())
        addMissingLineEnd(lines.back());
    return true;
}

static RM_STATUS readModprobeOptionsFile(Lines& lines)
{
    const char* path = findOrCreateOptionsFile();
    return path && readModprobeLines(path, lines) ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_FILE_OPEN;
}

char* LinuxReadModprobeFile(uint32_t* count, uint32_t* width, RM_STATUS* status)
{
    constexpr size_t SPARE_BYTES = 32;  // so that the caller can make a line longer
    *count = *width = 0;
    Lines lines;
    *status = readModprobeOptionsFile(lines);
    return *status == RM_STATUS_OK ? allocateBlockWithLines(lines, SPARE_BYTES, count, width, status) : nullptr;
}

// Copies the value of each option in a line to the record of this parameter in gDriverParamsBuf1. `count` is the number
// of records in this buffer.
static void copyModprobeOptionsToParamList(const std::string& line, uint32_t count)
{
    for (const std::string& word : splitModprobeLine(line)) {
        if (word[0] == '#')
            return;
        if (const size_t sign = word.find('='); sign != std::string::npos)
            setValueInParamList(word.substr(0, sign), word.c_str() + sign + 1, count);
    }
}

// For drivers from version 8 on ("V2"): lists the parameters with their default values, and then replaces these values
// by the options for modprobe.
RM_STATUS GetDriverParamsGlobalLinuxV2(HBA_NAME port, uint32_t* count)
{
    if (const RM_STATUS status = listChangeableParams(port, PARAM_GLOBAL, count))
        return status;
    // Without a file, the parameters keep their default values.
    Lines lines;
    const char* path = findOrCreateOptionsFile();
    if (path && !readModprobeLines(path, lines) && errno != ENOENT)
        return RM_STATUS_ERROR_PARAM_FILE_OPEN;
    for (const std::string& line : lines)
        copyModprobeOptionsToParamList(line, *count);
    return RM_STATUS_OK;
}

// ---- Writing

// Returns whether a line is the comment that the library writes above the driver's options.
static bool isCommentAboveDriverOptions(const std::string& line)
{
    return IsCommentLine(line.c_str()) && line.find(OPTIONS_HEADER) != std::string::npos;
}

// Returns the new content of the file: `lines`, and `optionsLine` directly after the comment OPTIONS_HEADER. If
// `useExistingHeader` is true, `lines` already contains this comment. Otherwise the function adds the comment at the
// end.
static std::string formatOptionsFile(Lines lines, bool useExistingHeader, const std::string& optionsLine)
{
    const auto header = std::find_if(lines.begin(), lines.end(), isCommentAboveDriverOptions);
    if (useExistingHeader && header != lines.end())
        lines.insert(header + 1, optionsLine);
    else
        lines.insert(lines.end(), {std::string(OPTIONS_HEADER) + '\n', optionsLine});
    return joinLines(lines);
}

// Replaces the file with the options for modprobe, and keeps a copy of the old file. formatOptionsFile() inserts
// `optionsLine` after the comment OPTIONS_HEADER.
RM_STATUS LinuxWriteModprobeFile(const std::vector<std::string>& lines, int useExistingHeader,
                                 const std::string& optionsLine)
{
    // If `optionsLine` is empty, no options follow the header. LinuxCleanupModprobeFile() then removes the header
    // again.
    if (!writeDriverOptionsFile(NEW_FILE, formatOptionsFile(lines, useExistingHeader, optionsLine)) ||
        LinuxCleanupModprobeFile(NEW_FILE) != RM_STATUS_OK)
        return RM_STATUS_ERROR_PARAM_FILE_WRITE;
    uint32_t kind;
    if (getDriverParamFileType(&kind) != 0)
        return RM_STATUS_ERROR_PARAM_FILE_OPEN;
    const auto& file = FILES[kind - 1];  // the kinds begin with 1
    // The old file is copied to the backup, and not renamed. Otherwise the file with the driver's options would be
    // missing for a moment.
    std::string old;
    const bool isWritten =
        readWholeFile(file.path, old) && writeDriverOptionsFile(file.backup, old) && rename(NEW_FILE, file.path) == 0;
    return isWritten ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_FILE_WRITE;
}

// Removes the comment OPTIONS_HEADER from a modprobe file if the file contains no options for the driver.
RM_STATUS LinuxCleanupModprobeFile(const char* path)
{
    Lines lines;
    if (!readModprobeLines(path, lines))
        return RM_STATUS_ERROR_PARAM_FILE_WRITE;
    if (std::any_of(lines.begin(), lines.end(), isDriverOptionsLine))
        return RM_STATUS_OK;
    const size_t removedHeaders = std::erase_if(lines, isCommentAboveDriverOptions);
    if (removedHeaders == 0)
        return RM_STATUS_OK;
    return writeDriverOptionsFile(path, joinLines(lines)) ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_FILE_WRITE;
}

// Removes the driver's options and the comment above them from `lines`. Returns the options in one new line, which
// contains the requested value unless it is the default.
static std::string extractOptionsAndSetParam(Lines& lines, const RequestedParam& param)
{
    const std::string key = "frfc_" + formatParamNameForConfigFile(param.record);
    // "enable_fc4_type" is an exception: it is always stored, even with its default value. The reason is unknown.
    const bool mustBeStored = !param.isDefault() || key.find("enable_fc4_type") != std::string::npos;
    const auto applyRequest = [&](std::string& options) {
        if (mustBeStored)
            updateEntry(options, key.c_str(), param.value);
        else
            removeEntry(options, key.c_str());  // `options` becomes empty if this was the last entry
    };
    // Usually one line contains all options. If there are several lines, the request is applied to the first one, and
    // the options of the other lines are added to it.
    std::string options;
    bool hasOptions = false;
    for (std::string& line : lines) {
        if (isCommentAboveDriverOptions(line))
            line.clear();
        if (!isDriverOptionsLine(line))
            continue;
        if (hasOptions) {
            mergeEntry(options, line, key.c_str());  // skips `key`, because `options` already has the requested value
        } else {
            options = line;
            applyRequest(options);
        }
        hasOptions = true;
        line.clear();
    }
    if (!hasOptions) {
        options = "options frfc";
        applyRequest(options);
    }
    return options.empty() ? options : options + '\n';
}

static RM_STATUS setParamInModprobeOptionsFile(const RequestedParam& param)
{
    const FileLock lock(DRIVER_CONF_LOCK);
    if (!lock)
        return RM_STATUS_ERROR_PARAM_FILE_WRITE;
    Lines lines;
    if (const RM_STATUS status = readModprobeOptionsFile(lines))
        return status;
    // Afterwards, `lines` contains neither the driver's options nor their header.
    const std::string options = extractOptionsAndSetParam(lines, param);
    constexpr bool USE_EXISTING_HEADER = false;
    return LinuxWriteModprobeFile(lines, USE_EXISTING_HEADER, options);
}

// Changes a parameter permanently for all ports, in the options for modprobe. The ramdisk contains a copy of these
// options, and must be built again.
RM_STATUS SdpLinuxPermGlobalV2(HBA_NAME port, const char* request, uint32_t)
{
    RequestedParam param;
    if (const RM_STATUS status = parseRequestAndFindParam(BOARD_OF_PORT, port, request, param))
        return status;
    if (!param.isInRange() && !param.isDefault())  // some parameters have a default value outside their limits
        return RM_STATUS_ERROR_PARAM_RANGE;
    const RM_STATUS status = setParamInModprobeOptionsFile(param);
    if (status == RM_STATUS_OK)
        fork_ramdisk_task();
    return status;
}
