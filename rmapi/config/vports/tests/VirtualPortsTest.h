// Helpers for the tests of virtual ports
#pragma once

#include <vector>

#include "RmVirtualPorts.h"

constexpr HBA_NAME LOCAL_HOST = {};

// Returns the WWPN of a virtual port. Its last byte is `last`.
inline HBA_NAME virtualWwpn(uint8_t last)
{
    return {{0x28, 0, 0, 0, 0, 0, 0, last}};
}

// Returns the attributes for a new virtual port. The last byte of its WWPN and of its WWNN is `last`.
inline RM_VPORT_ATTRIBUTES virtualPortAttributes(uint8_t last)
{
    return {.version = RM_VPORT_VERSION, .wwpn = virtualWwpn(last), .wwnn = {{0x29, 0, 0, 0, 0, 0, 0, last}}};
}

// A list with space for exactly `capacity` entries, so that the address sanitizer finds writes after its end.
template <typename List>
class ListBuffer {
public:
    explicit ListBuffer(uint32_t capacity) : m_bytes(sizeof(List) + capacity * sizeof(List::entries[0]))
    {
        get()->count = capacity;
    }

    List* get() { return reinterpret_cast<List*>(m_bytes.data()); }
    List* operator->() { return get(); }

private:
    std::vector<uint8_t> m_bytes;
};

// Returns the WWPNs of all virtual ports.
inline std::vector<HBA_NAME> listVirtualPorts(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t CAPACITY = 64;  // more than any test needs
    ListBuffer<RM_VPORT_LIST> list(CAPACITY);
    std::vector<HBA_NAME> names;
    if (RM_VPList(host, port, list.get()) == RM_STATUS_OK)
        for (uint32_t i = 0; i < list->count; ++i)
            names.push_back(list->entries[i].wwpn);
    return names;
}
