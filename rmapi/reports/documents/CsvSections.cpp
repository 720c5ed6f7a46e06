#include "rmapi/reports/documents/CsvSections.h"

namespace report {

void addRowWithColumnTitles(CParentRow& section, const CsvHeader& header)
{
    CRow& row = CCSVWriter::CreateChildRow(section, header.firstCell);
    for (const View view : header.views)
        for (const Fields& group : view)
            for (const Field& field : group.fields)
                // group.name replaces the title. It is only set if the group contains a single field (see
                // Fields::as()).
                row.SetNextValue(group.name ? group.name : field.title);
}

void addRowOfFields(CParentRow& section, View view, const Record& record, Show show, std::string_view fallback)
{
    CRow* row = nullptr;  // created with its first cell
    forEachFieldInView(view, record, Document::csv, [&](std::string_view name, std::string_view text) {
        const std::string_view cell = show == Show::names ? name : text;
        if (row)
            row->SetNextValue(cell);
        else
            row = &CCSVWriter::CreateChildRow(section, cell);
    });
    if (!row)
        CCSVWriter::CreateChildRow(section, fallback);
}

static void addRows(CParentRow& section, const CsvRows& rows, const Record& record)
{
    // If the rows have different columns, each row has its own titles above it.
    CRow* titles = rows.hasHeaderPerRow ? &CCSVWriter::CreateChildRow(section, "HostName") : nullptr;
    CRow& row = CCSVWriter::CreateChildRow(section, record.get(hostName));
    for (const View view : rows.views)
        forEachFieldInView(view, record, Document::csv, [&](std::string_view name, std::string_view text) {
            if (titles)
                titles->SetNextValue(name);
            row.SetNextValue(text);
        });
    if (rows.addMoreRows)
        rows.addMoreRows(section, record);
}

CParentRow& addSection(CParentRow& root, const CsvSection& section, const Record& site)
{
    CParentRow& parent = CCSVWriter::CreateParentRow(root, section.title);
    if (section.header.firstCell)
        addRowWithColumnTitles(parent, section.header);
    // section.scope usually finds the adapters, and rows.path the ports of one adapter. So all rows of an adapter are
    // together.
    forEachRecord(site, section.scope, NO_CONDITION, [&](const Record& scopeRecord) {
        for (const CsvRows& rows : section.rows)
            forEachRecord(scopeRecord, rows.path, rows.condition,
                          [&](const Record& record) { addRows(parent, rows, record); });
    });
    return parent;
}

}  // namespace report
