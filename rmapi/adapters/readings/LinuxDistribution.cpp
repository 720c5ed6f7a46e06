// Reads the name of the Linux distribution from /etc/os-release. Old distributions have another file instead.
#include "rmapi/adapters/readings/LinuxDistribution.h"

#include <sys/utsname.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <optional>
#include <sstream>
#include <string>

#include "common/Files.h"

// Returns the contents of the file. Returns an empty text if the file cannot be read, and nothing if it does not exist.
static std::optional<std::string> readFileIfItExists(const char* path)
{
    std::string text;
    if (!readWholeFile(path, text)) {
        if (errno == ENOENT)
            return std::nullopt;
        text.clear();
    }
    return text;
}

static std::string removeQuotes(const std::string& value)
{
    const bool isQuoted = value.size() >= 2 && (value[0] == '"' || value[0] == '\'') && value.back() == value[0];
    return isQuoted ? value.substr(1, value.size() - 2) : value;
}

// Returns the name and the version from os-release, each followed by a blank.
static std::string describeOsRelease(const std::string& release)
{
    std::string text;
    std::istringstream lines(release);
    for (std::string line; std::getline(lines, line);) {
        for (const std::string key : {"NAME=", "VERSION_ID="}) {
            const std::string value = line.starts_with(key) ? removeQuotes(line.substr(key.size())) : "";
            if (!value.empty())
                text += value + ' ';
        }
    }
    return text;
}

// Splits the text at the separator, and returns the part with this number. The first part has the number 1. Returns an
// empty text if there are fewer parts.
static std::string getNthPart(const std::string& text, char separator, int number)
{
    std::istringstream parts(text);
    std::string part;
    for (int i = 0; i < number; ++i)
        if (!std::getline(parts, part, separator))
            return "";
    return part;
}

// Returns "RH6.5" for "Red Hat Enterprise Linux Server release 6.5 (Santiago)".
static std::string describeRedHatRelease(const std::string& release)
{
    constexpr int VERSION_WORD = 7;
    if (release.find("XenServer") != std::string::npos)
        return "XenSrv";
    const std::string firstLine = getNthPart(release, '\n', 1);
    const std::string version = getNthPart(firstLine, ' ', VERSION_WORD);
    return "RH" + getNthPart(version, '.', 1) + "." + getNthPart(version, '.', 2);
}

// Returns the value from the line that contains the key, for example "3" from "PATCHLEVEL = 3".
static std::string findSuseValue(const std::string& release, const char* key)
{
    constexpr int VALUE_WORD = 3;
    std::istringstream lines(release);
    for (std::string line; std::getline(lines, line);)
        if (line.find(key) != std::string::npos)
            return getNthPart(line, ' ', VALUE_WORD);
    return "";
}

static std::string describeSuseRelease(const std::string& release)
{
    return "SL" + findSuseValue(release, "VERSION") + "." + findSuseValue(release, "PATCHLEVEL");
}

int GetLinuxDistribution(char* text, uint32_t size)
{
    constexpr int SUCCESS = 0, FAILURE = 1;
    static constexpr struct {
        const char* path;
        std::string (*describe)(const std::string& release);
        // The descriptions from the two older files are short, such as "RH6.5". A longer text is not copied, but the
        // function still returns SUCCESS.
        size_t maxLength;
    } RELEASES[] = {
        {"/etc/os-release", describeOsRelease, std::string::npos},
        {"/etc/redhat-release", describeRedHatRelease, 9},
        {"/etc/SuSE-release", describeSuseRelease, 9},
    };
    for (const auto& file : RELEASES) {
        const std::optional<std::string> release = readFileIfItExists(file.path);
        if (!release)
            continue;
        const std::string description = release->empty() ? "" : file.describe(*release);
        if (description.size() <= file.maxLength)
            snprintf(text, size, "%s", description.c_str());
        return release->empty() ? FAILURE : SUCCESS;  // `release` is empty if the file is empty or unreadable
    }
    snprintf(text, size, "%s", "");
    return FAILURE;
}

// Describes the operating system: its name, the distribution, the type of the machine, and the release of the kernel.
uint32_t CRM_GetOsVersionStr(char* text, uint32_t size)
{
    constexpr uint32_t OS_TYPE_LINUX = 0x40000;
    constexpr size_t MAX_LENGTH =
        63;  // the longest text that this function returns, whatever the size of the buffer is
    std::string os = "Linux";
    // Appends a blank and the part. Returns false if the text would become too long.
    const auto append = [&](const char* part) {
        if (os.size() + 1 + strlen(part) > MAX_LENGTH)
            return false;
        os.append(" ").append(part);
        return true;
    };
    if (utsname kernel; uname(&kernel) == 0) {
        os = kernel.sysname;
        char distribution[256] = "";
        if (GetLinuxDistribution(distribution, sizeof distribution) == 0)
            append(distribution);
        // If there is no space for the type of the machine, the release of the kernel is not appended either, even if
        // it is short enough.
        if (append(kernel.machine))
            append(kernel.release);
    }
    if (size > 0) {
        memset(text, 0, size);
        os.copy(text, size - 1);
    }
    return OS_TYPE_LINUX;
}
