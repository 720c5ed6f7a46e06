// What both documents do with views and records.
#pragma once

#include <functional>

#include "rmapi/reports/records/Model.h"

namespace report {

enum class Document { csv, xml };

// The lists that lead from a record down to others, such as {fcPorts, targets, luns}. Without any it is itself.
using RecordPath = std::initializer_list<List>;

// In the order of the tree, those that meet the condition, if there is one.
void forEachRecord(const Record& from, std::span<const List> path, Condition condition,
                   const std::function<void(const Record&)>& visit);

// The names and texts that the view has for the record.
void forEachCell(View view, const Record& record, Document document,
                 const std::function<void(std::string_view name, std::string_view text)>& visit);

}  // namespace report
