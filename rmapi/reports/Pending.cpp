// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "RmEncryption.h"

#define PENDING(name, ...)                                                \
    __attribute__((weak)) RM_STATUS name(HBA_NAME, HBA_NAME, __VA_ARGS__) \
    {                                                                     \
        return RM_STATUS_ERROR_NOT_SUPPORTED;                             \
    }

PENDING(RM_GetKeyManagerVersion, char*)
PENDING(RM_GetSelectedKeyManagerClient, char*)
PENDING(RM_GetKeyManagerClientParamsFile, const char*)
PENDING(RM_ListKeyManagerClients, int32_t*, RM_KeyManagerName*)
PENDING(RM_GetRizSecInfo, char*, RM_RizSecInfo*)
PENDING(RM_ListCryptoParams, int32_t*, int32_t*)
PENDING(RM_ListELuns, int32_t*, RM_ELunName*)
PENDING(RM_GetPolicyFile, const char*)
PENDING(RM_ListEAdapters, int32_t*, RM_EAdapter*)
