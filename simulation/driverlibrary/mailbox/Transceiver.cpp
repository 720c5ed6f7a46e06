#include "simulation/driverlibrary/mailbox/Transceiver.h"

#include <algorithm>
#include <cstdio>

#include "MakerIds.h"
#include "common/Bytes.h"

namespace sim {
namespace {

constexpr size_t PAGE_SIZE = 256;
constexpr uint32_t IDENTIFICATION = 0xA0;
constexpr uint32_t DIAGNOSTICS = 0xA2;

// A number in a page of the transceiver's data.
struct Number {
    uint8_t offset;
    uint16_t value;
};
// A text in a page of the transceiver's data. Blanks follow the text up to its full width.
struct Text {
    uint8_t offset;
    uint8_t width;
    std::string value;
};

constexpr char VENDOR[] = "DOVOVE OPTICS";
constexpr char REVISION[] = "A1";
constexpr char DATE[] = "240215";

// Writes each text into its field. Blanks fill the rest of the field. A text that is too long is cut off.
void putTexts(std::vector<uint8_t>& page, std::initializer_list<Text> texts)
{
    for (const Text& text : texts) {
        std::fill_n(&page[text.offset], text.width, uint8_t{' '});
        std::copy_n(text.value.data(), std::min<size_t>(text.value.size(), text.width), &page[text.offset]);
    }
}

// Converts a temperature to the unit that a transceiver uses: 1/256 degree Celsius.
constexpr uint16_t convertTo256thsOfDegree(int celsius)
{
    return static_cast<uint16_t>(celsius * 256);
}

// Returns the numbers in a page of the transceiver's data: the wavelength, and the measured values with their limits.
// SFF-8472 defines their offsets for an SFP, and SFF-8636 for a QSFP.
std::vector<Number> getNumericTransceiverFields(const Port& port, uint32_t lane, bool isQsfp, uint32_t page)
{
    constexpr uint16_t VOLTAGE = 33000;                                   // in units of 100 uV
    constexpr uint16_t LASER_CURRENT = 3500;                              // in units of 2 uA
    constexpr uint16_t SENT_POWER = 6000;                                 // in units of 0.1 uW
    constexpr uint16_t WAVELENGTH = 850;                                  // in nm
    const auto receivedPower = static_cast<uint16_t>(5200 + 100 * lane);  // different for each lane
    const uint16_t temperature = convertTo256thsOfDegree(port->temperature);
    constexpr uint16_t QSFP_WAVELENGTH = WAVELENGTH * 20;  // in units of 0.05 nm
    if (isQsfp && page == IDENTIFICATION)
        return {{22, temperature}, {26, VOLTAGE}, {34, receivedPower}, {42, LASER_CURRENT}, {186, QSFP_WAVELENGTH}};
    if (isQsfp)
        return {};
    if (page == IDENTIFICATION)
        return {{60, WAVELENGTH}};
    // The page contains five values, beginning at offset 96. Each value has four limits, which begin at offset 0: high
    // alarm, low alarm, high warning and low warning.
    return {{0, convertTo256thsOfDegree(80)},  // limits of the temperature
            {2, convertTo256thsOfDegree(-10)},
            {4, convertTo256thsOfDegree(75)},
            {6, convertTo256thsOfDegree(-5)},
            {8, 36000},  // limits of the voltage
            {10, 30000},
            {12, 35000},
            {14, 31000},
            {16, 6000},  // limits of the laser current
            {18, 1000},
            {20, 5500},
            {22, 1250},
            {24, 15000},  // limits of the sent power
            {26, 1000},
            {28, 12000},
            {30, 1500},
            {32, 15000},  // limits of the received power
            {34, 500},
            {36, 12000},
            {38, 800},
            {96, temperature},  // measured values
            {98, VOLTAGE},
            {100, LASER_CURRENT},
            {102, SENT_POWER},
            {104, receivedPower}};
}

// Writes the id of the maker, which has three bytes. The highest byte comes first.
void putCompanyId(std::vector<uint8_t>& page, size_t offset)
{
    page[offset] = static_cast<uint8_t>(MAKER_COMPANY_ID >> 16);
    page[offset + 1] = static_cast<uint8_t>(MAKER_COMPANY_ID >> 8);
    page[offset + 2] = static_cast<uint8_t>(MAKER_COMPANY_ID);
}

std::string getSerialNumber(const Port& port, uint32_t lane)
{
    char serial[17];
    snprintf(serial, sizeof serial, "DO%08X-%u", loadBe<uint32_t>(port->factoryWwpn + 4), lane);
    return serial;
}

std::string getPartNumber(const Port& port)
{
    return "DO-" + std::to_string(port->speed) + "G-SR";
}

// The next three functions create a page with its texts and codes. readTransceiver() adds the numbers. SFF-8472 defines
// the offsets for an SFP, and SFF-8636 for a QSFP.

std::vector<uint8_t> makeQsfpIdentificationPage(const Port& port, uint32_t lane)
{
    constexpr uint8_t QSFP = 0x0D;
    std::vector<uint8_t> page(PAGE_SIZE);
    page[0] = QSFP;
    page[128] = QSFP;
    page[129] = 0x8C;  // extended identifier
    page[130] = 0x0C;  // type of the connector
    page[220] = 0x08;  // the module measures its temperature and power
    putCompanyId(page, 165);
    putTexts(page, {{148, 16, VENDOR},  // offset, width, text
                    {168, 16, getPartNumber(port)},
                    {184, 2, REVISION},
                    {196, 16, getSerialNumber(port, lane)},
                    {212, 8, DATE}});
    return page;
}

std::vector<uint8_t> makeSfpIdentificationPage(const Port& port, uint32_t lane)
{
    constexpr uint8_t SFP = 0x03;
    // Flags for the Fibre Channel speeds. A fast module reports its speeds in another byte.
    constexpr uint8_t SPEEDS_4G_TO_16G = 0x70, SPEEDS_IN_OTHER_BYTE = 0x02;
    std::vector<uint8_t> page(PAGE_SIZE);
    page[0] = SFP;
    page[1] = 0x04;  // extended identifier
    page[2] = 0x07;  // type of the connector
    page[10] = port->speed >= 32 ? SPEEDS_IN_OTHER_BYTE : SPEEDS_4G_TO_16G;
    page[92] = 0x68;  // the module measures its temperature and power
    putCompanyId(page, 37);
    putTexts(page, {{20, 16, VENDOR},  // offset, width, text
                    {40, 16, getPartNumber(port)},
                    {56, 4, REVISION},
                    {68, 16, getSerialNumber(port, lane)},
                    {84, 8, DATE}});
    return page;
}

// The maker of an SFP can use the second half of this page for any data. The simulated module repeats its
// identification in this half.
std::vector<uint8_t> makeSfpDiagnosticsPage(const Port& port, uint32_t lane)
{
    std::vector<uint8_t> page(PAGE_SIZE);
    putCompanyId(page, 144);
    putTexts(page, {{128, 16, VENDOR},  // offset, width, text
                    {147, 16, getPartNumber(port)},
                    {163, 4, REVISION},
                    {167, 16, getSerialNumber(port, lane)},
                    {183, 6, DATE}});
    return page;
}

std::vector<uint8_t> makeTransceiverPageWithTexts(const Port& port, uint32_t lane, bool isQsfp, uint32_t page)
{
    if (page == IDENTIFICATION)
        return isQsfp ? makeQsfpIdentificationPage(port, lane) : makeSfpIdentificationPage(port, lane);
    // A QSFP has all its data in the identification page.
    return isQsfp ? std::vector<uint8_t>(PAGE_SIZE) : makeSfpDiagnosticsPage(port, lane);
}

// Returns whether `name` is the name of this page: "A0" or "A2". Scenarios identify pages by these names.
bool isNameOfTransceiverPage(const std::string& name, uint32_t page)
{
    return name == (page == IDENTIFICATION ? "A0" : "A2");
}

}  // namespace

bool readTransceiver(const Port& port, uint32_t lane, uint32_t page, std::vector<uint8_t>& content)
{
    // The scenario can define a kind for all lanes, and another kind for a single lane.
    const std::string defaultKind = port.setting("transceiver", "sfp");
    const std::string kind = port.setting(("transceiver." + std::to_string(lane)).c_str(), defaultKind.c_str());
    const bool doesPageExist = page == IDENTIFICATION || page == DIAGNOSTICS;
    if (kind == "none" || !doesPageExist || isNameOfTransceiverPage(port.setting("transceiver.failing"), page))
        return false;
    const bool isQsfp = kind == "qsfp";
    content = makeTransceiverPageWithTexts(port, lane, isQsfp, page);
    // The setting "transceiver.garbled" simulates damaged texts: 0xFF is not a printable character.
    if (isNameOfTransceiverPage(port.setting("transceiver.garbled"), page))
        std::replace(content.begin(), content.end(), uint8_t{' '}, uint8_t{0xFF});
    // The numbers in the module are big-endian. SLI-4 firmware converts them to little-endian. Older firmware does not
    // convert them, but reverses the bytes of each word in the whole page.
    const bool isBelowSli4 = port->sliMode < 4;
    for (const Number& number : getNumericTransceiverFields(port, lane, isQsfp, page)) {
        if (isBelowSli4)
            storeBe(&content[number.offset], number.value);
        else
            storeLe(&content[number.offset], number.value);
    }
    if (isBelowSli4) {
        for (size_t i = 0; i < content.size(); i += 4)
            storeBe(&content[i], loadLe<uint32_t>(&content[i]));
    }
    return true;
}

}  // namespace sim
