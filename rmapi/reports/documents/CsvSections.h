// Describes a section of the CSV document as data: its title, its header row, and the rows for each adapter.
#pragma once

#include "rmapi/reports/documents/Cells.h"
#include "rmapi/reports/subjects/Dcb.h"
#include "rmapi/reports/subjects/Encryption.h"
#include "rmapi/reports/subjects/ProductData.h"
#include "rmapi/reports/subjects/Profiles.h"
#include "rmapi/reports/subjects/Registers.h"
#include "rmapi/reports/writers/CsvWriter.h"

namespace report {

using Views = std::initializer_list<View>;  // the cells of a row, in this order

// A header row. It contains the titles of all fields, even of those whose condition is not met.
struct CsvHeader {
    const char* firstCell = nullptr;  // null if the section has no header row
    Views views = {};
};

// Adds a row for each record to which the path leads, if the record meets the condition. The first cell contains the
// name of the host.
struct CsvRows {
    RecordPath path;
    Views views;
    Condition condition = nullptr;
    bool hasHeaderPerRow = false;                                       // each row has its own header row
    void (*addMoreRows)(CParentRow& section, const Record&) = nullptr;  // adds more rows after each row

    // These functions return a copy with a different path, or with a different path and condition.
    constexpr CsvRows withPath(RecordPath newPath) const { return withPath(newPath, condition); }
    constexpr CsvRows withPath(RecordPath newPath, Condition newCondition) const
    {
        return {newPath, views, newCondition, hasHeaderPerRow, addMoreRows};
    }
};

inline constexpr RecordPath EACH_ADAPTER = {List::hosts, List::adapters};

struct CsvSection {
    const char* title;
    CsvHeader header;
    std::initializer_list<CsvRows> rows;
    RecordPath scope = EACH_ADAPTER;  // leads from the site to the records where the paths of the rows start
};

// Adds a section with its header and all its rows. Returns the row with the title, to which the caller can add more
// rows.
CParentRow& addSection(CParentRow& root, const CsvSection& section, const Record& site);
void addHeader(CParentRow& section, const CsvHeader& header);
// Adds a row with the names or with the texts of a view. If the view has no cells for this record, the row has a single
// cell with the fallback text.
enum class Show { names, texts };
void addCells(CParentRow& section, View view, const Record& record, Show show, std::string_view fallback = "");

// ---- Definitions for the sections of both Fibre Channel and converged adapters

inline constexpr CsvHeader FillTranceiverDataHeader = {"HostName", {TrancvrHeader}};
inline constexpr CsvRows FillTranceiverDataCSV = {
    {List::fcPorts, List::transceiver}, {TrancvrHeader}, hasTransceiverData};

inline constexpr CsvRows FillPortDiagnosticsCSVHeaderAndData = {
    {List::fcPorts, List::pciData}, {{adapterName, portWwn}, PciRegisters}, nullptr, true};

inline constexpr View ONE_GROUP = {sPriorityGroup};
inline constexpr CsvHeader FillCEECSVHeader = {
    "Host", {CnaCeeHeader, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP}};
inline constexpr CsvRows FillCEECSVData = {
    {List::fcPorts, List::cnaCeeInfo}, {CnaCeeHeader, {Fields(sPriorityGroup).ofEach(List::groups)}}, showsDcb};

inline constexpr CsvHeader FillCEEFeatureHeader = {"Host", {CeeFeatures}};
inline constexpr CsvRows FillCEEFeature = {{List::fcPorts, List::cnaCeeInfo}, {CeeFeatures}, showsDcb};

inline constexpr CsvHeader FillQEVDataCSVHeader = {"Host", {QEVListCSVHeader}};
inline constexpr CsvRows FillQEVCSVData = {{List::qevList}, {QEVListCSVHeader}, isFcoe};

// ---- Headers that no section uses

inline constexpr CsvHeader FillKeyMgrClientHeader = {"HostName", {KeyMgrClientHeader}};
inline constexpr CsvHeader FillCipherHeader = {"HostName", {CipherHeader}};
inline constexpr CsvHeader FillELunHeader = {"HostName", {ELunHeader}};
inline constexpr CsvHeader FillEAdapterHeader = {"HostName", {EAdapterInformation}};

}  // namespace report
