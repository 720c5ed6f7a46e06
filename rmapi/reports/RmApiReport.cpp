#include "RmReport.h"
#include "rmapi/reports/Report.h"

RM_STATUS RM_GenerateSANReport(const char* fileName, uint32_t format)
{
    // Without a file name, the report goes to standard output. An empty name means the same.
    return GetAllHostInfo(fileName && *fileName ? fileName : nullptr, uint8_t(format));
}

// Despite its name, this function returns the number of ports that the running report still has to read.
RM_STATUS RM_GetReportHostCount(uint8_t* count)
{
    return count ? GetHostCount(count) : RM_STATUS_ERROR_INVALID_ARG;
}
