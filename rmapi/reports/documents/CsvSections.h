// Describes a section in the CSV document of a report: its title, its header row, and the rows for each adapter.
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

// A row with the titles of all fields of the views. It also contains the titles of fields with a condition (see
// Fields::when()), even if no row below shows these fields.
struct CsvHeader {
    const char* firstCell = nullptr;  // null if the section has no header row
    Views views = {};
};

// Adds a row for each record at the end of `path` that meets `condition`. The first cell contains the name of the host.
struct CsvRows {
    RecordPath path;
    Views views;
    Condition condition = nullptr;
    // If true, there is a header row above each row, because the rows have different columns.
    bool hasHeaderPerRow = false;
    // If not null, this function is called after each row, and can add more rows for the same record.
    void (*addMoreRows)(CParentRow& section, const Record& record) = nullptr;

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
    // Selects the records at which each CsvRows::path starts. Usually these are all adapters of all hosts.
    RecordPath scope = EACH_ADAPTER;
};

// Adds a section with its header and all its rows. Returns the row with the title, to which the caller can add more
// rows.
CParentRow& addSection(CParentRow& root, const CsvSection& section, const Record& site);
void addRowWithColumnTitles(CParentRow& section, const CsvHeader& header);

enum class Show { names, texts };  // what the cells of a row contain: the names of the fields, or their texts
// Adds a row with the fields of a view. If the view has no cells for this record, the row only contains the fallback
// text.
void addRowOfFields(CParentRow& section, View view, const Record& record, Show show, std::string_view fallback = "");

// ---- Definitions for the sections of both Fibre Channel and converged adapters

inline constexpr CsvHeader FillTranceiverDataHeader = {"HostName", {TrancvrHeader}};
inline constexpr CsvRows FillTranceiverDataCSV = {
    {List::fcPorts, List::transceiver}, {TrancvrHeader}, hasTransceiverData};

inline constexpr CsvRows FillPortDiagnosticsCSVHeaderAndData = {
    .path = {List::fcPorts, List::pciData}, .views = {{adapterName, portWwn}, PciRegisters}, .hasHeaderPerRow = true};

inline constexpr View ONE_GROUP = {sPriorityGroup};
inline constexpr CsvHeader FillCEECSVHeader = {
    "Host", {CnaCeeHeader, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP, ONE_GROUP}};
inline constexpr CsvRows FillCEECSVData = {{List::fcPorts, List::cnaCeeInfo},
                                           {CnaCeeHeader, {Fields(sPriorityGroup).repeatedForEach(List::groups)}},
                                           isDcbShownInReport};

inline constexpr CsvHeader FillCEEFeatureHeader = {"Host", {CeeFeatures}};
inline constexpr CsvRows FillCEEFeature = {{List::fcPorts, List::cnaCeeInfo}, {CeeFeatures}, isDcbShownInReport};

inline constexpr CsvHeader FillQEVDataCSVHeader = {"Host", {QEVListCSVHeader}};
inline constexpr CsvRows FillQEVCSVData = {{List::qevList}, {QEVListCSVHeader}, isFcoe};

// ---- Headers that no section uses

inline constexpr CsvHeader FillKeyMgrClientHeader = {"HostName", {KeyMgrClientHeader}};
inline constexpr CsvHeader FillCipherHeader = {"HostName", {CipherHeader}};
inline constexpr CsvHeader FillELunHeader = {"HostName", {ELunHeader}};
inline constexpr CsvHeader FillEAdapterHeader = {"HostName", {EAdapterInformation}};

}  // namespace report
