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

// Returns the TCP port after the colon, or the default if there is no valid one.
static uint16_t parseAgentPort(std::string_view text, uint16_t defaultPort)
{
    text = withoutLeadingBlanks(text);
    if (!text.starts_with(':'))
        return defaultPort;
    const long port = strtol(std::string(text.substr(1)).c_str(), nullptr, 0);
    return isValidAgentPort(port) ? uint16_t(port) : defaultPort;
}

std::optional<HostEntry> ParseHostEntry(std::string_view line, uint16_t defaultPort)
{
    constexpr size_t MIN_LENGTH = 6;
    if (line.size() < MIN_LENGTH)
        return std::nullopt;
    std::string_view text = withoutLeadingBlanks(withoutLineEnd(line));
    text = text.substr(0, text.find('#'));
    if (text.starts_with('[')) {
        const size_t end = text.find(']');
        if (end == std::string_view::npos || end == 1)
            return std::nullopt;
        return HostEntry{std::string(text.substr(1, end - 1)), parseAgentPort(text.substr(end + 1), defaultPort)};
    }
    const size_t colon = std::min(text.find(':'), text.size());
    const size_t secondColon = text.find(':', colon + 1);
    if (secondColon != std::string_view::npos)
        return HostEntry{std::string(text.substr(0, text.find_first_of(BLANKS, secondColon))), defaultPort};
    if (text.empty() || !isdigit(uint8_t(text[0])))
        return std::nullopt;
    return HostEntry{std::string(text.substr(0, text.find_first_of(": \t"))),
                     parseAgentPort(text.substr(colon), defaultPort)};
}

// ---- Lines of hbahosts.lst, for users

std::optional<ListedHost> ParseListedHost(std::string_view line)
{
    constexpr size_t MIN_LENGTH = 7;
    const std::string_view text = withoutLeadingBlanks(withoutLineEnd(line));
    const size_t end = std::min(text.find_first_of(" \t#"), text.size());
    if (withoutLineEnd(line).size() < MIN_LENGTH || end == 0 ||
        text.find_first_not_of("0123456789.:[]abcdefABCDEF") < end)
        return std::nullopt;
    ListedHost host{std::string(text.substr(0, end)), "*UNKNOWN HOST NAME*"};
    const size_t comment = text.find('#', end + 1);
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

const HostsFileKind OOB_HOSTS_FILE = {HOST_LIST_FILE_NAME, HOST_LIST_LOCK};
const HostsFileKind CIM_HOSTS_FILE = {CIM_HOSTS_FILE_NAME, CIM_HOSTS_LOCK};

static std::string getPath(const HostsFileKind& kind)
{
    char directory[256] = "";
    RM_GetAppInstallDirA(directory, sizeof directory);
    return std::string(directory) + kind.name;
}

std::optional<Lines> ReadHostsFile(const HostsFileKind& kind)
{
    const std::string path = getPath(kind);
    Lines lines;
    // The install directory is unknown before RM_InitLib().
    if (!path.starts_with('/') || !readLines(path.c_str(), lines))
        return std::nullopt;
    return lines;
}

namespace {

// A global lock of the management library. Each object has its own handle. So the lock works between threads of this
// process, too.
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

std::optional<Lines> ReadHostsFileUnderLock(const HostsFileKind& kind)
{
    const GlobalLock lock(kind.lock);
    return ReadHostsFile(kind);
}

bool EditHostsFile(const HostsFileKind& kind, const std::function<bool(Lines& lines)>& edit)
{
    constexpr unsigned NEW_FILE_MODE = 0644;  // permissions of a new file
    const GlobalLock lock(kind.lock);
    if (!lock)
        return false;
    auto lines = ReadHostsFile(kind);
    if (!lines && errno != ENOENT)
        return false;
    if (!lines)
        lines.emplace();
    return edit(*lines) && replaceFile(getPath(kind).c_str(), joinLines(*lines), NEW_FILE_MODE);
}
