// A section of the CSV document as data: its title, its header row, and the rows that each adapter gives it.
#pragma once

#include "rmapi/reports/documents/Cells.h"
#include "rmapi/reports/subjects/Dcb.h"
#include "rmapi/reports/subjects/Encryption.h"
#include "rmapi/reports/subjects/ProductData.h"
#include "rmapi/reports/subjects/Profiles.h"
#include "rmapi/reports/subjects/Registers.h"
#include "rmapi/reports/writers/CsvWriter.h"

namespace report {

using Views = std::initializer_list<View>;  // one behind the other

// All titles of the views, whatever their conditions say.
struct CsvHeader {
    const char* firstCell = nullptr;  // none: the section has no header of its own
    Views views = {};
};

// A row for each record of the path that meets the condition. It begins with the name of the host.
struct CsvRows {
    RecordPath path;
    Views views;
    Condition condition = nullptr;
    bool hasHeaderPerRow = false;                                       // each row has a header before it
    void (*addMoreRows)(CParentRow& section, const Record&) = nullptr;  // further rows behind each

    // The same for other records.
    constexpr CsvRows withPath(RecordPath records) const { return withPath(records, condition); }
    constexpr CsvRows withPath(RecordPath records, Condition holds) const
    {
        return {records, views, holds, hasHeaderPerRow, addMoreRows};
    }
};

inline constexpr RecordPath EACH_ADAPTER = {List::hosts, List::adapters};

struct CsvSection {
    const char* title;
    CsvHeader header;
    std::initializer_list<CsvRows> rows;
    RecordPath scope = EACH_ADAPTER;  // where the paths of the rows begin
};

CParentRow& addSection(CParentRow& root, const CsvSection& section, const Record& site);
void addHeader(CParentRow& section, const CsvHeader& header);
// One row of the names or of the texts of a view; without cells it has the first one given.
enum class Show { names, texts };
void addCells(CParentRow& section, View view, const Record& record, Show show, std::string_view fallback = "");

// ---- What the sections of Fibre Channel ports and those of converged adapters share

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

// ---- Headers that no section has yet

inline constexpr CsvHeader FillKeyMgrClientHeader = {"HostName", {KeyMgrClientHeader}};
inline constexpr CsvHeader FillCipherHeader = {"HostName", {CipherHeader}};
inline constexpr CsvHeader FillELunHeader = {"HostName", {ELunHeader}};
inline constexpr CsvHeader FillEAdapterHeader = {"HostName", {EAdapterInformation}};

}  // namespace report
