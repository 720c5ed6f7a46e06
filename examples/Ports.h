// How the examples find the ports of a host, and read what they tell.
#pragma once

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "RmApi.h"

inline RM_STATUS listPorts(HBA_NAME host, std::vector<HBA_NAME>& ports)
{
    constexpr uint32_t ROOM = 1024;
    const auto memory = std::make_unique<uint64_t[]>(1 + ROOM);  // a head and the names, each of eight bytes
    auto* list = reinterpret_cast<RM_NodeAddrList*>(memory.get());
    list->count = ROOM;
    const RM_STATUS status = RM_GetAllNodeAddr(host, list);
    if (status == RM_STATUS_OK)
        ports.assign(list->ports, list->ports + list->count);
    return status;
}

// An IPv4 address is a host address by itself, any other gets one. Hosts that have both are reached by IPv4.
inline bool findHost(const char* name, HBA_NAME& host)
{
    if (RM_RemoteOOBHostAddr(name, DEFAULT_OOB_PORT, &host) == RM_STATUS_OK)
        return true;
    RM_IP_INFO address;
    return RM_RemoteOOBHostAddrV2(name, DEFAULT_OOB_PORT, &address) == RM_STATUS_OK &&
           RM_AddOOBAddressToLookupTable(&host, address) == RM_STATUS_OK;
}

// The attributes that one call reads. Each has a tag (RmAttributes.h); which there are depends on the adapter.
class Attributes {
public:
    static constexpr char MISSING[] = "-";  // the text of an attribute that is not there
    using Call = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

    Attributes(Call read, HBA_NAME host, HBA_NAME port)
    {
        uint32_t size = sizeof m_block;
        m_status = read(host, port, reinterpret_cast<RM_AttributeBlock*>(m_block), &size);
    }

    RM_STATUS status() const { return m_status; }

    std::string text(uint32_t tag) const
    {
        uint16_t length;
        const char* value = static_cast<const char*>(RM_GetAttributeValue(m_block, tag, &length, nullptr));
        return value ? std::string(value, strnlen(value, length)) : MISSING;
    }

    // Number is uint32_t or uint64_t, as RmAttributes.h says.
    template <typename Number>
    Number number(uint32_t tag, Number missing) const
    {
        uint16_t length;
        const void* value = RM_GetAttributeValue(m_block, tag, &length, nullptr);
        if (value && length == sizeof missing)
            memcpy(&missing, value, length);
        return missing;
    }

private:
    alignas(RM_AttributeBlock) uint8_t m_block[8192] = {};  // without an attribute until the call succeeds
    RM_STATUS m_status;
};
