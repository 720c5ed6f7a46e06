// Lists driver parameters, and changes them in the running driver and in its configuration files.
//
// If the argument `board` is BOARD_OF_PORT, a function uses the board of `port`.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "RmParams.h"

constexpr int BOARD_OF_PORT = -1;

// The functions that list parameters write their result to this buffer. The next such call in the same thread
// overwrites the result.
extern thread_local RM_DriverParam gDriverParamsBuf1[MAX_DRIVER_PARAMS];

// These functions write the parameters that users can change to gDriverParamsBuf1, and their number to `count`.
// RM_GetDriverParamsGlobal() lists the status codes.
//
// GetDriverParams() lists the parameters of a single port, with their current values. GetDriverParamsGlobal() lists the
// parameters for all ports, with the values from the configuration file.
RM_STATUS GetDriverParams(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobal(HBA_NAME port, uint32_t* count);
// Changes a parameter. `request` is "name=value". `flags` can contain SET_PARAM_GLOBAL (for all ports of the host) and
// SET_PARAM_PERMANENT (also in the configuration file). RM_SetDriverParam() lists the status codes.
RM_STATUS SetDriverParam(HBA_NAME port, const char* request, uint32_t flags);

// Lists all parameters of a board, in the order of the driver. `params` has a capacity of MAX_DRIVER_PARAMS records.
// Returns RM_STATUS_ERROR_PARAM_IOCTL_GET if the driver reports no parameters.
RM_STATUS GetCfgParamUnix(int board, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
// Returns whether users can see and change a parameter: for a single port if `kind` is PARAM_PER_PORT, or for all ports
// together if `kind` is PARAM_GLOBAL.
bool isUserChangeable(const RM_DriverParam& param, uint16_t kind);
// Changes a parameter in the running driver. `index` is the position in the list from GetCfgParamUnix(). Returns
// RM_STATUS_ERROR_PARAM_IOCTL_SET if the driver rejects the change.
RM_STATUS SetCfgParamUnix(int board, HBA_NAME port, int index, uint32_t value);

// These functions copy `count` records, terminate their texts, and return `count`. ConvertDriverParamsToGeneralFormat()
// converts the shorter records of older drivers. SwapDriverParams() also reverses the byte order of all numbers.
int ConvertDriverParamsToGeneralFormat(RM_DriverParam* destination, const void* shortRecords, int count);
int CopyDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);
int SwapDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);

// ---- Functions for one type of driver. The functions above call them, depending on the result of GetDriverType(). In
// their names, "Sdp" means SetDriverParam, and "Perm" means a permanent change.

