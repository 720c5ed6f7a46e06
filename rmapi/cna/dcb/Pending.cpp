// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/dcb/MalDcb.h"

#define NOT_BUILT(name, ...)                          \
    __attribute__((weak)) RM_STATUS name(__VA_ARGS__) \
    {                                                 \
        return RM_STATUS_ERROR_NOT_SUPPORTED;         \
    }

// LocalCnaFcoeFuncs.h
NOT_BUILT(RIZ_CNA_FCOE_GetPortAttributes, HBA_NAME, HBA_PORTATTRIBUTES*)
NOT_BUILT(RIZ_CNA_GetPortEnabled, HBA_NAME, uint8_t*)

// MalDcb.h
NOT_BUILT(MAL_GetLldpProperties, int32_t, MalLldpProps*)
NOT_BUILT(MAL_SetLldpProperties, int32_t, const MalLldpProps*)
NOT_BUILT(MAL_GetDcbxPortVars, int32_t, MalDcbxPortVars*)
NOT_BUILT(MAL_SetDcbxPortVars, int32_t, const MalDcbxPortVars*)
NOT_BUILT(MAL_GetTags_PFC, int32_t, int32_t*, int32_t*)
NOT_BUILT(MAL_GetPfcProperties, int32_t, MalPriorityFlowProps*)
NOT_BUILT(MAL_SetPfcProperties, int32_t, const MalPriorityFlowProps*)
NOT_BUILT(MAL_GetTags_PGSettings, int32_t, int32_t*, int32_t*)
NOT_BUILT(MAL_GetPGProperties, int32_t, MalPgProps*)
NOT_BUILT(MAL_SetPGProperties, int32_t, const MalPgAdminProps*)
NOT_BUILT(MAL_SetPGPriorities, int32_t, const MalPgAdminProps*)
NOT_BUILT(MAL_SetPGBandwidths, int32_t, const MalPgAdminProps*)
NOT_BUILT(MAL_GetTags_QCN, int32_t, int32_t*, int32_t*, int32_t*)
NOT_BUILT(MAL_GetQCNProperties, int32_t, MalQcnProps*)
NOT_BUILT(MAL_SetQCNProperties, int32_t, const MalQcnProps*)
NOT_BUILT(MAL_GetAppTlvProperties, int32_t, MalAppTlvProps*)
NOT_BUILT(MAL_SetAppTlvProperties, int32_t, const MalAppTlvProps*)
NOT_BUILT(MAL_AddAppTlv, int32_t, const MalAppTlvAdd*)
NOT_BUILT(MAL_DelAppTlv, int32_t)
