// Functions for both the CSV and the XML document. They find the records that a part of the document shows, and the
// names and texts of the cells or attributes for each record.
#pragma once

#include <functional>

#include "rmapi/reports/records/Model.h"

namespace report {

enum class Document { csv, xml };

// The lists that lead from a record to other records below it, such as {fcPorts, targets, luns}. An empty path leads to
// the record itself.
using RecordPath = std::initializer_list<List>;

// Pass this constant to forEachRecord() in place of a condition, to visit all records.
inline constexpr Condition NO_CONDITION = nullptr;

// Calls visit() for all records to which the path leads from the start record. Skips the records that do not meet the
// condition.
void forEachRecord(const Record& start, std::span<const List> path, Condition condition,
                   const std::function<void(const Record&)>& visit);

// Calls visit() for each CSV cell or XML attribute that the view contains for this record, with its name and its text.
void forEachFieldInView(View view, const Record& record, Document document,
                        const std::function<void(std::string_view name, std::string_view text)>& visit);

}  // namespace report