RM_STATUS GetDriverParamsLinux(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV1(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV2(HBA_NAME port, uint32_t* count);
// Returns RM_STATUS_ERROR_NO_RESOURCE if another process holds the port's semaphore.
RM_STATUS GetDriverParamsGlobalVMware(HBA_NAME port, uint32_t* count);
// Changes a parameter in the running driver. If `flags` contains SET_PARAM_PERMANENT, then also changes the parameter
// in the configuration file. Calls SdpLinuxDynamic() and one of the SdpLinuxPerm functions.
RM_STATUS SetDriverParamLinux(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
// Changes a parameter only in the running driver.
RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
// These functions change a parameter only in the configuration file. "V1" means drivers up to version 7, and "V2" means
// later drivers.
RM_STATUS SdpLinuxPermGlobalV1(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermGlobalV2(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermSpecific(HBA_NAME port, const char* request, uint32_t flags);
// These two functions are for permanent changes on a VMware host. They are not supported: they always return
// RM_STATUS_ERROR_NOT_SUPPORTED, and do nothing.
RM_STATUS SdpVMwarePermGlobal(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpVMwarePermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// ---- Configuration files

// Returns 1 if the first character of a line is '#', or else 0. Blanks and tabs at the start do not count. `position`
// receives the index of the first character after them.
int IsCommentLine(const char* line, int* position = nullptr);

// These functions read the driver's configuration file: FRFC_CONF_FILE for drivers up to version 7, or the file with
// the options for modprobe for later drivers.
//
// They return a block of `count` lines, which the caller must free. Each line occupies `width` bytes, and ends with its
// newline and a null character. If they return null, `status` receives the reason.
char* LinuxReadConfFile(uint32_t* count, uint32_t* width, RM_STATUS* status);
char* LinuxReadModprobeFile(uint32_t* count, uint32_t* width, RM_STATUS* status);

// Reads a driver option from the configuration file of a VMware host, and returns the pointer `value`. `name` can begin
// with "frfc_". If the option is missing, `*value` becomes -1.
int32_t* readVMwareConfFile(const char* name, int32_t* value);

// The name of a FileLock. Each process must hold this lock from the moment when it reads a configuration file of the
// driver until it has replaced the file.
#define DRIVER_CONF_LOCK "driverconf_lock"

// A symbolic link to the driver's configuration file. The library replaces the file behind this link. It cannot write
// the configuration if this path is not a link.
#define FRFC_CONF_FILE "/etc/frfc.conf"

// Changes options in FRFC_CONF_FILE, and keeps a copy of the old file with the ending ".old". Acquires
// DRIVER_CONF_LOCK.
//
// Calls `change` for each line that sets an option. `change` can replace the line, and returns true if the line sets
// the wanted option:
//
//     changeDriverConfigFile([&](const std::string& option, std::string& line) {
//         if (option != "frfc0_automap")
//             return false;
//         line = "int frfc0_automap = 0;\n";
//         return true;
//     });
//
// The file changes only if the function succeeds. Returns RM_STATUS_ERROR_PARAM_FILE_OPEN if there is no such file, or
// RM_STATUS_ERROR_PARAM_FILE_WRITE if `change` never returned true, or if the file cannot be written.
RM_STATUS changeDriverConfigFile(const std::function<bool(const std::string& option, std::string& line)>& change);

// These functions replace FRFC_CONF_FILE or the file with the options for modprobe, and keep a copy of the old file
// with the ending ".old". Each line must end with a newline. The caller must hold DRIVER_CONF_LOCK.
//
// LinuxWriteModprobeFile() inserts `optionsLine` after the comment "# Dovove frfc options" (the *header*). If
// `useExistingHeader` is 0, or if `lines` contains no header, the function adds a new header at the end.
RM_STATUS LinuxWriteConfFile(const std::vector<std::string>& lines);
RM_STATUS LinuxWriteModprobeFile(const std::vector<std::string>& lines, int useExistingHeader,
                                 const std::string& optionsLine);
// Removes the header "# Dovove frfc options" from a modprobe file if the file contains no options for the driver.
RM_STATUS LinuxCleanupModprobeFile(const char* path);
// Finds the file with the options for modprobe, or creates it. `kind` becomes 1 for /etc/modprobe.d/riz-frfc.conf, and
// 2 for /etc/modprobe.conf. Returns 1 if there is no file, and 0 otherwise.
int getDriverParamFileType(uint32_t* kind);

// These functions edit a line "options frfc KEY=VALUE ...", and remove its newline. The line becomes empty if no
// entries remain.
int updateEntry(std::string& optionsLine, const char* key, uint32_t value);
int removeEntry(std::string& optionsLine, const char* key);
// Adds the entries of `furtherLine` to `optionsLine`, except for `key`, which the caller has already changed. If both
// lines set an option, the value in `furtherLine` remains.
int mergeEntry(std::string& optionsLine, const std::string& furtherLine, const char* key);

// ---- Sysfs

// Sets the queue depth of all disks that are connected to a port. Returns RM_STATUS_ERROR_INVALID_HANDLE if the port
// has no SCSI host, or RM_STATUS_ERROR_PARAM_IOCTL_SET if all disks reject the value.
RM_STATUS SetLunQueueDepthUnixSysfs(int board, HBA_NAME port, uint32_t depth);
// Returns the number of the port's SCSI host, or -1 if there is none.
int findSysfsHostIdByWwn(HBA_NAME port);

// ---- Initial ramdisk, which contains a copy of the driver's options

// Starts a background process that builds the ramdisk again. This process continues when the calling process ends.
// Returns 0, or 1 if the process cannot be started.
int fork_ramdisk_task();
// Returns the process id of a running `zoziro`, the command-line tool, or 0 if there is none.
int GetZozIroPid();
