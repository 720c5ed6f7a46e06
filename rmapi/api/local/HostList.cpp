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

// ---- One line

static char* skipBlanks(char* text)
{
    return text + strspn(text, BLANKS);
}

namespace {
struct Address {
    char* begin;
    char* end;  // null: it is none
    bool isIpv4;
};
}  // namespace

static Address findAddress(char* text)
{
    if (*text == '[') {
        char* const end = strchr(++text, ']');
        return {text, end == text ? nullptr : end, false};
    }
    char* const wordEnd = text + strcspn(text, " \t#");
    if (std::count(text, wordEnd, ':') > 1)
        return {text, wordEnd, false};
    const size_t length = strcspn(text, " \t#:");
    const bool hasOtherCharacters = strspn(text, "0123456789.") < length;
    return {text, hasOtherCharacters ? nullptr : text + length, true};
}

// Behind the address: a port, and a comment that begins with the host's name.
static void readRest(char* rest, char** hostName, uint32_t* port)
{
    char* comment = strchr(rest, '#');
    if (comment)
        *comment++ = 0;
    rest = skipBlanks(rest);
    if (*rest == ':' && port)
        *port = uint32_t(strtoul(rest + 1, nullptr, 0));
    if (!comment)
        return;
    *hostName = skipBlanks(comment);
    (*hostName)[strcspn(*hostName, BLANKS)] = 0;
}

RM_STATUS CRM_ParseHostFileEntry(char* line, char** hostName, char** address, uint32_t* port)
{
    static char noName[] = "";
    constexpr size_t SHORTEST = strlen("1.1.1.1");
    if (!line || !hostName || !address)
        return RM_STATUS_ERROR_INVALID_ARG;
    *hostName = noName;
    size_t length = strlen(line);
    if (length > 0 && line[length - 1] == '\n')
        line[--length] = 0;

    const Address found = findAddress(skipBlanks(line));
    if (!found.end || !*found.begin || (found.isIpv4 && length < SHORTEST))
        return RM_STATUS_ERROR_INVALID_ARG;
    *address = found.begin;
    if (found.isIpv4 && std::count(found.begin, found.end, '.') != 3)
        return RM_STATUS_OK;  // the line stays whole
    readRest(*found.end == ']' ? found.end + 1 : found.end, hostName, port);
    *found.end = 0;
    return RM_STATUS_OK;
}

// ---- The file

namespace {

struct Host {
    Host(const char* hostName, const RM_IP_INFO& info) : name(hostName, strcspn(hostName, "\r\n"))
    {
        char text[40];
        address = CRM_IPtoStrA(&info, text);
    }
    // As a line has it; empty when that names none.
    explicit Host(std::string line)
    {
        char *itsName, *itsAddress;
        if (CRM_ParseHostFileEntry(line.data(), &itsName, &itsAddress, &port) != RM_STATUS_OK)
            return;
        name = itsName;
        address = itsAddress;
    }

    bool isSame(const Host& other) const { return name == other.name && address == other.address; }
    bool isRelated(const Host& other) const
    {
        return address == other.address || (!name.empty() && name == other.name);
    }
    std::string line() const
    {
        std::string place = address;
        if (port)
            place =
                (address.find(':') == std::string::npos ? address : "[" + address + "]") + ":" + std::to_string(port);
        place.resize(std::max<size_t>(place.size(), 48), ' ');
        return place + "# " + name + "\n";
    }

    std::string name, address;
    uint32_t port = 0;
};

// The list, from reading it to having written it.
class HostList {
public:
    HostList()
    {
        char directory[256];
        GetAppInstallDirA(directory, sizeof directory);
        m_path = std::string(directory) + HOST_LIST_FILE_NAME;
        m_good = m_lock && (readLines(m_path.c_str(), m_lines) || errno == ENOENT);
    }

    explicit operator bool() const { return m_good; }

    // Takes out the lines that have to do with the host and returns what they said.
    std::vector<Host> take(const Host& host)
    {
        std::vector<Host> taken;
        std::erase_if(m_lines, [&](const std::string& line) {
            const Host listed(line);
            const bool isRelated = listed.isRelated(host);
            if (isRelated)
                taken.push_back(listed);
            return isRelated;
        });
        return taken;
    }
    void add(const Host& host)
    {
        if (!m_lines.empty() && !m_lines.back().ends_with('\n'))
            m_lines.back() += '\n';
        m_lines.push_back(host.line());
    }
    RM_STATUS write() const
    {
        return replaceFile(m_path.c_str(), joinLines(m_lines), 0644) ? RM_STATUS_OK : RM_STATUS_ERROR;
    }

private:
    const FileLock m_lock{HOST_LIST_LOCK};
    std::string m_path;
    Lines m_lines;
    bool m_good;
};

}  // namespace

RM_STATUS CRM_AddOrReplaceHostInHostFile(const char* hostName, RM_IP_INFO address)
{
    Host host(hostName, address);
    HostList list;
    if (!list)
        return RM_STATUS_ERROR;
    const std::vector<Host> former = list.take(host);
    if (former.size() == 1 && former[0].isSame(host))
        return RM_STATUS_OK;
    for (const Host& each : former)
        if (each.port && (!host.port || each.address == host.address))
            host.port = each.port;
    list.add(host);
    return list.write();
}

RM_STATUS CRM_RemoveHostInHostFile(const char* hostName, RM_IP_INFO address)
{
    HostList list;
    if (!list)
        return RM_STATUS_ERROR;
    if (list.take({hostName, address}).empty())
        return RM_STATUS_OK;
    return list.write();
}
