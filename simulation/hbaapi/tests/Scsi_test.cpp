// CTest runs this file on a simulated host.
#include "simulation/adapters/Scsi.h"

#include "common/Bytes.h"
#include "simulation/hbaapi/tests/HbaTest.h"

namespace {

// Sense data: byte offsets and values.
constexpr size_t SENSE_KEY = 2, SENSE_CODE = 12;
constexpr uint8_t ILLEGAL_REQUEST = 5, UNIT_ATTENTION = 6, LUN_NOT_SUPPORTED = 0x25;

class HbaScsi : public HbaTest {
protected:
    // These functions store the reply of the target in m_data, or in m_sense if the command fails.
    HBA_STATUS sendInquiry(HBA_WWN target, HBA_UINT64 lun)
    {
        constexpr HBA_UINT8 STANDARD_INQUIRY = 0, NO_PAGE = 0;
        return HBA_SendScsiInquiry(m_handle, target, lun, STANDARD_INQUIRY, NO_PAGE, m_data, sizeof m_data, m_sense,
                                   sizeof m_sense);
    }
    HBA_STATUS readCapacity(HBA_WWN target, HBA_UINT64 lun)
    {
        return HBA_SendReadCapacity(m_handle, target, lun, m_data, sizeof m_data, m_sense, sizeof m_sense);
    }

    // Converts the number of a LUN to the format of FCP.
    static HBA_UINT64 fcpLun(uint32_t number)
    {
        HBA_UINT64 lun;
        sim::encodeLun(&lun, number);
        return lun;
    }

    sim::Port& m_port = port(ZEVUDE);
    HBA_HANDLE m_handle = openAdapter(m_port);
    HBA_WWN m_target = loadLe<HBA_WWN>(sim::targets(m_port)[1].wwpn);
    uint8_t m_data[252] = {};
    uint8_t m_sense[255] = {};
};

}  // namespace

TEST_F(HbaScsi, CommandsReportProductCapacityAndLuns)
{
    // INQUIRY returns the type of the device and the vendor.
    constexpr size_t TYPE = 0, VENDOR = 8, PRODUCT = 16;  // byte offsets
    constexpr uint8_t DISK = 0;
    ASSERT_EQ(sendInquiry(m_target, fcpLun(1)), HBA_STATUS_OK);
    EXPECT_EQ(m_data[TYPE], DISK);
    EXPECT_EQ(std::string(m_data + VENDOR, m_data + PRODUCT), "SIMDISK ");

    // READ CAPACITY returns the number of the last block, and the block size. The disk has 10 GB.
    constexpr uint32_t BLOCK_SIZE = 512, BLOCKS = 10ull * 1024 * 1024 * 1024 / BLOCK_SIZE;
    ASSERT_EQ(readCapacity(m_target, fcpLun(1)), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), BLOCKS - 1);
    EXPECT_EQ(loadBe<uint32_t>(m_data + 4), BLOCK_SIZE);

    // REPORT LUNS returns a header, which begins with the length of the list, and then the LUNs 0 and 1.
    constexpr size_t HEADER_SIZE = 8, LUN_SIZE = 8;
    ASSERT_EQ(HBA_SendReportLUNs(m_handle, m_target, m_data, sizeof m_data, m_sense, sizeof m_sense), HBA_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 2 * LUN_SIZE);
    EXPECT_EQ(loadLe<HBA_UINT64>(m_data + HEADER_SIZE + LUN_SIZE), fcpLun(1));
}

TEST_F(HbaScsi, CheckConditionReturnsSenseData)
{
    // With a check condition, a target says that a command has failed. The sense data contain the reason.
    constexpr uint32_t MISSING_LUN = 7;
    EXPECT_EQ(readCapacity(m_target, fcpLun(MISSING_LUN)), HBA_STATUS_SCSI_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_KEY], ILLEGAL_REQUEST);
    EXPECT_EQ(m_sense[SENSE_CODE], LUN_NOT_SUPPORTED);

    // A fault makes one call report a check condition. The sense data are those of a target after a reset.
    sim::injectFault(
        {.board = m_port->board, .call = "HBA_SendScsiInquiry", .result = HBA_STATUS_SCSI_CHECK_CONDITION});
    EXPECT_EQ(sendInquiry(m_target, fcpLun(0)), HBA_STATUS_SCSI_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_KEY], UNIT_ATTENTION);
    EXPECT_EQ(sendInquiry(m_target, fcpLun(0)), HBA_STATUS_OK);
}

TEST_F(HbaScsi, CommandsNeedVisibleScsiTarget)
{
    // A remote port without LUNs is no SCSI target.
    constexpr HBA_WWN PORT_WITHOUT_LUNS{{1, 2, 3}}, UNKNOWN_PORT{{1, 2, 4}};
    ASSERT_TRUE(sim::addTarget(m_port, {.wwpn = {1, 2, 3}}, {}));
    EXPECT_EQ(sendInquiry(PORT_WITHOUT_LUNS, fcpLun(0)), HBA_STATUS_ERROR_NOT_A_TARGET);
    EXPECT_EQ(sendInquiry(UNKNOWN_PORT, fcpLun(0)), HBA_STATUS_ERROR_ILLEGAL_WWN);

    // Without a link, the port does not see any target.
    sim::setLink(m_port, sim::LinkState::Unplugged);
    EXPECT_EQ(sendInquiry(m_target, fcpLun(0)), HBA_STATUS_ERROR_ILLEGAL_WWN);
}
