// Adds hosts to the host files, and removes them, when a program requests this (see HBADisc_AddOOBHostA()).
#include <algorithm>
#include <cstring>

#include "RmAttributes.h"
#include "RmHost.h"
#include "common/DiscSettings.h"
#include "discovery/HostFiles.h"
#include "discovery/OobDiscover.h"
#include "discovery/PortWorkerCalls.h"

// 0 stands for the default TCP port. It is passed where only the IP address matters.
static constexpr uint16_t DEFAULT_PORT = 0;

namespace {

// The text that a user enters for a host: a name or an address, and optionally a TCP port.
struct EnteredHost {
    std::string address;
    std::optional<uint16_t> port;
};

}  // namespace

static std::string_view trimBlanks(std::string_view text)
{
    text = withoutLeadingBlanks(text);
    return text.substr(0, text.find_last_not_of(BLANKS) + 1);
}

// Removes the address or name of the host from the beginning of `text`, and returns it without brackets. If a colon and
// a TCP port follow, they remain in `text`.
static std::string_view takeHostAddress(std::string_view& text)
{
    const bool inBrackets = text.starts_with('['), isV6 = std::ranges::count(text, ':') > 1;
    const size_t bracketLength = inBrackets ? 1 : 0;  // of the opening bracket, and also of the closing one
    // The address ends at the first of these characters. If it begins with a bracket, only the closing bracket ends it.
    const char* endCharacters = ": \t";
    if (isV6)
        endCharacters = BLANKS;  // colons belong to the address
    if (inBrackets)
        endCharacters = "]";
    const size_t end = std::min(text.find_first_of(endCharacters), text.size());
    if (inBrackets && end == text.size())
        return "";
    const std::string_view address = text.substr(bracketLength, end - bracketLength);
    text = trimBlanks(text.substr(end + bracketLength));
    return address;
}

// Adds a newline to the last line if it is missing. Returns true if the lines have changed.
static bool addMissingNewline(Lines& lines)
{
    if (lines.empty() || lines.back().ends_with('\n'))
        return false;
    lines.back() += '\n';
    return true;
}

// ---- Adding a host that has an agent

static std::optional<EnteredHost> parseEnteredHost(std::string_view text)
{
    constexpr size_t MAX_LENGTH = 128;  // the rest of a longer text is ignored
    text = trimBlanks(text).substr(0, MAX_LENGTH);
    EnteredHost host{std::string(takeHostAddress(text)), std::nullopt};
    if (host.address.empty())
        return std::nullopt;
    // takeHostAddress() has removed the address from `text`. Now only a colon and a TCP port may remain.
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

static RM_STATUS requestPorts(const char* host, const HBA_NAME& proxy, PortWwnList& ports)
{
    constexpr int TRIES = 2;
    const auto mustRetry = [host](RM_STATUS status, int triesLeft) {
        if (status != RM_STATUS_ERROR_HOST_NOT_RESPONDING)
            return false;
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost %s, retrying (%d)", host, triesLeft);
        return true;
    };
    const RM_STATUS status = callWithRetries(
        NO_WORKER, TRIES, CALL_PAUSE, [&] { return listPorts(proxy, ports); }, mustRetry);
    if (!ports)
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost could not allocate memory for HBA addresses (%d)",
                     ports.GetCapacity());
    else if (status != RM_STATUS_OK)
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost %s, error %d", host, status);
    else
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost found %s", host);
    return status;
}

// Reads the name of a remote host through any of its ports. The name is cut at the first blank or control character,
// because a line end would add a line to the host list.
static std::string requestHostName(const HBA_NAME& proxy, std::span<const HBA_NAME> ports)
{
    constexpr uint32_t BLOCK_SIZE = 4096;
    constexpr uint8_t DELETE_CHARACTER = 0x7F;
    for (const HBA_NAME& port : ports) {
        AttributeBlock block(BLOCK_SIZE);
        if (block.read(RM_GetServerAttributes, proxy, port) != RM_STATUS_OK)
            continue;
        const std::string_view name = block.values().text(ServerHostName);
        const auto end =
            std::ranges::find_if(name, [](uint8_t byte) { return byte <= ' ' || byte == DELETE_CHARACTER; });
        return {name.begin(), end};
    }
    return "";
}

static std::string formatHostLine(const RM_IP_INFO& address, std::optional<uint16_t> port, const std::string& name)
{
    constexpr size_t NAME_COLUMN = 48, MAX_LINE_LENGTH = 1023;
    std::string line = FmtIpAddress(address);
    if (port)
        line = (address.flags & RM_IP_V6 ? "[" + line + "]" : line) + ":" + std::to_string(*port);
    line.resize(std::max(line.size(), NAME_COLUMN), ' ');
    // A name that is too long for the line is left out.
    if (line.size() + name.size() + strlen("# \n") <= MAX_LINE_LENGTH)
        line += "# " + name.substr(0, name.find('\n'));  // cut the name, so that it cannot add a line to the file
    return line + "\n";
}

static bool hasAddress(const std::string& line, std::string_view address)
{
    const auto entry = ParseHostEntry(line, DEFAULT_PORT);
    return entry && entry->address == address;
}

static OobHostResult addToHostListIfMissing(const RM_IP_INFO& address, const std::string& newLine)
{
    bool isListed = false;
    const bool written = EditHostListFile(OOB_HOSTS_FILE, [&](Lines& lines) {
        const std::string text = FmtIpAddress(address);
        isListed = std::ranges::any_of(lines, [&](const std::string& line) { return hasAddress(line, text); });
        addMissingNewline(lines);
        lines.push_back(newLine);
        return !isListed;  // if this is false, EditHostListFile() does not write the changed lines to the file
    });
    if (isListed)
        return OOB_HOST_LISTED;
    return written ? OOB_HOST_ADDED : OOB_HOST_NOT_WRITTEN;
}

