// Hosts that users add to the host files and remove from them.
#include <algorithm>
#include <cstring>

#include "RmAttributes.h"
#include "RmHost.h"
#include "common/DiscSettings.h"
#include "discovery/HostFiles.h"
#include "discovery/OobDiscover.h"
#include "discovery/PortWorkerCalls.h"

namespace {

// What a user enters: an address, or a host's name, and perhaps a port.
struct EnteredHost {
    std::string address;
    std::optional<uint16_t> port;
};

}  // namespace

static std::string_view withoutBlanksAround(std::string_view text)
{
    text = withoutLeadingBlanks(text);
    return text.substr(0, text.find_last_not_of(BLANKS) + 1);
}

// Takes the text that names the host, without brackets; its port stays behind.
static std::string_view takeAddress(std::string_view& text)
{
    const bool inBrackets = text.starts_with('['), isV6 = std::ranges::count(text, ':') > 1;
    const size_t end = std::min(text.find_first_of(inBrackets ? "]" : isV6 ? BLANKS : ": \t"), text.size());
    if (inBrackets && end == text.size())
        return "";
    const std::string_view address = text.substr(inBrackets, end - inBrackets);
    text = withoutBlanksAround(text.substr(end + inBrackets));
    return address;
}

// False when it had its end already.
static bool completeLastLine(Lines& lines)
{
    if (lines.empty() || lines.back().ends_with('\n'))
        return false;
    lines.back() += '\n';
    return true;
}

// ---- Adding a host that has an agent

static std::optional<EnteredHost> parseEnteredHost(std::string_view text)
{
    constexpr size_t LONGEST = 128;
    text = withoutBlanksAround(text).substr(0, LONGEST);
    EnteredHost host{std::string(takeAddress(text)), std::nullopt};
    if (host.address.empty())
        return std::nullopt;
    if (text.empty())
        return host;
    if (!text.starts_with(':'))
        return std::nullopt;
    const std::string number(text.substr(1));
    char* end;
    const long port = strtol(number.c_str(), &end, 0);
    if (number.empty() || *end || !isValidAgentPort(port))
        return std::nullopt;
    host.port = uint16_t(port);
    return host;
}

static RM_STATUS askForPorts(const char* host, const HBA_NAME& proxy, PortWwnList& ports)
{
    constexpr int TRIES = 2;
    const auto repeat = [host](RM_STATUS status, int triesLeft) {
        if (status != RM_STATUS_ERROR_HOST_NOT_RESPONDING)
            return false;
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost %s, retrying (%d)", host, triesLeft);
        return true;
    };
    const RM_STATUS status = callWithRetries(
        nullptr, TRIES, CALL_PAUSE, [&] { return listPorts(proxy, ports); }, repeat);
    if (!ports)
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost could not allocate memory for HBA addresses (%d)",
                     ports.GetCapacity());
    else if (status != RM_STATUS_OK)
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost %s, error %d", host, status);
    else
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost found %s", host);
    return status;
}

// What another host calls itself must not add lines to the file. Empty when it does not tell.
static std::string askForName(const HBA_NAME& proxy, std::span<const HBA_NAME> ports)
{
    for (const HBA_NAME& port : ports) {
        AttributeBlock block(4096);
        if (block.read(RM_GetServerAttributes, proxy, port) != RM_STATUS_OK)
            continue;
        const std::string_view name = block.values().text(ServerHostName);
        const auto end = std::ranges::find_if(name, [](uint8_t byte) { return byte <= ' ' || byte == 0x7F; });
        return {name.begin(), end};
    }
    return "";
}

static std::string lineFor(const RM_IP_INFO& address, std::optional<uint16_t> port, const std::string& name)
{
    constexpr size_t NAME_COLUMN = 48, LONGEST_LINE = 1023;
    std::string line = FmtIpAddress(address);
    if (port)
        line = (address.flags & RM_IP_V6 ? "[" + line + "]" : line) + ":" + std::to_string(*port);
    line.resize(std::max(line.size(), NAME_COLUMN), ' ');
    if (line.size() + name.size() + strlen("# \n") <= LONGEST_LINE)
        line += "# " + name.substr(0, name.find('\n'));  // the other host writes no lines of its own
    return line + "\n";
}

static bool hasAddress(const std::string& line, std::string_view address)
{
    const auto entry = ParseHostEntry(line, 0);
    return entry && entry->address == address;
}

