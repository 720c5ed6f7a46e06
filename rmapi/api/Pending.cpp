// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/api/FwParamFeatures.h"
#include "rmapi/api/LocalCRM.h"

#define WEAK __attribute__((weak))

// FwParamFeatures.h
WEAK RM_STATUS CRM_GetFecEnable(HBA_NAME, uint8_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_SetFecEnable(HBA_NAME, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetFwParamFaPwwn(HBA_NAME, uint8_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_SetFwParamFaPwwn(HBA_NAME, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetFwParamDynamicDPort(HBA_NAME, uint8_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_SetFwParamDynamicDPort(HBA_NAME, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetCongestionParams(HBA_NAME, RM_FwParam*, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_SetCgnParam(HBA_NAME, const RM_FwParam*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetFwParamTopology(HBA_NAME, uint8_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_SetFwParamTopology(HBA_NAME, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetCongestionStats(HBA_NAME, void*, uint32_t, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }

// LocalCRM.h
WEAK uint32_t CRM_GetOsVersionStr(char*, uint32_t) { return 0; }
WEAK RM_STATUS CRM_GetPCIConfigInfo(HBA_NAME, void*, int, int, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME, uint8_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetLinkInfo(int, uint8_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_GetPersistLinkDownCfg(int, uint8_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_QueryNVMeBootParamSupport(int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS getDriverParamVal(HBA_NAME, const char*, uint32_t**) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS GetVPD(HBA_NAME, uint8_t*, uint32_t*) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK RM_STATUS CRM_ConvertVPD(uint8_t*, int) { return RM_STATUS_ERROR_NOT_SUPPORTED; }
WEAK const uint8_t* GetNextVpdEntry(const uint8_t*, char*, uint32_t, uint8_t*, uint32_t) { return 0; }
