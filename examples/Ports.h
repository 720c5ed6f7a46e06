// Functions that several examples use: they find hosts and ports, and read attributes.
#pragma once

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "RmApi.h"

// Lists the WWPNs of a host's ports.
inline RM_STATUS listPorts(HBA_NAME host, std::vector<HBA_NAME>& ports)
{
    constexpr uint32_t CAPACITY = 1024;
    // An RM_NodeAddrList consists of a header of 8 bytes and the WWPNs, which have 8 bytes each.
    const auto memory = std::make_unique<uint64_t[]>(1 + CAPACITY);
    auto* list = reinterpret_cast<RM_NodeAddrList*>(memory.get());
    list->count = CAPACITY;  // RM_GetAllNodeAddr() replaces the capacity by the number of ports
    const RM_STATUS status = RM_GetAllNodeAddr(host, list);
    if (status == RM_STATUS_OK)
        ports.assign(list->ports, list->ports + list->count);
    return status;
}

// Finds the address of a remote host. Returns false if the host is unknown.
inline bool findHost(const char* name, HBA_NAME& host)
{
    if (RM_RemoteOOBHostAddr(name, DEFAULT_OOB_PORT, &host) == RM_STATUS_OK)
        return true;
    // An HBA_NAME cannot contain an IPv6 address. It refers to an entry of the library's lookup table instead.
    RM_IP_INFO address;
    return RM_RemoteOOBHostAddrV2(name, DEFAULT_OOB_PORT, &address) == RM_STATUS_OK &&
           RM_AddOOBAddressToLookupTable(&host, address) == RM_STATUS_OK;
}

// Calls a function that reads attributes, and keeps its result. Each attribute has a tag, for example Model (see
// RmAttributes.h). An adapter may lack some attributes.
class Attributes {
public:
    static constexpr char MISSING[] = "-";  // the text of a missing attribute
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

    // Returns the value of an attribute that is a number, or `missing` if the adapter does not have the attribute.
    // RmAttributes.h says whether the type of the number is uint32_t or uint64_t.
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
    alignas(RM_AttributeBlock) uint8_t m_block[8192] = {};  // zeros mean that there are no attributes
    RM_STATUS m_status;
};
