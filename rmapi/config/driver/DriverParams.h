// Functions that list driver parameters, change them in the running driver, and store changes in the driver's
// configuration files.
//
// Some functions have both arguments `board` and `port`. If `board` is BOARD_OF_PORT, they use the board of this port.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "RmParams.h"

constexpr int BOARD_OF_PORT = -1;

// The functions that list parameters write their result to this buffer. The next such call in the same thread
// overwrites the result.
extern thread_local RM_DriverParam gDriverParamsBuf1[MAX_DRIVER_PARAMS];

// These functions write to gDriverParamsBuf1 a list of the parameters that users can change. `count` receives the
// number of parameters.
//
// GetDriverParams() lists the parameters that can be set for this port alone, with their current values.
// GetDriverParamsGlobal() lists the parameters that can be set for all ports together, with the values from the
// driver's configuration file. The driver uses these values when it is loaded the next time.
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
// Returns whether users can see and change a parameter: for a single port if `kind` is PARAM_PER_PORT, or for all ports
// together if `kind` is PARAM_GLOBAL.
bool isUserChangeable(const RM_DriverParam& param, uint16_t kind);
// Changes a parameter in the running driver. `index` is the position in the list from GetCfgParamUnix(). Returns
// RM_STATUS_ERROR_PARAM_IOCTL_SET if the driver rejects the change.
RM_STATUS SetCfgParamUnix(int board, HBA_NAME port, int index, uint32_t value);

// These functions copy `count` records, and make sure that their texts end with a null character. They return `count`.
// ConvertDriverParamsToGeneralFormat() converts the records of older drivers, which have 116 bytes and shorter names.
// SwapDriverParams() also reverses the byte order of all numbers.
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
// These functions change a parameter only in the configuration file: the first two for all ports of the host, the third
// for one port. "V1" means drivers up to version 7, and "V2" means later drivers.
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

// These functions read a configuration file of the driver. LinuxReadConfFile() reads FRFC_CONF_FILE, which belongs
// to drivers up to version 7. LinuxReadModprobeFile() reads the file with the options for modprobe, which belongs
// to later drivers.
//
// They return a block that contains `count` lines. Each line occupies `width` bytes, and ends with its newline and a
// null character. The caller must free the block. If they return null, `status` receives the reason:
// RM_STATUS_ERROR_PARAM_FILE_OPEN if the file cannot be read, or RM_STATUS_ERROR_BUFFER_ALLOC if there is no memory.
char* LinuxReadConfFile(uint32_t* count, uint32_t* width, RM_STATUS* status);
char* LinuxReadModprobeFile(uint32_t* count, uint32_t* width, RM_STATUS* status);

// Reads the value of one driver option from the configuration file of a VMware host. `name` is for example
// "log_verbose", with or without "frfc_" before it. If the file sets the option several times, the last value counts.
// If the file does not contain the option, `*value` becomes -1. Returns the pointer `value`, so that a caller can use
// the value in the same expression.
int32_t* readVMwareConfFile(const char* name, int32_t* value);

// The name of a FileLock. Each process must hold this lock from the moment when it reads a configuration file of the
// driver until it has replaced the file.
#define DRIVER_CONF_LOCK "driverconf_lock"

// A symbolic link to the driver's configuration file. When the library writes the configuration file, it replaces the
// file to which this link leads, and not the link. If this path is a file and not a link, the library cannot write the
// configuration.
#define FRFC_CONF_FILE "/etc/frfc.conf"

// Changes options in FRFC_CONF_FILE, and keeps a copy of the old file with the ending
// ".old". Acquires DRIVER_CONF_LOCK.
//
// Calls `change` for each line that sets an option, but not for comments and other lines. `change` can replace
// the line. It must return true at least once: this means that the file contains the option that the caller
// wants to change.
//
//     changeDriverConfigFile([&](const std::string& option, std::string& line) {
//         if (option != "frfc0_automap")
//             return false;
//         line = "int frfc0_automap = 0;\n";
//         return true;
//     });
//
// The file changes only if the function succeeds. Returns RM_STATUS_ERROR_PARAM_FILE_OPEN if there is no such file.
// Returns RM_STATUS_ERROR_PARAM_FILE_WRITE if `change` never returned true, if the path FRFC_CONF_FILE is a file and
// not a link to the configuration file, or if the configuration file cannot be written.
RM_STATUS changeDriverConfigFile(const std::function<bool(const std::string& option, std::string& line)>& change);

// LinuxWriteConfFile() replaces the content of FRFC_CONF_FILE, and LinuxWriteModprobeFile() replaces the content of the
// file with the options for modprobe. Each line must end with a newline. Both functions keep a copy of the old file
// with the ending ".old". The caller must hold DRIVER_CONF_LOCK.
//
// LinuxWriteModprobeFile() also adds `optionsLine` to the file, directly after the comment "# Dovove frfc options" (the
// *header*). If `useExistingHeader` is 1 and `lines` contains a header, this header is used. Otherwise the function
// adds a new header at the end of the file.
//
// They return RM_STATUS_OK, RM_STATUS_ERROR_PARAM_FILE_OPEN or RM_STATUS_ERROR_PARAM_FILE_WRITE.
RM_STATUS LinuxWriteConfFile(const std::vector<std::string>& lines);
RM_STATUS LinuxWriteModprobeFile(const std::vector<std::string>& lines, int useExistingHeader,
                                 const std::string& optionsLine);
// Removes the header "# Dovove frfc options" from a modprobe file if the file contains no options for the driver.
RM_STATUS LinuxCleanupModprobeFile(const char* path);
// Finds the file with the options for modprobe. In spite of its name, this function also creates the file if there is
// none. Returns 0, and sets `kind` to 1 if the file is /etc/modprobe.d/riz-frfc.conf, or to 2 if the file is
// /etc/modprobe.conf. Returns 1, and sets `kind` to 0, if there is no such file and it cannot be created.
int getDriverParamFileType(uint32_t* kind);

// These functions edit a line of the form "options frfc KEY=VALUE ...". They remove its newline. If no entries
// remain, the line becomes empty. They return RM_STATUS_OK, or RM_STATUS_ERROR_PARAM_INTERNAL if a line has less
// than two words.
int updateEntry(std::string& optionsLine, const char* key, uint32_t value);
int removeEntry(std::string& optionsLine, const char* key);
// Merges two lines: copies the entries of `furtherLine` into `optionsLine`. Does not copy the entry `key`, which the
// caller has already set or removed in `optionsLine`. If both lines contain an entry with the same key, the entry in
// `optionsLine` remains.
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
