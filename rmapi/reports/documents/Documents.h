// The two documents of a report. Each has the site gathered, and writes it; without a file name to standard output.
#pragma once

#include "rmapi/reports/records/Model.h"
#include "rmapi/reports/writers/CsvWriter.h"

namespace report {

// 200 when the file does not open, 179 when it cannot be written.
RM_STATUS CreateAllCSVs(const char* fileName);
RM_STATUS CreateAllNodes(const char* fileName);

// The sections of converged adapters.
void AppendJXAdapterInfoToCSV(const Record& site, CParentRow& root);

}  // namespace report
