// CTest runs this file on a simulated host.
#include <cstring>
#include <string>

#include "MakerIds.h"
#include "RmAttributes.h"
#include "RmHost.h"
#include "RmParams.h"
#include "common/Bytes.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

static_assert(LINUX_FROM_8 == 5, "other programs use this number");

constexpr HBA_NAME LOCAL_HOST = {}, CIM_HOST = {{HOST_CIM}};
constexpr HBA_NAME REMOTE_HOST = {{HOST_OUT_OF_BAND, 0, 0x39, 0x30, 127, 0, 0, 1}};  // TCP port 12345 of 127.0.0.1
constexpr HBA_NAME PORT_OF_ANOTHER_HOST = {{0x10, 0, 2, 0xD0, 0xF0, 9, 9, 9}};

class LocalAttributes : public StartedAdapterTest {
protected:
    using Read = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

    // Reads an attribute block into m_bytes. `read` receives `capacity` as the size of this buffer. After the call,
    // m_size contains the size of the block.
    RM_STATUS readBlock(Read read, HBA_NAME port, uint32_t capacity = sizeof m_bytes, HBA_NAME host = LOCAL_HOST)
    {
        m_size = capacity;
        memset(m_bytes, 0xAA, sizeof m_bytes);
        return read(host, port, reinterpret_cast<RM_AttributeBlock*>(m_bytes), &m_size);
    }
    // These functions return an attribute of the block, or MISSING or "none" if the block does not contain it.
    static constexpr uint64_t MISSING = UINT64_MAX;
    uint64_t getNumber(uint32_t tag) const
    {
        uint16_t length = 0;
        const void* value = RM_GetAttributeValue(m_bytes, tag, &length, nullptr);
        if (!value)
            return MISSING;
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
    constexpr uint16_t TAG = 0x0201, TAG_WITHOUT_VALUE = 0x0202, MISSING_TAG = 0x0203;

    // The block has three entries. The first and the last entry have the same tag. The entry between them has no value.
    struct Entry {
        uint16_t tag, length;
        uint32_t value;
    };
    struct {
        uint32_t count = 3;
        Entry first = {.tag = TAG, .length = 4, .value = 0x01010101};
        struct {
            uint16_t tag = TAG_WITHOUT_VALUE, length = 0;
        } withoutValue;
        Entry second = {.tag = TAG, .length = 4, .value = 0x02020202};
    } const block;
    constexpr uint16_t OLD_LENGTH = 99;
    uint16_t length = OLD_LENGTH;
    uint32_t status = 99;

    // The function finds the first entry with the tag. It uses only the lower 16 bits of the tag.
    constexpr uint32_t IGNORED_BITS = 0xABCD0000;
    EXPECT_EQ(RM_GetAttributeValue(&block, IGNORED_BITS | TAG, &length, &status), &block.first.value);
    EXPECT_EQ(length, 4);
    EXPECT_EQ(status, RM_STATUS_OK);

    // The function also finds the entry without a value. It then returns the address of the end of this entry.
    EXPECT_EQ(RM_GetAttributeValue(&block, TAG_WITHOUT_VALUE, &length, nullptr), &block.withoutValue + 1);
    EXPECT_EQ(length, 0);

    // None of these blocks contains the tag. RM_GetAttributeValue() returns null, and does not change the length.
    constexpr uint32_t EMPTY_BLOCK = 0;
    const std::pair<const char*, const void*> BLOCKS_WITHOUT_TAG[] = {
        {"block with other tags", &block}, {"empty block", &EMPTY_BLOCK}, {"null pointer", nullptr}};
    length = OLD_LENGTH;
    for (const auto& [title, blockWithoutTag] : BLOCKS_WITHOUT_TAG) {
        SCOPED_TRACE(title);
        status = RM_STATUS_OK;
        EXPECT_EQ(RM_GetAttributeValue(blockWithoutTag, MISSING_TAG, &length, &status), nullptr);
        EXPECT_EQ(status, RM_STATUS_ERROR_INVALID_ARG);
    }
    EXPECT_EQ(length, OLD_LENGTH);

    EXPECT_EQ(RM_GetAttributeValue(&block, TAG, nullptr, &status), nullptr) << "the pointer to the length is required";
}

TEST_F(LocalAttributes, AreWrittenToTheBlockOfTheCaller)
{
    // Each of these functions returns a different block. For each block, the test checks one of its attributes.
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G6));
    ASSERT_EQ(readBlock(RM_GetHBAAttributes, port), RM_STATUS_OK);
    EXPECT_EQ(getText(Model), "KZ32000");
    ASSERT_EQ(readBlock(RM_GetDiscoveryAttributes, port), RM_STATUS_OK);
    EXPECT_EQ(getNumber(FamilyCode), DIREZOV_G6);
    ASSERT_EQ(readBlock(RM_GetPortStatistics, port), RM_STATUS_OK);
    EXPECT_NE(getNumber(ExCountOrig), MISSING) << "the block must contain the additional counters";
    constexpr HBA_NAME ANY_HOST = {{0, 1, 2, 3, 4, 5, 6, 7}};  // has no effect for a port of this host
    ASSERT_EQ(readBlock(RM_GetServerAttributes, port, sizeof m_bytes, ANY_HOST), RM_STATUS_OK);
    EXPECT_EQ(getText(ServerHostName), "simhost");
    ASSERT_EQ(readBlock(RM_GetPortAttributes, port), RM_STATUS_OK);
    EXPECT_EQ(getNumber(PortState), uint64_t(HBA_PORTSTATE_ONLINE));

    // A block of exactly the needed size is large enough, and a smaller block is not.
    const uint32_t neededSize = m_size;  // the last call of readBlock() has stored the size of its block
    EXPECT_EQ(readBlock(RM_GetPortAttributes, port, neededSize), RM_STATUS_OK);
    EXPECT_EQ(readBlock(RM_GetPortAttributes, port, neededSize - 1), RM_STATUS_ERROR);
    EXPECT_EQ(m_size, neededSize - 1) << "after a failure, the size must be unchanged";

    // For a block that is too small, these two functions return RM_STATUS_ERROR_BUFFER_TOO_SMALL, and not
    // RM_STATUS_ERROR.
    constexpr uint32_t TOO_SMALL = 40;
    EXPECT_EQ(readBlock(RM_GetDiscoveryAttributes, port, TOO_SMALL), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(readBlock(RM_GetPortStatistics, port, TOO_SMALL), RM_STATUS_ERROR_BUFFER_TOO_SMALL);

    // A block can be larger than 64 KB, although the functions use 16 bits for the size. The lower 16 bits of
    // LARGE_SIZE alone are 4, which would be too small.
    constexpr uint32_t LARGE_SIZE = 0x10004;
    std::vector<uint32_t> largeBlock(LARGE_SIZE / sizeof(uint32_t));
    m_size = LARGE_SIZE;
    ASSERT_EQ(RM_GetPortAttributes(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(largeBlock.data()), &m_size),
              RM_STATUS_OK);
    EXPECT_EQ(m_size, neededSize);
}

