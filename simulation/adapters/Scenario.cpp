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

// These values mark numbers that the scenario does not define. Reader::setDefaultAddressesAndNames() and
// assignFreeNumbers() replace them.
constexpr int32_t UNDEFINED = -2;
constexpr uint8_t UNDEFINED_BYTE = 0xFF;

constexpr uint8_t FIRST_BUS = 0x04;
constexpr int FIRST_SCSI_HOST = 2;
constexpr uint32_t FIRST_FC_ID = 0x010100;
constexpr int FIRST_SERIAL = 217001;
constexpr uint32_t NAMES_PER_HOST = 0x100000;
constexpr uint32_t MAX_HOST_NUMBER = 9;
constexpr int MAX_INCLUDE_DEPTH = 8;
constexpr uint64_t MAX_PORTS_PER_ADAPTER = 8;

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

[[noreturn]] void throwError(const Place& place, const std::string& what)
{
    throw std::runtime_error(place.file + ":" + std::to_string(place.line) + ": " + what);
}

[[noreturn]] void throwForInvalidValue(const Entry& entry)
{
    throwError(entry.place, "\"" + entry.value + "\" is not a valid value for \"" + entry.key +
                                "\". The first lines of kinds.scn describe the valid values.");
}

std::string trim(const std::string& text)
{
    const size_t begin = text.find_first_not_of(" \t\r");
    return begin == std::string::npos ? "" : text.substr(begin, text.find_last_not_of(" \t\r") - begin + 1);
}

// Returns the absolute path of a file that is in the same folder as the scenario. With a relative path, processes in
// other folders would not find the file.
std::string getPathInScenarioFolder(const std::string& scenarioFile, const std::string& name)
{
    return std::filesystem::absolute(scenarioFile).parent_path() / name;
}

// ---- The values in PortState

using Setter = bool (*)(PortState& state, const std::string& value);

template <auto Member>
bool setNumberMember(PortState& state, const std::string& text)
{
    using T = std::remove_reference_t<decltype(state.*Member)>;
    uint64_t value;
    if (!parseNumber(text, value) || value > static_cast<uint64_t>(std::numeric_limits<T>::max()))
        return false;
    state.*Member = static_cast<T>(value);
    return true;
}

// Parses the index of the port in a list, for example in the list of boards. "none" sets the index to -1, because the
// list does not contain the port.
template <auto Member>
bool setOptionalNumberMember(PortState& state, const std::string& text)
{
    if (text != "none")
        return setNumberMember<Member>(state, text);
    state.*Member = -1;
    return true;
}

template <auto Member>
bool setTextMember(PortState& state, const std::string& written)
{
    const std::string value = unescapeBytes(written);
    if (value.size() >= sizeof(state.*Member))
        return false;
    copyText(state.*Member, value);
    return true;
}

// Parses a complete name of a port or node, such as 10:00:02:d0:f0:00:00:01, or only its first two bytes. In the second
// case, fillMissingWwnBytes() later adds the other bytes.
template <auto Member>
bool setWwnMember(PortState& state, const std::string& value)
{
    uint8_t name[8] = {};
    char end;
    if (!parseWwn(value, name) && sscanf(value.c_str(), "%2hhx:%2hhx%c", &name[0], &name[1], &end) != 2)
        return false;
    memcpy(state.*Member, name, sizeof name);
    return true;
}

// Replaces the first two bytes of a name if both are zero, and the last six bytes if all six are zero. The new bytes
// are those of the default name.
void fillMissingWwnBytes(uint8_t (&name)[8], uint64_t defaultName)
{
    uint8_t defaultBytes[8];
    storeBe(defaultBytes, defaultName);
    const bool hasLastBytes = loadBe<uint64_t>(name) << 16 != 0;
    if (!hasLastBytes)
        memcpy(name + 2, defaultBytes + 2, 6);
    const bool hasFirstBytes = loadBe<uint16_t>(name) != 0;
    if (!hasFirstBytes)
        memcpy(name, defaultBytes, 2);
}

template <typename T, size_t N>
bool parseChoice(T& place, const std::string& value, const char* const (&names)[N])
{
    for (size_t i = 0; i < N; ++i) {
        if (value == names[i]) {
            place = static_cast<T>(i);
            return true;
        }
    }
    return false;
}

