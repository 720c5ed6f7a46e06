#include "rmapi/config/links/TransceiverPages.h"

#include <algorithm>
#include <cstring>

#include "common/Bytes.h"

namespace {

struct Text {
    uint8_t offset;
    uint8_t width;
};

struct VendorArea {
    Text name, part, revision, serial, date;
    uint8_t companyId;
};

struct Layout {
    uint8_t identifiers;  // three bytes
    uint8_t wavelength;
    uint8_t unitsPerNanometre;
    uint8_t monitoring;  // the byte of page A0 that tells whether there are diagnostics
    uint8_t monitoringBit;
    uint8_t temperature, voltage, bias, rxPower;
    VendorArea vendor;
};

// clang-format off
constexpr Layout SFP  = {  0, sfp::WAVELENGTH,   1,  92, 0x40, sfp::TEMPERATURE,  sfp::VOLTAGE,  sfp::BIAS,  sfp::RX_POWER,
                         {{ 20, 16}, { 40, 16}, { 56, 4}, { 68, 16}, { 84, 8},  37}};
constexpr Layout QSFP = {128, qsfp::WAVELENGTH, 20, 220, 0x08, qsfp::TEMPERATURE, qsfp::VOLTAGE, qsfp::BIAS, qsfp::RX_POWER,
                         {{148, 16}, {168, 16}, {184, 2}, {196, 16}, {212, 8}, 165}};
// Some makers of SFPs repeat their texts in page A2.
constexpr VendorArea IN_PAGE_A2 = {{128, 16}, {147, 16}, {163, 4}, {167, 16}, {183, 6}, 144};
// clang-format on

// In ASCII, whatever the locale of the process.
bool isReadable(const uint8_t* page, Text text)
{
    return std::all_of(page + text.offset, page + text.offset + text.width,
                       [](uint8_t character) { return (character >= ' ' && character <= '~') || character == '\t'; });
}

void decodeIdentity(const uint8_t* page, const Layout& layout, RM_SFF_SUMMARY& summary)
{
    constexpr size_t FC_SPEEDS = 10;
    summary.Identifier = page[layout.identifiers];
    summary.ExtIdentifier = page[layout.identifiers + 1];
    summary.Connector = page[layout.identifiers + 2];
    summary.Wavelength = loadLe<uint16_t>(page + layout.wavelength) / layout.unitsPerNanometre;
    if (!summary.Qsfp)
        summary.FcSpeeds = page[FC_SPEEDS];
}

void decodeDiagnostics(const uint8_t* page, const Layout& layout, RM_SFF_SUMMARY& summary)
{
    constexpr double VOLTS = 100e-6, MILLIAMPERES = 2e-3, MILLIWATTS = 0.1e-3;  // of one unit
    const auto reading = [=](size_t offset, double unit) { return float(loadLe<uint16_t>(page + offset) * unit); };
    summary.Temperature = float(loadLe<int16_t>(page + layout.temperature)) / 256;
    summary.Vcc = reading(layout.voltage, VOLTS);
    summary.TxBiasCurrent = reading(layout.bias, MILLIAMPERES);
    summary.RxPower = reading(layout.rxPower, MILLIWATTS);
    if (!summary.Qsfp)
        summary.TxPower = reading(sfp::TX_POWER, MILLIWATTS);
}

void decodeVendor(const uint8_t* page, const VendorArea& area, RM_SFF_SUMMARY& summary)
{
    const auto text = [=](Text place) { return ByteReader(page + place.offset, place.width).text(place.width); };
    copyText(summary.VendorName, text(area.name));
    copyText(summary.VendorPN, text(area.part));
    copyText(summary.VendorRev, text(area.revision));
    copyText(summary.VendorSN, text(area.serial));
    copyText(summary.DateCode, text(area.date));
    memcpy(summary.VendorOui, page + area.companyId, sizeof summary.VendorOui);
}

}  // namespace

void identifyAndCleanPages(TransceiverPages& pages)
{
    constexpr uint8_t QSFP_IDENTIFIER = 0x0D;
    pages.isQsfp = !pages.a0.isMissing && pages.a0.bytes[0] == QSFP_IDENTIFIER;
    const VendorArea& area = (pages.isQsfp ? QSFP : SFP).vendor;
    const Text texts[] = {area.name, area.part, area.revision, area.serial};
    if (std::ranges::count_if(texts, [&](Text text) { return !isReadable(pages.a0.bytes, text); }) > 1)
        pages.a0.isMissing = true;
    for (TransceiverPages::Page* page : {&pages.a0, &pages.a2})
        if (page->isMissing)
            std::ranges::fill(page->bytes, 0);
}

void decodePages(const TransceiverPages& pages, RM_SFF_SUMMARY& summary)
{
    const auto& [a0, a2, isQsfp] = pages;
    const Layout& layout = isQsfp ? QSFP : SFP;
    const TransceiverPages::Page& readings = isQsfp ? a0 : a2;
    summary.Qsfp = isQsfp;
    summary.SerialIdValid = !a0.isMissing;
    summary.DiagnosticsValid = !readings.isMissing && a0.bytes[layout.monitoring] & layout.monitoringBit;
    summary.VendorValid = !a0.isMissing || (!isQsfp && isReadable(a2.bytes, IN_PAGE_A2.name));
    if (summary.SerialIdValid)
        decodeIdentity(a0.bytes, layout, summary);
    if (summary.DiagnosticsValid)
        decodeDiagnostics(readings.bytes, layout, summary);
    if (summary.VendorValid)
        decodeVendor(a0.isMissing ? a2.bytes : a0.bytes, a0.isMissing ? IN_PAGE_A2 : layout.vendor, summary);
}
