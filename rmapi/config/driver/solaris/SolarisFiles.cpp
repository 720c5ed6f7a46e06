#include "rmapi/config/driver/solaris/SolarisFiles.h"

#include <fcntl.h>
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <sstream>

#include "common/Files.h"
#include "rmapi/config/driver/DriverParamsFiles.h"
#include "rmapi/config/driver/DriverParamsRecords.h"
#include "rmapi/config/driver/solaris/SolarisParams.h"

// Parses a line such as "nodev-tmo=30;", or "trvxs0-nodev-tmo=60;" for instance 0 of the driver "trvxs".
std::optional<SolarisEntry> parseSolarisConfigEntry(const std::string& line, const std::string& driverName)
{
    // A line with ":frfc" binds a port to a target, and sets no parameter.
    const size_t sign = line.find('=');
    if (sign == std::string::npos || IsCommentLine(line.c_str()) || line.find(":frfc") != std::string::npos)
        return std::nullopt;
    std::string key = line.substr(0, sign);
    key.erase(key.find_last_not_of(" \t") + 1);
    key.erase(0, key.find_first_not_of(" \t"));
    const auto value = parseParamNumber(line.c_str() + sign + 1);

    // A key for a single instance begins with the name of the driver, the number of the instance, and a hyphen.
    const size_t endOfInstance = key.find_first_not_of("0123456789", driverName.size());
    if (key.starts_with(driverName) && endOfInstance > driverName.size() && endOfInstance != std::string::npos &&
        key[endOfInstance] == '-')
        return SolarisEntry{key.substr(0, endOfInstance), key.substr(endOfInstance + 1), value};
    return SolarisEntry{"", key, value};
}

const char* SolarisFile::path() const
{
    // A driver can have a primary and a legacy file. In `name`, the ending "_legacy" stands for the legacy file.
    if (driverType == SOLARIS_FRFC)
        return "/kernel/drv/frfc.conf";
    if (name == "tvxfc_legacy")
        return "/kernel/drv/tvxfc.conf";
    if (name == "trvxs_legacy")
        return "/kernel/drv/trvxs.conf";
    return name == "tvxfc" ? "/etc/driver/drv/tvxfc.conf" : "/etc/driver/drv/trvxs.conf";
}

