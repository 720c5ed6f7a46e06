#include "simulation/driverlibrary/config/ConfigVpd.h"

#include <algorithm>
#include <numeric>
#include <sstream>

#include "simulation/adapters/Adapter.h"

namespace sim {
namespace {

// The VPD consists of resources. Each begins with one of these tags, which the PCI standard defines. A length of 16
// bits follows each tag except END.
constexpr uint8_t IDENTIFIER = 0x82;
constexpr uint8_t READ_ONLY = 0x90;
constexpr uint8_t READ_WRITE = 0x91;
constexpr uint8_t END = 0x78;

struct Keyword {
    const char* name;  // see getVpdValue()
    std::string (*value)(const Port& port);
};

constexpr Keyword KEYWORDS[] = {
    {"PN", [](const Port& port) { return std::string(port->model); }},
    {"EC", [](const Port&) { return std::string("A0"); }},
    {"SN", [](const Port& port) { return std::string(port->serialNumber); }},
    {"VG", [](const Port&) { return std::string(); }},
    {"V1", [](const Port& port) { return std::string(port->modelDescription); }},
    {"V2", [](const Port& port) { return std::string(port->model); }},
    {"V3", [](const Port&) { return std::string(); }},
    {"V4", [](const Port& port) { return std::to_string(port->portNumber); }},
};

using Bytes = std::vector<uint8_t>;

void append(Bytes& data, const std::string& text)
{
    data.insert(data.end(), text.begin(), text.end());
}

// Appends a keyword to a resource of the VPD: the name of the keyword, the length of its value, and the value.
void appendVpdKeyword(Bytes& data, const char* name, const std::string& value)
{
    constexpr size_t MAX_LENGTH = 255;  // the length has one byte
    const size_t length = std::min(value.size(), MAX_LENGTH);
    append(data, name);
    data.push_back(static_cast<uint8_t>(length));
    append(data, value.substr(0, length));
}

// Appends a resource to the VPD: its tag, the length of its content (16 bits), and the content.
void appendVpdResource(Bytes& data, uint8_t tag, const Bytes& content)
{
    data.insert(data.end(), {tag, static_cast<uint8_t>(content.size()), static_cast<uint8_t>(content.size() >> 8)});
    data.insert(data.end(), content.begin(), content.end());
}

// ---- EEPROM of the field-replaceable unit. Texts are padded with blanks.

struct FruField {
    size_t offset;
    size_t width;
    std::string (*value)(const Port& port);
};

// Returns the part number of the adapter. In the simulation, this is the name of the model.
std::string partNumberOf(const Port& port)
{
    return port->model;
}

std::string firmwareVersionOf(const Port& port)
{
    return port->firmwareVersion;
}

// Returns the serial number in the format of the EEPROM, which stores the second half before the first half.
std::string formatSerialNumberForEeprom(const Port& port)
{
    constexpr size_t LENGTH = 12;
    std::string serial = port->serialNumber;
    serial.resize(LENGTH, ' ');
    return serial.substr(LENGTH / 2) + serial.substr(0, LENGTH / 2);
}

// Returns 16 invented bytes, which are different for each port.
std::string makeUniquePortId(const Port& port)
{
    std::string id;
    for (int i = 0; i < 16; ++i)
        id += static_cast<char>(port->factoryWwpn[i % 8] ^ i);
    return id;
}

constexpr size_t PORT_NAMES_WIDTH = 128;  // width of the field in the EEPROM

// Returns the factory names of all ports of the adapter. Zeros follow the last name.
std::string portNamesOfAdapter(const Port& port)
{
    constexpr size_t NAME_SIZE = sizeof(PortState::factoryWwpn);
    std::string names;
    for (const Port* each : portsOfAdapter(port))
        names.append(reinterpret_cast<const char*>((*each)->factoryWwpn), NAME_SIZE);
    names.resize(PORT_NAMES_WIDTH, '\0');
    return names;
}

constexpr FruField FRU[] = {
    {60, 12, partNumberOf},                                                // part number
    {72, 12, [](const Port& port) { return "F-" + partNumberOf(port); }},  // the maker's part number
    {84, 12, formatSerialNumberForEeprom},
    {96, 4, [](const Port&) { return std::string("RIZ"); }},    // maker
    {101, 1, [](const Port&) { return std::string("A"); }},     // revision
    {107, 4, [](const Port&) { return std::string("2531"); }},  // year and week of manufacture
    {159, 16, makeUniquePortId},
    {215, 1, [](const Port&) { return std::string("1"); }},  // configuration
    {270, PORT_NAMES_WIDTH, portNamesOfAdapter},
    // Adapters with two chips have a firmware version for each chip.
    {1030, 36, firmwareVersionOf},
    {1066, 36, [](const Port& port) { return firmwareVersionOf(port) + " (second)"; }},
};

}  // namespace

bool hasVpd(const Port& port)
{
    return port.setting("vpd") != "none";  // an adapter has VPD unless the scenario says otherwise
}

std::string getVpdValue(const Port& port, const char* name)
{
    for (const Keyword& keyword : KEYWORDS) {
        if (strcmp(keyword.name, name) == 0)
            return port.setting((std::string("vpd.") + name).c_str(), keyword.value(port).c_str());
    }
    return "";
}

std::vector<uint8_t> makeVpd(const Port& port)
{
    if (!hasVpd(port))
        return {};
    const std::string description = getVpdValue(port, "V1");
    Bytes data;
    appendVpdResource(data, IDENTIFIER, Bytes(description.begin(), description.end()));

    Bytes readOnly;
    for (const Keyword& keyword : KEYWORDS) {
        if (const std::string value = getVpdValue(port, keyword.name); !value.empty())
            appendVpdKeyword(readOnly, keyword.name, value);
    }
    // This setting contains additional keywords, each followed by its value, for example "Y1abc Y2def".
    std::istringstream additional(port.setting("vpd.further"));
    std::string additionalKeyword(2, ' '), additionalValue;
    while (additional.read(additionalKeyword.data(), 2) >> additionalValue) {
        appendVpdKeyword(readOnly, additionalKeyword.c_str(), additionalValue);
        additional.ignore();  // skips the blank before the next keyword
    }
    // The value of the keyword RV is a checksum. It is the last byte of `data`, and makes the sum of all bytes 0.
    appendVpdKeyword(readOnly, "RV", std::string(1, '\0'));
    appendVpdResource(data, READ_ONLY, readOnly);
    data.back() = static_cast<uint8_t>(-std::accumulate(data.begin(), data.end(), 0));

    Bytes writable;
    appendVpdKeyword(writable, "YA", "NONE");
    appendVpdResource(data, READ_WRITE, writable);
    data.push_back(END);
    return data;
}

std::vector<uint8_t> makeFruEepromImage(const Port& port)
{
    Bytes image(FRU_SIZE, 0);
    for (const FruField& field : FRU) {
        std::string value = field.value(port);
        value.resize(field.width, ' ');
        memcpy(&image[field.offset], value.data(), field.width);
    }
    return image;
}

}  // namespace sim
