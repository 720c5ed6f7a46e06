#include "RmReport.h"
#include "rmapi/reports/Report.h"

RM_STATUS RM_GenerateSANReport(const char* fileName, uint32_t format)
{
    GetAllHostInfo(fileName && *fileName ? fileName : nullptr, uint8_t(format));
    return RM_STATUS_OK;
}
