// Finds and removes old files in the dump directory.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include "common/FilesLinks.h"
#include "common/Lines.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/diag/dumps/DumpDirectory.h"

// ---- The number of dumps that are kept

static constexpr uint32_t MAX_RETENTION_COUNT = 500;

bool parseDumpRetentionCount(const char* text, uint32_t& count)
{
    char* end = nullptr;
    const long long number = strtoll(text, &end, 10);
    const bool isNumber = end != text;
    // A very large number must not become 0, because then all dumps would be removed. Dump_PurgeDumpFilesUnix()
    // replaces a negative number by the default.
    if (isNumber)
        count = uint32_t(std::clamp<long long>(number, INT32_MIN, UINT32_MAX));
    return isNumber;
}

// Reads a number from the file with the preferences.
RM_STATUS GetRmPreference(const char* key, uint32_t* value)
{
    // The library only reads the number with the key RETENTION_KEY. So this is the default for a missing number.
    *value = DEFAULT_RETENTION_COUNT;
    Lines lines;
    if (!readLines(PREF_SETTINGS_FILE, lines) && errno != ENOENT && errno != EACCES && errno != EISDIR)
        *value = MAX_RETENTION_COUNT;  // the file exists, and may allow this many dumps
    // The text after a '#' is a comment.
    const auto line = std::ranges::find_if(
        lines, [key](const std::string& line) { return line.substr(0, line.find('#')).find(key) != line.npos; });
    if (line == lines.end())
        return RM_STATUS_ERROR;
    const size_t colon = line->find(':');
    const bool hasNumber = colon != line->npos && parseDumpRetentionCount(&(*line)[colon + 1], *value);
    return hasNumber ? RM_STATUS_OK : RM_STATUS_ERROR;
}

// ---- Finding the files of an id

bool containsDumpId(const std::string& name, const std::string& id)
{
    // In the name of a file, "_" stands before and after the id. With the additional "_", the function also finds an id
    // at the start of the name.
    return ("_" + name).find("_" + id + "_") != name.npos;
}

namespace {

struct DumpFile {
    std::string name;
    time_t changed;
};

struct MatchingFiles {
    std::vector<DumpFile> writable;
    size_t readOnlyCount = 0;
};

// Returns whether the name ends with the extension and does not contain it anywhere else. A name such as "a.txt_1.txt"
// does not count, because the library does not create such names.
bool hasExtension(std::string_view name, std::string_view extension)
{
    const size_t position = name.find(extension);
    return position != name.npos && position + extension.size() == name.size();
}

// Finds the files of this kind. isWanted(name) decides whether the result contains a file.
template <typename IsWanted>
MatchingFiles listMatchingDumpFiles(const Descriptor& directory, int kind, IsWanted isWanted)
{
    MatchingFiles matchingFiles;
    for (std::string& name : listDirectory(directory)) {
        struct stat state;
        if (!hasExtension(name, DUMP_EXTENSIONS[kind]) || !isWanted(name) ||
            fstatat(directory.get(), name.c_str(), &state, AT_SYMLINK_NOFOLLOW) != 0)
            continue;
        if (state.st_mode & S_IWUSR)
            matchingFiles.writable.push_back({std::move(name), state.st_mtime});
        else
            ++matchingFiles.readOnlyCount;
    }
    return matchingFiles;
}

bool isValidDumpIdAndKind(const char* id, int kind)
{
    return id && kind >= DUMP_TEXT && kind <= DUMP_CORE;
}

// Returns how many files must be removed, so that a new file does not exceed the allowed number.
size_t countFilesToRemove(int kind, size_t retentionCount, size_t readOnlyCount, size_t writableCount)
{
    const size_t fileCount = readOnlyCount + writableCount;
    if (fileCount < retentionCount)
        return 0;
    const size_t surplusWithNewFile = fileCount + 1 - retentionCount;
    size_t filesToRemove = std::min(surplusWithNewFile, writableCount);
    // The dump that purges files with failure-analysis data (FAT) does not create a new one (see Dump_GenerateEfdDump).
    if (kind == DUMP_FAT && filesToRemove > 0)
        --filesToRemove;
    return filesToRemove;
}

// Returns a number for the trace:
//
//                                  no file is     some files are     all files are
//                                  read-only      read-only          read-only
//   fewer files than allowed       1              1                  1
//   as many files as allowed       2              3                  4
//   more files than allowed        5              6                  7
int getPurgeCaseForTrace(size_t retentionCount, size_t readOnlyCount, size_t writableCount)
{
    const size_t count = readOnlyCount + writableCount;
    if (count < retentionCount)
        return 1;
    const int firstCase = count == retentionCount ? 2 : 5;
    if (readOnlyCount == 0)
        return firstCase;
    return writableCount > 0 ? firstCase + 1 : firstCase + 2;
}

// Calls call() for each kind of file, and returns its last status. All calls return the same status, because call()
// only fails if the id is null.
RM_STATUS callForEachDumpFileKind(RM_STATUS (*call)(const char*, int), const char* id,
                                  std::initializer_list<DumpFileKind> kinds)
{
    RM_STATUS status = RM_STATUS_OK;
    for (const DumpFileKind kind : kinds)
        status = call(id, kind);
    return status;
}

}  // namespace

