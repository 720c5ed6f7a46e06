// Hosts by their addresses.
#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "RmHost.h"

std::string FmtIpAddress(const RM_IP_INFO& address);  // without the port

// IPv4 addresses come first. An address stands there once, whatever its port. Threads may share a list.
class COobIpAddressList {
public:
    bool AddEntry(const RM_IP_INFO& address);     // false when it is there already; that one stays
    bool RemoveEntry(const RM_IP_INFO& address);  // false when it was not there
    bool HasEntry(const RM_IP_INFO& address) const;
    uint32_t GetCount() const;
    std::optional<RM_IP_INFO> InterlockedGetNextEntry();  // each goes to one caller

private:
    struct Order {
        bool operator()(const RM_IP_INFO& a, const RM_IP_INFO& b) const;
    };

    mutable std::mutex m_lock;
    std::set<RM_IP_INFO, Order> m_entries;
    std::optional<RM_IP_INFO> m_lastAddress;
};
