#include "common/HostAddress.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <strings.h>
#include <sys/utsname.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "common/TextPieces.h"

int RIZ_IsIpv4(const char* text)
{
    // This check is only rough. The loop ends at the fourth digit of a number. So "1.2.3456.7" is refused, but
    // "1.2.3.4567" is accepted, because all three dots stand before the fourth digit.
    int dots = 0, digits = 0;
    for (; *text && digits <= 3 && dots < 4; ++text) {
        if (*text == '.') {
            ++dots;
            digits = 0;
        } else if (isdigit(uint8_t(*text))) {
            ++digits;
        } else {
            return 0;
        }
    }
    return dots == 3;
}

int RIZ_IsIpv6(const char* text)
{
    // The last group may be longer than MAX_DIGITS, because a zone can follow it, as in "fe80::1%2". The name of an
    // interface, as in "%eth0", is refused.
    constexpr int MAX_DIGITS = 4;
    int colons = 0, digits = 0;
    for (; *text; ++text) {
        if (*text != ':') {
            if (!isxdigit(uint8_t(*text)) && *text != '%')
                return 0;
            ++digits;
            continue;
        }
        if (digits > MAX_DIGITS)
            return 0;
        ++colons;
        digits = 0;
    }
    return colons >= 2 && colons <= 7;
}

// Returns whether this part of an address is probably a number, which the user may have mistyped, as in "1o" or "x23".
// The part must not be empty.
static bool looksLikeNumber(std::string_view part)
{
    const auto digit = [](uint8_t c) { return isdigit(c) != 0; };
    return digit(part[0]) || (part.size() <= 4 && std::all_of(part.begin() + 1, part.end(), digit));
}

int RIZ_IsPossibleIpAddress(const char* text)
{
    constexpr size_t MAX_LENGTH = 255;
    std::string_view remaining(text, strnlen(text, MAX_LENGTH));
    if (remaining.find('.') == std::string_view::npos)
        return std::count(remaining.begin(), remaining.end(), ':') >= 2;

    int parts = 0, numeric = 0;
    while (!remaining.empty()) {
        const std::string_view part = takeToken(remaining, '.');
        if (part.empty())
            continue;
        ++parts;
        if (looksLikeNumber(part))
            ++numeric;
    }
    // If there are more than three parts, two numbers are enough, because the user may have mistyped the other parts.
    if (parts > 3)
        return numeric >= 2;
    return parts == 3 && numeric == 3;
}

// Replaces `from` until the text does not contain it any more. A replacement can create a new match: "::0:0:1" becomes
// "::0:1" and then "::1".
static void replaceAll(std::string& text, std::string_view from, std::string_view to)
{
    size_t position = text.find(from);
    while (position != std::string::npos) {
        text.replace(position, from.size(), to);
        position = text.find(from);
    }
}

void RIZ_CompressIPv6Address(char* text)
{
    if (!RIZ_IsIpv6(text))
        return;
    std::string address;
    for (const char* c = text; *c; ++c) {
        const bool isGroupStart = address.empty() || address.back() == ':';
        const bool isLeadingZero = *c == '0' && isGroupStart && isxdigit(uint8_t(c[1]));
        if (!isLeadingZero)
            address += *c;
    }

    // Write one sequence of zeros as "::". If the text already contains "::", extend it. Otherwise use the first
    // sequence.
    if (address.find("::") == std::string::npos) {
        // Remove one zero, so that "1:0:0:2" becomes "1::0:2". At the beginning of the address, two zeros must be
        // removed: "0:0:0:2" first becomes ":0:0:2", and then "::0:2".
        if (address.starts_with("0:0:"))
            address.erase(0, 1);
        if (const size_t zero = address.find(":0:"); zero != std::string::npos)
            address.erase(zero + 1, 1);
    }
    // Remove the other zeros of the sequence. replaceAll() repeats this until no zero is left beside "::".
    replaceAll(address, ":0::", "::");
    replaceAll(address, "::0:", "::");
    if (address.starts_with("0::"))
        address.erase(0, 1);
    // At the end of an address, "::" is written as "::0". CRM_IPtoStrA() does the same.
    if (address.ends_with(':'))
        address += '0';
    strcpy(text, address.c_str());
}

using Addresses = std::unique_ptr<addrinfo, void (*)(addrinfo*)>;

// Returns null if the name cannot be resolved.
static Addresses resolveHostName(const char* name, int protocol, int flags)
{
    addrinfo hints{};
    hints.ai_flags = flags;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = protocol;
    addrinfo* found = nullptr;
    if (getaddrinfo(name, nullptr, &hints, &found) != 0)
        found = nullptr;
    return {found, freeaddrinfo};
}

static const in_addr& getIpv4(const addrinfo& address)
{
    return reinterpret_cast<const sockaddr_in*>(address.ai_addr)->sin_addr;
}

static const sockaddr_in6& getIpv6(const addrinfo& address)
{
    return *reinterpret_cast<const sockaddr_in6*>(address.ai_addr);
}

int RIZ_ValidateHostAddress(const char* text)
{
    return text && resolveHostName(text, IPPROTO_TCP, AI_ALL);
}

static bool isSameIpv4(const char* text, const addrinfo& address)
{
    char addressText[INET_ADDRSTRLEN];
    inet_ntop(AF_INET, &getIpv4(address), addressText, sizeof addressText);
    return strcmp(text, addressText) == 0;
}

// Returns whether the text contains this IPv6 address. A zone after "%" must be the number of the network interface,
// and not its name.
static bool isSameIpv6(std::string_view text, const addrinfo& address)
{
    const size_t zone = std::min(text.find('%'), text.size());
    in6_addr parsed;
    if (inet_pton(AF_INET6, std::string(text.substr(0, zone)).c_str(), &parsed) != 1 ||
        memcmp(&parsed, &getIpv6(address).sin6_addr, sizeof parsed) != 0)
        return false;
    return zone == text.size() || text.substr(zone + 1) == std::to_string(getIpv6(address).sin6_scope_id);
}

int RIZ_IsLocalHostAddress(const char* text)
{
    if (!text || !*text)
        return 0;
    utsname host;
    const char* name = uname(&host) == 0 ? host.nodename : "Unknown";
    if (strcasecmp(text, name) == 0 || strcasecmp(text, "localhost") == 0 || strcmp(text, "127.0.0.1") == 0 ||
        strcmp(text, "::1") == 0)
        return 1;

    const Addresses addresses = resolveHostName(name, IPPROTO_TCP, AI_ALL);
    for (const addrinfo* address = addresses.get(); address; address = address->ai_next)
        if ((address->ai_family == AF_INET && isSameIpv4(text, *address)) ||
            (address->ai_family == AF_INET6 && isSameIpv6(text, *address)))
            return 1;
    return 0;
}

int RIZ_HostAddrStrToIPAddr(const char* text, uint8_t* address, int size, int* ipv6)
{
    memset(address, 0, std::max(size, 0));
    if (size < int(sizeof(in_addr)))
        return 0;
    const Addresses addresses = resolveHostName(text, 0, AI_ALL | AI_ADDRCONFIG);
    for (const addrinfo* found = addresses.get(); found; found = found->ai_next) {
        if (found->ai_family == AF_INET) {
            memcpy(address, &getIpv4(*found), sizeof(in_addr));
            *ipv6 = 0;
            return 1;
        }
        if (found->ai_family == AF_INET6 && size >= int(sizeof(in6_addr))) {
            memcpy(address, &getIpv6(*found).sin6_addr, sizeof(in6_addr));
            *ipv6 = 1;
            return 1;
        }
    }
    return 0;
}
