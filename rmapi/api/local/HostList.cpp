#include "rmapi/api/local/HostList.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "common/Files.h"
#include "common/HostAddress.h"
#include "common/HostLines.h"
#include "common/Lines.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"

// ---- Parse a line

static char* skipBlanks(char* text)
{
    return text + strspn(text, BLANKS);
}

namespace {
struct Address {
    char* begin;
    char* end;    // null if the text is not an address
    bool isIpv4;  // false for an IPv6 address or a host name
};
}  // namespace

// Finds the address at the beginning of a line. A host name must be in brackets. If there is no address, `end` is null.
static Address findHostAddress(char* text)
{
    if (*text == '[') {
        ++text;
        char* const end = strchr(text, ']');
        return {.begin = text, .end = end == text ? nullptr : end, .isIpv4 = false};
    }
    char* const wordEnd = text + strcspn(text, " \t#");
    if (std::count(text, wordEnd, ':') > 1)
        return {.begin = text, .end = wordEnd, .isIpv4 = false};
    const size_t length = strcspn(text, " \t#:");
    const bool hasOtherCharacters = strspn(text, "0123456789.") < length;
    return {.begin = text, .end = hasOtherCharacters ? nullptr : text + length, .isIpv4 = true};
}

// Parses the text after the address: a TCP port, and a comment that begins with the name of the host. Both can be
// missing.
static void parseTcpPortAndHostName(char* text, char** hostName, uint32_t* port)
{
    char* comment = strchr(text, '#');
    if (comment) {
        *comment = 0;  // ends the text before the comment
        ++comment;
    }
    text = skipBlanks(text);
    if (*text == ':' && port)
        *port = uint32_t(strtoul(text + 1, nullptr, 0));
    if (!comment)
        return;
    *hostName = skipBlanks(comment);
    (*hostName)[strcspn(*hostName, BLANKS)] = 0;
}

// Splits a line of the host list into its parts. Writes null characters into the line, so that the results can point to
// these parts.
RM_STATUS CRM_ParseHostFileEntry(char* line, char** hostName, char** address, uint32_t* port)
{
    static char noName[] = "";
    constexpr size_t SHORTEST_IPV4_LENGTH = strlen("1.1.1.1");
    if (!line || !hostName || !address)
        return RM_STATUS_ERROR_INVALID_ARG;
    *hostName = noName;
    size_t length = strlen(line);
    if (length > 0 && line[length - 1] == '\n') {
        --length;
        line[length] = 0;
    }

    const Address found = findHostAddress(skipBlanks(line));
    const bool isEmptyLine = !*found.begin;
    const bool isTooShort = found.isIpv4 && length < SHORTEST_IPV4_LENGTH;
    if (!found.end || isEmptyLine || isTooShort)
        return RM_STATUS_ERROR_INVALID_ARG;
    *address = found.begin;
    // If the IPv4 address is incomplete or (before a comment) empty, the whole line counts as the address. This is a
    // mistake, but other programs may depend on it.
    const bool isIncomplete = found.isIpv4 && std::count(found.begin, found.end, '.') != 3;
    if (isIncomplete)
        return RM_STATUS_OK;
    char* const textAfterAddress = *found.end == ']' ? found.end + 1 : found.end;
    parseTcpPortAndHostName(textAfterAddress, hostName, port);
    *found.end = 0;  // ends the text of the address
    return RM_STATUS_OK;
}

// ---- Change the file

namespace {

struct Host {
    Host(const char* hostName, const RM_IP_INFO& info) : name(hostName, strcspn(hostName, "\r\n"))
    {
        char text[40];
        address = CRM_IPtoStrA(&info, text);
    }
    // Parses a line of the host list. Name and address are empty if the line contains no host.
    explicit Host(std::string line)
    {
        char *parsedName, *parsedAddress;
        if (CRM_ParseHostFileEntry(line.data(), &parsedName, &parsedAddress, &port) != RM_STATUS_OK)
            return;
        name = parsedName;
        address = parsedAddress;
    }

    bool hasSameNameAndAddress(const Host& other) const { return name == other.name && address == other.address; }
    bool hasSameNameOrAddress(const Host& other) const
    {
        return address == other.address || (!name.empty() && name == other.name);
    }
    std::string formatLine() const
    {
        constexpr size_t COMMENT_COLUMN = 48;
        std::string line = address;
        if (port) {
            const bool isIpv6 = address.find(':') != std::string::npos;
            line = (isIpv6 ? "[" + address + "]" : address) + ":" + std::to_string(port);
        }
        line.resize(std::max<size_t>(line.size(), COMMENT_COLUMN), ' ');
        return line + "# " + name + "\n";
    }

    std::string name, address;
    uint32_t port = 0;
};

// The lines of the host list. The file is locked as long as this object exists.
class HostList {
public:
    HostList()
    {
        char directory[256];
        GetAppInstallDirA(directory, sizeof directory);
        m_path = std::string(directory) + HOST_LIST_FILE_NAME;
        m_isValid = m_lock && (readLines(m_path.c_str(), m_lines) || errno == ENOENT);
    }

    // Returns false if the file could not be locked or read. If the file does not exist, the list is valid and empty.
    explicit operator bool() const { return m_isValid; }

    // Erases all lines that contain the name or the address of the host. Returns the hosts that were in these lines.
    std::vector<Host> eraseLinesWithSameNameOrAddress(const Host& host)
    {
        std::vector<Host> erased;
        std::erase_if(m_lines, [&](const std::string& line) {
            const Host listed(line);
            const bool mustErase = listed.hasSameNameOrAddress(host);
            if (mustErase)
                erased.push_back(listed);
            return mustErase;
        });
        return erased;
    }
    void add(const Host& host)
    {
        if (!m_lines.empty() && !m_lines.back().ends_with('\n'))
            m_lines.back() += '\n';
        m_lines.push_back(host.formatLine());
    }
    RM_STATUS write() const
    {
        constexpr int READABLE_BY_ALL = 0644;
        return replaceFile(m_path.c_str(), joinLines(m_lines), READABLE_BY_ALL) ? RM_STATUS_OK : RM_STATUS_ERROR;
    }

private:
    const FileLock m_lock{HOST_LIST_LOCK};
    std::string m_path;
    Lines m_lines;
    bool m_isValid;
};

}  // namespace

// Adds a host to the host list. The new line replaces all lines that contain the same name or the same address.
RM_STATUS CRM_AddOrReplaceHostInHostFile(const char* hostName, RM_IP_INFO address)
{
    Host host(hostName, address);
    HostList list;
    if (!list)
        return RM_STATUS_ERROR;
    const std::vector<Host> erased = list.eraseLinesWithSameNameOrAddress(host);
    if (erased.size() == 1 && erased[0].hasSameNameAndAddress(host))
        return RM_STATUS_OK;  // the file already contains this host, so do not write it
    // Copy the TCP port from the erased lines. If several lines had a port, use the line with the same address.
    for (const Host& oldHost : erased)
        if (oldHost.port && (!host.port || oldHost.address == host.address))
            host.port = oldHost.port;
    list.add(host);
    return list.write();
}

// Removes all lines from the host list that contain `hostName` or `address`.
RM_STATUS CRM_RemoveHostInHostFile(const char* hostName, RM_IP_INFO address)
{
    HostList list;
    if (!list)
        return RM_STATUS_ERROR;
    const std::vector<Host> erased = list.eraseLinesWithSameNameOrAddress({hostName, address});
    if (erased.empty())
        return RM_STATUS_OK;  // the file does not contain this host, so do not write it
    return list.write();
}