// From now on, each connection to a host is closed after its request.
static void turnOffConnectionCache()
{
    disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost - turning off cache");
    constexpr int32_t CLOSE_AFTER_REQUEST = 0;
    int32_t cacheControl = CLOSE_AFTER_REQUEST;
    RM_OOBHandleCacheControl(&cacheControl);
}

int COOBHbaDiscover::AddOOBHost(const char* host)
{
    if (!host || !GetDiscoveryState())
        return OOB_HOST_INVALID;
    // A program passes OOB_HOST_BATCH instead of a host to announce that it will add many hosts. Without this call, a
    // connection to each of these hosts would stay open.
    if (strcmp(host, OOB_HOST_BATCH) == 0) {
        turnOffConnectionCache();
        return OOB_HOST_ADDED;
    }
    const bool isNoHost = strcmp(host, "0.0.0.0") == 0 || strcmp(host, "255.255.255.255") == 0;
    if (isNoHost)
        return OOB_HOST_ADDED;  // hbadisc.h promises this result, although the address is not added

    const auto entered = parseEnteredHost(host);
    RM_IP_INFO address;
    if (!entered ||
        RM_RemoteOOBHostAddrV2(entered->address.c_str(), entered->port.value_or(m_agentPort), &address) != RM_STATUS_OK)
        return OOB_HOST_INVALID;
    HBA_NAME proxy;  // identifies the host in all requests below
    RM_AddOOBAddressToLookupTable(&proxy, address);
    PortWwnList ports(INITIAL_PORT_CAPACITY);
    const RM_STATUS status = requestPorts(host, proxy, ports);
    if (!ports)  // there was not enough memory for the list
        return OOB_HOST_INVALID;
    if (status != RM_STATUS_OK) {
        RM_RemoveOOBAddrFromLookupTable(address);  // after the other failures, the address does no harm in the table
        return OOB_HOST_NO_ANSWER;
    }
    if (ports.GetEntries().empty())
        return OOB_HOST_NO_ANSWER;
    if (isOnLocalHost(ports.GetEntries()[0])) {
        disco_printf(DISC_LOG_OOB_HOSTS, nullptr, "OOB: AddOOBHost %s is local host (not added)", host);
        return OOB_HOST_LOCAL;
    }
    const std::string name = requestHostName(proxy, ports.GetEntries());
    return name.empty() ? OOB_HOST_NO_ANSWER
                        : addToHostListIfMissing(address, formatHostLine(address, entered->port, name));
}

// ---- Removing hosts

// Returns 1 if at least one line was removed, and 0 if no line was removed.
static int removeLinesFromFile(const HostListFileKind& file,
                               const std::function<bool(const std::string& line)>& mustRemove)
{
    return EditHostListFile(file, [&](Lines& lines) { return std::erase_if(lines, mustRemove) > 0; });
}

static constexpr int NOT_REMOVED = 0;

int COOBHbaDiscover::RemoveOOBHost(const char* host)
{
    if (!host)
        return NOT_REMOVED;
    std::string_view text = trimBlanks(host);
    const std::string address(takeHostAddress(text));
    if (address.empty())
        return NOT_REMOVED;
    RM_IP_INFO ip;
    const RM_STATUS resolved = RM_RemoteOOBHostAddrV2(address.c_str(), DEFAULT_PORT, &ip);  // finds the IP address
    if (resolved == RM_STATUS_OK) {
        m_unreachable.RemoveEntry(ip);
        RM_RemoveOOBAddrFromLookupTable(ip);
    }
    return removeLinesFromFile(OOB_HOSTS_FILE, [&](const std::string& line) { return hasAddress(line, address); });
}

// ---- Hosts with a CIM server

static bool hasCimAddress(const std::string& line, std::string_view address)
{
    const auto entry = ParseCimHostEntry(line);
    return entry && entry->address == address;
}

// Returns true if the list of hosts with a CIM server contains the address. First adds a missing newline, so that a
// program can append a line to the file.
bool COOBHbaDiscover::CheckDuplicateCIMHostEntry(const char* address) const
{
    EditHostListFile(CIM_HOSTS_FILE, addMissingNewline);
    const Lines lines = ReadHostsFileUnderLock(CIM_HOSTS_FILE).value_or(Lines());
    const bool isListed =
        std::ranges::any_of(lines, [&](const std::string& line) { return hasCimAddress(line, address); });
    return isListed;
}

int COOBHbaDiscover::AddCimHost(const CIMCredentials*)
{
    return OOB_HOST_INVALID;  // discovery does not support hosts with a CIM server
}

int COOBHbaDiscover::RemoveCimHost(const CIMCredentials* credentials)
{
    if (!credentials)
        return NOT_REMOVED;
    const std::string address(credentials->address, strnlen(credentials->address, sizeof credentials->address - 1));
    RM_IP_INFO ip;
    const RM_STATUS resolved = RM_RemoteCimHostAddrV2(address.c_str(), DEFAULT_PORT, &ip);  // finds the IP address
    if (resolved == RM_STATUS_OK) {
        m_unreachable.RemoveEntry(ip);
        RM_RemoveOOBAddrFromLookupTable(ip);
    }
    return removeLinesFromFile(CIM_HOSTS_FILE, [&](const std::string& line) { return hasCimAddress(line, address); });
}
