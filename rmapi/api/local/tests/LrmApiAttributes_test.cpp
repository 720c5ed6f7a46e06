// run: simhost
#include <cstring>
#include <string>

#include "MakerIds.h"
#include "RmAttributes.h"
#include "RmParams.h"
#include "common/Bytes.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

static_assert(LINUX_FROM_8 == 5, "other programs use this number");

constexpr HBA_NAME LOCAL_HOST = {}, CIM_HOST = {{0xFE}}, UNKNOWN_PORT = {{0x10, 0, 2, 0xD0, 0xF0, 9, 9, 9}};

class LocalAttributes : public StartedAdapterTest {
protected:
    using Read = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

    // Reads an attribute block of the given capacity into m_bytes.
    RM_STATUS read(Read read, HBA_NAME port, uint32_t capacity = sizeof m_bytes, HBA_NAME host = LOCAL_HOST)
    {
        m_size = capacity;
        memset(m_bytes, 0xAA, sizeof m_bytes);
        return read(host, port, reinterpret_cast<RM_AttributeBlock*>(m_bytes), &m_size);
    }
    // These functions return an attribute of the block, or UINT64_MAX or "none" if the block does not contain it.
    uint64_t getNumber(uint32_t tag) const
    {
        uint16_t length = 0;
        const void* value = RM_GetAttributeValue(m_bytes, tag, &length, nullptr);
        if (!value)
            return UINT64_MAX;
        return length == 8 ? loadLe<uint64_t>(value) : loadLe<uint32_t>(value);
    }
    std::string getText(uint32_t tag) const
    {
        uint16_t length;
        const void* value = RM_GetAttributeValue(m_bytes, tag, &length, nullptr);
        return value ? static_cast<const char*>(value) : "none";
    }

    alignas(8) uint8_t m_bytes[8192];
    uint32_t m_size = 0;
};

}  // namespace

TEST(AttributeValue, IsTakenFromTheFirstEntryWithTheTag)
{
    // Three entries follow the number of entries: tag 0x0201 with 4 bytes, tag 0x0202 without a value, and tag 0x0201
    // again.
    alignas(4) const uint8_t block[] = {3, 0, 0, 0, 1, 2, 4, 0, 1, 1, 1, 1, 2, 2, 0, 0, 1, 2, 4, 0, 2, 2, 2, 2};
    constexpr size_t FIRST_VALUE = 8, SECOND_VALUE = 16;  // offsets in the block
    constexpr uint32_t FIRST_TAG = 0x0201, SECOND_TAG = 0x0202, MISSING_TAG = 0x0203;
    constexpr uint32_t IGNORED_BITS = 0xABCD0000;  // only the lower 16 bits of a tag are used
    uint16_t length = 99;
    uint32_t status = 99;
    EXPECT_EQ(RM_GetAttributeValue(block, IGNORED_BITS | FIRST_TAG, &length, &status), block + FIRST_VALUE);
    EXPECT_EQ(length, 4);
    EXPECT_EQ(status, RM_STATUS_OK);
    EXPECT_EQ(RM_GetAttributeValue(block, SECOND_TAG, &length, nullptr), block + SECOND_VALUE);
    EXPECT_EQ(length, 0);

    // No block contains this tag. The length is then unchanged.
    constexpr uint32_t EMPTY_BLOCK = 0;
    length = 99;
    for (const void* without :
         {static_cast<const void*>(block), static_cast<const void*>(&EMPTY_BLOCK), static_cast<const void*>(nullptr)}) {
        status = 0;
        EXPECT_EQ(RM_GetAttributeValue(without, MISSING_TAG, &length, &status), nullptr);
        EXPECT_EQ(status, RM_STATUS_ERROR_INVALID_ARG);
    }
    EXPECT_EQ(length, 99);
    EXPECT_EQ(RM_GetAttributeValue(block, FIRST_TAG, nullptr, &status), nullptr);
}

