#include "rmapi/config/links/TransceiverPages.h"

#include <algorithm>
#include <cstring>

#include "common/Bytes.h"

namespace {

struct Text {
    uint8_t offset;
    uint8_t width;
};

// The positions of the texts about the vendor and the module in a page.
struct VendorArea {
    Text name, part, revision, serial, date;
    uint8_t companyId;
};

// The positions of all values in the pages of an SFP or a QSFP. Members without a comment are offsets.
struct Layout {
    uint8_t identifiers;  // offset of three bytes: identifier, extended identifier, connector
    uint8_t wavelength;
    uint8_t unitsPerNanometre;  // 20 means that the wavelength is stored in units of 1/20 nm
    uint8_t monitoring;         // offset of a byte with flags in page A0
    uint8_t monitoringBit;      // the flag in `monitoring` that says whether temperature and power are measured
    uint8_t temperature, voltage, bias, rxPower;
    VendorArea vendor;
};

// clang-format off
constexpr Layout SFP  = {  0, sfp::WAVELENGTH,   1,  92, 0x40, sfp::TEMPERATURE,  sfp::VOLTAGE,  sfp::BIAS,  sfp::RX_POWER,
                         {{ 20, 16}, { 40, 16}, { 56, 4}, { 68, 16}, { 84, 8},  37}};
constexpr Layout QSFP = {128, qsfp::WAVELENGTH, 20, 220, 0x08, qsfp::TEMPERATURE, qsfp::VOLTAGE, qsfp::BIAS, qsfp::RX_POWER,
                         {{148, 16}, {168, 16}, {184, 2}, {196, 16}, {212, 8}, 165}};
// Some SFPs contain a second copy of the vendor's texts, in page A2.
constexpr VendorArea VENDOR_AREA_IN_PAGE_A2 = {{128, 16}, {147, 16}, {163, 4}, {167, 16}, {183, 6}, 144};
// clang-format on

// Returns true if the text has only printable ASCII characters and tabs. Does not use isprint(), because its result
// depends on the locale.
bool isPrintableText(const uint8_t* page, Text text)
{
    return std::all_of(page + text.offset, page + text.offset + text.width,
                       [](uint8_t character) { return (character >= ' ' && character <= '~') || character == '\t'; });
}

void decodeTransceiverTypeAndWavelength(const uint8_t* page, const Layout& layout, RM_SFF_SUMMARY& summary)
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
    constexpr double VOLTS_PER_UNIT = 100e-6, MILLIAMPERES_PER_UNIT = 2e-3, MILLIWATTS_PER_UNIT = 0.1e-3;
    constexpr int UNITS_PER_DEGREE = 256;
    const auto decode = [=](size_t offset, double unit) { return float(loadLe<uint16_t>(page + offset) * unit); };
    summary.Temperature = float(loadLe<int16_t>(page + layout.temperature)) / UNITS_PER_DEGREE;
    summary.Vcc = decode(layout.voltage, VOLTS_PER_UNIT);
    summary.TxBiasCurrent = decode(layout.bias, MILLIAMPERES_PER_UNIT);
    summary.RxPower = decode(layout.rxPower, MILLIWATTS_PER_UNIT);
    if (!summary.Qsfp)  // the transmitted power of a QSFP is not reported
        summary.TxPower = decode(sfp::TX_POWER, MILLIWATTS_PER_UNIT);
}

void decodeVendor(const uint8_t* page, const VendorArea& area, RM_SFF_SUMMARY& summary)
{
    const auto readText = [=](Text text) { return ByteReader(page + text.offset, text.width).text(text.width); };
    copyText(summary.VendorName, readText(area.name));
    copyText(summary.VendorPN, readText(area.part));
    copyText(summary.VendorRev, readText(area.revision));
    copyText(summary.VendorSN, readText(area.serial));
    copyText(summary.DateCode, readText(area.date));
    memcpy(summary.VendorOui, page + area.companyId, sizeof summary.VendorOui);
}

}  // namespace

void detectQsfpAndClearUnreadablePages(TransceiverPages& pages)
{
    constexpr uint8_t QSFP_IDENTIFIER = 0x0D;
    pages.isQsfp = !pages.a0.isMissing && pages.a0.bytes[0] == QSFP_IDENTIFIER;
    const VendorArea& area = (pages.isQsfp ? QSFP : SFP).vendor;
    const Text texts[] = {area.name, area.part, area.revision, area.serial};
    // Some modules have one text with characters that cannot be printed. If there are more such texts, the page was not
    // read correctly.
    if (std::ranges::count_if(texts, [&](Text text) { return !isPrintableText(pages.a0.bytes, text); }) > 1)
        pages.a0.isMissing = true;
    for (TransceiverPages::Page* page : {&pages.a0, &pages.a2})
        if (page->isMissing)
            std::ranges::fill(page->bytes, 0);
}

void decodeTransceiverPages(const TransceiverPages& pages, RM_SFF_SUMMARY& summary)
{
    const auto& [a0, a2, isQsfp] = pages;
    const Layout& layout = isQsfp ? QSFP : SFP;
    // The measured values, for example the temperature, are in page A2 of an SFP, or in page A0 of a QSFP.
    const TransceiverPages::Page& diagnosticsPage = isQsfp ? a0 : a2;
    summary.Qsfp = isQsfp;
    summary.SerialIdValid = !a0.isMissing;
    summary.DiagnosticsValid = !diagnosticsPage.isMissing && a0.bytes[layout.monitoring] & layout.monitoringBit;
    // The texts about the vendor are in page A0. Some SFPs have a second copy in page A2, which is only used if page A0
    // is missing.
    summary.VendorValid = !a0.isMissing || (!isQsfp && isPrintableText(a2.bytes, VENDOR_AREA_IN_PAGE_A2.name));
    if (summary.SerialIdValid)
        decodeTransceiverTypeAndWavelength(a0.bytes, layout, summary);
    if (summary.DiagnosticsValid)
        decodeDiagnostics(diagnosticsPage.bytes, layout, summary);
    if (summary.VendorValid)
        decodeVendor(a0.isMissing ? a2.bytes : a0.bytes, a0.isMissing ? VENDOR_AREA_IN_PAGE_A2 : layout.vendor,
                     summary);
}