bool setProtocol(PortState& state, const std::string& value)
{
    return parseChoice(state.protocol, value, {"fc", "fcoe", "nic", "iscsi"});
}

bool setLinkState(PortState& state, const std::string& value)
{
    return parseLinkState(value, state.link);
}

struct Field {
    const char* key;
    Setter set;
};

constexpr Field FIELDS[] = {
    {"vendor", setNumberMember<&PortState::vendorId>},
    {"device", setNumberMember<&PortState::deviceId>},
    {"subsystem-vendor", setNumberMember<&PortState::subsystemVendorId>},
    {"subsystem", setNumberMember<&PortState::subsystemId>},
    {"domain", setNumberMember<&PortState::pciDomain>},
    {"bus", setNumberMember<&PortState::pciBus>},
    {"slot", setNumberMember<&PortState::pciDevice>},
    {"function", setNumberMember<&PortState::pciFunction>},
    {"revision", setNumberMember<&PortState::pciRevision>},
    {"protocol", setProtocol},
    {"sli", setNumberMember<&PortState::sliMode>},
    {"chip", setNumberMember<&PortState::chipId>},
    {"family-flags", setNumberMember<&PortState::familyFlags>},
    {"features", setNumberMember<&PortState::features>},
    {"wwpn", setWwnMember<&PortState::wwpn>},
    {"wwnn", setWwnMember<&PortState::wwnn>},
    {"factory-wwpn", setWwnMember<&PortState::factoryWwpn>},
    {"factory-wwnn", setWwnMember<&PortState::factoryWwnn>},
    {"serial", setTextMember<&PortState::serialNumber>},
    {"model", setTextMember<&PortState::model>},
    {"description", setTextMember<&PortState::modelDescription>},
    {"firmware", setTextMember<&PortState::firmwareVersion>},
    {"option-rom", setTextMember<&PortState::optionRomVersion>},
    {"driver", setTextMember<&PortState::driverName>},
    {"driver-version", setTextMember<&PortState::driverVersion>},
    {"board", setOptionalNumberMember<&PortState::board>},
    {"hba-index", setOptionalNumberMember<&PortState::hbaIndex>},
    {"scsi-host", setOptionalNumberMember<&PortState::scsiHost>},
    {"link", setLinkState},
    {"persist-link-down", setNumberMember<&PortState::persistLinkDown>},
    {"fc-id", setNumberMember<&PortState::fcId>},
    {"speed", setNumberMember<&PortState::speed>},
    {"temperature", setNumberMember<&PortState::temperature>},
};

// ---- The sections of the file

// Parses the first line of a section, for example "[adapter 0xF100]".
Section parseSectionTitle(const std::string& line, const Place& place)
{
    if (line.back() != ']')
        throwError(place, "\"]\" is missing at the end of this line.");
    const std::string title = trim(line.substr(1, line.size() - 2));
    const size_t blank = title.find(' ');
    const std::string name = blank == std::string::npos ? "" : trim(title.substr(blank));
    return {title.substr(0, blank), name, place, {}};
}

class Reader {
public:
    explicit Reader(Scenario& scenario) : m_scenario(scenario) { m_scenario.settings.emplace_back(); }

    // Reads a file, and the files that it includes. `from` is the place of the include line, for error messages.
    void read(const std::string& file, const Place& from);
    // Creates the ports of the last adapter, and assigns the numbers that the scenario does not define. Call this
    // function after read(), which creates the ports of an adapter only when the next [adapter] section begins.
    void createPortsOfLastAdapterAndAssignNumbers();

private:
    void addSection(Section& section);
    void addAdapterKind(Section& section);
    void readHostSection(const Section& section);
    void createPorts();
    ScenarioPort createPort(uint64_t number, const std::vector<Entry>& entries);
    void storePortSettings(ScenarioPort& port, std::vector<Entry>& settings, const std::vector<Entry>& entries);
    void setDefaultAddressesAndNames(PortState& state, int portNumber);
    void throwIfLastPortIsNotUnique(const Place& place) const;
    void assignFreeNumbers(int32_t PortState::*member, int32_t firstNumber, bool inReverseOrder = false);