static OobHostResult addToFile(const RM_IP_INFO& address, const std::string& newLine)
{
    bool isListed = false;
    const bool written = EditHostsFile(OOB_HOSTS_FILE, [&](Lines& lines) {
        const std::string text = FmtIpAddress(address);
        isListed = std::ranges::any_of(lines, [&](const std::string& line) { return hasAddress(line, text); });
        completeLastLine(lines);
        lines.push_back(newLine);
        return !isListed;
    });
    if (isListed)
        return OOB_HOST_LISTED;
    return written ? OOB_HOST_ADDED : OOB_HOST_NOT_WRITTEN;
}

int COOBHbaDiscover::AddOOBHost(const char* host)
{
    if (!host || !GetDiscoveryState())
        return OOB_HOST_INVALID;
    if (strcmp(host, OOB_HOST_BATCH) == 0) {
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost - turning off cache");
        int32_t keepNone = 0;
        RM_OOBHandleCacheControl(&keepNone);
        return OOB_HOST_ADDED;
    }
    if (strcmp(host, "0.0.0.0") == 0 || strcmp(host, "255.255.255.255") == 0)
        return OOB_HOST_ADDED;

    const auto entered = parseEnteredHost(host);
    RM_IP_INFO address;
    if (!entered ||
        RM_RemoteOOBHostAddrV2(entered->address.c_str(), entered->port.value_or(m_agentPort), &address) != RM_STATUS_OK)
        return OOB_HOST_INVALID;
    HBA_NAME proxy;
    RM_AddOOBAddressToLookupTable(&proxy, address);
    PortWwnList ports(INITIAL_PORT_CAPACITY);
    const RM_STATUS status = askForPorts(host, proxy, ports);
    if (!ports)
        return OOB_HOST_INVALID;
    if (status != RM_STATUS_OK)
        RM_RemoveOOBAddrFromLookupTable(address);
    if (status != RM_STATUS_OK || ports.GetEntries().empty())
        return OOB_HOST_NO_ANSWER;
    if (isOnLocalHost(ports.GetEntries()[0])) {
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost %s is local host (not added)", host);
        return OOB_HOST_LOCAL;
    }
    const std::string name = askForName(proxy, ports.GetEntries());
    return name.empty() ? OOB_HOST_NO_ANSWER : addToFile(address, lineFor(address, entered->port, name));
}

// ---- Removing hosts

static int removeFromFile(const HostsFileKind& file, const std::function<bool(const std::string& line)>& isWanted)
{
    return EditHostsFile(file, [&](Lines& lines) { return std::erase_if(lines, isWanted) > 0; });
}

int COOBHbaDiscover::RemoveOOBHost(const char* host)
{
    if (!host)
        return 0;
    std::string_view text = withoutBlanksAround(host);
    const std::string address(takeAddress(text));
    if (address.empty())
        return 0;
    RM_IP_INFO ip;
    if (RM_RemoteOOBHostAddrV2(address.c_str(), 0, &ip) == RM_STATUS_OK) {
        m_unreachable.RemoveEntry(ip);
        RM_RemoveOOBAddrFromLookupTable(ip);
    }
    return removeFromFile(OOB_HOSTS_FILE, [&](const std::string& line) { return hasAddress(line, address); });
}

// ---- Hosts with a CIM server

static bool hasCimAddress(const std::string& line, std::string_view address)
{
    const auto entry = ParseCimHostEntry(line);
    return entry && entry->address == address;
}

bool COOBHbaDiscover::CheckDuplicateCIMHostEntry(const char* address) const
{
    EditHostsFile(CIM_HOSTS_FILE, completeLastLine);
    const Lines lines = ReadHostsFileUnderLock(CIM_HOSTS_FILE).value_or(Lines());
    return std::ranges::any_of(lines, [&](const std::string& line) { return hasCimAddress(line, address); });
}

int COOBHbaDiscover::AddCimHost(const CIMCredentials*)
{
    return OOB_HOST_INVALID;
}

int COOBHbaDiscover::RemoveCimHost(const CIMCredentials* credentials)
{
    if (!credentials)
        return 0;
    const std::string address(credentials->address, strnlen(credentials->address, sizeof credentials->address - 1));
    RM_IP_INFO ip;
    if (RM_RemoteCimHostAddrV2(address.c_str(), 0, &ip) == RM_STATUS_OK) {
        m_unreachable.RemoveEntry(ip);
        RM_RemoveOOBAddrFromLookupTable(ip);
    }
    return removeFromFile(CIM_HOSTS_FILE, [&](const std::string& line) { return hasCimAddress(line, address); });
}
