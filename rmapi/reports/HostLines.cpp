#include "rmapi/reports/HostLines.h"

#include "common/SettingsLines.h"
#include "rmapi/reports/records/Asking.h"

namespace report {

// Takes the text before the first of the characters, or all that is left.
static std::string_view takeUntil(std::string_view& text, const char* ends)
{
    const std::string_view taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

static bool skip(std::string_view& text, char character)
{
    const bool found = text.starts_with(character);
    text.remove_prefix(found);
    return found;
}

// Empty when there is none.
static std::string_view takeAddress(std::string_view& text)
{
    if (skip(text, '[')) {
        const std::string_view address = takeUntil(text, "]");
        return skip(text, ']') ? address : "";
    }
    const bool isV6 = std::ranges::count(text.substr(0, text.find('#')), ':') > 1;
    const std::string_view address = takeUntil(text, isV6 ? " \t#" : " \t:#");
    skip(text, '#');  // right behind the address it begins no comment
    const bool isV4 = address.find_first_not_of("0123456789.") == address.npos && std::ranges::count(address, '.') == 3;
    return isV6 || isV4 ? address : "";
}

std::optional<HostLine> ParseHostNameAndIP(std::string_view line)
{
    constexpr size_t SHORTEST = 7;
    reportTrace("ParseHostNameAndIP() : ");
    if (withoutLineEnd(line).size() < SHORTEST)
        return std::nullopt;
    std::string_view text = withoutLeadingBlanks(withoutLineEnd(line));
    HostLine host{.address = std::string(takeAddress(text))};
    if (host.address.empty())
        return std::nullopt;
    if (skip(text, ':'))
        host.port = strtoll(std::string(takeUntil(text, " \t#")).c_str(), nullptr, 0);
    takeUntil(text, "#");
    skip(text, '#');
    text = withoutLeadingBlanks(text);
    host.hostName = takeUntil(text, BLANKS);
    return host;
}

std::optional<CIMCredentials> NewParseCimHostEntry(std::string_view line)
{
    reportTrace("NewParseCimHostEntry() : ");
    return ParseCimHostEntry(line);
}

std::optional<HostLine> ParseCIMHostNameAndIP(std::string_view line)
{
    reportTrace("ParseCIMHostNameAndIP() : ");
    const auto entry = ParseCimHostEntry(line);
    if (!entry)
        return std::nullopt;
    return HostLine{entry->hostName, entry->address, entry->port};
}

}  // namespace report