    Scenario& m_scenario;
    std::map<std::string, std::vector<Entry>> m_kinds;  // the settings of each kind of adapter; the key is its name
    Section m_adapter;  // the last [adapter] section; its ports are created when all its [port] sections were read
    std::vector<Section> m_portSections;  // the [port] sections of this adapter
    int m_includeDepth = 0;
    int m_adapterCount = 0;
    uint32_t m_hostNumber = 1;
    bool m_hbaReversed = false;
};

void Reader::read(const std::string& file, const Place& from)
{
    std::ifstream in(file);
    if (!in)
        throwError(from, "The file " + file + " cannot be read. Check its name and its permissions.");
    ++m_includeDepth;
    if (m_includeDepth > MAX_INCLUDE_DEPTH)
        throwError(from, "These files include each other. Remove one of the include lines.");

    constexpr char INCLUDE[] = "include ";
    Section current;
    Place place{file, 0};
    std::string line;
    while (std::getline(in, line)) {
        ++place.line;
        line = trim(line.substr(0, line.find('#')));
        if (line.empty())
            continue;
        if (line.starts_with(INCLUDE)) {
            addSection(current);  // an include line ends the section above it
            const size_t slash = file.find_last_of('/');
            const std::string folder = slash == std::string::npos ? "" : file.substr(0, slash + 1);
            read(folder + trim(line.substr(strlen(INCLUDE))), place);
            current = {};
            continue;
        }
        if (line[0] == '[') {
            Section next = parseSectionTitle(line, place);
            addSection(current);
            current = std::move(next);
            continue;
        }
        const size_t sign = line.find('=');
        if (sign == std::string::npos)
            throwError(place, "This line must have the form KEY = VALUE.");
        if (current.type.empty())
            throwError(place,
                       "This value is not in a section. Write a line such as [host] or [adapter KIND] above it.");
        const std::string key = trim(line.substr(0, sign));
        if (key.empty())
            throwError(place, "The key before \"=\" is missing.");
        current.entries.push_back({key, trim(line.substr(sign + 1)), place});
    }
    if (in.bad())  // for example because `file` is a folder, which can be opened but not read
        throwError(from, "The file " + file + " cannot be read. Check its name and its permissions.");
    addSection(current);
    --m_includeDepth;
}

// Processes a section after all its lines have been read.
void Reader::addSection(Section& section)
{
    if (section.type.empty())  // there is no section above the first title or include line
        return;
    if (section.type == "host") {
        readHostSection(section);
    } else if (section.type == "kind") {
        addAdapterKind(section);
    } else if (section.type == "adapter") {
        createPorts();  // creates the ports of the previous adapter, because all its [port] sections have been read
        if (!m_kinds.count(section.name))
            throwError(section.place, "There is no kind \"" + section.name +
                                          "\" above this section. Define it there, or include its file.");
        m_adapter = std::move(section);
    } else if (section.type == "port") {
        if (m_adapter.type.empty())
            throwError(section.place, "A [port] section must be below its [adapter] section.");
        m_portSections.push_back(std::move(section));
    } else {
        throwError(section.place,
                   "\"" + section.type + "\" is not a type of section. Use host, kind, adapter or port.");
    }
}

// Adds a kind of adapter. With "like = KIND", the new kind inherits the entries of another kind. The inherited entries
// come first, because the last entry with the same key is used.
void Reader::addAdapterKind(Section& section)
{
    std::vector<Entry>& kind = m_kinds[section.name];
    for (const Entry& entry : section.entries) {
        if (entry.key != "like")
            continue;
        const auto like = m_kinds.find(entry.value);
        if (like == m_kinds.end() || entry.value == section.name)
            throwError(entry.place, "There is no kind \"" + entry.value +
                                        "\" above this section. Define it there, or include its file.");
        kind.insert(kind.end(), like->second.begin(), like->second.end());
    }
    uint64_t device;
    if (parseNumber(section.name, device))  // the name of the kind can be a PCI device id
        kind.push_back({"device", section.name, section.place});
    for (Entry& entry : section.entries) {
        if (entry.key != "like")
            kind.push_back(std::move(entry));
    }
}

