// Writes a tree of rows to a CSV file, parents before their children. The empty cells at the start of a row show its
// level in the tree:
//
//     "Hosts"
//
//     ,"HostInformation"
//     ,,"HostName","HostId"
#pragma once

#include <memory>
#include <vector>

#include "rmapi/reports/writers/Output.h"

namespace report {

class CRow {
public:
    explicit CRow(std::string_view name);
    virtual ~CRow() = default;
    CRow(const CRow&) = delete;
    CRow& operator=(const CRow&) = delete;

    // Appends a cell with the first line of the value. The constructor has already added the first cell, which contains
    // the name of the row.
    void SetNextValue(std::string_view value);
    const std::string& GetValues() const { return m_text; }
    int nGetLevel() const { return m_level; }
    void SetLevel(int level) { m_level = level; }

private:
    void appendCell(std::string_view value);

    std::string m_text;
    int m_level = 0;
};

class CParentRow : public CRow {
public:
    using CRow::CRow;

    void AddChildRow(std::unique_ptr<CRow> row) { m_children.push_back(std::move(row)); }
    const CRow* GetChildRow(size_t index) const
    {
        return index < m_children.size() ? m_children[index].get() : nullptr;
    }
    size_t nGetNoOfChildren() const { return m_children.size(); }

private:
    std::vector<std::unique_ptr<CRow>> m_children;
};

class CCSVWriter {
public:
    CCSVWriter() = default;  // writes to standard output
    explicit CCSVWriter(const char* fileName) : m_output(fileName) {}

    // The first function creates the root of a tree. The others append a child to a parent row.
    static std::unique_ptr<CParentRow> CreateParentRow(std::string_view name);
    static CParentRow& CreateParentRow(CParentRow& parent, std::string_view name);
    static CRow& CreateChildRow(CParentRow& parent, std::string_view name);

    // Creates or empties the file. If this fails, writes a message to standard output, and WriteRows() then writes the
    // document to standard output, too.
    void OpenFile();
    void WriteRows(const CRow& row);  // writes the row and all its children
    void WriteData(std::string_view text) { m_output.write(text); }
    void CloseFile() { m_output.close(); }
    RM_STATUS status() const { return m_output.status(); }

private:
    Output m_output;
};

}  // namespace report
