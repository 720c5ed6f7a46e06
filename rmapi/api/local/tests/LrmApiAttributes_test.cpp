// run: simhost
#include <cstring>
#include <string>

#include "MakerIds.h"
#include "RmAttributes.h"
#include "common/Bytes.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr HBA_NAME HERE = {}, CIM_HOST = {{0xFE}}, UNKNOWN_PORT = {{0x10, 0, 2, 0xD0, 0xF0, 9, 9, 9}};

class LocalAttributes : public StartedAdapterTest {
protected:
    using Read = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

    RM_STATUS read(Read read, HBA_NAME port, uint32_t room = sizeof m_bytes, HBA_NAME host = HERE)
    {
        m_size = room;
        memset(m_bytes, 0xAA, sizeof m_bytes);
        return read(host, port, reinterpret_cast<RM_AttributeBlock*>(m_bytes), &m_size);
    }
    uint64_t number(uint32_t tag) const
    {
        uint16_t length = 0;
        const void* value = RM_GetAttributeValue(m_bytes, tag, &length, nullptr);
        if (!value)
            return UINT64_MAX;
        return length == 8 ? loadLe<uint64_t>(value) : loadLe<uint32_t>(value);
    }
    std::string text(uint32_t tag) const
    {
        uint16_t length;
        const void* value = RM_GetAttributeValue(m_bytes, tag, &length, nullptr);
        return value ? static_cast<const char*>(value) : "none";
    }

    alignas(8) uint8_t m_bytes[8192];
    uint32_t m_size = 0;
};

}  // namespace

TEST(AttributeValue, IsThatOfTheFirstEntryWithTheTag)
{
    alignas(4) const uint8_t block[] = {3, 0, 0, 0, 1, 2, 4, 0, 1, 1, 1, 1, 2, 2, 0, 0, 1, 2, 4, 0, 2, 2, 2, 2};
    uint16_t length = 99;
    uint32_t status = 99;
    EXPECT_EQ(RM_GetAttributeValue(block, 0xABCD0201, &length, &status), block + 8);  // only 16 bits count
    EXPECT_EQ(length, 4);
    EXPECT_EQ(status, 0u);
    EXPECT_EQ(RM_GetAttributeValue(block, 0x0202, &length, nullptr), block + 16);
    EXPECT_EQ(length, 0);

    constexpr uint32_t EMPTY = 0;
    length = 99;
    for (const void* without :
         {static_cast<const void*>(block), static_cast<const void*>(&EMPTY), static_cast<const void*>(nullptr)}) {
        status = 0;
        EXPECT_EQ(RM_GetAttributeValue(without, 0x0203, &length, &status), nullptr);
        EXPECT_EQ(status, 4u);
    }
    EXPECT_EQ(length, 99);
    EXPECT_EQ(RM_GetAttributeValue(block, 0x0201, nullptr, &status), nullptr);
}

TEST_F(LocalAttributes, FillTheCallersBlock)
{
    const sim::Port& port = this->port(0xE300);
    const HBA_NAME name = wwpnOf(port);
    ASSERT_EQ(read(RM_GetHBAAttributes, name), 0u);
    EXPECT_EQ(text(Model), "KZ32000");
    ASSERT_EQ(read(RM_GetDiscoveryAttributes, name), 0u);
    EXPECT_EQ(number(FamilyCode), 0xE300u);
    ASSERT_EQ(read(RM_GetPortStatistics, name), 0u);
    EXPECT_NE(number(ExCountOrig), UINT64_MAX) << "with the counters for diagnostics";
    ASSERT_EQ(read(RM_GetServerAttributes, name, sizeof m_bytes, {{0, 1, 2, 3, 4, 5, 6, 7}}), 0u);
    EXPECT_EQ(text(ServerHostName), "simhost");
    ASSERT_EQ(read(RM_GetPortAttributes, name), 0u);
    EXPECT_EQ(number(PortState), 2u);

    // What was used is enough, and less is not.
    const uint32_t needed = m_size;
    EXPECT_EQ(read(RM_GetPortAttributes, name, needed), 0u);
    EXPECT_EQ(read(RM_GetPortAttributes, name, needed - 1), 1u);
    EXPECT_EQ(m_size, needed - 1);
    EXPECT_EQ(read(RM_GetDiscoveryAttributes, name, 40), 191u);
    EXPECT_EQ(read(RM_GetPortStatistics, name, 40), 191u);

    // Blocks end at 64 KB, rooms do not.
    std::vector<uint32_t> large(0x10004 / 4);
    m_size = 0x10004;
    ASSERT_EQ(RM_GetPortAttributes(HERE, name, reinterpret_cast<RM_AttributeBlock*>(large.data()), &m_size), 0u);
    EXPECT_EQ(m_size, needed);
}

