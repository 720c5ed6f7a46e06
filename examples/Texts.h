// Texts that the examples share, and the start of the library.
#pragma once

#include <cstdio>
#include <string>

#include "HbaApi.h"
#include "RmApi.h"
#include "hbadisc.h"

inline std::string nameText(HBA_NAME name)
{
    std::string text;
    char byte[4];
    for (const uint8_t value : name.wwn) {
        snprintf(byte, sizeof byte, text.empty() ? "%02x" : ":%02x", value);
        text += byte;
    }
    return text;
}

inline std::string countText(size_t count, const char* what)
{
    return std::to_string(count) + " " + what + (count == 1 ? "" : "s");
}

inline std::string textOf(RM_STATUS status)
{
    char text[256];
    RM_StatusString(status, text, sizeof text);
    return *text ? text : "status " + std::to_string(status);  // some codes have no text
}

// False when the library is down. RM_ExitLib may follow all the same.
inline bool startLibrary(const char* program)
{
    const RM_STATUS status = RM_InitLib();
    if (status == RM_STATUS_OK)
        return true;
    const bool isUp = RM_InitLib() == RM_STATUS_OK;  // a further start has nothing else to tell
    if (!isUp)
        fprintf(stderr, "%s: the management library does not start: %s\n", program,
                status == RM_STATUS_ERROR_NOT_PRIVILEGED ? "only root may use the adapters" : textOf(status).c_str());
    else if (status == RM_STATUS_ERROR_OPENING_RESOURCE)
        fprintf(stderr, "%s: no setting tells whether management is secure, so it is not\n", program);
    else
        fprintf(stderr, "%s: not every adapter can be used\n", program);
    if (isUp)
        RM_ExitLib();
    return isUp;
}

// Of the attribute PortState.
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

// Of the link status that discovery reports.
inline std::string linkText(uint32_t status)
{
    return status == LINK_STATUS_OVERHEATED ? "down, the adapter is too hot" : stateText(status & 0xFF);
}
