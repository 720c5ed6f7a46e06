#include "simulation/adapters/Scenario.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <limits>
#include <map>
#include <set>
#include <stdexcept>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "simulation/adapters/Store.h"

namespace sim {
namespace {

// What the scenario leaves open and number() fills in.
constexpr int32_t OPEN = -2;
constexpr uint8_t OPEN_BYTE = 0xFF;

constexpr uint8_t FIRST_BUS = 0x04;
constexpr int FIRST_SCSI_HOST = 2;
constexpr uint32_t FIRST_FC_ID = 0x010100;
constexpr int FIRST_SERIAL = 217001;
constexpr uint32_t NAMES_PER_HOST = 0x100000;
constexpr uint32_t MAX_HOST_NUMBER = 9;

struct Place {
    std::string file;
    int line = 0;
};

struct Entry {
    std::string key;
    std::string value;
    Place place;
};

struct Section {
    std::string type;
    std::string name;
    Place place;
    std::vector<Entry> entries;
};

[[noreturn]] void fail(const Place& place, const std::string& what)
{
    throw std::runtime_error(place.file + ":" + std::to_string(place.line) + ": " + what);
}

[[noreturn]] void unfit(const Entry& entry)
{
    fail(entry.place, "\"" + entry.value + "\" does not fit \"" + entry.key + "\"");
}

std::string trim(const std::string& text)
{
    const size_t begin = text.find_first_not_of(" \t\r");
    return begin == std::string::npos ? "" : text.substr(begin, text.find_last_not_of(" \t\r") - begin + 1);
}

// As any process finds it, wherever it runs.
std::string fileBeside(const std::string& file, const std::string& name)
{
    return std::filesystem::absolute(file).parent_path() / name;
}

// ---- values of the port's fixed part

using Setter = bool (*)(PortState& state, const std::string& value);

template <auto Member>
bool number(PortState& state, const std::string& text)
{
    using T = std::remove_reference_t<decltype(state.*Member)>;
    uint64_t value;
    if (!parseNumber(text, value) || value > static_cast<uint64_t>(std::numeric_limits<T>::max()))
        return false;
    state.*Member = static_cast<T>(value);
    return true;
}

// A place in a list, or "none".
template <auto Member>
bool position(PortState& state, const std::string& text)
{
    if (text != "none")
        return number<Member>(state, text);
    state.*Member = -1;
    return true;
}

template <auto Member>
bool text(PortState& state, const std::string& written)
{
    const std::string value = unescapeBytes(written);
    if (value.size() >= sizeof(state.*Member))
        return false;
    copyText(state.*Member, value);
    return true;
}

// A port or node name, 10:00:02:d0:f0:00:00:01, or its first two bytes; complete() adds the others.
template <auto Member>
bool name(PortState& state, const std::string& value)
{
    uint8_t b[8] = {};
    char end;
    if (!parseWwn(value, b) && sscanf(value.c_str(), "%2hhx:%2hhx%c", &b[0], &b[1], &end) != 2)
        return false;
    memcpy(state.*Member, b, sizeof b);
    return true;
}

void complete(uint8_t (&name)[8], uint64_t whole)
{
    uint8_t bytes[8];
    storeBe(bytes, whole);
    if (loadBe<uint64_t>(name) << 16 == 0)
        memcpy(name + 2, bytes + 2, 6);
    if (loadBe<uint16_t>(name) == 0)
        memcpy(name, bytes, 2);
}

template <typename T, size_t N>
bool choose(T& place, const std::string& value, const char* const (&names)[N])
{
    for (size_t i = 0; i < N; ++i) {
        if (value == names[i]) {
            place = static_cast<T>(i);
            return true;
        }
    }
    return false;
}

bool protocol(PortState& state, const std::string& value)
{
    return choose(state.protocol, value, {"fc", "fcoe", "nic", "iscsi"});
}

bool link(PortState& state, const std::string& value)
{
    return parseLinkState(value, state.link);
}

struct Field {
    const char* key;
    Setter set;
};

constexpr Field FIELDS[] = {
    {"vendor", number<&PortState::vendorId>},
    {"device", number<&PortState::deviceId>},
    {"subsystem-vendor", number<&PortState::subsystemVendorId>},
    {"subsystem", number<&PortState::subsystemId>},
    {"domain", number<&PortState::pciDomain>},
    {"bus", number<&PortState::pciBus>},
    {"slot", number<&PortState::pciDevice>},
    {"function", number<&PortState::pciFunction>},
    {"revision", number<&PortState::pciRevision>},
    {"protocol", protocol},
    {"sli", number<&PortState::sliMode>},
    {"chip", number<&PortState::chipId>},
    {"family-flags", number<&PortState::familyFlags>},
    {"features", number<&PortState::features>},
    {"wwpn", name<&PortState::wwpn>},
    {"wwnn", name<&PortState::wwnn>},
    {"factory-wwpn", name<&PortState::factoryWwpn>},
    {"factory-wwnn", name<&PortState::factoryWwnn>},
    {"serial", text<&PortState::serialNumber>},
    {"model", text<&PortState::model>},
    {"description", text<&PortState::modelDescription>},
    {"firmware", text<&PortState::firmwareVersion>},
    {"option-rom", text<&PortState::optionRomVersion>},
    {"driver", text<&PortState::driverName>},
    {"driver-version", text<&PortState::driverVersion>},
    {"board", position<&PortState::board>},
    {"hba-index", position<&PortState::hbaIndex>},
    {"scsi-host", position<&PortState::scsiHost>},
    {"link", link},
    {"persist-link-down", number<&PortState::persistLinkDown>},
    {"fc-id", number<&PortState::fcId>},
    {"speed", number<&PortState::speed>},
    {"temperature", number<&PortState::temperature>},
};

// ---- the file's sections

class Reader {
public:
    explicit Reader(Scenario& scenario) : m_scenario(scenario) { m_scenario.settings.emplace_back(); }

