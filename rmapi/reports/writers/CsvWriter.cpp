#include "rmapi/reports/writers/CsvWriter.h"

namespace report {

CRow::CRow(std::string_view name)
{
    appendCell(name);
}

void CRow::SetNextValue(std::string_view value)
{
    m_text += ',';
    appendCell(value);
}

void CRow::appendCell(std::string_view value)
{
    // A cell contains only the first line of the value, so that a row of the table is always one line of the file.
    m_text += '"';
    for (const char character : value.substr(0, value.find('\n')))
        m_text.append(character == '"' ? 2 : 1, character);
    m_text += '"';
}

template <typename Row>
static Row& addCsvRow(CParentRow& parent, std::string_view name)
{
    auto row = std::make_unique<Row>(name);
    Row& added = *row;
    added.SetLevel(parent.nGetLevel() + 1);
    parent.AddChildRow(std::move(row));
    return added;
}

std::unique_ptr<CParentRow> CCSVWriter::CreateParentRow(std::string_view name)
{
    return std::make_unique<CParentRow>(name);
}

CParentRow& CCSVWriter::CreateParentRow(CParentRow& parent, std::string_view name)
{
    return addCsvRow<CParentRow>(parent, name);
}

CRow& CCSVWriter::CreateChildRow(CParentRow& parent, std::string_view name)
{
    return addCsvRow<CRow>(parent, name);
}

void CCSVWriter::OpenFile()
{
    if (m_output.open())
        return;
    // The document follows this message on standard output.
    m_output.useStandardOutput();
    WriteData("Cannot open file for writing. Redirecting to console....\n\n\n");
}

void CCSVWriter::WriteRows(const CRow& row)
{
    // An empty line precedes each parent row except for the root (level 0). The commas are empty cells, whose number
    // shows the level of the row.
    const auto* parent = dynamic_cast<const CParentRow*>(&row);
    if (parent && row.nGetLevel() != 0)
        WriteData("\n");
    WriteData(std::string(size_t(row.nGetLevel()), ',') + row.GetValues() + '\n');
    for (size_t i = 0; parent && i < parent->nGetNoOfChildren(); ++i)
        WriteRows(*parent->GetChildRow(i));
}

}  // namespace report
