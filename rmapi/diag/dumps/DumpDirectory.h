// The dump directory (DUMP_PATH_DEFAULT): how its files are named and made, and which of them go.
//
// A name is "HOST_ID_YYMMDD-HHMMSS" and the extension of its kind. The id is a port's WWPN, or the serial number of an
// adapter whose dump concerns all its ports. Members of the management groups may write the directory, so files are
// only made where nothing is, and no link is followed.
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
constexpr char FIRMWARE_LOG_MARK[] = "_fwlog_";  // between the id and the time

// ---- Ids

std::string formatPortDumpId(const HBA_NAME& port);
// "NO_SERIAL_NUM" stands in for a serial number that cannot be read, or cannot stand in a name.
std::string formatSerialDumpId(std::string_view serial);
std::string prependHostName(const std::string& id);
bool hasDumpId(const std::string& name, const std::string& id);  // of a file, under whatever host's name

struct DumpId {
    std::string text;
    bool isSerialRead = true;  // else the serial number could not be read just now, and older dumps of this id are others'
};
DumpId readAdapterDumpId(const HBA_NAME& port);
DumpId readControllerDumpId(const HBA_NAME& function);  // of a converged adapter

// Texts are cut to the length, which counts their end; 4 for one above 64. 1: the controller cannot be read.
RM_API RM_STATUS Dump_GetHostName(char* name, uint32_t length);
RM_API RM_STATUS Dump_GetBCSerialNumber(int32_t controller, char* serial, uint32_t length);
RM_API RM_STATUS Dump_GetCNASerialNumber(HBA_NAME function, char* serial, uint32_t length);

bool hasDumpObject(uint32_t family);  // its firmware keeps dumps in the object store

// ---- New files. 33 when the directory or a file cannot be made.

bool createDumpDirectory(mode_t mode = 0744);  // true when it is there
Descriptor openDumpDirectory();              // for the calls that take one

// A path that begins with the stem and ends with the time: now, or the next second at which none of the extensions is
// taken.
RM_STATUS findFreeDumpFileBase(const std::string& stem, std::span<const char* const> extensions, std::string& base);
// Opens a new file for each extension under such a path: all of them, or none.
RM_STATUS createDumpFiles(const std::string& stem, std::span<const char* const> extensions, std::string& base,
                          std::vector<FILE*>& files);
// By the last part of their paths.
void removeDumpFile(const std::string& path);
bool renameDumpFile(const std::string& path, const std::string& newPath);
bool isPlainFileName(const char* name);  // it leads nowhere else, and fits 256 bytes

RM_API RM_STATUS Dump_CreateDumpFile(const char* path, FILE** file);
// For the files that the service of converged adapters writes; base has 256 bytes.
RM_API RM_STATUS Dump_GenerateCnaFilenameBase(const char* serial, char* base);

// ---- Old files. Those that their owner may not write stay. 4 for an unknown kind; else 0, also without a directory.

constexpr char RETENTION_KEY[] = "DumpFileRetentionCount";
constexpr uint32_t DEFAULT_RETENTION_COUNT = 10;
// A number of the preferences. 1 and USUAL_RETENTION when there is none.
RM_API RM_STATUS GetRmPreference(const char* key, uint32_t* value);
bool parseRetentionCount(const char* text, uint32_t& count);  // false, and the count stays, without digits

// Make room for one more dump of an id, under whatever host's name: the oldest go.
RM_API RM_STATUS Dump_PurgeDumpFilesUnix(const char* id, int kind);
RM_API RM_STATUS Dump_PurgeDumpFiles(const char* id, uint32_t family);
RM_API RM_STATUS Dump_PurgeCnaDumpFiles(const char* serial, uint32_t coreOnly);
// One of these two calls, unless the files are others'.
RM_STATUS purgeIfSerialRead(const DumpId& id, decltype(Dump_PurgeDumpFiles)* purge, uint32_t option);

RM_API RM_STATUS Dump_DeleteDumpFilesUnix(const char* id, int kind);
// Its firmware logs too. 148, and all stay, when a serial number cannot be read.
RM_API RM_STATUS Dump_DeleteDumpFiles(HBA_NAME port);
// Removes what was never finished.
RM_API RM_STATUS Dump_CleanupDumpDirUnix();
RM_API RM_STATUS Dump_CleanupDumpDir();
// 1 when "." and ".." are listed. Only the standard layout of entries is known: 0 for the other.
RM_API int Dump_IsDirentValid(const char* directory, uint32_t isStandard);
