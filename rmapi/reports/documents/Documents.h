// Creates the CSV and the XML document of a report.
#pragma once

#include "rmapi/reports/records/Model.h"
#include "rmapi/reports/writers/CsvWriter.h"

namespace report {

// These functions read the data of all hosts, and write a CSV or an XML document, to standard output if fileName is
// null. They return
// - RM_STATUS_OK if the document has been written
// - RM_STATUS_ERROR_OPENING_RESOURCE if the file could not be opened
// - RM_STATUS_ERROR_WRITING_FILE if the document could not be written completely
RM_STATUS CreateAllCSVs(const char* fileName);
RM_STATUS CreateAllNodes(const char* fileName);

// Adds the sections for converged adapters to the CSV document.
void AppendJXAdapterInfoToCSV(const Record& site, CParentRow& root);

}  // namespace report
