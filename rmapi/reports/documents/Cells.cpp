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

static std::string_view getCellName(const Fields& fields, const Field& field, const Record& record, Document document)
{
    if (fields.name)
        return fields.name;
    if (document == Document::xml && field.xmlName)
        return field.xmlName;
    // A field without a title has the label of its record as its name.
    return *field.title ? field.title : std::string_view(record.label);
}

void forEachCell(View view, const Record& record, Document document,
                 const std::function<void(std::string_view name, std::string_view text)>& visit)
{
    for (const Fields& fields : view) {
        const bool isShown = !fields.condition || fields.condition(record);
        if (!isShown && (document == Document::xml || !fields.fallbackText))
            continue;
        // If fields.list names a list, the fields belong to each child record in this list, and not to the record
        // itself.
        const std::span<const List> path(&fields.list, fields.list == List::none ? 0u : 1u);
        forEachRecord(record, path, NO_CONDITION, [&](const Record& holder) {
            for (const Field& field : fields.fields)
                visit(getCellName(fields, field, holder, document),
                      isShown ? std::string_view(holder.get(field)) : fields.fallbackText);
        });
    }
}

}  // namespace report