void Reader::readHostSection(const Section& section)
{
    // m_scenario.settings[0] contains the settings of the host. The other elements contain the settings of the ports.
    for (const Entry& entry : section.entries) {
        uint64_t number;
        if (entry.key == "hba-order" && entry.value == "reversed")
            m_hbaReversed = true;
        else if (entry.key == "number" && parseNumber(entry.value, number) && number <= MAX_HOST_NUMBER)
            m_hostNumber = static_cast<uint32_t>(number);
        // The key is known, but its value is not valid.
        else if (entry.key == "hba-order" || entry.key == "number")
            throwForInvalidValue(entry);
        else if (entry.key == "service-tree")
            m_scenario.settings[0] += entry.key + "=" + getPathInScenarioFolder(entry.place.file, entry.value) + "\n";
        else
            m_scenario.settings[0] += entry.key + "=" + entry.value + "\n";
    }
}

void Reader::createPortsOfLastAdapterAndAssignNumbers()
{
    createPorts();  // the ports of the last [adapter] section
    assignFreeNumbers(&PortState::board, 0);
    assignFreeNumbers(&PortState::hbaIndex, 0, m_hbaReversed);
    assignFreeNumbers(&PortState::scsiHost, FIRST_SCSI_HOST);
}

// Assigns a number to each port for which the scenario does not define `member`. The port gets the next number that no
// other port has.
void Reader::assignFreeNumbers(int32_t PortState::*member, int32_t firstNumber, bool inReverseOrder)
{
    std::vector<PortState*> undefinedPorts;
    std::set<int32_t> usedNumbers;
    for (ScenarioPort& port : m_scenario.ports) {
        if (port.state.*member == UNDEFINED)
            undefinedPorts.push_back(&port.state);
        else
            usedNumbers.insert(port.state.*member);
    }
    if (inReverseOrder)
        std::reverse(undefinedPorts.begin(), undefinedPorts.end());
    int32_t next = firstNumber;
    for (PortState* state : undefinedPorts) {
        while (usedNumbers.count(next))
            ++next;
        state->*member = next++;
    }
}

// Parses a number between 1 and `max`.
uint64_t parseCount(const Entry& entry, uint64_t max)
{
    uint64_t count;
    if (!parseNumber(entry.value, count) || count < 1 || count > max)
        throwForInvalidValue(entry);
    return count;
}

// Creates the ports of the last [adapter] section. If this section has a "count", creates this number of equal
// adapters.
void Reader::createPorts()
{
    if (m_adapter.type.empty())
        return;
    const Place place = m_adapter.place;
    uint64_t portCount = 1, adapterCount = 1;
    // The section of an adapter names its kind, for example "[adapter 0xF100]". The settings of the kind come first, so
    // that settings of the adapter replace them.
    std::vector<Entry> entries = m_kinds[m_adapter.name];
    entries.insert(entries.end(), m_adapter.entries.begin(), m_adapter.entries.end());
    for (const Entry& entry : entries) {
        if (entry.key == "ports")
            portCount = parseCount(entry, MAX_PORTS_PER_ADAPTER);
        else if (entry.key == "count")
            adapterCount = parseCount(entry, MAX_PORTS);
    }
    for (const Section& portSection : m_portSections) {
        uint64_t port;
        if (!parseNumber(portSection.name, port) || port >= portCount)
            throwError(portSection.place, "The adapter has no port \"" + portSection.name +
                                              "\". The first port is 0, and \"ports\" defines how many there are.");
    }

    // Create the ports of the first adapter. The other adapters are copies of the first adapter, with their own numbers
    // and names.
    std::vector<ScenarioPort> adapterPorts;
    for (uint64_t i = 0; i < portCount; ++i)
        adapterPorts.push_back(createPort(i, entries));
    if (m_scenario.ports.size() + adapterCount * portCount > MAX_PORTS)
        throwError(place, "The scenario has more than " + std::to_string(MAX_PORTS) + " ports. Remove some adapters.");
    for (uint64_t adapter = 0; adapter < adapterCount; ++adapter) {
        for (uint64_t i = 0; i < portCount; ++i) {
            m_scenario.ports.push_back(adapterPorts[i]);
            setDefaultAddressesAndNames(m_scenario.ports.back().state, static_cast<int>(i));
            throwIfLastPortIsNotUnique(place);
        }
        ++m_adapterCount;
    }
    m_adapter = {};
    m_portSections.clear();
}

