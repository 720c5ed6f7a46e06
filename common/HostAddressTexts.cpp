#include <cstdio>

#include "common/Bytes.h"
#include "common/HostAddress.h"

// The first run of zero groups, be it a single one, is written "::", at the end of the address "::0".
static void writeIpv6(const uint8_t address[16], char* text)
{
    constexpr int GROUPS = 8;
    const auto group = [address](int i) { return loadBe<uint16_t>(address + 2 * i); };
    int runBegin = 0;
    while (runBegin < GROUPS && group(runBegin) != 0)
        ++runBegin;
    int runEnd = runBegin;
    while (runEnd < GROUPS && group(runEnd) == 0)
        ++runEnd;

    for (int i = 0; i < GROUPS; ++i) {
        if (i == runBegin)
            *text++ = ':';
        if (i < runBegin || i >= runEnd)
            text += sprintf(text, i > 0 ? ":%x" : "%x", group(i));
    }
    if (runBegin < GROUPS && runEnd == GROUPS)
        strcpy(text, ":0");
}

char* CRM_IPtoStrA(const RM_IP_INFO* info, char* text)
{
    const uint8_t* address = info->address;
    if (info->flags & RM_IP_V6)
        writeIpv6(address, text);
    else
        sprintf(text, "%u.%u.%u.%u", address[0], address[1], address[2], address[3]);
    return text;
}

wchar_t* CRM_IPtoStrW(const RM_IP_INFO*, wchar_t* text)
{
    text[0] = 0;
    return text;
}