    void read(const std::string& file, const Place& from);
    void finish();

private:
    void section(Section& section);
    void host(const Section& section);
    void adapter();
    void apply(ScenarioPort& port, std::vector<Entry>& settings, const std::vector<Entry>& entries);
    void number(PortState& state, int portNumber);
    void checkTwins(const Place& place) const;
    void fillGaps(int32_t PortState::*place, int32_t next, bool reversed);

    Scenario& m_scenario;
    std::map<std::string, std::vector<Entry>> m_kinds;
    Section m_adapter;                  // the last one, until its [port] sections are read
    std::vector<Section> m_exceptions;  // these sections
    int m_depth = 0;
    int m_adapterCount = 0;
    uint32_t m_hostNumber = 1;
    bool m_hbaReversed = false;
};

void Reader::read(const std::string& file, const Place& from)
{
    std::ifstream in(file);
    if (!in)
        fail(from, "cannot read " + file);
    if (++m_depth > 8)
        fail(from, "files include each other");

    Section current;
    Place place{file, 0};
    std::string line;
    while (std::getline(in, line)) {
        ++place.line;
        line = trim(line.substr(0, line.find('#')));
        if (line.empty())
            continue;
        if (line.rfind("include ", 0) == 0) {
            section(current);
            const size_t folder = file.find_last_of('/');
            read((folder == std::string::npos ? "" : file.substr(0, folder + 1)) + trim(line.substr(8)), place);
            current = {};
            continue;
        }
        if (line[0] == '[') {
            if (line.back() != ']')
                fail(place, "a section is [TYPE NAME]");
            section(current);
            const std::string title = trim(line.substr(1, line.size() - 2));
            const size_t blank = title.find(' ');
            current = {title.substr(0, blank), blank == std::string::npos ? "" : trim(title.substr(blank)), place, {}};
            continue;
        }
        const size_t sign = line.find('=');
        if (sign == std::string::npos)
            fail(place, "expected KEY = VALUE");
        if (current.type.empty())
            fail(place, "a key outside any section");
        const std::string key = trim(line.substr(0, sign));
        if (key.empty())
            fail(place, "a value without a key");
        current.entries.push_back({key, trim(line.substr(sign + 1)), place});
    }
    if (in.bad())  // it is a folder
        fail(from, "cannot read " + file);
    section(current);
    --m_depth;
}

void Reader::section(Section& section)
{
    if (section.type.empty())
        return;
    if (section.type == "host") {
        host(section);
    } else if (section.type == "kind") {
        std::vector<Entry>& kind = m_kinds[section.name];
        uint64_t device;
        for (const Entry& entry : section.entries) {
            if (entry.key != "like")
                continue;
            auto like = m_kinds.find(entry.value);
            if (like == m_kinds.end() || entry.value == section.name)
                fail(entry.place, "no kind \"" + entry.value + "\" before this one");
            kind.insert(kind.end(), like->second.begin(), like->second.end());
        }
        if (parseNumber(section.name, device))
            kind.push_back({"device", section.name, section.place});
        for (Entry& entry : section.entries) {
            if (entry.key != "like")
                kind.push_back(std::move(entry));
        }
    } else if (section.type == "adapter") {
        adapter();
        if (!m_kinds.count(section.name))
            fail(section.place, "no kind \"" + section.name + "\"");
        m_adapter = std::move(section);
    } else if (section.type == "port") {
        if (m_adapter.type.empty())
            fail(section.place, "a port belongs below its [adapter]");
        m_exceptions.push_back(std::move(section));
    } else {
        fail(section.place, "unknown section \"" + section.type + "\"");
    }
}

void Reader::host(const Section& section)
{
    for (const Entry& entry : section.entries) {
        uint64_t number;
        if (entry.key == "hba-order" && entry.value == "reversed")
            m_hbaReversed = true;
        else if (entry.key == "number" && parseNumber(entry.value, number) && number <= MAX_HOST_NUMBER)
            m_hostNumber = static_cast<uint32_t>(number);
        else if (entry.key == "hba-order" || entry.key == "number")
            unfit(entry);
        else if (entry.key == "service-tree")
            m_scenario.settings[0] += entry.key + "=" + fileBeside(entry.place.file, entry.value) + "\n";
        else
            m_scenario.settings[0] += entry.key + "=" + entry.value + "\n";
    }
}

void Reader::finish()
{
    adapter();
    fillGaps(&PortState::board, 0, false);
    fillGaps(&PortState::hbaIndex, 0, m_hbaReversed);
    fillGaps(&PortState::scsiHost, FIRST_SCSI_HOST, false);
}

// Ports without a place of their own in a list take the free ones, in order or from the end.
void Reader::fillGaps(int32_t PortState::*place, int32_t next, bool reversed)
{
    std::vector<PortState*> open;
    std::set<int32_t> taken;
    for (ScenarioPort& port : m_scenario.ports) {
        if (port.state.*place == OPEN)
            open.push_back(&port.state);
        else
            taken.insert(port.state.*place);
    }
    if (reversed)
        std::reverse(open.begin(), open.end());
    for (PortState* state : open) {
        while (taken.count(next))
            ++next;
        state->*place = next++;
    }
}

// Makes the ports of the last [adapter] section.
void Reader::adapter()
{
    if (m_adapter.type.empty())
        return;
    const Place place = m_adapter.place;
    uint64_t ports = 1, count = 1;
    std::vector<Entry> entries = m_kinds[m_adapter.name];
    entries.insert(entries.end(), m_adapter.entries.begin(), m_adapter.entries.end());
    for (const Entry& entry : entries) {
        if ((entry.key == "ports" && (!parseNumber(entry.value, ports) || ports == 0 || ports > 8)) ||
            (entry.key == "count" && (!parseNumber(entry.value, count) || count == 0 || count > MAX_PORTS)))
            unfit(entry);
    }
    for (const Section& exception : m_exceptions) {
        uint64_t port;
        if (!parseNumber(exception.name, port) || port >= ports)
            fail(exception.place, "the adapter has no port \"" + exception.name + "\"");
    }

    // Written once, then repeated: only the numbers differ.
    std::vector<ScenarioPort> pattern;
    for (uint64_t i = 0; i < ports; ++i) {
        ScenarioPort port{};
        port.state.board = port.state.hbaIndex = port.state.scsiHost = OPEN;
        port.state.pciBus = port.state.pciFunction = OPEN_BYTE;
        std::vector<Entry> settings;
        apply(port, settings, entries);
        for (const Section& exception : m_exceptions) {
            if (strtoul(exception.name.c_str(), nullptr, 0) == i)
                apply(port, settings, exception.entries);
        }
        std::string lines;
        for (const Entry& entry : settings)
            lines += entry.key + "=" + entry.value + "\n";
        auto same = std::find(m_scenario.settings.begin(), m_scenario.settings.end(), lines);
        port.settingsIndex = static_cast<size_t>(same - m_scenario.settings.begin());
        if (same == m_scenario.settings.end())
            m_scenario.settings.push_back(lines);
        pattern.push_back(port);
    }
    if (m_scenario.ports.size() + count * ports > MAX_PORTS)
        fail(place, "more than " + std::to_string(MAX_PORTS) + " ports");
    for (uint64_t adapter = 0; adapter < count; ++adapter, ++m_adapterCount) {
        for (uint64_t i = 0; i < ports; ++i) {
            m_scenario.ports.push_back(pattern[i]);
            number(m_scenario.ports.back().state, static_cast<int>(i));
            checkTwins(place);
        }
    }
    m_adapter = {};
    m_exceptions.clear();
}

void Reader::apply(ScenarioPort& port, std::vector<Entry>& settings, const std::vector<Entry>& entries)
{
    for (const Entry& entry : entries) {
        if (entry.key == "ports" || entry.key == "count")
            continue;
        const auto* field = std::find_if(std::begin(FIELDS), std::end(FIELDS),
                                         [&](const Field& candidate) { return entry.key == candidate.key; });
        if (field != std::end(FIELDS)) {
            if (!field->set(port.state, entry.value))
                unfit(entry);
            continue;
        }
        auto known = std::find_if(settings.begin(), settings.end(),
                                  [&](const Entry& candidate) { return candidate.key == entry.key; });
        if (known != settings.end())
            known->value = entry.value;
        else
            settings.push_back(entry);
    }
}

// Fills in what the scenario leaves open: places in lists, addresses, names, the serial number.
void Reader::number(PortState& state, int portNumber)
{
    const int index = static_cast<int>(m_scenario.ports.size()) - 1;
    state.portNumber = static_cast<uint8_t>(portNumber);
    if (state.pciBus == OPEN_BYTE)
        state.pciBus = static_cast<uint8_t>(FIRST_BUS + m_adapterCount % (OPEN_BYTE - FIRST_BUS));
    if (state.pciDomain == 0)
        state.pciDomain = static_cast<uint16_t>(m_adapterCount / (OPEN_BYTE - FIRST_BUS));
    if (state.pciFunction == OPEN_BYTE)
        state.pciFunction = static_cast<uint8_t>(portNumber);
    if (state.scsiHost == OPEN && state.protocol == Protocol::Nic)
        state.scsiHost = -1;
    if (!state.serialNumber[0])
        snprintf(state.serialNumber, sizeof state.serialNumber, "KZ%u%07d", m_hostNumber,
                 FIRST_SERIAL + m_adapterCount);
    if (!state.fcId)
        state.fcId = FIRST_FC_ID + (static_cast<uint32_t>(index) << 8);

    const uint64_t unique =
        uint64_t{MAKER_COMPANY_ID} << 24 | (m_hostNumber * NAMES_PER_HOST + static_cast<uint32_t>(index));
    complete(state.factoryWwpn, uint64_t{0x1000} << 48 | unique);
    complete(state.factoryWwnn, uint64_t{0x2000} << 48 | unique);
    complete(state.wwpn, loadBe<uint64_t>(state.factoryWwpn));
    complete(state.wwnn, loadBe<uint64_t>(state.factoryWwnn));
}

// No two ports may share what tells them apart.
void Reader::checkTwins(const Place& place) const
{
    const PortState& last = m_scenario.ports.back().state;
    const auto address = [](const PortState& state) {
        return std::tuple(state.pciDomain, state.pciBus, state.pciDevice, state.pciFunction);
    };
    for (size_t i = 0; i + 1 < m_scenario.ports.size(); ++i) {
        const PortState& other = m_scenario.ports[i].state;
        const char* shared = memcmp(last.wwpn, other.wwpn, sizeof last.wwpn) == 0    ? "port name"
                             : address(last) == address(other)                       ? "PCI address"
                             : last.board >= 0 && last.board == other.board          ? "board number"
                             : last.scsiHost >= 0 && last.scsiHost == other.scsiHost ? "SCSI host"
                             : last.hbaIndex >= 0 && last.hbaIndex == other.hbaIndex ? "place in the HBA API's list"
                                                                                     : nullptr;
        if (shared)
            fail(place, std::string("two ports have the same ") + shared);
    }
}

}  // namespace

std::string unescapeBytes(std::string text)
{
    for (size_t at = 0; (at = text.find("\\x", at)) != std::string::npos; ++at)
        if (at + 4 <= text.size() && isxdigit(uint8_t(text[at + 2])) && isxdigit(uint8_t(text[at + 3])))
            text.replace(at, 4, 1, char(std::stoi(text.substr(at + 2, 2), nullptr, 16)));
    return text;
}

bool parseNumber(const std::string& text, uint64_t& value)
{
    if (text.empty() || text[0] < '0' || text[0] > '9')
        return false;
    const bool hex = text.size() > 2 && (text[1] == 'x' || text[1] == 'X');
    char* end;
    errno = 0;
    value = strtoull(text.c_str(), &end, hex ? 16 : 10);
    return errno == 0 && *end == '\0';
}

bool parseLinkState(const std::string& text, LinkState& state)
{
    return choose(state, text, {"up", "down", "loopback", "unplugged"});
}

bool parseWwn(const std::string& text, uint8_t (&name)[8])
{
    uint8_t b[8];
    char end;
    if (sscanf(text.c_str(), "%2hhx:%2hhx:%2hhx:%2hhx:%2hhx:%2hhx:%2hhx:%2hhx%c", &b[0], &b[1], &b[2], &b[3], &b[4],
               &b[5], &b[6], &b[7], &end) != 8)
        return false;
    memcpy(name, b, sizeof b);
    return true;
}

const char* findSetting(const char* lines, size_t size, const char* key, size_t& length)
{
    const size_t keyLength = strlen(key);
    for (const char *line = lines, *end = lines + size; line < end;) {
        const char* lineEnd = static_cast<const char*>(memchr(line, '\n', static_cast<size_t>(end - line)));
        if (!lineEnd)
            return nullptr;
        if (static_cast<size_t>(lineEnd - line) > keyLength && line[keyLength] == '=' &&
            memcmp(line, key, keyLength) == 0) {
            length = static_cast<size_t>(lineEnd - line) - keyLength - 1;
            return line + keyLength + 1;
        }
        line = lineEnd + 1;
    }
    return nullptr;
}

bool readScenario(const std::string& file, Scenario& scenario, std::string& error)
{
    scenario = {};
    try {
        Reader reader(scenario);
        reader.read(file, {file, 0});
        reader.finish();
        return true;
    } catch (const std::runtime_error& failure) {
        error = failure.what();
        return false;
    }
}

}  // namespace sim
