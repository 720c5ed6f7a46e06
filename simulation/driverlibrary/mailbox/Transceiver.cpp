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

struct Number {
    uint8_t offset;  // in the page
    uint16_t value;
};
// A text that is filled up with blanks.
struct Text {
    uint8_t offset;
    uint8_t width;
    const char* value;
};

constexpr char VENDOR[] = "DOVOVE OPTICS";
constexpr char REVISION[] = "A1";
constexpr char DATE[] = "240215";

void putTexts(std::vector<uint8_t>& page, std::initializer_list<Text> texts)
{
    for (const Text& text : texts) {
        std::fill_n(&page[text.offset], text.width, uint8_t{' '});
        std::copy_n(text.value, std::min<size_t>(strlen(text.value), text.width), &page[text.offset]);
    }
}

uint16_t sensorTemperature(const Port& port)
{
    return static_cast<uint16_t>(port->temperature * 256);
}

// Returns all numbers of a page. The module stores them with the most significant byte first.
std::vector<Number> numbersOf(const Port& port, uint32_t lane, bool isQsfp, uint32_t page)
{
    constexpr uint16_t VOLTAGE = 33000;   // in units of 100 uV
    constexpr uint16_t BIAS = 3500;       // in units of 2 uA
    constexpr uint16_t POWER = 6000;      // in units of 0.1 uW
    constexpr uint16_t WAVELENGTH = 850;  // in nm
    const auto received = static_cast<uint16_t>(5200 + 100 * lane);
    if (isQsfp && page == IDENTIFICATION)
        return {{22, sensorTemperature(port)}, {26, VOLTAGE}, {34, received}, {42, BIAS}, {186, WAVELENGTH * 20}};
    if (isQsfp)
        return {};
    if (page == IDENTIFICATION)
        return {{60, WAVELENGTH}};
    // The offsets 0 to 39 hold the alarm and warning limits of the values from offset 96 on.
    return {{0, 80 * 256},
            {2, static_cast<uint16_t>(-10 * 256)},
            {4, 75 * 256},
            {6, static_cast<uint16_t>(-5 * 256)},
            {8, 36000},
            {10, 30000},
            {12, 35000},
            {14, 31000},
            {16, 6000},
            {18, 1000},
            {20, 5500},
            {22, 1250},
            {24, 15000},
            {26, 1000},
            {28, 12000},
            {30, 1500},
            {32, 15000},
            {34, 500},
            {36, 12000},
            {38, 800},
            {96, sensorTemperature(port)},
            {98, VOLTAGE},
            {100, BIAS},
            {102, POWER},
            {104, received}};
}

void putCompanyId(std::vector<uint8_t>& page, size_t offset)
{
    for (size_t i = 0; i < 3; ++i)
        page[offset + i] = static_cast<uint8_t>(MAKER_COMPANY_ID >> 8 * (2 - i));
}

// Returns a page with its texts and codes, but without the numbers from numbersOf().
std::vector<uint8_t> makePageWithoutNumbers(const Port& port, uint32_t lane, bool isQsfp, uint32_t address)
{
    std::vector<uint8_t> page(PAGE_SIZE);
    char serial[17];
    snprintf(serial, sizeof serial, "DO%08X-%u", loadBe<uint32_t>(port->factoryWwpn + 4), lane);
    const std::string part = "DO-" + std::to_string(port->speed) + "G-SR";
    if (address == DIAGNOSTICS) {
        if (isQsfp)
            return page;
        // This module repeats its identification in the part of the page that is free for the maker.
        putTexts(page,
                 {{128, 16, VENDOR}, {147, 16, part.c_str()}, {163, 4, REVISION}, {167, 16, serial}, {183, 6, DATE}});
        putCompanyId(page, 144);
        return page;
    }
    putCompanyId(page, isQsfp ? 165 : 37);
    if (isQsfp) {
        page[0] = page[128] = 0x0D;
        page[129] = 0x8C;
        page[130] = 0x0C;
        page[220] = 0x08;
        putTexts(page,
                 {{148, 16, VENDOR}, {168, 16, part.c_str()}, {184, 2, REVISION}, {196, 16, serial}, {212, 8, DATE}});
        return page;
    }
    page[0] = 0x03;
    page[1] = 0x04;
    page[2] = 0x07;
    page[10] = static_cast<uint8_t>(port->speed >= 32 ? 0x02 : 0x70);
    page[92] = 0x68;
    putTexts(page, {{20, 16, VENDOR}, {40, 16, part.c_str()}, {56, 4, REVISION}, {68, 16, serial}, {84, 8, DATE}});
    return page;
}

bool isPage(const std::string& setting, uint32_t address)
{
    return setting == (address == IDENTIFICATION ? "A0" : "A2");
}

}  // namespace

bool readTransceiver(const Port& port, uint32_t lane, uint32_t page, std::vector<uint8_t>& content)
{
    const std::string kind =
        port.setting(("transceiver." + std::to_string(lane)).c_str(), port.setting("transceiver", "sfp").c_str());
    if (kind == "none" || (page != IDENTIFICATION && page != DIAGNOSTICS) ||
        isPage(port.setting("transceiver.failing"), page))
        return false;
    const bool isQsfp = kind == "qsfp";
    content = makePageWithoutNumbers(port, lane, isQsfp, page);
    if (isPage(port.setting("transceiver.garbled"), page))
        std::replace(content.begin(), content.end(), uint8_t{' '}, uint8_t{0xFF});
    // SLI-4 firmware converts the numbers to little-endian. Older firmware does not convert them, but reverses the
    // bytes of each word of 32 bits in the whole page.
    for (const Number& number : numbersOf(port, lane, isQsfp, page)) {
        if (port->sliMode < 4)
            storeBe(&content[number.offset], number.value);
        else
            storeLe(&content[number.offset], number.value);
    }
    for (size_t i = 0; port->sliMode < 4 && i < content.size(); i += 4)
        storeBe(&content[i], loadLe<uint32_t>(&content[i]));
    return true;
}

}  // namespace sim
