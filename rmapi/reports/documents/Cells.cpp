#include "rmapi/reports/documents/Cells.h"

namespace report {

void forEachRecord(const Record& start, std::span<const List> path, Condition condition,
                   const std::function<void(const Record&)>& visit)
{
    if (!path.empty())
        for (const Record& record : start.each(path.front()))
            forEachRecord(record, path.subspan(1), condition, visit);
    else if (!condition || condition(start))
        visit(start);
}

// Returns the name of the CSV column or XML attribute that shows this field.
static std::string_view getFieldNameInDocument(const Fields& group, const Field& field, const Record& record,
                                               Document document)
{
    // The view can replace the name of a single field (see Fields::as()).
    if (group.name)
        return group.name;
    if (document == Document::xml && field.xmlName)
        return field.xmlName;
    // An empty title means that the label of the record is the name of the field.
    return *field.title ? field.title : std::string_view(record.label);
}

void forEachFieldInView(View view, const Record& record, Document document,
                        const std::function<void(std::string_view name, std::string_view text)>& visit)
{
    for (const Fields& group : view) {
        const bool isShown = !group.condition || group.condition(record);
        // If the record does not meet the condition, the XML document omits these fields. The CSV document has cells
        // with the fallback text, if there is one.
        if (!isShown && (document == Document::xml || !group.fallbackText))
            continue;
        // Usually the path is empty, and forEachRecord() visits only this record. Otherwise it visits each child record
        // in group.list.
        const size_t pathLength = group.list == List::none ? 0 : 1;
        const std::span<const List> path(&group.list, pathLength);
        forEachRecord(record, path, NO_CONDITION, [&](const Record& holder) {
            for (const Field& field : group.fields)
                visit(getFieldNameInDocument(group, field, holder, document),
                      isShown ? std::string_view(holder.get(field)) : group.fallbackText);
        });
    }
}

}  // namespace report