TEST_F(LocalAttributes, CanBeReadFromAnOverheatedAdapter)
{
    constexpr int HOT = 120;  // degrees Celsius
    constexpr bool OVERHEATED = true;
    constexpr uint64_t UNKNOWN_TEMPERATURE = 0xFFFFFF;
    sim::Port& port = this->port(DIREZOV_G6);
    sim::setTemperature(port, HOT, OVERHEATED);

    // The functions report that the adapter is too hot, and return its attributes nevertheless. But an overheated
    // adapter does not report its temperature.
    EXPECT_EQ(readBlock(RM_GetHBAAttributes, wwpnOf(port)), RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(getNumber(HBATemperature), UNKNOWN_TEMPERATURE);
    EXPECT_EQ(readBlock(RM_GetDiscoveryAttributes, wwpnOf(port)), RM_STATUS_ERROR_HBA_OVERHEAT);
    EXPECT_EQ(getNumber(FamilyCode), DIREZOV_G6);

    // The library starts while older adapters are too hot. So it cannot read their families. Only the first of these
    // adapters has a temperature sensor.
    const std::pair<uint16_t, RM_STATUS> OLDER_ADAPTERS[] = {{PELLIX, RM_STATUS_ERROR_HBA_OVERHEAT},
                                                             {CASKEL, RM_STATUS_OK}};
    for (const auto& [kind, status] : OLDER_ADAPTERS)
        sim::setTemperature(this->port(kind), HOT, OVERHEATED);
    initializeLocalAdapters();
    for (const auto& [kind, status] : OLDER_ADAPTERS) {
        SCOPED_TRACE(this->port(kind)->model);
        EXPECT_EQ(readBlock(RM_GetHBAAttributes, wwpnOf(this->port(kind))), status);
    }
}

TEST_F(LocalAttributes, ContainNoCountsAfterTheStatisticsAreReset)
{
    // The simulated adapters have already counted something. Only newer adapters reset their counters of link errors,
    // for example InvalidCRCs.
    for (const uint16_t kind : {PELLIX, DIREZOV_G6, ZEVUDE}) {
        SCOPED_TRACE(this->port(kind)->modelDescription);
        const HBA_NAME port = wwpnOf(this->port(kind));
        ASSERT_EQ(readBlock(RM_GetPortStatistics, port), RM_STATUS_OK);
        for (const uint16_t counter : {ExCountOrig, TxFrames, InvalidCRCs})
            EXPECT_GT(getNumber(counter), 0u) << counter;
        EXPECT_EQ(RM_ResetPortStatistics(LOCAL_HOST, port), RM_STATUS_OK);
        ASSERT_EQ(readBlock(RM_GetPortStatistics, port), RM_STATUS_OK);
        EXPECT_EQ(getNumber(ExCountOrig), 0u);
        EXPECT_EQ(getNumber(TxFrames), 0u);
        EXPECT_EQ(getNumber(InvalidCRCs) == 0, kind != PELLIX);
    }
    EXPECT_EQ(getNumber(FecWideCounter), 0u) << "only the last of these adapters has this counter";
}

TEST_F(LocalAttributes, ReportAFailedResetOfTheStatistics)
{
    // To reset the statistics, the library sends two commands. Each fault lets one of the commands fail.
    constexpr int READ_LINK_STATUS = 0x0E, READ_FEC_COUNTERS = 0x0B3F;
    constexpr sim::Fault FIRST_STEP_FAILS{.command = READ_LINK_STATUS, .times = sim::ALL_CALLS, .result = 1};
    constexpr sim::Fault SECOND_STEP_FAILS{.command = READ_FEC_COUNTERS, .times = sim::ALL_CALLS, .result = 1};
    const HBA_NAME port = wwpnOf(this->port(ZEVUDE));

    // Only the second of the two commands fails.
    sim::injectFault(SECOND_STEP_FAILS);
    const RM_STATUS statusOfSecondStep = RM_ResetPortStatistics(LOCAL_HOST, port);
    EXPECT_NE(statusOfSecondStep, RM_STATUS_OK);

    // Now both commands fail. The call then returns a different status.
    sim::injectFault(FIRST_STEP_FAILS);
    const RM_STATUS statusOfBothSteps = RM_ResetPortStatistics(LOCAL_HOST, port);
    EXPECT_NE(statusOfBothSteps, RM_STATUS_OK);
    EXPECT_NE(statusOfBothSteps, statusOfSecondStep);

    // Only the first of the two commands fails.
    sim::removeAllFaults();
    sim::injectFault(FIRST_STEP_FAILS);
    EXPECT_EQ(RM_ResetPortStatistics(LOCAL_HOST, port), statusOfBothSteps)
        << "if both steps fail, the status of the first step must be returned";
}

TEST_F(LocalAttributes, IncludeTheTypeOfTheDriverButNo10GBaseTCounters)
{
    // The simulated host has a Linux driver of version 8 or later.
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G6));
    uint32_t type = 0;
    EXPECT_EQ(RM_GetDriverType(LOCAL_HOST, port, &type), RM_STATUS_OK);
    EXPECT_EQ(type, uint32_t(LINUX_FROM_8));
    EXPECT_EQ(LRM_GetDriverType(PORT_OF_ANOTHER_HOST, &type), RM_STATUS_ERROR_WWN_FORMAT);

    // No port of this host is a 10GBASE-T port, so there are no such counters to clear.
    EXPECT_EQ(RM_Clear10GBaseTCounter(LOCAL_HOST, port), RM_STATUS_ERROR_NOT_SUPPORTED);
}

