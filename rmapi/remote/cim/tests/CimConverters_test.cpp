// run: simhost
#include "rmapi/remote/cim/CimConverters.h"

#include <gtest/gtest.h>

#include <functional>

#include "common/AttributeList.h"

namespace {

using Tags = std::vector<uint16_t>;

// Every text fills its field.
template <typename Record>
Record filled()
{
    Record record;
    memset(&record, 'a', sizeof record);
    return record;
}

// With exactly its capacity.
struct Block {
    using Fill = std::function<RM_STATUS(RM_AttributeBlock*, uint32_t*, uint16_t*, uint16_t)>;
    explicit Block(const Fill& fill, uint16_t capacity = 4096) : bytes(std::max<size_t>(capacity, 4))
    {
        auto* block = reinterpret_cast<RM_AttributeBlock*>(bytes.data());
        status = fill(block, &block->count, &used, capacity);
    }

    AttributeValues values() const { return {bytes.data(), used}; }
    Tags tags() const
    {
        Tags all;
        AttributeReader reader(bytes.data(), used);
        for (Attribute entry; reader.next(entry);)
            all.push_back(entry.tag);
        return all;
    }

    std::vector<uint8_t> bytes;
    uint16_t used = 4;
    RM_STATUS status;
};

Block::Fill adapterOf(const HBA_ATTRIBUTES& record)
{
    return [record](auto... out) { return FillHBAAttributes(record, {}, out...); };
}

Block::Fill portOf(const CIM_PortAttributes& record)
{
    return [record](auto... out) { return FillPortAttributes(record, out...); };
}

Tags operator+(Tags first, const Tags& second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

std::string converted(auto convert, const auto& record, uint32_t capacity)
{
    std::vector<uint8_t> buffer(capacity);
    const RM_STATUS status = convert(record, buffer.data(), &capacity);
    return status ? std::to_string(status) : std::string(buffer.begin(), buffer.end());
}

}  // namespace

TEST(CimConverters, EachKindOfAdapterHasItsAttributes)
{
    const Tags fc = {519, 518, 553, 532, 544, 572};
    const Tags converged = {551, 572, 573, 574, 575, 576, 577, 578, 579, 580, 581, 596, 582, 583, 559, 562, 544};
    const Tags head = {561, 549, 586, 557, 560, 555, 520, 523, 514, 515, 516, 537, 517, 533, 521};
    const Tags tail = {522, 525, 524, 527, 526, 534, 545, 528, 513, 552};
    const Tags newerFc = Tags{550, 551, 531, 535} + fc + Tags{599, 590, 589, 588, 587, 564, 566};
    const std::pair<uint32_t, Tags> rows[] = {
        {0, Tags{550, 551, 531, 535, 546} + fc + Tags{529, 530, 548}},
        {1, converged},
        {2, Tags{531, 563, 564, 565, 566, 531, 518, 519, 535} + converged},
        {3, Tags{571, 532, 584, 593, 592} + converged},
        {4, newerFc},
        {7, newerFc},
    };
    auto record = filled<HBA_ATTRIBUTES>();
    strcpy(record.operationalName, "running");
    strcpy(record.standard.FirmwareVersion, "on flash");
    for (const auto& [kind, own] : rows) {
        record.kind = kind;
        const Block block(adapterOf(record));
        EXPECT_EQ(block.status, 0u);
        EXPECT_EQ(block.tags(), Tags{556} + own + head + (kind ? Tags{591} : Tags{}) + tail) << kind;
        EXPECT_EQ(block.values().text(522), kind ? "running" : "on flash");
        EXPECT_EQ(block.values().text(515), std::string(64, 'a'));
        EXPECT_EQ(block.values().number(552), 1u);
    }
}

TEST(CimConverters, WhatIsNotKnownIsLeftOut)
{
    auto record = filled<HBA_ATTRIBUTES>();
    record.temperature = record.sliMode = record.subsystemVendorId = record.subsystemDeviceId = 0xFFFFFFFF;
    record.vnTagState = 0xFF;
    record.pciBusNumber = 0;
    strcpy(record.adapterId, "n/a");
    strcpy(reinterpret_cast<char*>(&record) + offsetof(HBA_ATTRIBUTES, macAddress), "Not Available");
    record.kind = 3;
    for (const uint16_t tag : Block(adapterOf(record)).tags())
        EXPECT_FALSE(std::ranges::count(Tags{571, 584, 551, 561, 549, 586, 557, 555}, tag)) << tag;
    record.kind = 7;
    EXPECT_EQ(Block(adapterOf(record)).values().number(549), 7u);
}

TEST(CimConverters, PortsAndStatistics)
{
    auto port = filled<CIM_PortAttributes>();
    const Tags head = {769, 770, 783, 776, 777, 771, 781, 772, 773, 802, 775, 778, 779, 849, 780, 782, 774};
    port.PortState = 2;
    port.fcoeState = 6;
    EXPECT_EQ(Block(portOf(port)).tags(), (head + Tags{800, 864}));
    EXPECT_EQ(Block(portOf(port)).values().number(774), 2u);
    port.kind = 2;
    port.fecEnabled = 0xFF;
    EXPECT_EQ(Block(portOf(port)).tags(), (head + Tags{816, 815, 823, 800}));
    EXPECT_EQ(Block(portOf(port)).values().number(774), 6u);

    // The counters in their order; the two short ones share a place.
    const uint64_t tags[] = {0,    1030, 1032, 1031, 1033,
                             1036, 1037, 1038, 1039, 1040,
                             1041, 1042, 1043, 1044, 1045,
                             1026, 1027, 1028, 1029, 1034,
                             1035, 1046, 1047, 1048, 1056ull << 32 | 1049,
                             1057, 1058, 1059, 1065, 1072};
    const auto statistics = std::bit_cast<PORTSTATISTICS>(tags);
    const Block block([&](auto... out) { return FillPortStatistics(&statistics, out...); });
    EXPECT_EQ(block.used, 4 + 30 * 12);
    for (const uint16_t tag : block.tags())
        EXPECT_EQ(block.values().number(tag), tag);
}

TEST(CimConverters, NoCapacityIsOverrun)
{
    for (const Block::Fill& fill : {adapterOf(filled<HBA_ATTRIBUTES>()), portOf(filled<CIM_PortAttributes>())}) {
        const Block whole(fill);
        for (uint16_t capacity = 0; capacity < whole.used; ++capacity)
            ASSERT_EQ(Block(fill, capacity).status, 191u) << capacity;
        EXPECT_EQ(Block(fill, whole.used + 4).tags(), whole.tags());
    }
    const auto vpd = filled<VPDData>();
    for (uint32_t capacity = 0; capacity < 9 * 258 + 3; ++capacity)
        ASSERT_EQ(converted(CIM_ConvertVPD, vpd, capacity), "191") << capacity;
    for (uint32_t capacity = 0; capacity < 259; ++capacity)
        ASSERT_EQ(converted(CIM_ConvertFRUVPD, filled<FRUVPDData>(), capacity), "191") << capacity;
}

TEST(CimConverters, ProductData)
{
    using namespace std::string_literals;
    VPDData vpd{.identifier = "FC",
                .PN = "p",
                .vendorFields = {"1", "", "3"},
                .keywords = {"YA", "BAD", "YB", "", "YC"},
                .values = {"a", "x", "b", "y", "c"}};
    const std::string entries = "\x82\x82\2FCPN\1pV1\0011V3\0013YA\1aYB\1b\0"s;
    EXPECT_EQ(converted(CIM_ConvertVPD, vpd, entries.size()), entries);
    EXPECT_EQ(converted(CIM_ConvertVPD, vpd, entries.size() - 1), "191");
    strcpy(vpd.identifier, "A CNA, iSCSI PF");
    EXPECT_NE(converted(CIM_ConvertVPD, vpd, 100).find("VB\0011V2\0013"), std::string::npos);

    const std::string unit = converted(CIM_ConvertFRUVPD, FRUVPDData{.SN = "0123456789a", .RI = {'r'}, .FW = "w"}, 259);
    EXPECT_EQ(unit.substr(131, 14), "SN\0140123456789a");
    EXPECT_EQ(unit.substr(198, 7), "RI\1rFN\14");
    EXPECT_EQ(unit.substr(217, 4), "FW$w");
}
