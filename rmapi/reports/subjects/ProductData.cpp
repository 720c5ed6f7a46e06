#include "rmapi/reports/subjects/ProductData.h"

#include "RmProductData.h"
#include "RmServices.h"
#include "rmapi/reports/records/Asking.h"

namespace report {

// ---- Vital product data

static std::string nameOfKeyword(std::string keyword)
{
    static constexpr std::pair<std::string_view, const char*> NAMES[] = {
        {"CP", "Ext.Capability"}, {"EC", "ECLevel"},      {"FG", "FabricGeography"},   {"LC", "Location"},
        {"MN", "ManufactureID"},  {"PG", "PCIGeography"}, {"\x82\x82", "ProductName"},
    };
    for (const auto& [known, name] : NAMES)
        if (keyword == known)
            return name;
    std::ranges::replace(keyword, ' ', '_');
    return keyword;
}

void HBAINFO_GetVPD(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t ROOM = 2560, KEYWORD = 2, HEAD = KEYWORD + 1;
    reportTrace("HBAINFO_GetVPD(): for host %s ", host.hostName.c_str());
    uint8_t buffer[ROOM] = {};
    uint32_t size = ROOM;
    if (callHost(host, RM_GetVPD, port.name, buffer, &size) != RM_STATUS_OK)
        return;
    // The walk itself knows no end.
    const auto isWhole = [&](const uint8_t* entry) {
        const size_t left = size_t(std::end(buffer) - entry);
        return left >= HEAD && left - HEAD >= entry[KEYWORD];
    };
    for (const uint8_t* entry = buffer; isWhole(entry);) {
        char keyword[4] = {};
        uint8_t value[256] = {};
        entry = RM_GetNextVpdEntry(entry, keyword, sizeof keyword, value, sizeof value);
        if (!entry)
            return;
        port.addLabelled(List::vpdEntries, nameOfKeyword({keyword, KEYWORD}), Value(value, sizeof value).text());
    }
}

// ---- Transceivers

static Text measured(Value value, const char* unit)
{
    return printed("%6.2f %s", value.as<float>(), unit);
}

Text asCelsius(Value value)
{
    return measured(value, "C");
}

Text asVolts(Value value)
{
    return measured(value, "V");
}

Text asMilliamperes(Value value)
{
    return measured(value, "mA");
}

Text asMilliwatts(Value value)
{
    return measured(value, "mW");
}

bool hasTransceiverData(const Record& transceiver)
{
    return std::ranges::any_of(TRANCIEVERDATA, [&](const Field& field) { return transceiver.get(field) != NA; });
}

void HBAINFO_GetTranceiverData(Port& port, _HOSTINFO& host)
{
    reportTrace("HBAINFO_GetTranceiverData(): for host %s ", host.hostName.c_str());
    Record& transceiver = port.add(List::transceiver);
    transceiver.set(TRANCIEVERDATA, NA);
    RM_SFF_DATA data{};
    uint32_t size = sizeof data;
    if (callHost(host, RM_GetSffData, port.name, &data, &size) != RM_STATUS_OK)
        return;
    const RM_SFF_SUMMARY& summary = data.summary;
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
