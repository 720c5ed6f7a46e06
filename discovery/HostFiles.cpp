#include "discovery/HostFiles.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "RmHost.h"
#include "RmLibrary.h"
#include "common/DiscSettings.h"
#include "common/Files.h"
#include "common/SettingsLines.h"
#include "common/locks/Semaphores.h"

// ---- Lines of hbahosts.lst, for discovery

// Parses the rest of a line after the address. Returns the TCP port after the colon, or `defaultPort` if it is missing
// or no agent can have it.
static uint16_t parseAgentPort(std::string_view text, uint16_t defaultPort)
{
    text = withoutLeadingBlanks(text);
    if (!text.starts_with(':'))
        return defaultPort;
    const long port = strtol(std::string(text.substr(1)).c_str(), nullptr, 0);
    return isValidAgentPort(port) ? uint16_t(port) : defaultPort;
}

// Parses an address or a name in brackets, which a TCP port can follow: "[fe80::2]:23334".
static std::optional<HostEntry> parseHostInBrackets(std::string_view text, uint16_t defaultPort)
{
    const size_t end = text.find(']');
    const bool isEmpty = end == 1;
    if (end == std::string_view::npos || isEmpty)
        return std::nullopt;
    return HostEntry{std::string(text.substr(1, end - 1)), parseAgentPort(text.substr(end + 1), defaultPort)};
}

std::optional<HostEntry> ParseHostEntry(std::string_view line, uint16_t defaultPort)
{
    // Shorter lines are ignored, even if they contain a short IPv6 address such as "::1". Other programs rely on this
    // result (see HostFiles.h).
    constexpr size_t MIN_LINE_LENGTH = 6;
    if (line.size() < MIN_LINE_LENGTH)
        return std::nullopt;
    std::string_view text = withoutLeadingBlanks(withoutLineEnd(line));
    text = text.substr(0, text.find('#'));
    if (text.starts_with('['))
        return parseHostInBrackets(text, defaultPort);

    const size_t colon = std::min(text.find(':'), text.size());
    const size_t secondColon = text.find(':', colon + 1);
    const bool isIpv6 = secondColon != std::string_view::npos;
    if (isIpv6) {  // without brackets, no TCP port can follow the address
        const size_t addressEnd = text.find_first_of(BLANKS, secondColon);
        return HostEntry{std::string(text.substr(0, addressEnd)), defaultPort};
    }

    // The remaining hosts are IPv4 addresses, and names that begin with a digit. All other names need brackets.
    if (text.empty() || !isdigit(uint8_t(text[0])))
        return std::nullopt;
    const size_t addressEnd = text.find_first_of(": \t");
    const std::string_view agentPort = text.substr(colon);  // with its colon; empty if there is no TCP port
    return HostEntry{std::string(text.substr(0, addressEnd)), parseAgentPort(agentPort, defaultPort)};
}

// ---- Lines of hbahosts.lst, for users

std::optional<ListedHost> ParseListedHost(std::string_view line)
{
    // Lines that are shorter than the shortest IPv4 address are ignored. The length of a line includes its blanks and
    // its comment.
    constexpr size_t MIN_LINE_LENGTH = sizeof "1.1.1.1" - 1;
    const std::string_view text = withoutLeadingBlanks(withoutLineEnd(line));
    const size_t addressEnd = std::min(text.find_first_of(" \t#"), text.size());
    const bool isLineLongEnough = withoutLineEnd(line).size() >= MIN_LINE_LENGTH;
    const bool isAddress = addressEnd > 0 && text.find_first_not_of("0123456789.:[]abcdefABCDEF") >= addressEnd;
    if (!isLineLongEnough || !isAddress)
        return std::nullopt;
    ListedHost host{std::string(text.substr(0, addressEnd)), "*UNKNOWN HOST NAME*"};
    // The search for the comment with the host name begins after the character that follows the address. So the name in
    // "10.0.0.5#name" is not found (see HostFiles.h).
    const size_t comment = text.find('#', addressEnd + 1);
    if (comment == std::string_view::npos)
        return host;
    const std::string_view name = withoutLeadingBlanks(text.substr(comment + 1));
    if (const size_t length = std::min(name.find_first_of(BLANKS), name.size()))
        host.hostName = name.substr(0, length);
    return host;
}

// ---- Hosts with a CIM server

CimHostChange AddOrReplaceCimHost(const CIMCredentials& host)
{
    CIMCredentials known;
    if (RM_GetCimHostEntry(host.address, &known) != RM_STATUS_OK)
        return RM_HandleCimHostEntry(&host, CIM_HOST_ADD) == RM_STATUS_OK ? CimHostChange::Added
                                                                          : CimHostChange::Refused;
    if (memcmp(&known, &host, sizeof host) == 0)
        return CimHostChange::Unchanged;
    return RM_HandleCimHostEntry(&host, CIM_HOST_REPLACE) == RM_STATUS_OK ? CimHostChange::Replaced
                                                                          : CimHostChange::Refused;
}

// ---- Files

const HostListFileKind OOB_HOSTS_FILE = {HOST_LIST_FILE_NAME, HOST_LIST_LOCK};
const HostListFileKind CIM_HOSTS_FILE = {CIM_HOSTS_FILE_NAME, CIM_HOSTS_LOCK};

static std::string getHostListFilePath(const HostListFileKind& kind)
{
    char directory[256] = "";
    RM_GetAppInstallDirA(directory, sizeof directory);
    return std::string(directory) + kind.name;
}

std::optional<Lines> ReadHostListFile(const HostListFileKind& kind)
{
    const std::string path = getHostListFilePath(kind);
    Lines lines;
    // Before RM_InitLib(), the install directory is unknown, and `path` is only the name of the file.
    if (!path.starts_with('/') || !readLines(path.c_str(), lines))
        return std::nullopt;
    return lines;
}

namespace {

// Holds a global lock of the management library (see RM_OpenGlobalLock()). Each object opens its own handle, because
// threads that share a handle would not exclude each other.
class GlobalLock {
public:
    explicit GlobalLock(const char* name)
    {
        if (RM_OpenGlobalLock(name, &m_handle) != RM_STATUS_OK)
            m_handle = -1;
        m_held = m_handle >= 0 && RM_GetGlobalLock(m_handle) == RM_STATUS_OK;
    }
    ~GlobalLock()
    {
        if (m_held)
            RM_ReleaseGlobalLock(m_handle);
        if (m_handle >= 0)
            RM_CloseGlobalLock(m_handle);
    }
    GlobalLock(const GlobalLock&) = delete;
    GlobalLock& operator=(const GlobalLock&) = delete;

    explicit operator bool() const { return m_held; }

private:
    int32_t m_handle = -1;
    bool m_held;
};

}  // namespace

std::optional<Lines> ReadHostsFileUnderLock(const HostListFileKind& kind)
{
    const GlobalLock lock(kind.lock);  // even if this fails, the file can be read
    return ReadHostListFile(kind);
}

bool EditHostListFile(const HostListFileKind& kind, const std::function<bool(Lines& lines)>& edit)
{
    constexpr unsigned NEW_FILE_PERMISSIONS = 0644;
    const GlobalLock lock(kind.lock);
    if (!lock)
        return false;
    auto lines = ReadHostListFile(kind);
    const bool isMissing = !lines && errno == ENOENT;  // the error of ReadHostListFile()
    if (!lines && !isMissing)
        return false;
    if (isMissing)
        lines.emplace();  // a missing file counts as an empty one
    return edit(*lines) && replaceFile(getHostListFilePath(kind).c_str(), joinLines(*lines), NEW_FILE_PERMISSIONS);
}
