// Creates and removes files in the dump directory (DUMP_PATH_DEFAULT). Their names are "HOST_ID_YYMMDD-HHMMSS" with an
// extension. ID is the WWPN of the port, or the serial number of the adapter if the dump is about all its ports.
//
// Users who are not root can also write in this directory. Therefore the functions never overwrite a file, and never
// follow a link.
#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <vector>

#include "RmTypes.h"
#include "common/Files.h"

// DumpFileSet.h and DumpsConverged.h explain what these files contain.
enum DumpFileKind { DUMP_TEXT, DUMP_RECORDS, DUMP_CHIP_LOG, DUMP_FAT, DUMP_EFD, DUMP_OBJECT_IMAGE, DUMP_CORE };
inline constexpr const char* DUMP_EXTENSIONS[] = {".txt", ".dmp", ".cee", ".fat", ".efd", ".bin", ".core"};
constexpr char UNFINISHED_EXTENSION[] = ".part";
// In the name of a firmware log, this text stands between the id and the time. The names of all other files have "_"
// instead.
constexpr char FIRMWARE_LOG_MARK[] = "_fwlog_";

// ---- Ids

std::string formatPortDumpId(const HBA_NAME& port);
// Returns "NO_SERIAL_NUM" if the serial number is empty, or contains characters that are not allowed in a file name.
std::string formatSerialNumberAsDumpId(std::string_view serial);
std::string prependHostName(const std::string& id);
// Returns whether the file name contains the id. The name may begin with any host name.
bool containsDumpId(const std::string& name, const std::string& id);

struct DumpId {
    std::string text;
    // False if the id is a serial number that could not be read. Then the text is "NO_SERIAL_NUM". Existing files with
    // this id may belong to other adapters, and must not be removed.
    bool isKnown = true;
};
// These functions return the id for the dumps of an adapter. For that, they read the serial number of the adapter to
// which the port or function belongs.
DumpId readAdapterDumpId(const HBA_NAME& port);
DumpId readControllerDumpId(const HBA_NAME& function);  // for a function of a converged adapter

// These functions truncate a text that is longer than the buffer. They return RM_STATUS_ERROR_INVALID_ARG if `length`,
// the size of the buffer, is more than 64.
RM_API RM_STATUS Dump_GetHostName(char* name, uint32_t length);
RM_API RM_STATUS Dump_GetBCSerialNumber(int32_t controller, char* serial, uint32_t length);
RM_API RM_STATUS Dump_GetCNASerialNumber(HBA_NAME function, char* serial, uint32_t length);

// Returns whether the firmware of this family creates dumps itself (see DumpObject.h).
bool supportsFirmwareDumps(uint32_t family);

// ---- New files
//
// The functions return RM_STATUS_ERROR_CREATE_DUMP if the directory or a file cannot be created.

// These two functions fail if the path contains a symbolic link that belongs neither to root nor to the caller (see
// common/FilesLinks.h).
bool createDumpDirectory(mode_t mode = 0744);  // returns whether the directory exists afterwards
Descriptor openDumpDirectory();                // the descriptor can be used in functions like openat()

// Finds an unused name for new files. basePath receives the path without an extension: the dump directory, nameStart
// and the present time, or a later time if the name is in use.
RM_STATUS findUnusedDumpPath(const std::string& nameStart, std::span<const char* const> extensions,
                             std::string& basePath);
// Finds an unused name like findUnusedDumpPath(), and creates a file for each extension. If one of the files cannot
// be created, removes the other files.
RM_STATUS createDumpFiles(const std::string& nameStart, std::span<const char* const> extensions, std::string& basePath,
                          std::vector<FILE*>& files);
// These two functions remove or rename a file in the dump directory. They ignore the directories in the path.
void removeDumpFile(const std::string& path);
bool renameDumpFile(const std::string& path, const std::string& newPath);
// Returns whether the text can be the name of a file: shorter than 256 bytes, without a '/', and neither "." nor "..".
bool isPlainFileName(const char* name);

RM_API RM_STATUS Dump_CreateDumpFile(const char* path, FILE** file);
// Like findUnusedDumpPath(), but for the dump of a converged adapter, whose files the management service creates. The
// buffer `basePath` must have 256 bytes.
RM_API RM_STATUS Dump_GenerateCnaFilenameBase(const char* serial, char* basePath);

// ---- Old files
//
// These functions never remove a read-only file. They return RM_STATUS_ERROR_INVALID_ARG for an unknown kind of file,
// and otherwise RM_STATUS_OK, also if the directory does not exist.

constexpr char RETENTION_KEY[] = "DumpFileRetentionCount";
constexpr uint32_t DEFAULT_RETENTION_COUNT = 10;
// Reads a number from the preferences. The library only uses the key RETENTION_KEY. If the function fails, it returns
// RM_STATUS_ERROR, and sets *value to
//   DEFAULT_RETENTION_COUNT if the number or the file is missing, if a directory stands in place of the file, or if
//       access is denied,
//   500, the largest allowed number, if the file cannot be read for another reason.
RM_API RM_STATUS GetRmPreference(const char* key, uint32_t* value);
bool parseDumpRetentionCount(const char* text,
                             uint32_t& count);  // returns false if the text does not begin with a number

// These functions remove the oldest dumps with this id, so that a new dump does not exceed the allowed number:
// - Dump_PurgeDumpFilesUnix() removes files of one kind (a DumpFileKind).
// - Dump_PurgeDumpFiles() removes files of all kinds that this adapter family has.
// - Dump_PurgeCnaDumpFiles() is for converged adapters. If coreOnly is not 0, it removes only core files, and otherwise
//   files of all other kinds.
RM_API RM_STATUS Dump_PurgeDumpFilesUnix(const char* id, int kind);
RM_API RM_STATUS Dump_PurgeDumpFiles(const char* id, uint32_t family);
RM_API RM_STATUS Dump_PurgeCnaDumpFiles(const char* serial, uint32_t coreOnly);
// Calls purge(), which is Dump_PurgeDumpFiles() or Dump_PurgeCnaDumpFiles(). Does nothing if the serial number could
// not be read, because the files may belong to other adapters (see DumpId).
RM_STATUS purgeDumpsIfSerialKnown(const DumpId& id, decltype(Dump_PurgeDumpFiles)* purge, uint32_t option);

RM_API RM_STATUS Dump_DeleteDumpFilesUnix(const char* id, int kind);
// Removes all dumps and firmware logs of a port. If the serial number of the adapter cannot be read, removes nothing
// and returns RM_STATUS_ERROR_MAILBOX_FAILED.
RM_API RM_STATUS Dump_DeleteDumpFiles(HBA_NAME port);
// These functions remove files that were never completed. Their names end with UNFINISHED_EXTENSION.
RM_API RM_STATUS Dump_CleanupDumpDirUnix();
RM_API RM_STATUS Dump_CleanupDumpDir();
// Returns 1 if the entries of the directory, including "." and "..", can be read with the standard layout of `dirent`.
// Always returns 0 if isStandard is 0, because this library supports no other layout.
RM_API int Dump_IsDirentValid(const char* directory, uint32_t isStandard);
