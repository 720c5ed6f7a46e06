// Functions that build attribute blocks, as the library does for local ports, and that read the entries of a block.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "common/AttributeList.h"
#include "common/Bytes.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

using Tags = std::vector<uint16_t>;

inline Tags joinTags(std::initializer_list<Tags> parts)
{
    Tags joined;
    for (const Tags& part : parts)
        joined.insert(joined.end(), part.begin(), part.end());
    return joined;
}

class Block {
public:
    // Calls build(entries, &count, &usedSize, size), which fills the block.
    template <typename Build>
    Block(size_t size, Build build) : m_bytes(std::max(size, COUNT_SIZE))
    {
        uint32_t count = 0xAAAAAAAA;  // build() must replace this value
        status = build(m_bytes.data() + COUNT_SIZE, &count, &usedSize, uint16_t(size));
        storeLe(m_bytes.data(), count);
    }

    uint32_t count() const { return loadLe<uint32_t>(m_bytes.data()); }
    // Returns the tags of all entries within the used size. The test fails if their number
    // differs from the block's count.
    Tags tags() const
    {
        Tags found;
        AttributeReader entries(m_bytes.data(), usedSize);
        for (Attribute entry; entries.next(entry);)
            found.push_back(entry.tag);
        EXPECT_EQ(found.size(), count());
        return found;
    }
    bool hasTag(uint16_t tag) const
    {
        Attribute entry;
        return AttributeReader(m_bytes.data(), usedSize).find(tag, entry);
    }
    std::string text(uint16_t tag) const { return reinterpret_cast<const char*>(find(tag).value); }
    uint64_t number(uint16_t tag) const
    {
        const Attribute entry = find(tag);
        return entry.length == 8 ? loadLe<uint64_t>(entry.value) : loadLe<uint32_t>(entry.value);
    }
    std::vector<uint8_t> bytes(uint16_t tag) const
    {
        const Attribute entry = find(tag);
        return {entry.value, entry.value + entry.length};
    }

    RM_STATUS status;
    uint16_t usedSize = 0xAAAA;  // build() must replace this value

private:
    static constexpr size_t COUNT_SIZE = sizeof(uint32_t);  // a block begins with the number of its entries

    Attribute find(uint16_t tag) const
    {
        Attribute entry;
        if (!AttributeReader(m_bytes.data(), usedSize).find(tag, entry))
            throw std::runtime_error("no attribute " + std::to_string(tag));
        return entry;
    }

    std::vector<uint8_t> m_bytes;
};

class AttributeBlocksTest : public AdapterTest {
protected:
    using Builder = PortAttributeBlock::Builder;
    static constexpr size_t BUFFER_SIZE = 4096;

    AttributeBlocksTest() { initializeLocalAdapters(); }

    template <typename Build>
    static Block buildBlock(Build builder, const sim::Port& port, size_t bufferSize = BUFFER_SIZE)
    {
        const HBA_NAME name = wwpnOf(port);
        return Block(bufferSize, [&](auto... arguments) { return builder(&name, arguments...); });
    }

    // Builds statistics with all counters. This function has the same parameters as the functions that build other
    // blocks, so that buildBlock() can call it.
    static RM_STATUS buildStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used,
                                     uint16_t size)
    {
        constexpr int ALL_COUNTERS = 1;
        return buildPortStatistics(port, entries, count, used, size, ALL_COUNTERS);
    }
};
