// run: simhost
#include "common/Bytes.h"
#include "platform/testing/StorageTest.h"
#include "rmapi/storage/Luns.h"

namespace {

constexpr uint64_t LARGE = 0x280000000;  // blocks, more than 32 bits can tell
constexpr uint8_t TAPE = 1;

class ScsiTest : public StorageTest {
protected:
    sim::Port& m_port = port(0xF400);
    HBA_NAME m_name = nameOf(m_port);
    HBA_NAME m_target = addTarget(m_port, {{.number = 0, .blockSize = 4096, .blocks = 1000, .vendor = "MAKER"},
                                           {.number = 1, .blockSize = 512, .blocks = LARGE},
                                           {.number = 2, .type = TAPE},
                                           {.number = 261, .blockSize = 512, .blocks = 2000}});
    uint8_t m_data[255] = {};
    uint8_t m_sense[255] = {};
    LunCapacity m_capacity{};

    RM_STATUS readCapacity(uint32_t lun)
    {
        return GetScsiReadCapacity(m_name, m_target, fcpLun(lun), &m_capacity, sizeof m_capacity, m_sense, 255);
    }
    // Block length, last block in 32 and in 64 bits.
    std::vector<uint64_t> capacity() const
    {
        return {loadBe<uint32_t>(&m_capacity.blockLength), loadBe<uint32_t>(&m_capacity.lastBlock),
                loadBe<uint64_t>(&m_capacity.lastBlock64)};
    }
};

}  // namespace

TEST_F(ScsiTest, InquiryTellsWhatALunIs)
{
    ASSERT_EQ(GetScsiInquiry(m_name, m_target, fcpLun(0), m_data, 252, m_sense, 18), 0u);
    EXPECT_EQ(memcmp(m_data + 8, "MAKER   ", 8), 0);
    ASSERT_EQ(GetVpScsiInquiry(m_name, m_name, m_target, fcpLun(2), m_data, 252, m_sense, 18), 0u);
    EXPECT_EQ(m_data[0], TAPE);
}

TEST_F(ScsiTest, CapacityOfSmallAndLargeLuns)
{
    ASSERT_EQ(readCapacity(0), 0u);
    EXPECT_EQ(capacity(), (std::vector<uint64_t>{4096, 999, 0}));
    ASSERT_EQ(readCapacity(1), 0u);
    EXPECT_EQ(capacity(), (std::vector<uint64_t>{512, 0xFFFFFFFF, LARGE - 1}));
    sim::inject({.call = "SendFcpCmd", .times = 1, .result = 1});
    ASSERT_EQ(readCapacity(1), 0u);
    EXPECT_EQ(capacity(), (std::vector<uint64_t>{512, 0xFFFFFFFF, 0}));

    memset(&m_capacity, 0xAA, sizeof m_capacity);
    ASSERT_EQ(GetVpScsiReadCapacity(m_name, m_name, m_target, fcpLun(261), &m_capacity, 16, m_sense, 18), 0u);
    EXPECT_EQ(capacity(), (std::vector<uint64_t>{512, 1999, 0}));
}

TEST_F(ScsiTest, ARefusedCommandLeavesItsSenseData)
{
    constexpr uint8_t ILLEGAL_REQUEST = 5, SENSE_KEY = 2;
    const auto expectSense = [&](RM_STATUS status) {
        EXPECT_EQ(status, 187u);
        EXPECT_EQ(m_sense[SENSE_KEY], ILLEGAL_REQUEST);
        memset(m_sense, 0, sizeof m_sense);
    };
    expectSense(readCapacity(2));
    sim::resetCallCounts();
    expectSense(GetVpScsiReadCapacity(m_name, m_name, m_target, fcpLun(2), &m_capacity, 16, m_sense, 255));
    EXPECT_EQ(sim::callCount(m_port->board, "KDL_SendReadCapacityByWWN"), 2u);

    // No more than there is room for, whatever the target claims.
    m_port.changeSetting("fcp-sense-length", "4000");
    expectSense(GetExtScsiReadCapacity(m_name, m_target, fcpLun(2), &m_capacity, 16, m_sense, 255));
    m_sense[20] = 0xEE;
    sim::inject({.call = "HBA_SendScsiInquiry", .times = 1, .result = 9});
    EXPECT_EQ(GetScsiInquiry(m_name, m_target, fcpLun(0), m_data, 252, m_sense, 20), 187u);
    EXPECT_EQ(m_sense[SENSE_KEY], 6);
    EXPECT_EQ(m_sense[20], 0xEE);
}

TEST_F(ScsiTest, LunsThatAVirtualPortSees)
{
    ASSERT_EQ(GetVpScsiReportLUNs(m_name, m_name, m_target, m_data, sizeof m_data, m_sense, 18), 0u);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 4 * 8u);
    EXPECT_EQ(loadLe<uint64_t>(m_data + 8 + 3 * 8), fcpLun(261));
    EXPECT_EQ(GetVpScsiReportLUNs(m_name, m_name, m_target, m_data, 16, m_sense, 18), 191u);
    sim::inject({.call = "KDL_SendReportLUNsByWWN", .times = 1, .result = 18, .execute = true});
    EXPECT_EQ(GetVpScsiReportLUNs(m_name, m_name, m_target, m_data, sizeof m_data, m_sense, 18), 0u);
}

TEST_F(ScsiTest, BuffersAndPortsAreChecked)
{
    using Call = RM_STATUS (*)(HBA_NAME port, HBA_NAME target, void* data, uint32_t size, void* sense, uint32_t room);
    const struct {
        Call call;
        uint32_t needed;
        RM_STATUS unknownPort;
    } CALLS[] = {
        {[](auto port, auto target, auto... buffers) { return GetScsiInquiry(port, target, 0, buffers...); }, 252, 5},
        {[](auto port, auto target, auto... buffers) { return GetVpScsiInquiry(port, port, target, 0, buffers...); },
         252, 3},
        {[](auto port, auto target, void* data, auto... sizes) {
             return GetScsiReadCapacity(port, target, 0, static_cast<LunCapacity*>(data), sizes...);
         },
         16, 5},
        {[](auto port, auto target, void* data, auto... sizes) {
             return GetExtScsiReadCapacity(port, target, 0, static_cast<LunCapacity*>(data), sizes...);
         },
         16, 5},
        {[](auto port, auto target, void* data, auto... sizes) {
             return GetVpScsiReadCapacity(port, port, target, 0, static_cast<LunCapacity*>(data), sizes...);
         },
         16, 3},
        {[](auto port, auto target, auto... buffers) { return GetVpScsiReportLUNs(port, port, target, buffers...); }, 4,
         3},
    };
    alignas(8) uint8_t data[255];
    for (const auto& row : CALLS) {
        SCOPED_TRACE(&row - CALLS);
        EXPECT_EQ(row.call(m_name, m_target, nullptr, 255, m_sense, 255), 186u);
        EXPECT_EQ(row.call(m_name, m_target, data, 255, nullptr, 255), 186u);
        EXPECT_EQ(row.call(m_name, m_target, data, row.needed - 1, m_sense, 255), 191u);
        EXPECT_EQ(row.call(m_name, m_target, data, 255, m_sense, 17), 191u);
        EXPECT_EQ(row.call({{0x10, 0, 1}}, m_target, data, 255, m_sense, 255), row.unknownPort);
        EXPECT_NE(row.call(m_name, {{0x50, 1}}, data, 255, m_sense, 255), 0u) << "unknown target";
    }
}
