// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/diag/Dumps.h"

#define WEAK __attribute__((weak))

// Dumps.h
WEAK RM_STATUS Dump_DriverDumpEpt(int, void*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Dump_TemperatureDumpEpt(int, uint32_t, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Dump_ForceFFSDump(int)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK uint32_t CRM_DumpDizaReport(uint32_t, void*)
{
    return 0;
}
