// Driver parameters: lists them, changes them in the running driver, and stores changes in the driver's configuration
// files.
//
// The parameter `port` is the WWPN of a port. If a function also has the parameter `board`, the value BOARD_OF_PORT
// means the board of this port.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "RmParams.h"

constexpr int BOARD_OF_PORT = -1;

// The result of the last function that listed parameters in this thread. Copy the records before you call such a
// function again.
extern thread_local RM_DriverParam gDriverParamsBuf1[MAX_DRIVER_PARAMS];

// List the parameters that users can change, in gDriverParamsBuf1. `count` receives their number. GetDriverParams()
// lists the parameters of one port with their current values. GetDriverParamsGlobal() lists those for all ports of the
// host together, with the values that the driver will read from its configuration file when it is loaded.
//
// They return RM_STATUS_OK;
// RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port has no driver parameters;
// RM_STATUS_ERROR_WWN_FORMAT if there is no such port on this host;
// RM_STATUS_ERROR_PARAM_IOCTL_GET if the driver does not list its parameters.
RM_STATUS GetDriverParams(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobal(HBA_NAME port, uint32_t* count);
// Changes a parameter. `request` is "name=value", with a decimal value, or a hexadecimal value after "0x". `flags` is a
// combination of SET_PARAM_GLOBAL (changes all ports of the host) and SET_PARAM_PERMANENT (also changes the
// configuration file, so that the change remains when the driver is loaded again).
//
// Returns the same failures as GetDriverParams(), and
// RM_STATUS_ERROR_PARAM_VALUE if `request` contains no number;
// RM_STATUS_ERROR_PARAM_NAME if the driver has no such parameter;
// RM_STATUS_ERROR_PARAM_RANGE if the value is outside its limits;
// RM_STATUS_ERROR_PARAM_NOT_DYNAMIC if the parameter cannot be changed while the driver is loaded;
// RM_STATUS_ERROR_PARAM_IOCTL_SET if the driver rejects the change;
// RM_STATUS_ERROR_PARAM_FILE_OPEN if the configuration file cannot be read;
// RM_STATUS_ERROR_PARAM_FILE_WRITE if the configuration file cannot be written.
RM_STATUS SetDriverParam(HBA_NAME port, const char* request, uint32_t flags);

// Lists all parameters of a board, in the order of the driver. `params` has a capacity of MAX_DRIVER_PARAMS records.
// Returns RM_STATUS_ERROR_PARAM_IOCTL_GET if the driver reports no parameters.
RM_STATUS GetCfgParamUnix(int board, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
// Returns whether users can see and change a parameter. `kind` is PARAM_PER_PORT (for one port) or PARAM_GLOBAL (for
// all ports together).
bool isUserChangeable(const RM_DriverParam& param, uint16_t kind);
// Changes a parameter in the running driver. `index` is the position in the list from GetCfgParamUnix(). Returns
// RM_STATUS_ERROR_PARAM_IOCTL_SET if the driver rejects the change.
RM_STATUS SetCfgParamUnix(int board, HBA_NAME port, int index, uint32_t value);

// Copy records, and make sure that their texts end with a null character. They return `count`.
// ConvertDriverParamsToGeneralFormat() reads the records of older drivers, which have 116 bytes and shorter names.
// SwapDriverParams() also reverses the byte order of all numbers.
int ConvertDriverParamsToGeneralFormat(RM_DriverParam* destination, const void* shortRecords, int count);
int CopyDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);
int SwapDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);

// ---- Functions for single types of drivers. The functions above call them. GetDriverType() returns the type.