TEST_F(LocalAttributes, AreWrittenToTheBlockOfTheCaller)
{
    const sim::Port& port = this->port(0xE300);
    const HBA_NAME name = wwpnOf(port);
    ASSERT_EQ(read(RM_GetHBAAttributes, name), RM_STATUS_OK);
    EXPECT_EQ(getText(Model), "KZ32000");
    ASSERT_EQ(read(RM_GetDiscoveryAttributes, name), RM_STATUS_OK);
    EXPECT_EQ(getNumber(FamilyCode), 0xE300u);
    ASSERT_EQ(read(RM_GetPortStatistics, name), RM_STATUS_OK);
    EXPECT_NE(getNumber(ExCountOrig), UINT64_MAX) << "the block must contain the additional counters";
    ASSERT_EQ(read(RM_GetServerAttributes, name, sizeof m_bytes, {{0, 1, 2, 3, 4, 5, 6, 7}}), RM_STATUS_OK);
    EXPECT_EQ(getText(ServerHostName), "simhost");
    ASSERT_EQ(read(RM_GetPortAttributes, name), RM_STATUS_OK);
    EXPECT_EQ(getNumber(PortState), uint64_t(HBA_PORTSTATE_ONLINE));

    // A block of exactly the needed size is large enough, and a smaller block is not.
    const uint32_t needed = m_size;
    EXPECT_EQ(read(RM_GetPortAttributes, name, needed), RM_STATUS_OK);
    EXPECT_EQ(read(RM_GetPortAttributes, name, needed - 1), RM_STATUS_ERROR);
    EXPECT_EQ(m_size, needed - 1);
    EXPECT_EQ(read(RM_GetDiscoveryAttributes, name, 40), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(read(RM_GetPortStatistics, name, 40), RM_STATUS_ERROR_BUFFER_TOO_SMALL);

    // A buffer can be larger than 64 KB, although the functions use 16 bits for the size.
    std::vector<uint32_t> large(0x10004 / sizeof(uint32_t));
    m_size = 0x10004;
    ASSERT_EQ(RM_GetPortAttributes(LOCAL_HOST, name, reinterpret_cast<RM_AttributeBlock*>(large.data()), &m_size),
              RM_STATUS_OK);
    EXPECT_EQ(m_size, needed);
}

TEST_F(LocalAttributes, CanBeReadFromAnOverheatedAdapter)
{
    sim::Port& port = this->port(0xE300);
    constexpr uint64_t UNKNOWN_TEMPERATURE = 0xFFFFFF;
    sim::setTemperature(port, 120, true);
    EXPECT_EQ(read(RM_GetHBAAttributes, wwpnOf(port)), RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(getNumber(HBATemperature), UNKNOWN_TEMPERATURE);
    EXPECT_EQ(read(RM_GetDiscoveryAttributes, wwpnOf(port)), RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(getNumber(FamilyCode), 0xE300u);
}

TEST_F(LocalAttributes, ContainNoCountsAfterTheStatisticsAreReset)
{
    for (const uint16_t device : {0xE300, 0xF400}) {
        const sim::Port& port = this->port(device);
        ASSERT_EQ(read(RM_GetPortStatistics, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_GT(getNumber(ExCountOrig), 0u);
        EXPECT_EQ(RM_ResetPortStatistics(LOCAL_HOST, wwpnOf(port)), RM_STATUS_OK);
        ASSERT_EQ(read(RM_GetPortStatistics, wwpnOf(port)), RM_STATUS_OK);
        EXPECT_EQ(getNumber(ExCountOrig), 0u);
    }
    EXPECT_EQ(getNumber(FecWideCounter), 0u);
}

TEST_F(LocalAttributes, ReportAFailedResetOfTheStatistics)
{
    constexpr int READ_STATUS = 0x0E, READ_FEC_REGISTERS = 0x0B3F;
    const sim::Port& port = this->port(0xF400);
    const auto reset = [&] { return RM_ResetPortStatistics(LOCAL_HOST, wwpnOf(port)); };

    // If both steps of the reset fail, the status of the first step is returned.
    sim::injectFault({.command = READ_FEC_REGISTERS, .times = 0, .result = 1});
    const RM_STATUS fecFailed = reset();
    EXPECT_NE(fecFailed, RM_STATUS_OK);
    sim::injectFault({.command = READ_STATUS, .times = 0, .result = 1});
    const RM_STATUS bothFailed = reset();
    EXPECT_NE(bothFailed, RM_STATUS_OK);
    EXPECT_NE(bothFailed, fecFailed);
    sim::removeAllFaults();
    sim::injectFault({.command = READ_STATUS, .times = 0, .result = 1});
    EXPECT_EQ(reset(), bothFailed);
}

TEST_F(LocalAttributes, IncludeTheTypeOfTheDriver)
{
    uint32_t type = 0;
    EXPECT_EQ(RM_GetDriverType(LOCAL_HOST, wwpnOf(port(0xE300)), &type), RM_STATUS_OK);
    EXPECT_EQ(type, uint32_t(LINUX_FROM_8));
    EXPECT_EQ(LRM_GetDriverType(UNKNOWN_PORT, &type), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(RM_Clear10GBaseTCounter(LOCAL_HOST, wwpnOf(port(0xE300))), RM_STATUS_ERROR_NOT_SUPPORTED)
        << "no local port is a 10GBASE-T port";
}

// These functions choose between local, remote and CIM hosts in another way than most functions.
TEST_F(LocalAttributes, AreNotAvailableForAllHosts)
{
    const HBA_NAME local = wwpnOf(port(0xE300)), remote = UNKNOWN_PORT,
                   remoteHost = {{0xFF, 0, 0x39, 0x30, 127, 0, 0, 1}};
    EXPECT_EQ(read(RM_GetHBAAttributes, local, sizeof m_bytes, remoteHost), RM_STATUS_OK)
        << "a local port is found by its name, whatever the host is";
    for (const Read reading : {RM_GetHBAAttributes, RM_GetPortAttributes, RM_GetPortStatistics,
                               RM_GetDiscoveryAttributes, RM_GetServerAttributes})
        EXPECT_EQ(read(reading, local, sizeof m_bytes, CIM_HOST), RM_STATUS_ERROR_NOT_SUPPORTED);

    // Attributes cannot be set. For remote ports, the functions nevertheless return RM_STATUS_OK.
    auto* block = reinterpret_cast<RM_AttributeBlock*>(m_bytes);
    for (const auto set : {RM_SetHBAAttributes, RM_SetPortAttributes, RM_SetServerAttributes}) {
        EXPECT_EQ(set(LOCAL_HOST, local, block), RM_STATUS(-1));
        EXPECT_EQ(set(remoteHost, remote, block), RM_STATUS_OK);
    }
    for (const auto reading : {RM_GetHBAAttributes2, RM_GetPortAttributes2, RM_GetPortStatistics2}) {
        EXPECT_EQ(reading(local, block, &m_size), RM_STATUS_ERROR_INVALID_WWN);
        EXPECT_EQ(reading(remote, block, &m_size), RM_STATUS_ERROR_NOT_SUPPORTED);
    }
    EXPECT_EQ(RM_ResetPortStatistics(remoteHost, remote), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}
