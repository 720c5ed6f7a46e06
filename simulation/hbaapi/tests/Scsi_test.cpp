// run: simhost
#include "simulation/adapters/Scsi.h"

#include "common/Bytes.h"
#include "simulation/hbaapi/tests/HbaTest.h"

namespace {

class HbaScsi : public HbaTest {
protected:
    HBA_STATUS inquire(HBA_WWN target, HBA_UINT64 lun)
    {
        return HBA_SendScsiInquiry(m_handle, target, lun, 0, 0, m_data, sizeof m_data, m_sense, sizeof m_sense);
    }
    HBA_STATUS readCapacity(HBA_WWN target, HBA_UINT64 lun)
    {
        return HBA_SendReadCapacity(m_handle, target, lun, m_data, sizeof m_data, m_sense, sizeof m_sense);
    }

    static HBA_UINT64 fcpLun(uint32_t number)
    {
        HBA_UINT64 lun;
        sim::storeLun(&lun, number);
        return lun;
    }

    sim::Port& m_port = port(0xF400);
    HBA_HANDLE m_handle = openAdapter(m_port);
    HBA_WWN m_target = loadLe<HBA_WWN>(sim::targets(m_port)[1].wwpn);
    uint8_t m_data[252] = {};
    uint8_t m_sense[255] = {};
};

}  // namespace

TEST_F(HbaScsi, LunsTellWhatTheyAre)
{
    ASSERT_EQ(inquire(m_target, fcpLun(1)), HBA_STATUS_OK);
    EXPECT_EQ(m_data[0], 0);
    EXPECT_EQ(std::string(m_data + 8, m_data + 16), "SIMDISK ");
    ASSERT_EQ(readCapacity(m_target, fcpLun(1)), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 20971519u);
    EXPECT_EQ(loadBe<uint32_t>(m_data + 4), 512u);

    ASSERT_EQ(HBA_SendReportLUNs(m_handle, m_target, m_data, sizeof m_data, m_sense, sizeof m_sense), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 16u);
    EXPECT_EQ(memcmp(m_data + 16, "\0\1\0\0\0\0\0\0", 8), 0);
}

TEST_F(HbaScsi, ACheckConditionBringsSenseData)
{
    EXPECT_EQ(readCapacity(m_target, fcpLun(7)), HBA_STATUS_SCSI_CHECK_CONDITION);
    EXPECT_EQ(m_sense[2], 5);      // illegal request:
    EXPECT_EQ(m_sense[12], 0x25);  // no such LUN

    sim::injectFault(
        {.board = m_port->board, .call = "HBA_SendScsiInquiry", .result = HBA_STATUS_SCSI_CHECK_CONDITION});
    EXPECT_EQ(inquire(m_target, fcpLun(0)), HBA_STATUS_SCSI_CHECK_CONDITION);
    EXPECT_EQ(m_sense[2], 6);
    EXPECT_EQ(inquire(m_target, fcpLun(0)), HBA_STATUS_OK);
}

TEST_F(HbaScsi, OnlyTargetsThatThePortSeesAnswer)
{
    ASSERT_TRUE(sim::addTarget(m_port, {.wwpn = {1, 2, 3}}, {}));
    EXPECT_EQ(inquire({{1, 2, 3}}, 0), HBA_STATUS_ERROR_NOT_A_TARGET);
    EXPECT_EQ(inquire({{1, 2, 4}}, 0), HBA_STATUS_ERROR_ILLEGAL_WWN);
    sim::setLink(m_port, sim::LinkState::Unplugged);
    EXPECT_EQ(inquire(m_target, 0), HBA_STATUS_ERROR_ILLEGAL_WWN);
}
