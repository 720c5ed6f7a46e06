// A list of IP addresses of remote hosts.
#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "RmHost.h"

std::string FmtIpAddress(const RM_IP_INFO& address);  // returns the address as text, without the TCP port

// A sorted list that contains each address only once, even with different TCP ports. IPv4 addresses come first. Several
// threads may use the list at the same time.
class COobIpAddressList {
public:
    // Returns false, and keeps the old entry, if the address is already in the list.
    bool AddEntry(const RM_IP_INFO& address);
    bool RemoveEntry(const RM_IP_INFO& address);  // returns false if the address was not in the list
    bool HasEntry(const RM_IP_INFO& address) const;
    uint32_t GetCount() const;
    // For threads that share the work on the list: returns each address once, to only one of these threads. Returns
    // nothing at the end of the list.
    std::optional<RM_IP_INFO> InterlockedGetNextEntry();

private:
    struct Order {
        bool operator()(const RM_IP_INFO& a, const RM_IP_INFO& b) const;
    };

    mutable std::mutex m_lock;
    std::set<RM_IP_INFO, Order> m_entries;
    std::optional<RM_IP_INFO> m_lastAddress;
};
