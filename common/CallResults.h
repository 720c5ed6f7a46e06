// Helpers for libraries that call the management API. A program that includes this file must link libdudivarid.so.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <string>
#include <vector>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "common/AttributeList.h"

// Returns whether the port belongs to this host. Also returns false if the call fails.
inline bool isOnLocalHost(HBA_NAME port)
{
    uint32_t isLocal = 0;
    return RM_IsLocalHBA(port, &isLocal) == RM_STATUS_OK && isLocal;
}
// Returns whether the port supports the feature, one of the FEATURE_ constants. Also returns false if the call fails.
inline bool supportsFeature(HBA_NAME host, HBA_NAME port, uint32_t feature)
{
    uint32_t value = 0;
    return RM_GetHBAFeature(host, port, feature, &value) == RM_STATUS_OK && value == 1;
}

// Returns whether a call may have failed because a host did not reply in time. The status does not show this, but only
// a timeout takes 30 seconds.
inline bool mayBeTimeout(RM_STATUS status, std::chrono::steady_clock::time_point start)
{
    constexpr std::chrono::seconds ALMOST_TIMEOUT(25);
    return status != RM_STATUS_OK && std::chrono::steady_clock::now() - start >= ALMOST_TIMEOUT;
}

// A buffer for the attributes that a call of the management API returns. It contains only zeros until read() is called.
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

// Converts the text of the attribute AdapterIdString to a number. The text is hexadecimal if it contains a letter, and
// decimal otherwise. Returns -1 for an empty text.
inline int32_t parseAdapterId(std::string_view id)
{
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    const int base = std::ranges::any_of(id, isLetter) ? 16 : 10;
    return id.empty() ? -1 : int32_t(strtoul(std::string(id).c_str(), nullptr, base));
}
