// Encryption: the calls run here, whatever host and port they name.
#include "RmEncryption.h"
#include "common/Log.h"

#define RUN_HERE(name, arguments, ...)                                 \
    RM_STATUS RM_##name(HBA_NAME, HBA_NAME __VA_OPT__(, ) __VA_ARGS__) \
    {                                                                  \
        trace(TRACE_ENTRY, "%s:", __func__);                           \
        return LRM_##name arguments;                                   \
    }

RM_ENCRYPTION_CALLS(RUN_HERE)
RUN_HERE(InitializeKeyManagerClient, ())

const char* RM_GetRizSecErrorString(HBA_NAME, HBA_NAME)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return LRM_GetRizSecErrorString();
}