TEST_F(LocalAttributes, AreNotAvailableForAllHosts)
{
    // The attributes of a local port can be read with the address of a remote host, but not with that of a CIM host.
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G6));
    EXPECT_EQ(readBlock(RM_GetHBAAttributes, port, sizeof m_bytes, REMOTE_HOST), RM_STATUS_OK)
        << "a local port is found by its name, whatever the host is";

    constexpr std::pair<const char*, Read> READING_FUNCTIONS[] = {
        {"RM_GetHBAAttributes", RM_GetHBAAttributes},
        {"RM_GetPortAttributes", RM_GetPortAttributes},
        {"RM_GetPortStatistics", RM_GetPortStatistics},
        {"RM_GetDiscoveryAttributes", RM_GetDiscoveryAttributes},
        {"RM_GetServerAttributes", RM_GetServerAttributes}};
    for (const auto& [name, function] : READING_FUNCTIONS)
        EXPECT_EQ(readBlock(function, port, sizeof m_bytes, CIM_HOST), RM_STATUS_ERROR_NOT_SUPPORTED) << name;

    // These functions are not supported: they never set attributes. For local ports, they fail. For remote ports, they
    // do nothing, and return RM_STATUS_OK, because RmAttributes.h documents this status.
    constexpr RM_STATUS NOT_FOR_LOCAL_PORTS = RM_STATUS(-1);  // this status has no name
    auto* block = reinterpret_cast<RM_AttributeBlock*>(m_bytes);
    for (const auto set : {RM_SetHBAAttributes, RM_SetPortAttributes, RM_SetServerAttributes}) {
        EXPECT_EQ(set(LOCAL_HOST, port, block), NOT_FOR_LOCAL_PORTS);
        EXPECT_EQ(set(REMOTE_HOST, PORT_OF_ANOTHER_HOST, block), RM_STATUS_OK);
    }

    // These functions have no parameter for the host, and are not supported for any port. For a local port, they return
    // the same status as for an invalid name.
    for (const auto getWithoutHost : {RM_GetHBAAttributes2, RM_GetPortAttributes2, RM_GetPortStatistics2}) {
        EXPECT_EQ(getWithoutHost(port, block, &m_size), RM_STATUS_ERROR_INVALID_WWN);
        EXPECT_EQ(getWithoutHost(PORT_OF_ANOTHER_HOST, block, &m_size), RM_STATUS_ERROR_NOT_SUPPORTED);
    }

    // Only the host of a port can reset its statistics. Agents have no request that resets them.
    EXPECT_EQ(RM_ResetPortStatistics(REMOTE_HOST, PORT_OF_ANOTHER_HOST), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}
