// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/mal/FirmwareLog.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/mal/MalDiag.h"
#include "rmapi/cna/mal/MalFunction.h"
#include "rmapi/cna/mal/MalLogging.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPaths.h"
#include "rmapi/cna/mal/MalPersonality.h"
#include "rmapi/cna/mal/MalPhy.h"
#include "rmapi/cna/mal/MalPort.h"
#include "rmapi/cna/mal/MalVpd.h"

#define WEAK __attribute__((weak))

// FirmwareLog.h
WEAK RM_STATUS GetBcEventLogConfigDataAll(int32_t, EventLogConfigAll*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS ValidateConfigDataModule(int32_t, EventLogModuleConfig*, int*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetBcEventLogConfigDataModule(int32_t, EventLogModuleConfig*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetBcEventLogTraceLevel(int32_t, int32_t, int, int, int, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS SetBcDefaultLoggingConfig(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GenerateEfdDump(int32_t, int, const char*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS GenerateCoreDump(int32_t, const char*, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Dmp_DizaReport(uint32_t, FILE*)
{
    return RM_STATUS_OK;
}
WEAK RM_STATUS Dmp_CopyToMal_SnapshotMode(char*, uint32_t, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Dmp_MapFromMal_TraceLevel(int32_t*, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Dmp_MapToMal_TraceLevel(int32_t*, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Dmp_CopyFromMal_ConfigDataModule(int, EventLogModuleConfig*, const MalExtFatModule*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Dmp_CopyToMal_ConfigDataModule(MalExtFatModule*, const EventLogModuleConfig*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalController.h
WEAK int MAL_isControllerAlive(int32_t)
{
    return 1;
}
WEAK RM_STATUS MAL_GetBCProperties(int32_t, MAL_ControllerProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetEventLogEntry(int32_t, uint32_t, MAL_EventLogEntry*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ClearEventLog(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetFatData(int32_t, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ClearFatData(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_UpgradeFlash(int32_t, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ResetFactoryDefaults(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_EraseConfiguration(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_EraseConfig(int32_t, const char*, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_Run_FwCli(int32_t, const char*, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetDizaDebugLevel(uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalDiag.h
WEAK RM_STATUS MAL_GetDiagnosticsProperties(int32_t, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_EnterLoopbackMode(int32_t, int32_t, int32_t, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ExitLoopbackMode(int32_t, int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RunDIZADmaTest(int32_t, DIZA_DiagCtl*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RunNUVINWLoopbackTest(int32_t, int32_t, DIZA_DiagCtl*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RunOneDmaTest(int32_t, uint32_t, DIZA_DiagCtl*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RunOneNWLoopbackTest(int32_t, int32_t, uint32_t, DIZA_DiagCtl*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RunMDIOSelfTest(int32_t, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS RunTDRTest(int32_t, Mal10GBaseTTdrResult*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalFunction.h
WEAK RM_STATUS MAL_GetGroup_PCI(int32_t, MAL_PciGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_Driver(int32_t, MAL_DriverGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_vNIC(int32_t, MAL_VnicGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetLogicalLinkStatus(int32_t, char[MAL_TEXT])
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_Dump_PciConfigRegion(int32_t, const char*, uint8_t[MAL_PCI_CONFIG_BYTES])
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalLogging.h
WEAK RM_STATUS MAL_GetExtFatData(int32_t, MalExtFatData*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetExtFatModule(int32_t, const MalExtFatModule*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_EnableLoggingOnAllModules(int32_t, int32_t, int, int, int, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DisableLoggingOnAllModules(int32_t, int, int, int, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetDefaultLoggingConfig(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_RetrieveArmLog(int32_t, const char*, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_RetrieveCoreDump(int32_t, const char*, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalNic.h
WEAK RM_STATUS MAL_GetGroup_NetworkBootConfiguration(int32_t, MAL_NetworkBootGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_Cim(int32_t, MAL_CimGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_NicPhysicalHBA(int32_t, MAL_NicPhysicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetNicPhysicalProperties(int32_t, MAL_NicPhysicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetNicPhysicalPropertiesForDiscovery(int32_t, MAL_NicPhysicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetNicPhysicalProperties(int32_t, const MAL_NicPhysicalSettings*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetNetbootParams(int32_t, const char*, int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetVLANProps(int32_t, uint32_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetVolatileMACAddress(int32_t, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetNonVolatileMACAddress(int32_t, HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t, MalSriovVfList*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetNICLogicalHbaTag(int32_t, HBA_NAME, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t, HBA_NAME, MalVfProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetNIC_SRIOV_VFProps()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalPaths.h
WEAK RM_STATUS MAL_GetPropValFromPath(const char*, char*, uint32_t*, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetPropValFromPath(const char*, const char*, uint32_t, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DoActionFromPath(const char*, uint32_t, const char* const*, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS _GetDizaTagFromPath(const char*, int32_t*, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalPersonality.h
WEAK RM_STATUS MAL_GetAdapterPersonalityInfo(int32_t, PersonalityProp*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ChangeAdapterPersonality(int32_t, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetPortLinkReconfigInfo(int32_t, MalLinkReconfigInfo*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetPortLinkReConfigInfo(int32_t, uint32_t, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalPhy.h
WEAK RM_STATUS MAL_10GBaseT_GetAttributes(int32_t, Mal10GBaseTAttributes*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_10GBaseT_GetStatistics(int32_t, Mal10GBaseTStatistics*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_10GBaseT_ClearCounters(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_10GBaseT_SelfTest(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_10GBaseT_GetSelfTestResult(int32_t, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_10GBaseT_RunTDR(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_10GBaseT_GetTDRResult(int32_t, Mal10GBaseTTdrResult*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalPort.h
WEAK RM_STATUS MAL_GetGroup_PortDiscoveryAndConfiguration(int32_t, MAL_PortProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetPortPhysicalProperties(int32_t, MAL_PortProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_Dump_Transceiver(int32_t, const char*, uint32_t[MAL_TRANSCEIVER_WORDS])
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetPhysicalLinkStatus(int32_t, char[MAL_TEXT], int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetPortPhysicalProperties(int32_t, const MAL_PortSettings*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetPhyPortSpeedSettings(int32_t, MalPhySpeedSettings*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetPhyPortSpeedSettings(int32_t, const char*, int, int8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetTxThrottle(int32_t, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetTxThrottle(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetVNTagState(int32_t, int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetVNTagState(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_VNTagConfigProvisionInfo(int32_t, int32_t, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalVpd.h
WEAK RM_STATUS MAL_GetVPD(int32_t, uint8_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetFRUVPD(int32_t, uint8_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
