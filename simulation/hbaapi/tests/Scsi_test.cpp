// run: simhost
#include "simulation/adapters/Scsi.h"

#include "common/Bytes.h"
#include "simulation/hbaapi/tests/HbaTest.h"

namespace {

// Sense data: byte offsets and values.
constexpr size_t SENSE_KEY = 2, SENSE_CODE = 12;
constexpr uint8_t ILLEGAL_REQUEST = 5, UNIT_ATTENTION = 6, LUN_NOT_SUPPORTED = 0x25;

class HbaScsi : public HbaTest {
protected:
    HBA_STATUS sendInquiry(HBA_WWN target, HBA_UINT64 lun)
    {
        return HBA_SendScsiInquiry(m_handle, target, lun, 0, 0, m_data, sizeof m_data, m_sense, sizeof m_sense);
    }
    HBA_STATUS readCapacity(HBA_WWN target, HBA_UINT64 lun)
    {
        return HBA_SendReadCapacity(m_handle, target, lun, m_data, sizeof m_data, m_sense, sizeof m_sense);
    }

    // Converts the number of a LUN to the format of FCP.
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

TEST_F(HbaScsi, CommandsReportProductCapacityAndLuns)
{
    ASSERT_EQ(sendInquiry(m_target, fcpLun(1)), HBA_STATUS_OK);
    EXPECT_EQ(m_data[0], 0);
    EXPECT_EQ(std::string(m_data + 8, m_data + 16), "SIMDISK ");
    ASSERT_EQ(readCapacity(m_target, fcpLun(1)), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 20971519u) << "address of the last block";
    EXPECT_EQ(loadBe<uint32_t>(m_data + 4), 512u) << "block size";

    // The list has two LUNs of 8 bytes each.
    ASSERT_EQ(HBA_SendReportLUNs(m_handle, m_target, m_data, sizeof m_data, m_sense, sizeof m_sense), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 16u);
    EXPECT_EQ(memcmp(m_data + 16, "\0\1\0\0\0\0\0\0", 8), 0);
}

TEST_F(HbaScsi, CheckConditionReturnsSenseData)
{
    // The target has no such LUN.
    EXPECT_EQ(readCapacity(m_target, fcpLun(7)), HBA_STATUS_SCSI_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_KEY], ILLEGAL_REQUEST);
    EXPECT_EQ(m_sense[SENSE_CODE], LUN_NOT_SUPPORTED);

    // A fault makes one call report a check condition.
    sim::injectFault(
        {.board = m_port->board, .call = "HBA_SendScsiInquiry", .result = HBA_STATUS_SCSI_CHECK_CONDITION});
    EXPECT_EQ(sendInquiry(m_target, fcpLun(0)), HBA_STATUS_SCSI_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_KEY], UNIT_ATTENTION);
    EXPECT_EQ(sendInquiry(m_target, fcpLun(0)), HBA_STATUS_OK);
}

TEST_F(HbaScsi, CommandsNeedVisibleScsiTarget)
{
    // A remote port without LUNs, an unknown name, and a port without a link.
    ASSERT_TRUE(sim::addTarget(m_port, {.wwpn = {1, 2, 3}}, {}));
    EXPECT_EQ(sendInquiry({{1, 2, 3}}, 0), HBA_STATUS_ERROR_NOT_A_TARGET);
    EXPECT_EQ(sendInquiry({{1, 2, 4}}, 0), HBA_STATUS_ERROR_ILLEGAL_WWN);
    sim::setLink(m_port, sim::LinkState::Unplugged);
    EXPECT_EQ(sendInquiry(m_target, 0), HBA_STATUS_ERROR_ILLEGAL_WWN);
}
