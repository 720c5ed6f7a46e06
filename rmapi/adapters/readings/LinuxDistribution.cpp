// The distribution of this host. Older ones have a file of their own in place of os-release.
#include "rmapi/adapters/readings/LinuxDistribution.h"

#include <sys/utsname.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <optional>
#include <sstream>
#include <string>

#include "common/Files.h"

// The file's text, empty when it cannot be read; nothing when there is no such file.
static std::optional<std::string> readRelease(const char* path)
{
    std::string text;
    if (!readWholeFile(path, text)) {
        if (errno == ENOENT)
            return std::nullopt;
        text.clear();
    }
    return text;
}

static std::string withoutQuotes(const std::string& value)
{
    const bool isQuoted = value.size() >= 2 && (value[0] == '"' || value[0] == '\'') && value.back() == value[0];
    return isQuoted ? value.substr(1, value.size() - 2) : value;
}

// Name and version, a blank behind each.
static std::string fromOsRelease(const std::string& release)
{
    std::string text;
    std::istringstream lines(release);
    for (std::string line; std::getline(lines, line);) {
        for (const std::string key : {"NAME=", "VERSION_ID="}) {
            const std::string value = line.starts_with(key) ? withoutQuotes(line.substr(key.size())) : "";
            if (!value.empty())
                text += value + ' ';
        }
    }
    return text;
}

// Counted from 1; empty when there are fewer.
static std::string part(const std::string& text, char separator, int number)
{
    std::istringstream parts(text);
    std::string found;
    while (number-- > 0)
        if (!std::getline(parts, found, separator))
            return "";
    return found;
}

// "Red Hat Enterprise Linux Server release 6.5 (Santiago)"
static std::string fromRedHat(const std::string& release)
{
    constexpr int VERSION = 7;
    if (release.find("XenServer") != std::string::npos)
        return "XenSrv";
    const std::string version = part(part(release, '\n', 1), ' ', VERSION);
    return "RH" + part(version, '.', 1) + "." + part(version, '.', 2);
}

// The third word of the line with the key: "PATCHLEVEL = 3".
static std::string suseValue(const std::string& release, const char* key)
{
    constexpr int VALUE = 3;
    std::istringstream lines(release);
    for (std::string line; std::getline(lines, line);)
        if (line.find(key) != std::string::npos)
            return part(line, ' ', VALUE);
    return "";
}

static std::string fromSuse(const std::string& release)
{
    return "SL" + suseValue(release, "VERSION") + "." + suseValue(release, "PATCHLEVEL");
}

int GetLinuxDistribution(char* text, uint32_t size)
{
    static constexpr struct {
        const char* path;
        std::string (*describe)(const std::string& release);
        size_t longest;
    } RELEASES[] = {
        {"/etc/os-release", fromOsRelease, std::string::npos},
        {"/etc/redhat-release", fromRedHat, 9},
        {"/etc/SuSE-release", fromSuse, 9},
    };
    for (const auto& file : RELEASES) {
        const std::optional<std::string> release = readRelease(file.path);
        if (!release)
            continue;
        const std::string found = release->empty() ? "" : file.describe(*release);
        if (found.size() <= file.longest)
            snprintf(text, size, "%s", found.c_str());
        return release->empty();
    }
    snprintf(text, size, "%s", "");
    return 1;
}

uint32_t CRM_GetOsVersionStr(char* text, uint32_t size)
{
    constexpr uint32_t TEXT_IS_THERE = 0x40000;
    constexpr size_t LONGEST = 63;
    std::string os = "Linux";
    const auto add = [&](const char* part) {
        if (os.size() + 1 + strlen(part) > LONGEST)
            return false;
        os.append(" ").append(part);
        return true;
    };
    if (utsname kernel; uname(&kernel) == 0) {
        os = kernel.sysname;
        char distribution[256] = "";
        if (GetLinuxDistribution(distribution, sizeof distribution) == 0)
            add(distribution);
        add(kernel.machine) && add(kernel.release);
    }
    if (size > 0) {
        memset(text, 0, size);
        os.copy(text, size - 1);
    }
    return TEXT_IS_THERE;
}
