// Functions that several examples use: they start the library, and turn values into text.
#pragma once

#include <cstdio>
#include <string>

#include "HbaApi.h"
#include "RmApi.h"
#include "hbadisc.h"

// Returns a WWPN as text, for example "10:00:02:d0:f0:10:00:00".
inline std::string formatWwn(HBA_NAME name)
{
    std::string text;
    char byte[4];
    for (const uint8_t value : name.wwn) {
        snprintf(byte, sizeof byte, text.empty() ? "%02x" : ":%02x", value);
        text += byte;
    }
    return text;
}

// Returns for example "1 port" or "2 ports".
inline std::string formatCount(size_t count, const char* what)
{
    return std::to_string(count) + " " + what + (count == 1 ? "" : "s");
}

// Returns the text of a status code, or its number if the code has no text.
inline std::string statusText(RM_STATUS status)
{
    char text[256];
    RM_StatusString(status, text, sizeof text);
    return *text ? text : "status " + std::to_string(status);
}

// Starts the management library. Returns false if it is not running. The program must call RM_ExitLib() in both cases.
inline bool startManagementLibrary(const char* program)
{
    const RM_STATUS status = RM_InitLib();
    if (status == RM_STATUS_OK)
        return true;
    // RM_InitLib() also returns an error if the library is running, but cannot use some adapters, for example. A second
    // call then succeeds, and needs its own RM_ExitLib().
    const bool isRunning = RM_InitLib() == RM_STATUS_OK;
    if (!isRunning)
        fprintf(stderr, "%s: cannot start the management library: %s\n", program,
                status == RM_STATUS_ERROR_NOT_PRIVILEGED ? "only root may use it" : statusText(status).c_str());
    else if (status == RM_STATUS_ERROR_OPENING_RESOURCE)
        fprintf(stderr, "%s: warning: cannot read the setting of secure management, so it is off\n", program);
    else
        fprintf(stderr, "%s: warning: some adapters cannot be used\n", program);
    if (isRunning)
        RM_ExitLib();
    return isRunning;
}

// Returns the text for a value of the attribute PortState.
inline std::string stateText(uint32_t state)
{
    switch (state) {
        case HBA_PORTSTATE_ONLINE:
        case FC_PORT_ONLINE_PERSIST_DOWN:
            return "up";
        case HBA_PORTSTATE_LINKDOWN:
        case FC_PORT_DOWN_PERSIST_DOWN:
            return "down";
        case FC_PORT_HELD_DOWN:
            return "disabled";
        case HBA_PORTSTATE_LOOPBACK:
            return "loopback";
        default:
            return "unknown";
    }
}

// Returns the text for the link status that discovery reports. Its lowest byte is the attribute PortState.
inline std::string linkText(uint32_t status)
{
    return status == LINK_STATUS_OVERHEATED ? "down (adapter too hot)" : stateText(status & 0xFF);
}
