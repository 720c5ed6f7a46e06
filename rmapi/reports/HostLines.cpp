#include "rmapi/reports/HostLines.h"

#include "common/SettingsLines.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

// Removes the text before the first of the end characters, or the whole text if it contains none of them. Returns the
// removed text.
static std::string_view removeAndReturnTextUntil(std::string_view& text, const char* endCharacters)
{
    const std::string_view extracted = text.substr(0, text.find_first_of(endCharacters));
    text.remove_prefix(extracted.size());
    return extracted;
}

// Removes the character if the text starts with it. Returns whether the character was removed.
static bool skipIfNext(std::string_view& text, char character)
{
    const bool found = text.starts_with(character);
    text.remove_prefix(found);
    return found;
}

// Removes the IP address from the start of a line, and returns it, or an empty text if it is not valid. The line has
// the form "ADDRESS:PORT # NAME" or "[ADDRESS]:PORT # NAME".
static std::string_view takeHostAddress(std::string_view& text)
{
    if (skipIfNext(text, '[')) {
        const std::string_view address = removeAndReturnTextUntil(text, "]");
        return skipIfNext(text, ']') ? address : "";
    }
    // A line with an IPv4 address contains at most one ':', which precedes the port number. An IPv6 address itself
    // contains more.
    const bool isV6 = std::ranges::count(text.substr(0, text.find('#')), ':') > 1;
    const std::string_view address = removeAndReturnTextUntil(text, isV6 ? " \t#" : " \t:#");
    // Directly after an address, a '#' does not begin a host name, and is skipped. So the line "10.1.2.3#one" contains
    // no name, but "10.1.2.3 #one" contains the name "one".
    skipIfNext(text, '#');
    const bool isV4 = address.find_first_not_of("0123456789.") == address.npos && std::ranges::count(address, '.') == 3;
    return isV6 || isV4 ? address : "";
}

// Parses a line such as "10.1.2.3:23334 # name". The port and the name can be missing.
std::optional<HostLine> ParseHostNameAndIP(std::string_view line)
{
    constexpr size_t SHORTEST_LINE = 7;  // "1.1.1.1"
    reportTrace("ParseHostNameAndIP() : ");
    if (withoutLineEnd(line).size() < SHORTEST_LINE)
        return std::nullopt;
    std::string_view text = withoutLeadingBlanks(withoutLineEnd(line));
    HostLine host{.address = std::string(takeHostAddress(text))};
    if (host.address.empty())
        return std::nullopt;
    if (skipIfNext(text, ':'))
        host.port = strtoll(std::string(removeAndReturnTextUntil(text, " \t#")).c_str(), nullptr, 0);
    // The name follows the next '#'.
    removeAndReturnTextUntil(text, "#");
    skipIfNext(text, '#');
    text = withoutLeadingBlanks(text);
    host.hostName = removeAndReturnTextUntil(text, BLANKS);
    return host;
}

// Like ParseCimHostEntry(), but also writes a line to the log of the report.
std::optional<CIMCredentials> NewParseCimHostEntry(std::string_view line)
{
    reportTrace("NewParseCimHostEntry() : ");
    return ParseCimHostEntry(line);
}

// Returns the name, the address and the port from a line of the list of CIM hosts.
std::optional<HostLine> ParseCIMHostNameAndIP(std::string_view line)
{
    reportTrace("ParseCIMHostNameAndIP() : ");
    const auto entry = ParseCimHostEntry(line);
    if (!entry)
        return std::nullopt;
    return HostLine{.hostName = entry->hostName, .address = entry->address, .port = entry->port};
}

}  // namespace report
