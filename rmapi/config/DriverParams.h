// Driver parameters: what the driver offers, changes at run time and changes that last (driver configuration files).
#pragma once

#include "RmParams.h"
#include "common/Files.h"

// The records of the last list call, one buffer per thread; callers copy them out before the next call.
extern thread_local RM_DriverParam gDriverParamsBuf1[MAX_DRIVER_PARAMS];

RM_STATUS GetDriverParams(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobal(HBA_NAME port, uint32_t* count);
RM_STATUS SetDriverParam(HBA_NAME port, const char* request, uint32_t flags);  // "name=value", SET_PARAM_*
// Board -1: the board of the port.
RM_STATUS GetCfgParamUnix(int board, HBA_NAME port, RM_DriverParam* params, uint32_t* count);
RM_STATUS SetCfgParamUnix(int board, HBA_NAME port, int index, uint32_t value);
int ConvertDriverParamsToGeneralFormat(RM_DriverParam* destination, const void* shortRecords, int count);
int CopyDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);
int SwapDriverParams(RM_DriverParam* destination, const RM_DriverParam* source, int count);
int IsCommentLine(const char* line, int* position = nullptr);

// Linux: run-time pass, then the permanent one.
RM_STATUS SetDriverParamLinux(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
RM_STATUS GetDriverParamsLinux(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV1(HBA_NAME port, uint32_t* count);
RM_STATUS GetDriverParamsGlobalLinuxV2(HBA_NAME port, uint32_t* count);
RM_STATUS SdpLinuxDynamic(HBA_NAME port, const char* request, uint32_t flags, uint32_t driverType);
RM_STATUS SdpLinuxPermGlobalV1(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermGlobalV2(HBA_NAME port, const char* request, uint32_t flags);
RM_STATUS SdpLinuxPermSpecific(HBA_NAME port, const char* request, uint32_t flags);

// The legacy driver configuration file and the modprobe options, as blocks of lines in slots of equal width; the caller
// frees a block.
char* LinuxReadConfFile(uint32_t* count, uint32_t* width, RM_STATUS* status);
RM_STATUS LinuxWriteConfFile(uint32_t count, uint32_t width, const char* lines);
char* LinuxReadModprobeFile(uint32_t* count, uint32_t* width, RM_STATUS* status);
RM_STATUS LinuxWriteModprobeFile(uint32_t count, uint32_t width, const char* lines, int afterHeader,
                                 const char* optionsLine);
RM_STATUS LinuxCleanupModprobeFile(const char* path);
int getDriverParamFileType(uint32_t* kind);
int updateEntry(char* optionsLine, const char* key, uint32_t value);
int removeEntry(char* optionsLine, const char* key);
int mergeEntry(char* optionsLine, const char* furtherLine, const char* key);
void stripEntry(char* line);

// The file "/etc/frfc.conf", a symbolic link, and changes of it that several areas make.
#define FRFC_CONF_FILE "/etc/frfc.conf"
// Held from reading a driver configuration file to having replaced it, by every writer of one.
class DriverConfLock {
public:
    DriverConfLock();

private:
    FileChangeLock m_lock;
};

RM_STATUS SetLunQueueDepthUnixSysfs(int board, HBA_NAME port, uint32_t depth);
int findSysfsHostIdByWwn(HBA_NAME port);
int readSysfsNode(const char* path, char* text, int size);  // terminated, cut at its first line end; 0 or 1

// Rebuilds the initial ramdisk in the background after a permanent change.
int fork_ramdisk_task();
void create_init_ram_disk(int child);
int GetZozIroPid();
