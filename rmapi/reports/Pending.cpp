// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "RmReport.h"
#include "rmapi/reports/Report.h"

#define WEAK __attribute__((weak))

WEAK RM_STATUS RM_GetReportHostCount(uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK void* GetAllHostInfo(const char*, uint8_t)
{
    return nullptr;
}
