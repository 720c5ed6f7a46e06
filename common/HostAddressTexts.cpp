#include <cstdio>

#include "common/Bytes.h"
#include "common/HostAddress.h"

// Formats an IPv6 address. The first sequence of zero groups, even a single group, is written as "::", or as "::0" at
// the end.
static void formatIpv6(const uint8_t address[16], char* text)
{
    constexpr int GROUPS = 8;
    const auto getGroup = [address](int i) { return loadBe<uint16_t>(address + 2 * i); };
    int zerosBegin = 0;
    while (zerosBegin < GROUPS && getGroup(zerosBegin) != 0)
        ++zerosBegin;
    int zerosEnd = zerosBegin;
    while (zerosEnd < GROUPS && getGroup(zerosEnd) == 0)
        ++zerosEnd;

    for (int i = 0; i < GROUPS; ++i) {
        // This is the first colon of "::". The second colon is written before the next group, or at the end.
        if (i == zerosBegin)
            *text++ = ':';
        if (i < zerosBegin || i >= zerosEnd)
            text += sprintf(text, i > 0 ? ":%x" : "%x", getGroup(i));
    }
    if (zerosBegin < GROUPS && zerosEnd == GROUPS)
        strcpy(text, ":0");
}

char* CRM_IPtoStrA(const RM_IP_INFO* info, char* text)
{
    const uint8_t* address = info->address;
    if (info->flags & RM_IP_V6)
        formatIpv6(address, text);
    else
        sprintf(text, "%u.%u.%u.%u", address[0], address[1], address[2], address[3]);
    return text;
}

wchar_t* CRM_IPtoStrW(const RM_IP_INFO*, wchar_t* text)
{
    // Wide texts are not supported.
    text[0] = 0;
    return text;
}
