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

#include "common/FilesLinks.h"
#include "common/ProcessWide.h"
#include "common/Settings.h"

namespace {
// The names of disks, which the script get_udev_name.pl prints
struct UdevTable {
    std::mutex mutex;                          // not held while a script runs, because fork() waits for this lock
    std::map<std::string, std::string> names;  // maps the device name of each disk ("sda") to the name from udev
    // Identifies the process that last read all names, by its value of getForkDepth(). 0 if no process has read them.
    unsigned forkDepthOfReader = 0;
};
}  // namespace

static UdevTable& gTable = *new UdevTable;  // never destroyed, because threads may still use it after main()

// Called after each fork, in the parent and in the child
static void unlockTableOfDiskNames()
{
    gTable.mutex.unlock();
}

// A forked child uses its parent's table, because it may be unable to read the disk names itself. So fork() waits until
// no thread is changing the table.
static const int gForkGuard =
    pthread_atfork([] { gTable.mutex.lock(); }, unlockTableOfDiskNames, unlockTableOfDiskNames);

// Creates a new file, and removes an old file with this path, which may come from a member of the management groups. If
// another process has just created the old file, that process can continue to use its open descriptor.
static Descriptor replaceWithEmptyFile(const std::string& path)
{
    constexpr int ATTEMPTS = 1000;
    const ResolvedPath place = resolvePath(path, /* followsLastLink */ false);
    for (int attempt = 0; place.directory && attempt < ATTEMPTS; ++attempt) {
        const int directory = place.directory.get();
        const char* name = place.name.c_str();
        Descriptor file(openat(directory, name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
        if (file || errno != EEXIST)
            return file;
        const bool isOldFileRemoved = unlinkat(directory, name, 0) == 0 || errno == ENOENT;
        if (!isOldFileRemoved)
            return Descriptor();
    }
    return Descriptor();
}

// Runs a script of the install directory. Returns its output, which is also stored in resultFile, or nullopt if this
// fails. command[0] is the name of the script.
static std::optional<std::string> runScript(std::vector<std::string> command, const std::string& resultFile)
{
    command[0].insert(0, DIREZE_INSTALL_DIR);
    const Descriptor result = replaceWithEmptyFile(resultFile);
    std::string output;
    if (!result || runTrustedScript(command, result.get()) < 0 || !readWholeFile(result.get(), output))
        return std::nullopt;
    return output;
}

// Returns the word with this number. Number 1 is the first word. Returns an empty text if there are fewer words.
static std::string_view getWordByNumber(std::string_view text, ptrdiff_t number)
{
    std::string_view word;
    for (; number > 0; --number) {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        word = text.substr(0, text.find(' '));
        text.remove_prefix(word.size());
    }
    return word;
}

// Finds the part "device:name" in a line from the script get_udev_name.pl, and returns this part with the line end. The
// script is not part of this project. Its lines have three formats:
// - "3sdb:disk/by-id/b": The part follows the '3'.
// - "0  sdb:disk/by-id/b": The number of blanks says which word is the part, here the second.
// - "sdb:disk/by-id/b": The line is the part.
static std::string_view findDiskNameEntry(std::string_view line)
{
    if (line[0] == '3')
        return line.substr(1);
    if (line[0] == '0') {
        const ptrdiff_t blanks = std::count(line.begin(), line.end(), ' ');
        return getWordByNumber(line, blanks);
    }
    return line;
}

// Adds a device and its name to `names`, unless the device already has a name there. The entry is a text "device:name"
// with a line end. Returns false if the entry is malformed.
static bool parseAndAddDiskName(std::string_view entry, std::map<std::string, std::string>& names)
{
    const size_t colon = entry.find(':');
    if (colon == std::string_view::npos || !entry.ends_with('\n'))
        return false;
    entry.remove_suffix(1);
    names.emplace(entry.substr(0, colon), entry.substr(colon + 1));
    return true;
}

// Parses the output of the script get_udev_name.pl, and adds the name of each disk to `names`. Returns RM_STATUS_ERROR
// if a line is invalid.
static RM_STATUS parseDiskNames(std::string_view lines, std::map<std::string, std::string>& names)
{
    constexpr size_t MIN_LINE_LENGTH = 2, MAX_LINE_LENGTH = 255;
    RM_STATUS status = RM_STATUS_OK;
    for (size_t end = lines.find('\n'); end != std::string_view::npos; end = lines.find('\n')) {
        const std::string_view line = lines.substr(0, end + 1);
        lines.remove_prefix(line.size());
        if (line.size() < MIN_LINE_LENGTH || line.size() > MAX_LINE_LENGTH)
            status = RM_STATUS_ERROR;  // the remaining lines can still be used
        else if (!parseAndAddDiskName(findDiskNameEntry(line), names))
            return RM_STATUS_ERROR;  // the output has another format, so do not use the remaining lines
    }
    return status;
}

RM_STATUS establish_udev_hash_table(void)
{
    const auto output = runScript({"get_udev_name.pl"}, std::string(DIREZE_INSTALL_DIR) + "udev.txt");
    if (!output)
        return RM_STATUS_ERROR_FILE_NOT_FOUND;

    std::map<std::string, std::string> names;
    const RM_STATUS status = parseDiskNames(*output, names);
    const std::lock_guard lock(gTable.mutex);
    const bool isComplete = status == RM_STATUS_OK && !names.empty();
    if (isComplete && gTable.forkDepthOfReader != getForkDepth()) {
        gTable.names.clear();  // remove the older names that the parent process has read
        gTable.forkDepthOfReader = getForkDepth();
    }
    gTable.names.merge(names);  // adds only new devices, so a name never changes after this process has read it
    return status;
}

static bool hasDiskNamesFromParentProcess()
{
    const std::lock_guard lock(gTable.mutex);
    const bool hasNames = gTable.forkDepthOfReader != 0;
    const bool isReader = gTable.forkDepthOfReader == getForkDepth();
    return hasNames && !isReader;
}

// Finds the persistent name that udev gives to a disk, for example "disk/by-id/b" for the device "sdb".
RM_STATUS find_udev_name(char* device, char* name)
{
    // A forked child has a flag of its own, so it reads the names if its parent has not read them.
    static constinit ProcessWide<std::once_flag, AfterFork::Recreate> isLoaded;
    std::call_once(isLoaded.get(), [] {
        if (!hasDiskNamesFromParentProcess())
            establish_udev_hash_table();
    });

    // The texts must fit into the buffers of the caller, which have TEXT_BUFFER_SIZE bytes.
    constexpr size_t MAX_DEVICE_LENGTH = 255, MAX_NAME_LENGTH = 254;
    const size_t length = strlen(device);
    if (length == 0 || length > MAX_DEVICE_LENGTH)
        return RM_STATUS_ERROR;
    // The table contains the devices in lower case. This step also changes the text of the caller, as UdevNames.h says.
    std::transform(device, device + length, device, [](uint8_t c) { return tolower(c); });

    const std::lock_guard lock(gTable.mutex);
    const auto found = gTable.names.find(device);
    if (found == gTable.names.end() || found->second.empty() || found->second.size() > MAX_NAME_LENGTH)
        return RM_STATUS_ERROR;
    strcpy(name, found->second.c_str());
    return RM_STATUS_OK;
}

RM_STATUS get_udev_name(const char* device, char* name)
{
    constexpr size_t MAX_DEVICE_LENGTH = 15, MAX_NAME_LENGTH = 255;
    const size_t length = strlen(device);
    if (length == 0 || length > MAX_DEVICE_LENGTH || strchr(device, '/'))
        return RM_STATUS_ERROR;
    char repository[256] = "";
    if (getRepository(repository) != RM_STATUS_OK || !*repository)
        return RM_STATUS_ERROR_FILE_NOT_FOUND;

    // runScript() returns the output of the script, and also stores it in this file.
    const std::string resultFile = std::string(repository) + "udev_" + device + ".dev";
    const auto output = runScript({"get_udev_name", device}, resultFile);
    if (!output)
        return RM_STATUS_ERROR_FILE_NOT_FOUND;
    // The caller receives the first line, including its line end (see UdevNames.h).
    const size_t lineLength = std::min(output->find('\n'), MAX_NAME_LENGTH - 1) + 1;
    const std::string_view line = std::string_view(*output).substr(0, lineLength);
    if (line.empty())
        return RM_STATUS_ERROR_READING_FILE;
    name[line.copy(name, line.size())] = 0;
    return RM_STATUS_OK;
}