// Creates port `number` of the adapter in m_adapter, the last [adapter] section that was read. `entries` are the
// settings that apply to all ports of this adapter.
ScenarioPort Reader::createPort(uint64_t number, const std::vector<Entry>& entries)
{
    ScenarioPort port{};
    port.state.board = port.state.hbaIndex = port.state.scsiHost = UNDEFINED;
    port.state.pciBus = port.state.pciFunction = UNDEFINED_BYTE;
    std::vector<Entry> settings;
    storePortSettings(port, settings, entries);
    for (const Section& portSection : m_portSections) {
        if (strtoul(portSection.name.c_str(), nullptr, 0) == number)
            storePortSettings(port, settings, portSection.entries);
    }

    // Ports with equal settings share one text.
    std::string lines;
    for (const Entry& entry : settings)
        lines += entry.key + "=" + entry.value + "\n";
    const auto equalSettings = std::find(m_scenario.settings.begin(), m_scenario.settings.end(), lines);
    port.settingsIndex = static_cast<size_t>(equalSettings - m_scenario.settings.begin());
    if (equalSettings == m_scenario.settings.end())
        m_scenario.settings.push_back(lines);
    return port;
}

// Stores those entries of a section that describe a single port. If PortState has a member for an entry, the value is
// stored in this member. All other entries are stored in `settings`.
void Reader::storePortSettings(ScenarioPort& port, std::vector<Entry>& settings, const std::vector<Entry>& entries)
{
    for (const Entry& entry : entries) {
        const bool isOfWholeAdapter = entry.key == "ports" || entry.key == "count";
        if (isOfWholeAdapter)  // createPorts() has already used this entry
            continue;
        const auto* field = std::find_if(std::begin(FIELDS), std::end(FIELDS),
                                         [&](const Field& candidate) { return entry.key == candidate.key; });
        if (field != std::end(FIELDS)) {
            if (!field->set(port.state, entry.value))
                throwForInvalidValue(entry);
            continue;
        }
        auto earlierEntry = std::find_if(settings.begin(), settings.end(),
                                         [&](const Entry& candidate) { return candidate.key == entry.key; });
        if (earlierEntry != settings.end())
            earlierEntry->value = entry.value;
        else
            settings.push_back(entry);
    }
}

// Sets the PCI address, the serial number, the fabric address and the names of the last port, if the scenario does not
// define them.
void Reader::setDefaultAddressesAndNames(PortState& state, int portNumber)
{
    const int index = static_cast<int>(m_scenario.ports.size()) - 1;
    state.portNumber = static_cast<uint8_t>(portNumber);
    // Each adapter has a PCI bus of its own. When a PCI domain has no more buses, the next domain begins.
    constexpr int BUSES_PER_DOMAIN = UNDEFINED_BYTE - FIRST_BUS;
    if (state.pciBus == UNDEFINED_BYTE)
        state.pciBus = static_cast<uint8_t>(FIRST_BUS + m_adapterCount % BUSES_PER_DOMAIN);
    if (state.pciDomain == 0)
        state.pciDomain = static_cast<uint16_t>(m_adapterCount / BUSES_PER_DOMAIN);
    if (state.pciFunction == UNDEFINED_BYTE)
        state.pciFunction = static_cast<uint8_t>(portNumber);
    // A NIC port has no SCSI host. The other ports get a free number in createPortsOfLastAdapterAndAssignNumbers().
    if (state.scsiHost == UNDEFINED && state.protocol == Protocol::Nic)
        state.scsiHost = -1;
    if (!state.serialNumber[0])
        snprintf(state.serialNumber, sizeof state.serialNumber, "KZ%u%07d", m_hostNumber,
                 FIRST_SERIAL + m_adapterCount);
    // A fabric address consists of a domain, an area and a port, with 8 bits each. Each port gets an area of its own.
    if (!state.fcId)
        state.fcId = FIRST_FC_ID + (static_cast<uint32_t>(index) << 8);

    const uint64_t unique =
        uint64_t{MAKER_COMPANY_ID} << 24 | (m_hostNumber * NAMES_PER_HOST + static_cast<uint32_t>(index));
    constexpr uint64_t FIRST_WWPN_BYTES = 0x1000ull << 48, FIRST_WWNN_BYTES = 0x2000ull << 48;
    fillMissingWwnBytes(state.factoryWwpn, FIRST_WWPN_BYTES | unique);
    fillMissingWwnBytes(state.factoryWwnn, FIRST_WWNN_BYTES | unique);
    fillMissingWwnBytes(state.wwpn, loadBe<uint64_t>(state.factoryWwpn));
    fillMissingWwnBytes(state.wwnn, loadBe<uint64_t>(state.factoryWwnn));
}

