// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/config/DriverParams.h"

#define WEAK __attribute__((weak))

// DriverParams.h
WEAK thread_local RM_DriverParam gDriverParamsBuf1[MAX_DRIVER_PARAMS];
WEAK RM_STATUS GetDriverParams(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetDriverParamsGlobal(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetDriverParam(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetCfgParamUnix(int, HBA_NAME, RM_DriverParam*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetCfgParamUnix(int, HBA_NAME, int, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int ConvertDriverParamsToGeneralFormat(RM_DriverParam*, const void*, int)
{
    return 0;
}
WEAK int CopyDriverParams(RM_DriverParam*, const RM_DriverParam*, int)
{
    return 0;
}
WEAK int SwapDriverParams(RM_DriverParam*, const RM_DriverParam*, int)
{
    return 0;
}
WEAK int IsCommentLine(const char*, int*)
{
    return 0;
}
WEAK RM_STATUS SetDriverParamLinux(HBA_NAME, const char*, uint32_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetDriverParamsLinux(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetDriverParamsGlobalLinuxV1(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GetDriverParamsGlobalLinuxV2(HBA_NAME, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SdpLinuxDynamic(HBA_NAME, const char*, uint32_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SdpLinuxPermGlobalV1(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SdpLinuxPermGlobalV2(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SdpLinuxPermSpecific(HBA_NAME, const char*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK char* LinuxReadConfFile(uint32_t*, uint32_t*, RM_STATUS*)
{
    return 0;
}
WEAK RM_STATUS LinuxWriteConfFile(uint32_t, uint32_t, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK char* LinuxReadModprobeFile(uint32_t*, uint32_t*, RM_STATUS*)
{
    return 0;
}
WEAK RM_STATUS LinuxWriteModprobeFile(uint32_t, uint32_t, const char*, int, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS LinuxCleanupModprobeFile(const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int getDriverParamFileType(uint32_t*)
{
    return 0;
}
WEAK int updateEntry(char*, const char*, uint32_t)
{
    return 0;
}
WEAK int removeEntry(char*, const char*)
{
    return 0;
}
WEAK int mergeEntry(char*, const char*, const char*)
{
    return 0;
}
WEAK void stripEntry(char*) {}
WEAK RM_STATUS SetLunQueueDepthUnixSysfs(int, HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK int findSysfsHostIdByWwn(HBA_NAME)
{
    return 0;
}
WEAK int readSysfsNode(const char*, char*, int)
{
    return 0;
}
WEAK int fork_ramdisk_task()
{
    return 0;
}
WEAK void create_init_ram_disk(int) {}
WEAK int GetZozIroPid()
{
    return 0;
}