// Reads the lines of the file, or creates an empty file. For an unknown reason, the file of the driver type
// SOLARIS_FRFC is not created.
RM_STATUS SolarisFile::read()
{
    constexpr mode_t MODE = 0644;
    if (readLines(path(), lines))
        return RM_STATUS_OK;
    const bool isCreated = errno == ENOENT && driverType != SOLARIS_FRFC &&
                           Descriptor(open(path(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, MODE));
    return isCreated && readLines(path(), lines) ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_FILE_OPEN;
}

// ---- Writing

// Moves the entries for a parameter from `newLines` to the two other lists: global entries, and entries for a single
// instance of the driver.
static void moveParamToGlobalAndInstanceLists(const std::string& param, const std::string& driverName, Lines& newLines,
                                              Lines& globalEntries, Lines& instanceEntries)
{
    Lines otherLines;
    for (const std::string& line : newLines) {
        const auto entry = parseSolarisConfigEntry(line, driverName);
        if (!entry || strcasecmp(entry->name.c_str(), param.c_str()) != 0)
            otherLines.push_back(line);
        else if (entry->instance.empty())
            globalEntries.push_back(line);
        else
            instanceEntries.push_back(line);
    }
    newLines = otherLines;
}

// Inserts each new line at the first old entry for the same parameter. A new global entry replaces an old global entry.
// For example, "a=1", "b=2" and the new lines "a=3", "trvxs0-a=4" become "a=3", "trvxs0-a=4", "b=2".
static Lines mergeNewEntriesIntoOldLines(const SolarisFile& file)
{
    Lines result, newLines = file.appended;
    for (const std::string& line : file.lines) {
        const auto entry = parseSolarisConfigEntry(line, file.name);
        Lines newGlobalEntries, newInstanceEntries;
        if (entry)
            moveParamToGlobalAndInstanceLists(entry->name, file.name, newLines, newGlobalEntries, newInstanceEntries);
        result.insert(result.end(), newGlobalEntries.begin(), newGlobalEntries.end());
        const bool isReplacedGlobalEntry = !newGlobalEntries.empty() && entry->instance.empty();
        if (!isReplacedGlobalEntry)
            result.push_back(line);
        result.insert(result.end(), newInstanceEntries.begin(), newInstanceEntries.end());
    }
    result.insert(result.end(), newLines.begin(), newLines.end());  // entries for parameters that are new in the file

    std::erase(result, "");  // callers make a line empty to remove it
    for (size_t i = 0; i + 1 < result.size(); ++i)
        if (!result[i].ends_with('\n'))  // this was the last line of the file, before other lines were appended
            result[i] += '\n';
    return result;
}

// Replaces the file, and keeps a copy of the old file. Solaris uses these files. On Linux, only tests write them.
RM_STATUS SolarisFile::write() const
{
    const std::string backup = path() + std::string(".old");
    std::string oldContent;
    const bool isWritten = readWholeFile(path(), oldContent) && writeDriverOptionsFile(backup, oldContent) &&
                           replaceFile(path(), joinLines(mergeNewEntriesIntoOldLines(*this)));
    return isWritten ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_FILE_WRITE;
}

// ---- Interface with slots

// Returns null if there is not enough memory.
static uint8_t* allocateMarks(size_t slotCount)
{
    constexpr size_t UNUSED_BYTE = 1;  // without it, calloc() may return null for an empty file
    return static_cast<uint8_t*>(calloc(slotCount + UNUSED_BYTE, 1));
}

// Reads the lines of a configuration file. Each line has a slot of `width` bytes, and a mark that says whether the line
// must be written (see SolarisFiles.h). The extra slots after the last line are free for new lines.
RM_STATUS SolarisReadConfFile(uint32_t* count, uint32_t* width, char** lines, uint8_t** marks, uint32_t extraSlots,
                              uint32_t driverType, const char* name)
{
    *count = *width = 0;
    *lines = nullptr;
    *marks = nullptr;
    SolarisFile file{driverType, name};
    if (const RM_STATUS failed = file.read())
        return failed;
    const size_t lineCount = file.lines.size();
    file.lines.resize(lineCount + extraSlots);
    constexpr size_t SPACE_FOR_NULL_CHARACTER = 1;  // each line in the block needs one more byte than in the file
    uint32_t slotCount = 0;
    RM_STATUS unusedStatus;  // if there is no memory, `block` is null
    char* block = allocateBlockWithLines(file.lines, SPACE_FOR_NULL_CHARACTER, &slotCount, width, &unusedStatus);
    *marks = block ? allocateMarks(slotCount) : nullptr;
    if (!*marks) {
        free(block);
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    std::fill_n(*marks, lineCount, SLOT_TO_WRITE);
    *lines = block;
    *count = uint32_t(lineCount);
    return RM_STATUS_OK;
}

// Writes the lines to the configuration file. `marks` says for each line whether it is written (see SolarisMark). Frees
// `lines` and `marks`.
RM_STATUS SolarisWriteConfFile(uint32_t count, uint32_t extraSlots, uint32_t width, char* lines, uint8_t* marks,
                               uint32_t driverType, const char* name)
{
    const bool hasArrays = lines && marks;
    SolarisFile file{driverType, name};
    for (size_t slot = 0; hasArrays && slot < size_t{count} + extraSlots; ++slot) {
        const char* line = lines + slot * width;
        // The lines of the old file are written unless the caller has dropped them. The extra slots are free unless the
        // caller has filled them with new lines.
        const bool isOldLine = slot < count;
        const bool mustWrite = isOldLine ? marks[slot] != SLOT_DROPPED : marks[slot] == SLOT_TO_WRITE;
        Lines& destination = isOldLine ? file.lines : file.appended;
        if (mustWrite)
            destination.emplace_back(line, strnlen(line, width));
    }
    free(lines);
    free(marks);
    return hasArrays ? file.write() : RM_STATUS_ERROR_NULL_BUFFER;
}

// ---- Target mode

// Reads the configuration file of a driver for Solaris. On Linux, only tests call this function.
int isTargetModeParamEnabled(const char* driverName)
{
    // Only the drivers "tvxfc" and "trvxs" have a target mode. A null pointer and all other names stand for "trvxs".
    const bool isTvxfc = driverName && strcmp(driverName, "tvxfc") == 0;
    const SolarisFile file{SOLARIS_TARGET, isTvxfc ? "tvxfc" : "trvxs"};
    Lines lines;
    readLines(file.path(), lines);
    for (const std::string& line : lines) {
        // A line can contain several entries, and a comment at its end.
        std::istringstream entries(line.substr(0, line.find('#')));
        for (std::string text; std::getline(entries, text, ';');)
            if (const auto entry = parseSolarisConfigEntry(text, file.name);
                entry && entry->name == "target-mode" && entry->value.value_or(0) != 0)
                return 1;
    }
    return 0;
}
