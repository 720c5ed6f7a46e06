#include "rmapi/reports/Report.h"

#include <mutex>

#include "common/ProcessWide.h"
#include "rmapi/reports/Gathering.h"
#include "rmapi/reports/documents/Documents.h"
#include "rmapi/reports/records/HostCalls.h"

using namespace report;

static RM_STATUS writeSanReport(const char* fileName, uint8_t format)
try {
    constexpr uint8_t XML = 1;
    const ReportLog log;  // reportTrace() writes to this log until the function returns
    reportTrace("Report file name %s with XML format : %d", fileName ? fileName : "", format);
    // Each of these functions reads all hosts, and writes one document.
    return format == XML ? CreateAllNodes(fileName) : CreateAllCSVs(fileName);
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_BUFFER_ALLOC;
}

// Despite its name, this function writes a report.
RM_STATUS GetAllHostInfo(const char* fileName, uint8_t format)
{
    // All reports of a process share the port counter and the log, so only one report is written at a time. A forked
    // child gets a new mutex, and does not wait for its parent.
    static constinit ProcessWide<std::mutex, AfterFork::Recreate> reportMutex;
    const std::lock_guard lock(reportMutex.get());
    const RM_STATUS status = writeSanReport(fileName, format);
    gPortCount.Init();  // no ports are left to read, see RM_GetReportHostCount()
    return status;
}

// Returns the number of ports that are still to be read, and not of hosts. The name comes from the API function
// RM_GetReportHostCount().
RM_STATUS GetHostCount(uint8_t* count)
{
    *count = uint8_t(gPortCount.GetPortCount());
    return RM_STATUS_OK;
}
