// Creates names, ports and targets for tests of the lists.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "HbaApi.h"
#include "common/Bytes.h"
#include "discovery/HbaList.h"

// Returns a name whose first and last byte are set, and whose other bytes are 0.
constexpr HBA_NAME name(uint8_t last, uint8_t first = 0x10)
{
    return {first, 0, 0, 0, 0, 0, 0, last};
}

inline RM_NodeInfoEntry fcTarget(const HBA_NAME& port)
{
    RM_NodeInfoEntry target{};
    target.wwpn = port;
    return target;
}

inline _RM_ISCSI_TARGET iscsiTarget(const char* name, const char* alias = "", uint8_t flags = 0)
{
    _RM_ISCSI_TARGET target{};
    copyText(target.name, name);
    copyText(target.alias, alias);
    target.flags = flags;
    return target;
}

inline HBA_info_v4 portInfo(const HBA_NAME& port, const char* host = "")
{
    HBA_info_v4 info{};
    info.wwpn = port;
    copyText(info.hostName, host);
    return info;
}

// Returns the last byte of each name, in the order of the list.
template <typename List>
std::string formatNames(const List& list)
{
    std::string text;
    for (const auto& [name, entry] : list)
        text += std::to_string(name.wwn[7]) + ' ';
    return text;
}
