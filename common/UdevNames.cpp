#include "common/UdevNames.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "common/FilesLinks.h"
#include "common/ProcessWide.h"
#include "common/Settings.h"

namespace {
struct UdevTable {
    std::mutex mutex;                          // not held while a script runs, since forks wait for it
    std::map<std::string, std::string> names;  // from a device's name to the one that udev gives it
    unsigned loader = 0;                       // the last process that has loaded all of them
};
}  // namespace

static UdevTable& gTable = *new UdevTable;  // for threads after main

static void unlockTable()
{
    gTable.mutex.unlock();
}

// A child keeps the names: it may have given up the right to run the script.
static const int gForkGuard = pthread_atfork([] { gTable.mutex.lock(); }, unlockTable, unlockTable);

// Members of the management groups may write where the file lies, so nothing that is there already is used. Other
// processes may make theirs meanwhile, and go on with those.
static Descriptor makeAnew(const std::string& path)
{
    constexpr int ATTEMPTS = 1000;
    const ResolvedPath place = resolvePath(path, false);
    for (int attempt = 0; place.directory && attempt < ATTEMPTS; ++attempt) {
        const int directory = place.directory.get();
        const char* name = place.name.c_str();
        Descriptor made(openat(directory, name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
        if (made || errno != EEXIST || (unlinkat(directory, name, 0) != 0 && errno != ENOENT))
            return made;
    }
    return Descriptor();
}

// What a script of the install directory prints; it is kept in the file too. Nothing when the script or the file fails.
static std::optional<std::string> outputOf(std::vector<std::string> script, const std::string& resultFile)
{
    script[0].insert(0, DIREZE_INSTALL_DIR);
    const Descriptor result = makeAnew(resultFile);
    std::string output;
    if (!result || runTrustedScript(script, result.get()) < 0 || !readWholeFile(result.get(), output))
        return std::nullopt;
    return output;
}

// The n-th word of a text with n blanks; several blanks between two words make no empty one.
static std::string_view wordByBlanks(std::string_view text)
{
    std::string_view word;
    for (auto blanks = std::count(text.begin(), text.end(), ' '); blanks > 0; --blanks) {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        word = text.substr(0, text.find(' '));
        text.remove_prefix(word.size());
    }
    return word;
}

// The part of a line, line end included, that holds "key:value".
static std::string_view entryOf(std::string_view line)
{
    if (line[0] == '3')
        return line.substr(1);
    return line[0] == '0' ? wordByBlanks(line) : line;
}

// False when the rest of the list cannot be trusted either.
static bool addEntry(std::string_view entry, std::map<std::string, std::string>& names)
{
    const size_t colon = entry.find(':');
    if (colon == std::string_view::npos || !entry.ends_with('\n'))
        return false;
    entry.remove_suffix(1);
    names.emplace(entry.substr(0, colon), entry.substr(colon + 1));
    return true;
}

static RM_STATUS readNames(std::string_view lines, std::map<std::string, std::string>& names)
{
    RM_STATUS status = RM_STATUS_OK;
    for (size_t end; (end = lines.find('\n')) != std::string_view::npos; lines.remove_prefix(end + 1)) {
        const std::string_view line = lines.substr(0, end + 1);
        if (line.size() < 2 || line.size() > 255)
            status = RM_STATUS_ERROR;
        else if (!addEntry(entryOf(line), names))
            return RM_STATUS_ERROR;
    }
    return status;
}

RM_STATUS establish_udev_hash_table(void)
{
    const auto output = outputOf({"get_udev_name.pl"}, std::string(DIREZE_INSTALL_DIR) + "udev.txt");
    if (!output)
        return RM_STATUS_ERROR_FILE_NOT_FOUND;

    std::map<std::string, std::string> names;
    const RM_STATUS status = readNames(*output, names);
    const std::lock_guard lock(gTable.mutex);
    if (status == RM_STATUS_OK && !names.empty() && std::exchange(gTable.loader, thisProcess()) != thisProcess())
        gTable.names.clear();  // a child's own are newer than its parent's
    gTable.names.merge(names);
    return status;
}

static bool hasParentsNames()
{
    const std::lock_guard lock(gTable.mutex);
    return gTable.loader != 0 && gTable.loader != thisProcess();
}

RM_STATUS find_udev_name(char* device, char* name)
{
    static constinit ProcessWide<std::once_flag, AfterFork::Recreate> isLoaded;
    std::call_once(isLoaded.get(), [] {
        if (!hasParentsNames())
            establish_udev_hash_table();
    });

    const size_t length = strlen(device);
    if (length == 0 || length > 255)
        return RM_STATUS_ERROR;
    std::transform(device, device + length, device, [](uint8_t c) { return tolower(c); });

    const std::lock_guard lock(gTable.mutex);
    const auto found = gTable.names.find(device);
    if (found == gTable.names.end() || found->second.empty() || found->second.size() > 254)
        return RM_STATUS_ERROR;
    strcpy(name, found->second.c_str());
    return RM_STATUS_OK;
}

RM_STATUS get_udev_name(const char* device, char* name)
{
    const size_t length = strlen(device);
    if (length == 0 || length > 15 || strchr(device, '/'))
        return RM_STATUS_ERROR;
    char repository[256] = "";
    if (getRepository(repository) != RM_STATUS_OK || !*repository)
        return RM_STATUS_ERROR_FILE_NOT_FOUND;

    const auto output = outputOf({"get_udev_name", device}, std::string(repository) + "udev_" + device + ".dev");
    if (!output)
        return RM_STATUS_ERROR_FILE_NOT_FOUND;
    const std::string_view line = std::string_view(*output).substr(0, std::min<size_t>(output->find('\n'), 254) + 1);
    if (line.empty())
        return RM_STATUS_ERROR_READING_FILE;
    name[line.copy(name, line.size())] = 0;
    return RM_STATUS_OK;
}
