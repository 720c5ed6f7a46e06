// What several libraries ask the management API about a port. Only those that link it may use this.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <string>
#include <vector>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "common/AttributeList.h"

// Both are false, too, when it cannot be told.
inline bool isOnLocalHost(HBA_NAME port)
{
    uint32_t isLocal = 0;
    return RM_IsLocalHBA(port, &isLocal) == RM_STATUS_OK && isLocal;
}

inline bool supportsFeature(HBA_NAME host, HBA_NAME port, uint32_t feature)
{
    uint32_t value = 0;
    return RM_GetHBAFeature(host, port, feature, &value) == RM_STATUS_OK && value == 1;
}

// Many calls tell that a host did not answer in time as they tell any other failure. But that takes them 30 s.
inline bool mayBeTimeout(RM_STATUS status, std::chrono::steady_clock::time_point start)
{
    constexpr std::chrono::seconds TIMEOUT(25);
    return status != RM_STATUS_OK && std::chrono::steady_clock::now() - start >= TIMEOUT;
}

// Room for the attributes that a call tells; zeros at first.
class AttributeBlock {
public:
    explicit AttributeBlock(uint32_t capacity) : m_bytes(capacity) {}

    RM_STATUS read(RM_STATUS (*call)(HBA_NAME, HBA_NAME, RM_AttributeBlock*, uint32_t*), HBA_NAME host, HBA_NAME port)
    {
        auto size = uint32_t(m_bytes.size());
        return call(host, port, reinterpret_cast<RM_AttributeBlock*>(m_bytes.data()), &size);
    }
    AttributeValues values() const { return {m_bytes.data(), m_bytes.size()}; }

private:
    std::vector<uint8_t> m_bytes;
};

// Of the attribute AdapterIdString, which is hexadecimal when it has a letter in it. -1 for an empty one.
inline int32_t parseAdapterId(std::string_view id)
{
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    const int base = std::ranges::any_of(id, isLetter) ? 16 : 10;
    return id.empty() ? -1 : int32_t(strtoul(std::string(id).c_str(), nullptr, base));
}
