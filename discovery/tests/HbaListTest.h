// Creates names, ports and targets for tests of the lists. In these tests, an entry is identified by its number, which
// is the last byte of its WWN.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "HbaApi.h"
#include "common/Bytes.h"
#include "discovery/HbaList.h"

// For the constructor of CHbaEntry
constexpr bool LOCAL_PORT = true, REMOTE_PORT = false;

// Returns a WWN with this last byte and this first byte. The other bytes are 0.
constexpr HBA_NAME wwn(uint8_t number, uint8_t firstByte = 0x10)
{
    return {firstByte, 0, 0, 0, 0, 0, 0, number};
}

inline RM_NodeInfoEntry fcTarget(const HBA_NAME& wwpn)
{
    RM_NodeInfoEntry target{};
    target.wwpn = wwpn;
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

inline HBA_info_v4 portInfo(const HBA_NAME& wwpn, const char* host = "")
{
    HBA_info_v4 info{};
    info.wwpn = wwpn;
    copyText(info.hostName, host);
    return info;
}

// Returns the number of each entry, which is the last byte of its WWN. The order is that of the list.
template <typename List>
std::vector<int> numbersOf(const List& list)
{
    std::vector<int> numbers;
    for (const auto& [name, entry] : list)
        numbers.push_back(name.wwn[7]);
    return numbers;
}