// ---- Purging

// Removes the oldest files of one kind, so that a new dump does not exceed the allowed number.
RM_STATUS Dump_PurgeDumpFilesUnix(const char* id, int kind)
{
    if (!isValidDumpIdAndKind(id, kind))
        return RM_STATUS_ERROR_INVALID_ARG;
    uint32_t retentionCount = 0;
    GetRmPreference(RETENTION_KEY, &retentionCount);
    if (retentionCount > MAX_RETENTION_COUNT)
        retentionCount = DEFAULT_RETENTION_COUNT;
    trace(TRACE_DUMP, "\n nRetentionCount=%d", retentionCount);

    const Descriptor directory = openDumpDirectory();
    const std::string firmwareLogId = std::string(id) + FIRMWARE_LOG_MARK;
    auto [writable, readOnlyCount] = listMatchingDumpFiles(directory, kind, [&](const std::string& name) {
        // A firmware log is not a dump, so it does not count, and is not removed.
        const bool isFirmwareLog = name.find(firmwareLogId) != name.npos;
        return containsDumpId(name, id) && !isFirmwareLog;
    });
    const size_t filesToRemove = countFilesToRemove(kind, retentionCount, readOnlyCount, writable.size());
    trace(TRACE_DUMP, "\n nMatchCount=%zu, nMatchRoCount=%zu, nMatchNonRoCount=%zu", readOnlyCount + writable.size(),
          readOnlyCount, writable.size());
    trace(TRACE_DUMP, "\n nPurgeCase=%d, nPurgeCount=%zu",
          getPurgeCaseForTrace(retentionCount, readOnlyCount, writable.size()), filesToRemove);

    std::ranges::stable_sort(writable, {}, &DumpFile::changed);
    for (const DumpFile& oldFile : std::span(writable).first(filesToRemove)) {
        trace(TRACE_DUMP, "\n   DELETE: FileName=%s", oldFile.name.c_str());
        unlinkat(directory.get(), oldFile.name.c_str(), 0);
    }
    return RM_STATUS_OK;
}

RM_STATUS Dump_PurgeDumpFiles(const char* id, uint32_t family)
{
    // All calls return the same status, because they only fail if the id is null.
    const RM_STATUS status = callForEachDumpFileKind(Dump_PurgeDumpFilesUnix, id, {DUMP_TEXT, DUMP_RECORDS});
    if (isTamrelBoard(family))
        return Dump_PurgeDumpFilesUnix(id, DUMP_CHIP_LOG);
    return supportsFirmwareDumps(family) ? Dump_PurgeDumpFilesUnix(id, DUMP_OBJECT_IMAGE) : status;
}

RM_STATUS Dump_PurgeCnaDumpFiles(const char* serial, uint32_t coreOnly)
{
    const std::string id = prependHostName(formatSerialNumberAsDumpId(serial));
    return coreOnly ? Dump_PurgeDumpFilesUnix(id.c_str(), DUMP_CORE)
                    : callForEachDumpFileKind(Dump_PurgeDumpFilesUnix, id.c_str(), {DUMP_FAT, DUMP_EFD, DUMP_TEXT});
}

// Calls purge(id, option). If the serial number is unknown, does nothing, because the files may belong to other
// adapters.
RM_STATUS purgeDumpsIfSerialKnown(const DumpId& id, decltype(Dump_PurgeDumpFiles)* purge, uint32_t option)
{
    return id.isKnown ? purge(id.text.c_str(), option) : RM_STATUS_OK;
}

// ---- Deleting

// Removes all files of one kind whose names contain the id, except read-only files.
RM_STATUS Dump_DeleteDumpFilesUnix(const char* id, int kind)
{
    if (!isValidDumpIdAndKind(id, kind))
        return RM_STATUS_ERROR_INVALID_ARG;
    const Descriptor directory = openDumpDirectory();
    const MatchingFiles matchingFiles =
        listMatchingDumpFiles(directory, kind, [&](const std::string& name) { return containsDumpId(name, id); });
    for (const DumpFile& file : matchingFiles.writable)
        unlinkat(directory.get(), file.name.c_str(), 0);
    return RM_STATUS_OK;
}

