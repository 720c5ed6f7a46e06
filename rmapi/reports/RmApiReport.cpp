#include "RmReport.h"
#include "rmapi/reports/Report.h"

RM_STATUS RM_GenerateSANReport(const char* fileName, uint32_t format)
{
    return GetAllHostInfo(fileName && *fileName ? fileName : nullptr, uint8_t(format));
}

RM_STATUS RM_GetReportHostCount(uint8_t* count)
{
    return count ? GetHostCount(count) : RM_STATUS_ERROR_INVALID_ARG;
}
