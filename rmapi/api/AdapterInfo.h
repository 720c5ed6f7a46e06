// What the summaries of local and of discovered ports have in common.
#pragma once

#include <optional>
#include <string_view>

#include "RmAdapterInfo.h"
#include "common/AttributeList.h"

// Values of an attribute block by their tags.
class AttributeValues {
public:
    AttributeValues(const void* block, uint32_t size) : m_block(block, size) {}

    std::optional<uint32_t> find(uint16_t tag) const;
    uint32_t number(uint16_t tag, uint32_t fallback = 0) const { return find(tag).value_or(fallback); }
    std::string_view text(uint16_t tag) const;  // empty without the attribute; ends at its NUL
    HBA_NAME name(uint16_t tag) const;          // zeros without it

private:
    AttributeReader m_block;
};

// Clears a summary; what is not told stays unknown.
void clearInfo(HBA_info_v4& info);
// Both fill in what the port's attributes tell. The names of a discovered port are the caller's, and so is the port
// name of a local one. Versions of the summary: 3 has flags, 4 the adapter's id.
void describeLocalPort(const AttributeValues& block, int version, RM_LocalPort& port, HBA_info_v4& info);
void describeDiscoveredPort(const AttributeValues& block, HBA_info_v4& info);