// Returns the description of a value that is the same for both ports, although it must be unique, or null. Negative
// numbers mean that a port has none.
const char* findSharedValue(const PortState& a, const PortState& b)
{
    const auto pciAddressOf = [](const PortState& state) {
        return std::tuple(state.pciDomain, state.pciBus, state.pciDevice, state.pciFunction);
    };
    if (memcmp(a.wwpn, b.wwpn, sizeof a.wwpn) == 0)
        return "port name";
    if (pciAddressOf(a) == pciAddressOf(b))
        return "PCI address";
    if (a.board >= 0 && a.board == b.board)
        return "board number";
    if (a.scsiHost >= 0 && a.scsiHost == b.scsiHost)
        return "SCSI host";
    if (a.hbaIndex >= 0 && a.hbaIndex == b.hbaIndex)
        return "index in the HBA API";
    return nullptr;
}

// Throws an error if the last port has a name, an address or a number that another port already has.
void Reader::throwIfLastPortIsNotUnique(const Place& place) const
{
    const PortState& last = m_scenario.ports.back().state;
    for (size_t i = 0; i + 1 < m_scenario.ports.size(); ++i) {
        const char* const sharedValue = findSharedValue(last, m_scenario.ports[i].state);
        if (sharedValue)
            throwError(place, std::string("Two ports have the same ") + sharedValue + ". Change it for one of them.");
    }
}

}  // namespace

std::string unescapeBytes(std::string text)
{
    constexpr size_t SEQUENCE_LENGTH = 4;  // a backslash, the letter x, and two digits
    size_t position = text.find("\\x");
    while (position != std::string::npos) {
        const bool isSequence = position + SEQUENCE_LENGTH <= text.size() && isxdigit(uint8_t(text[position + 2])) &&
                                isxdigit(uint8_t(text[position + 3]));
        if (isSequence) {
            const int byte = std::stoi(text.substr(position + 2, 2), nullptr, 16);
            text.replace(position, SEQUENCE_LENGTH, 1, char(byte));
        }
        position = text.find("\\x", position + 1);
    }
    return text;
}

bool parseNumber(const std::string& text, uint64_t& value)
{
    // strtoull() would also accept a sign or blanks before the number.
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
    return parseChoice(state, text, {"up", "down", "loopback", "unplugged"});
}

bool parseWwn(const std::string& text, uint8_t (&name)[8])
{
    uint8_t b[8];
    char end;  // sscanf() sets this variable only if more text follows the name
    if (sscanf(text.c_str(), "%2hhx:%2hhx:%2hhx:%2hhx:%2hhx:%2hhx:%2hhx:%2hhx%c", &b[0], &b[1], &b[2], &b[3], &b[4],
               &b[5], &b[6], &b[7], &end) != 8)
        return false;
    memcpy(name, b, sizeof b);
    return true;
}

const char* findSetting(const char* lines, size_t size, const char* key, size_t& length)
{
    const size_t keyLength = strlen(key);
    const char* const end = lines + size;
    const char* line = lines;
    while (line < end) {
        const char* lineEnd = static_cast<const char*>(memchr(line, '\n', static_cast<size_t>(end - line)));
        if (!lineEnd)
            return nullptr;
        const size_t lineLength = static_cast<size_t>(lineEnd - line);
        const bool hasKey = lineLength > keyLength && line[keyLength] == '=' && memcmp(line, key, keyLength) == 0;
        if (hasKey) {
            length = lineLength - keyLength - 1;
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
        constexpr int NO_LINE = 0;  // for an included file, this is the line of its "include"
        reader.read(file, {file, NO_LINE});
        reader.createPortsOfLastAdapterAndAssignNumbers();
        return true;
    } catch (const std::runtime_error& failure) {
        error = failure.what();
        return false;
    }
}

}  // namespace sim