// Returns the port whose name and serial number are the ids of the dumps. For the functions of a converged Direzov
// adapter, this is the FCoE port. The other functions have board numbers of MAX_BOARDS or higher.
static HBA_NAME getPortOfDumpIds(HBA_NAME port, int board, bool isDirezovCna)
{
    const bool isOtherFunction = isDirezovCna && board >= MAX_BOARDS;
    HBA_NAME fcoePort;
    return isOtherFunction && RizGetFcoeWwpn(port, &fcoePort) == RM_STATUS_OK ? fcoePort : port;
}

// The id in the name of a file is the serial number of a newer adapter, or the WWPN of the port. For a FAT, EFD or core
// dump of a converged adapter, it consists of the name of this host and the serial number of the controller.
RM_STATUS Dump_DeleteDumpFiles(HBA_NAME port)
{
    const int board = RizGetBoardNumber(&port);
    const bool isDirezovCna = hasFeature(port, FEATURE_DIREZOV_CNA);
    port = getPortOfDumpIds(port, board, isDirezovCna);
    const bool isNewerAdapter = isDirezovCna || isDirezovFC(board) || isZevude(board);
    const bool hasController = !isDirezovCna && hasFeature(port, FEATURE_CNA) && findConvergedAdapter(port);

    const DumpId id = isNewerAdapter ? readAdapterDumpId(port) : DumpId{formatPortDumpId(port)};
    const DumpId controller = hasController ? readControllerDumpId(port) : DumpId{};
    const bool lacksSerialNumber = !id.isKnown || (hasController && !controller.isKnown);
    if (lacksSerialNumber)
        return RM_STATUS_ERROR_MAILBOX_FAILED;

    callForEachDumpFileKind(Dump_DeleteDumpFilesUnix, id.text.c_str(),
                            {DUMP_TEXT, DUMP_RECORDS, DUMP_CHIP_LOG, DUMP_OBJECT_IMAGE, DUMP_CORE});
    // The name of a text about a temperature event always contains the WWPN. For a newer adapter, `id` is the serial
    // number, so these texts are left.
    if (isNewerAdapter)
        Dump_DeleteDumpFilesUnix(formatPortDumpId(port).c_str(), DUMP_TEXT);
    // Like Dump_PurgeCnaDumpFiles(), this only removes files that were created under the present name of this host.
    if (hasController)
        callForEachDumpFileKind(Dump_DeleteDumpFilesUnix, prependHostName(controller.text).c_str(),
                                {DUMP_FAT, DUMP_EFD, DUMP_TEXT, DUMP_CORE});
    return RM_STATUS_OK;
}

// Removes the files that were never completed, except read-only files.
RM_STATUS Dump_CleanupDumpDirUnix()
{
    const Descriptor directory = openDumpDirectory();
    for (const std::string& name : listDirectory(directory)) {
        if (!hasExtension(name, UNFINISHED_EXTENSION))
            continue;
        const std::string path = std::string(DUMP_PATH_DEFAULT) + "/" + name;
        struct stat state;
        if (fstatat(directory.get(), name.c_str(), &state, AT_SYMLINK_NOFOLLOW) != 0) {
            trace(TRACE_DUMP, "\n Dump_CleanupDumpDirUnix: stat(%s): status = -1, errno=%d", path.c_str(), errno);
        } else if (state.st_mode & S_IWUSR) {
            trace(TRACE_DUMP, "\n Dump_CleanupDumpDirUnix: Deleting: %s", path.c_str());
            unlinkat(directory.get(), name.c_str(), 0);
        } else {
            trace(TRACE_DUMP, "\n Dump_CleanupDumpDirUnix: Skipping read-only file: %s", path.c_str());
        }
    }
    return RM_STATUS_OK;
}

// Removes the files that were never completed.
RM_STATUS Dump_CleanupDumpDir()
{
    return Dump_CleanupDumpDirUnix();
}

// Checks that readdir() finds "." and "..", which each directory has. DumpDirectory.h explains isStandard.
int Dump_IsDirentValid(const char* directory, uint32_t isStandard)
{
    constexpr int EXPECTED_ENTRIES = 2;  // "." and ".."
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(directory && isStandard ? opendir(directory) : nullptr, closedir);
    int foundEntries = 0;
    while (listing && foundEntries < EXPECTED_ENTRIES) {
        const dirent* entry = readdir(listing.get());
        if (!entry)
            break;
        foundEntries += !strcmp(entry->d_name, ".") || !strcmp(entry->d_name, "..");
    }
    return foundEntries == EXPECTED_ENTRIES;
}
