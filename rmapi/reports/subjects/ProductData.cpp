#include "rmapi/reports/subjects/ProductData.h"

#include "RmProductData.h"
#include "RmServices.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

// ---- Vital product data

// Returns the title of a VPD entry. The keyword of the product name consists of two bytes 0x82. The PCI standard
// defines all other keywords.
static std::string getTitleOfVpdKeyword(std::string keyword)
{
    static constexpr std::pair<std::string_view, const char*> NAMES[] = {
        {"CP", "Ext.Capability"}, {"EC", "ECLevel"},      {"FG", "FabricGeography"},   {"LC", "Location"},
        {"MN", "ManufactureID"},  {"PG", "PCIGeography"}, {"\x82\x82", "ProductName"},
    };
    for (const auto& [knownKeyword, name] : NAMES)
        if (keyword == knownKeyword)
            return name;
    // Adapters can also store entries that do not follow the standard. Their keywords can contain blanks, which are not
    // allowed in the names of XML attributes.
    std::ranges::replace(keyword, ' ', '_');
    return keyword;
}

// Adds a record for each entry of the vital product data (VPD) to the port.
void HBAINFO_GetVPD(_FCPORT& port, _HOSTINFO& host)
{
    // An entry starts with its keyword and a byte with the length of its value.
    constexpr uint32_t BUFFER_SIZE = 2560, KEYWORD_SIZE = 2, HEADER_SIZE = KEYWORD_SIZE + 1;
    // RM_GetNextVpdEntry() requires buffers of at least these sizes.
    constexpr size_t KEYWORD_BUFFER_SIZE = 4, VALUE_BUFFER_SIZE = 256;
    reportTrace("HBAINFO_GetVPD(): for host %s ", host.hostName.c_str());
    uint8_t buffer[BUFFER_SIZE] = {};
    uint32_t size = BUFFER_SIZE;
    if (callHost(host, RM_GetVPD, port.name, buffer, &size) != RM_STATUS_OK)
        return;
    // Returns whether the buffer contains the whole entry. RM_GetNextVpdEntry() does not check this, because it does
    // not receive the size of the buffer.
    const auto isInBuffer = [&](const uint8_t* entry) {
        const size_t left = size_t(std::end(buffer) - entry);
        return left >= HEADER_SIZE && left - HEADER_SIZE >= entry[KEYWORD_SIZE];
    };
    for (const uint8_t* entry = buffer; isInBuffer(entry);) {
        char keyword[KEYWORD_BUFFER_SIZE] = {};
        uint8_t value[VALUE_BUFFER_SIZE] = {};
        entry = RM_GetNextVpdEntry(entry, keyword, sizeof keyword, value, sizeof value);
        if (!entry)
            return;
        port.addRecordWithLabelAndText(List::vpdEntries, getTitleOfVpdKeyword({keyword, KEYWORD_SIZE}),
                                       Value(value, sizeof value).text());
    }
}

// ---- Transceivers

static Text formatMeasurement(Value value, const char* unit)
{
    return formatText("%6.2f %s", value.as<float>(), unit);
}

Text formatCelsius(Value value)
{
    return formatMeasurement(value, "C");
}

Text formatVolts(Value value)
{
    return formatMeasurement(value, "V");
}

Text formatMilliamperes(Value value)
{
    return formatMeasurement(value, "mA");
}

Text formatMilliwatts(Value value)
{
    return formatMeasurement(value, "mW");
}

bool hasTransceiverData(const Record& transceiver)
{
    return std::ranges::any_of(TRANCIEVERDATA, [&](const Field& field) { return transceiver.get(field) != NA; });
}

// Adds a record with the data of the transceiver to the port.
void HBAINFO_GetTranceiverData(Port& port, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetTranceiverData(): for host %s ", host.hostName.c_str());
    Record& transceiver = port.add(List::transceiver);
    transceiver.set(TRANCIEVERDATA, NA);  // replaced below by the values that can be read
    RM_SFF_DATA data{};
    uint32_t size = sizeof data;
    if (callHost(host, RM_GetSffData, port.name, &data, &size) != RM_STATUS_OK)
        return;
    const RM_SFF_SUMMARY& summary = data.summary;
    // {TABLE, FIRST, LAST} selects the fields of the table from the title FIRST to the title LAST.
    if (summary.SerialIdValid)
        transceiver.fillFrom({TRANCIEVERDATA, "IdentifierType", "WaveLength"}, summary);
    if (summary.DiagnosticsValid)
        transceiver.fillFrom({TRANCIEVERDATA, "Temperature", "RxInputPower"}, summary);
    if (summary.VendorValid) {
        transceiver.fillFrom({TRANCIEVERDATA, "Vendor"}, summary);
        transceiver.fillFrom({TRANCIEVERDATA, "Date", "Revision"}, summary);
    }
}

}  // namespace report