TEST_F(LocalAttributes, OfAnOverheatedAdapterCome)
{
    sim::Port& port = this->port(0xE300);
    sim::setTemperature(port, 120, true);
    EXPECT_EQ(read(RM_GetHBAAttributes, wwpnOf(port)), 231u);
    EXPECT_EQ(number(HBATemperature), 0xFFFFFFu);
    EXPECT_EQ(read(RM_GetDiscoveryAttributes, wwpnOf(port)), 231u);
    EXPECT_EQ(number(FamilyCode), 0xE300u);
}

TEST_F(LocalAttributes, CountersAreSetBack)
{
    for (const uint16_t kind : {0xE300, 0xF400}) {
        const sim::Port& port = this->port(kind);
        ASSERT_EQ(read(RM_GetPortStatistics, wwpnOf(port)), 0u);
        EXPECT_GT(number(ExCountOrig), 0u);
        EXPECT_EQ(RM_ResetPortStatistics(HERE, wwpnOf(port)), 0u);
        ASSERT_EQ(read(RM_GetPortStatistics, wwpnOf(port)), 0u);
        EXPECT_EQ(number(ExCountOrig), 0u);
    }
    EXPECT_EQ(number(FecWideCounter), 0u);
}

TEST_F(LocalAttributes, AResetThatFailsIsNoSuccess)
{
    constexpr int READ_STATUS = 0x0E, READ_FEC_REGISTERS = 0x0B3F;
    const sim::Port& port = this->port(0xF400);
    const auto reset = [&] { return RM_ResetPortStatistics(HERE, wwpnOf(port)); };
    sim::injectFault({.command = READ_FEC_REGISTERS, .times = 0, .result = 1});
    const RM_STATUS fecFailed = reset();
    EXPECT_NE(fecFailed, 0u);
    sim::injectFault({.command = READ_STATUS, .times = 0, .result = 1});
    const RM_STATUS bothFailed = reset();
    EXPECT_NE(bothFailed, 0u);
    EXPECT_NE(bothFailed, fecFailed);
    sim::removeAllFaults();
    sim::injectFault({.command = READ_STATUS, .times = 0, .result = 1});
    EXPECT_EQ(reset(), bothFailed);
}

TEST_F(LocalAttributes, OfTheDriver)
{
    uint32_t type = 0;
    EXPECT_EQ(RM_GetDriverType(HERE, wwpnOf(port(0xE300)), &type), 0u);
    EXPECT_EQ(type, 5u);
    EXPECT_EQ(LRM_GetDriverType(UNKNOWN_PORT, &type), 5u);
    EXPECT_EQ(RM_Clear10GBaseTCounter(HERE, wwpnOf(port(0xE300))), 2u) << "no port has such a PHY";
}

// Where the rule of a call differs from that of most others.
TEST_F(LocalAttributes, AreNotAllForEveryHost)
{
    const HBA_NAME local = wwpnOf(port(0xE300)), remote = UNKNOWN_PORT, host = {{0xFF, 0, 0x39, 0x30, 127, 0, 0, 1}};
    EXPECT_EQ(read(RM_GetHBAAttributes, local, sizeof m_bytes, host), 0u) << "the port's name decides";
    for (const Read reading : {RM_GetHBAAttributes, RM_GetPortAttributes, RM_GetPortStatistics,
                               RM_GetDiscoveryAttributes, RM_GetServerAttributes})
        EXPECT_EQ(read(reading, local, sizeof m_bytes, CIM_HOST), 2u);

    auto* block = reinterpret_cast<RM_AttributeBlock*>(m_bytes);
    for (const auto set : {RM_SetHBAAttributes, RM_SetPortAttributes, RM_SetServerAttributes}) {
        EXPECT_EQ(set(HERE, local, block), RM_STATUS(-1));
        EXPECT_EQ(set(host, remote, block), 0u);
    }
    for (const auto reading : {RM_GetHBAAttributes2, RM_GetPortAttributes2, RM_GetPortStatistics2}) {
        EXPECT_EQ(reading(local, block, &m_size), 249u);
        EXPECT_EQ(reading(remote, block, &m_size), 2u);
    }
    EXPECT_EQ(RM_ResetPortStatistics(host, remote), 251u);
}