RM_STATUS GetDriverParamsLinux(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV1(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV2(HBA_NAME port, uint32_t* count);
// Returns RM_STATUS_ERROR_NO_RESOURCE if another process holds the port's semaphore.
RM_STATUS GetDriverParamsGlobalVMware(HBA_NAME port, uint32_t* count);
// Changes the running driver, and then, with SET_PARAM_PERMANENT, the configuration file.
RM_STATUS SetDriverParamLinux(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
RM_STATUS SdpLinuxPermGlobalV1(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermGlobalV2(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermSpecific(HBA_NAME port, const char* request, uint32_t flags);
// Not supported: always return RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS SdpVMwarePermGlobal(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpVMwarePermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// ---- Configuration files

// Returns 1 if the first character after blanks and tabs is '#', or else 0. `position` receives the index of this
// character.
int IsCommentLine(const char* line, int* position = nullptr);

// Read a configuration file of the driver: FRFC_CONF_FILE (drivers up to version 7), or the file with the options for
// modprobe (later drivers).
//
// They return a block that contains `count` lines. Each line occupies `width` bytes, and ends with its newline and a
// null character. The caller frees the block. They return null with the status RM_STATUS_ERROR_PARAM_FILE_OPEN if the
// file cannot be read, or RM_STATUS_ERROR_BUFFER_ALLOC if there is no memory.
char* LinuxReadConfFile(uint32_t* count, uint32_t* width, RM_STATUS* status);
char* LinuxReadModprobeFile(uint32_t* count, uint32_t* width, RM_STATUS* status);

// Reads the value of a driver option from the configuration file of a VMware host. `name` is for example "log_verbose",
// with or without "frfc_" before it. If the file sets the option several times, the last value counts. If the file does
// not contain the option, `*value` becomes -1. Returns `value`.
int32_t* readVMwareConfFile(const char* name, int32_t* value);

// The name of a FileLock. Each process must hold this lock from the moment when it reads a configuration file of the
// driver until it has replaced the file.
#define DRIVER_CONF_LOCK "driverconf_lock"

// A symbolic link to the driver's configuration file.
#define FRFC_CONF_FILE "/etc/frfc.conf"

// Changes options in FRFC_CONF_FILE, and keeps a copy of the old file with the ending ".old". Acquires
// DRIVER_CONF_LOCK.
//
// Calls `change` for each line that sets an option. `change` can replace the line, and returns true if this is a line
// that the caller wants to change. Comments and other lines are not passed to `change`.
//
//     changeFrfcConf([&](const std::string& option, std::string& line) {
//         if (option != "frfc0_automap")
//             return false;
//         line = "int frfc0_automap = 0;\n";
//         return true;
//     });
//
// If it fails, the file has not changed. Returns RM_STATUS_ERROR_PARAM_FILE_OPEN if there is no such file.
// Returns RM_STATUS_ERROR_PARAM_FILE_WRITE if `change` never returned true, if FRFC_CONF_FILE is not a link, or if the
// file cannot be written.
RM_STATUS changeFrfcConf(const std::function<bool(const std::string& option, std::string& line)>& change);

// Replace the content of FRFC_CONF_FILE, or of the file with the options for modprobe. Each line must end with a
// newline. They keep a copy of the old file with the ending ".old". The caller holds DRIVER_CONF_LOCK.
//
// LinuxWriteModprobeFile() adds `optionsLine` at the end of the file, after a new header. If `afterHeader` is not 0,
// and `lines` contains a header, it adds the line after that header.
//
// They return RM_STATUS_OK, RM_STATUS_ERROR_PARAM_FILE_OPEN or RM_STATUS_ERROR_PARAM_FILE_WRITE.
RM_STATUS LinuxWriteConfFile(const std::vector<std::string>& lines);
RM_STATUS LinuxWriteModprobeFile(const std::vector<std::string>& lines, int afterHeader,
                                 const std::string& optionsLine);
// Removes the header from a file that contains no options for the driver.
RM_STATUS LinuxCleanupModprobeFile(const char* path);
// Finds the file with the options for modprobe. Returns 0, with 1 or 2 in `kind`. Returns 1, with 0 in `kind`, if there
// is no such file and none can be created.
int getDriverParamFileType(uint32_t* kind);

// Edit a line of the form "options frfc KEY=VALUE ...". After that, the line has no newline. A line without entries
// becomes empty. They return RM_STATUS_OK, or RM_STATUS_ERROR_PARAM_INTERNAL if a line has less than two words.
int updateEntry(std::string& optionsLine, const char* key, uint32_t value);
int removeEntry(std::string& optionsLine, const char* key);
// Adds the entries of `furtherLine` whose keys are not yet in `optionsLine`. Never adds an entry for `key`.
int mergeEntry(std::string& optionsLine, const std::string& furtherLine, const char* key);

// ---- Sysfs

// Sets the queue depth of all disks that are connected to a port. Returns RM_STATUS_ERROR_INVALID_HANDLE if the port
// has no SCSI host, or RM_STATUS_ERROR_PARAM_IOCTL_SET if all disks reject the value.
RM_STATUS SetLunQueueDepthUnixSysfs(int board, HBA_NAME port, uint32_t depth);
// Returns the number of the port's SCSI host, or -1 if there is none.
int findSysfsHostIdByWwn(HBA_NAME port);

// ---- Initial ramdisk. It contains a copy of the driver's options.

// Starts a background process that builds the ramdisk again. This process continues when the calling process ends.
// Returns 0, or 1 if the process cannot be started.
int fork_ramdisk_task();
// Returns the process id of a running `zoziro`, the command-line tool, or 0 if there is none.
int GetZozIroPid();
