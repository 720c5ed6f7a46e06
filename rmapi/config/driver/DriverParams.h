// Driver parameters: what the driver offers, changes at run time and changes that last (driver configuration files).
//
// A port is named by its WWPN. Where a call takes a board number too, -1 stands for the board of that port.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "RmParams.h"

// The records of the last list call, one buffer per thread; callers copy them out before the next call.
extern thread_local RM_DriverParam gDriverParamsBuf1[MAX_DRIVER_PARAMS];

// What users may change of one port, and of all adapters at once: the second with the values that the driver takes from
// its configuration file when it is loaded. The records are in gDriverParamsBuf1, count tells how many. 251 for a port
// without parameters, 5 for one that is not local, 164 when the driver gives none.
RM_STATUS GetDriverParams(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobal(HBA_NAME port, uint32_t* count);
// Sets "name=value" (decimal, or hexadecimal behind "0x") for the port, or for all adapters, and with
// SET_PARAM_PERMANENT for the time after the next load of the driver too. Beyond the above: 21 no number, 208 no such
// parameter, 156 out of range, 157 it cannot change while the driver runs, 159 and 160 the configuration file cannot be
// written or read.
RM_STATUS SetDriverParam(HBA_NAME port, const char* request, uint32_t flags);

// All parameters of a board, as the driver lists them; room for MAX_DRIVER_PARAMS records. 164 when there are none.
RM_STATUS GetCfgParamUnix(int board, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
// Whether users may see and change it: PARAM_PER_PORT for a port, PARAM_GLOBAL for all adapters.
bool isUserChangeable(const RM_DriverParam& param, uint16_t kind);
// Sets the parameter at that place of the list in the running driver; 163 when it refuses.
RM_STATUS SetCfgParamUnix(int board, HBA_NAME port, int index, uint32_t value);

// Copies of records, always with terminated texts; each returns the count. The first takes the records of older drivers
// (116 bytes, short names), the last turns the byte order of all numbers round.
int ConvertDriverParamsToGeneralFormat(RM_DriverParam* destination, const void* shortRecords, int count);
int CopyDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);
int SwapDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);

// The lists and setters behind the calls above, by driver. A driver's type is what GetDriverType tells.
RM_STATUS GetDriverParamsLinux(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV1(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV2(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalVMware(HBA_NAME port, uint32_t* count);  // 8: the port is busy
// The running driver first, then the configuration file. Without SET_PARAM_PERMANENT the first is all.
RM_STATUS SetDriverParamLinux(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
RM_STATUS SdpLinuxPermGlobalV1(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermGlobalV2(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermSpecific(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpVMwarePermGlobal(HBA_NAME port, const char* request, uint32_t flags);  // both 2
RM_STATUS SdpVMwarePermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// ---- Configuration files

// 1 when the first character behind blanks and tabs is '#'. The position is that of this first character.
int IsCommentLine(const char* line, int* position = nullptr);

// The file that the driver reads: FRFC_CONF_FILE up to version 7, later the options of modprobe. The block holds count
// lines with their line ends, each terminated, one every width bytes; the caller frees it. Null with 160 or 193.
char* LinuxReadConfFile(uint32_t* count, uint32_t* width, RM_STATUS* status);
char* LinuxReadModprobeFile(uint32_t* count, uint32_t* width, RM_STATUS* status);

// The last value that VMware's own file has for an option ("log_verbose", with or without "frfc_"), or -1. Returns
// value.
int32_t* readVMwareConfFile(const char* name, int32_t* value);

// The FileLock that every writer on the host holds from reading a driver configuration file to having replaced it.
#define DRIVER_CONF_LOCK "driverconf_lock"

// A symbolic link to the driver's configuration file.
#define FRFC_CONF_FILE "/etc/frfc.conf"

// Changes options in FRFC_CONF_FILE, under DRIVER_CONF_LOCK; the old file stays beside it as ".old". The function is
// called for each line that sets an option, may replace the line, and tells whether it is one that it looks for. It
// never sees comments and other lines.
//
//     changeFrfcConf([&](const std::string& option, std::string& line) {
//         if (option != "frfc0_automap")
//             return false;
//         line = "int frfc0_automap = 0;\n";
//         return true;
//     });
//
// 0; 160 when there is no such file, 159 when it has no line that the function looks for, cannot be written or is no
// link: nothing has changed then.
RM_STATUS changeFrfcConf(const std::function<bool(const std::string& option, std::string& line)>& change);

// Replaces FRFC_CONF_FILE, or the options of modprobe, by these lines, which have line ends; the old file stays as
// ".old". 0, 159 or 160. The caller holds DRIVER_CONF_LOCK. The options line goes to the end, under a header of its
// own, or behind the header that the lines hold already.
RM_STATUS LinuxWriteConfFile(const std::vector<std::string>& lines);
RM_STATUS LinuxWriteModprobeFile(const std::vector<std::string>& lines, int afterHeader,
                                 const std::string& optionsLine);
RM_STATUS LinuxCleanupModprobeFile(const char* path);  // takes a header out that no options line follows
int getDriverParamFileType(uint32_t* kind);            // 0 and 1 or 2: which file modprobe has; 1 and 0: none

// Edit "options frfc KEY=VALUE ..." and leave it without a line end; 158 for a line that is too short to be one. An
// update and a removal concern one entry; a line without entries becomes empty. A merge adds the entries of a further
// line that the first lacks, but not that of the key, which has been set.
int updateEntry(std::string& optionsLine, const char* key, uint32_t value);
int removeEntry(std::string& optionsLine, const char* key);
int mergeEntry(std::string& optionsLine, const std::string& furtherLine, const char* key);

// ---- Sysfs

// Sets the queue depth of all disks behind a port. 3 for a port without SCSI host, 163 when no disk took the value.
RM_STATUS SetLunQueueDepthUnixSysfs(int board, HBA_NAME port, uint32_t depth);
int findSysfsHostIdByWwn(HBA_NAME port);  // -1: none

// ---- Initial ramdisk, which holds a copy of the driver's options

// Rebuilds it in the background, in a process that outlives this one; 1 when that cannot be started.
int fork_ramdisk_task();
int GetZozIroPid();  // a running command-line tool, 0: none
