// The dump directory (DUMP_PATH_DEFAULT): names of dump files, new files, and the removal of old files.
//
// The name of a file is "HOST_ID_YYMMDD-HHMMSS", followed by an extension for the kind of file. The id is the WWPN of
// the port. If the dump contains all ports of an adapter, the id is the serial number of the adapter.
//
// Users who are not root can also create files and links in this directory, if they are members of a management group.
// Therefore the functions never overwrite a file and never follow a link.
#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <vector>

#include "RmTypes.h"
#include "common/Files.h"

enum DumpFileKind { DUMP_TEXT, DUMP_RECORDS, DUMP_CHIP_LOG, DUMP_FAT, DUMP_EFD, DUMP_OBJECT_IMAGE, DUMP_CORE };
inline constexpr const char* DUMP_EXTENSIONS[] = {".txt", ".dmp", ".cee", ".fat", ".efd", ".bin", ".core"};
constexpr char UNFINISHED_EXTENSION[] = ".part";
constexpr char FIRMWARE_LOG_MARK[] = "_fwlog_";  // replaces the "_" between the id and the time

// ---- Ids

std::string formatPortDumpId(const HBA_NAME& port);
// Returns "NO_SERIAL_NUM" if the serial number is empty, or contains characters that are not allowed in a file name.
std::string formatSerialDumpId(std::string_view serial);
std::string prependHostName(const std::string& id);
bool hasDumpId(const std::string& name, const std::string& id);  // for a file name with any host name

struct DumpId {
    std::string text;
    // False if the serial number could not be read. The text is then "NO_SERIAL_NUM", and existing files with this id
    // may belong to other adapters. So they must not be removed.
    bool isSerialRead = true;
};
DumpId readAdapterDumpId(const HBA_NAME& port);
DumpId readControllerDumpId(const HBA_NAME& function);  // for a converged adapter

// These functions copy a text, and truncate it to `length` bytes including its NUL. They return
// RM_STATUS_ERROR_INVALID_ARG if the length is more than 64, and RM_STATUS_ERROR if the controller cannot be read.
RM_API RM_STATUS Dump_GetHostName(char* name, uint32_t length);
RM_API RM_STATUS Dump_GetBCSerialNumber(int32_t controller, char* serial, uint32_t length);
RM_API RM_STATUS Dump_GetCNASerialNumber(HBA_NAME function, char* serial, uint32_t length);

// Returns whether the firmware of this family creates dumps itself, and stores them as objects in the flash.
bool hasDumpObject(uint32_t family);

// ---- New files. The functions return RM_STATUS_ERROR_CREATE_DUMP if the directory or a file cannot be created.

bool createDumpDirectory(mode_t mode = 0744);  // returns whether the directory exists afterwards
Descriptor openDumpDirectory();                // for functions like openat()

// Finds a name for new files. The base is the path of the files without their extension. It consists of the dump
// directory, the stem and the present time. If a file with one of the extensions exists, the time is the next free
// second.
RM_STATUS findFreeDumpFileBase(const std::string& stem, std::span<const char* const> extensions, std::string& base);
// Like findFreeDumpFileBase(), and creates a file for each extension. If one file cannot be created, none is.
RM_STATUS createDumpFiles(const std::string& stem, std::span<const char* const> extensions, std::string& base,
                          std::vector<FILE*>& files);
// These two functions only use the last part of a path, and expect the file in the dump directory.
void removeDumpFile(const std::string& path);
bool renameDumpFile(const std::string& path, const std::string& newPath);
bool isPlainFileName(const char* name);  // false for names with a '/', "." and "..", and for names of 256 bytes or more

RM_API RM_STATUS Dump_CreateDumpFile(const char* path, FILE** file);
// Like findFreeDumpFileBase(), for files that the management service of converged adapters writes. The buffer `base`
// must have 256 bytes.
RM_API RM_STATUS Dump_GenerateCnaFilenameBase(const char* serial, char* base);

// ---- Old files
//
// These functions never remove a file that its owner may not write. They return RM_STATUS_ERROR_INVALID_ARG for an
// unknown kind of file, and otherwise RM_STATUS_OK, also if the directory does not exist.

constexpr char RETENTION_KEY[] = "DumpFileRetentionCount";
constexpr uint32_t DEFAULT_RETENTION_COUNT = 10;
// Reads a number from the preferences. If the preferences do not contain it, returns RM_STATUS_ERROR, and the value is
// DEFAULT_RETENTION_COUNT.
RM_API RM_STATUS GetRmPreference(const char* key, uint32_t* value);
bool parseRetentionCount(const char* text, uint32_t& count);  // returns false if the text does not begin with a number

// Remove the oldest files with this id, so that the next dump does not exceed the allowed number of dumps. The host
// name at the start of a file name is ignored.
RM_API RM_STATUS Dump_PurgeDumpFilesUnix(const char* id, int kind);
RM_API RM_STATUS Dump_PurgeDumpFiles(const char* id, uint32_t family);
RM_API RM_STATUS Dump_PurgeCnaDumpFiles(const char* serial, uint32_t coreOnly);
// Calls Dump_PurgeDumpFiles() or Dump_PurgeCnaDumpFiles(). Does nothing if the serial number could not be read, because
// the files may belong to other adapters.
RM_STATUS purgeIfSerialRead(const DumpId& id, decltype(Dump_PurgeDumpFiles)* purge, uint32_t option);

RM_API RM_STATUS Dump_DeleteDumpFilesUnix(const char* id, int kind);
// Removes all dumps and firmware logs of a port. If the serial number of the adapter cannot be read, removes nothing
// and returns RM_STATUS_ERROR_MAILBOX_FAILED.
RM_API RM_STATUS Dump_DeleteDumpFiles(HBA_NAME port);
// Removes the files with UNFINISHED_EXTENSION.
RM_API RM_STATUS Dump_CleanupDumpDirUnix();
RM_API RM_STATUS Dump_CleanupDumpDir();
// Returns 1 if reading the directory returns the entries "." and "..". Always returns 0 if isStandard is 0, because the
// function only supports the standard format of directory entries.
RM_API int Dump_IsDirentValid(const char* directory, uint32_t isStandard);
