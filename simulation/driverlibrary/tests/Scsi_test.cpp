// run: simhost
#include "simulation/adapters/Scsi.h"

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

namespace {

constexpr uint64_t BLOCKS = 0x123456789;  // more than READ CAPACITY(10) can report
constexpr uint32_t DISK_LUN = 261;

// Byte offsets in the response of SendFcpCmd().
constexpr size_t FCP_STATUS = 11, FCP_SENSE_LENGTH = 16, FCP_SENSE = 32;
constexpr uint8_t STATUS_GOOD = 0, STATUS_CHECK_CONDITION = 2;

// Replies of the name server. The offsets are those in the reply.
constexpr size_t CT_RESPONSE = 8, CT_REASON = 13, CT_NAME_LENGTH = 16, CT_NAME = 17;
constexpr uint16_t CT_REJECT = 0x8001, CT_ACCEPT = 0x8002;
constexpr uint8_t CT_COMMAND_NOT_SUPPORTED = 0x0B;

std::string symbolicNameIn(const uint8_t* reply)
{
    return {reply + CT_NAME, reply + CT_NAME + reply[CT_NAME_LENGTH]};
}

class DriverScsi : public AdapterTest {
protected:
    DriverScsi()
    {
        sim::Target target{.wwpn = {0x50, 1}, .wwnn = {0x50}, .fcId = 0x010203};
        sim::Lun disk{
            .number = DISK_LUN, .blockSize = 4096, .blocks = BLOCKS, .vendor = "ACME", .product = "Large disk"};
        EXPECT_TRUE(sim::addTarget(m_port, target, {disk}));
    }

    sim::Port& m_port = port(0xE200);
    const HBA_NAME m_target{{0x50, 1}};
    uint8_t m_data[64] = {};
    uint8_t m_sense[255] = {};
    uint32_t m_dataLength = sizeof m_data;
    uint32_t m_senseLength = sizeof m_sense;
};

}  // namespace

TEST_F(DriverScsi, SendsCommandsThroughVirtualPort)
{
    // An INQUIRY. The data are shorter than the buffer.
    const HBA_NAME virtualPort{{0x20}};
    uint64_t fcpLun;
    sim::storeLun(&fcpLun, DISK_LUN);
    EXPECT_EQ(loadBe<uint64_t>(&fcpLun), 0x4105000000000000u);
    ASSERT_EQ(KDL_SendScsiInquiryByWWN(m_port->board, &virtualPort, &m_target, fcpLun, 0, 0, m_data, &m_dataLength,
                                       m_sense, &m_senseLength),
              KDL_SCSI_UNDERRUN);
    EXPECT_EQ(std::string(m_data + 8, m_data + 32), "ACME    Large disk      ");
    EXPECT_EQ(m_dataLength, 36u);
    EXPECT_EQ(m_senseLength, 0u);

    // READ CAPACITY. The disk has more blocks than the data can hold, so their number is 0xFFFFFFFF.
    m_dataLength = 8;
    m_senseLength = sizeof m_sense;
    ASSERT_EQ(KDL_SendReadCapacityByWWN(m_port->board, &virtualPort, &m_target, DISK_LUN, m_data, &m_dataLength,
                                        m_sense, &m_senseLength),
              KDL_OK);
    EXPECT_EQ(loadBe<uint64_t>(m_data), 0xFFFFFFFF00001000u);

    // REPORT LUNS with a buffer that has only space for the length of the list.
    m_dataLength = 4;
    ASSERT_EQ(
        KDL_SendReportLUNsByWWN(m_port->board, &virtualPort, &m_target, m_data, &m_dataLength, m_sense, &m_senseLength),
        KDL_SCSI_TOO_SMALL);
    EXPECT_EQ(m_dataLength, 4u);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 8u);

    // A command to a missing LUN: the call succeeds, and returns sense data with the key "illegal request".
    m_senseLength = sizeof m_sense;
    EXPECT_EQ(KDL_SendReadCapacityByWWN(m_port->board, &virtualPort, &m_target, 1, m_data, &m_dataLength, m_sense,
                                        &m_senseLength),
              KDL_SCSI_UNDERRUN);
    EXPECT_EQ(m_senseLength, 18u);
    EXPECT_EQ(m_sense[2], 5);

    // A command to a missing target fails.
    sim::removeTarget(m_port, m_target.wwn);
    EXPECT_EQ(KDL_SendReadCapacityByWWN(m_port->board, &virtualPort, &m_target, DISK_LUN, m_data, &m_dataLength,
                                        m_sense, &m_senseLength),
              KDL_FAILED);
}

TEST_F(DriverScsi, FcpCommandReturnsStatusDataAndSense)
{
    // READ CAPACITY(16) to the LUN of the disk.
    uint8_t command[32] = {0x41, 0x05};
    command[11] = 2;     // the command reads data
    command[12] = 0x9E;  // SERVICE ACTION IN(16)
    command[13] = 0x10;  // service action READ CAPACITY(16)
    command[25] = 32;    // allocation length in the SCSI command
    command[31] = 32;    // length of the data in the FCP command
    uint8_t response[160] = {};
    uint32_t responseLength = sizeof response;
    ASSERT_EQ(
        SendFcpCmd(m_port->board, &m_target, command, sizeof command, m_data, &m_dataLength, response, &responseLength),
        KDL_OK);
    EXPECT_EQ(response[FCP_STATUS], STATUS_GOOD);
    EXPECT_EQ(m_dataLength, 32u);
    EXPECT_EQ(loadBe<uint64_t>(m_data), BLOCKS - 1);
    EXPECT_EQ(loadBe<uint32_t>(m_data + 8), 4096u);

    // The same command to a missing LUN.
    command[1] = 6;
    responseLength = sizeof response;
    ASSERT_EQ(
        SendFcpCmd(m_port->board, &m_target, command, sizeof command, m_data, &m_dataLength, response, &responseLength),
        KDL_OK);
    EXPECT_EQ(response[FCP_STATUS], STATUS_CHECK_CONDITION);
    EXPECT_EQ(loadLe<uint32_t>(response + FCP_SENSE_LENGTH), 18u);
    EXPECT_EQ(response[FCP_SENSE], 0x70);
}

TEST_F(DriverScsi, NameServerRepliesToCtRequests)
{
    // The requests GSPN_ID (name of a port by its address), GSNN_NN (name of a node by its WWNN), and an unknown one.
    const uint8_t address[] = {1, 0, 0, 0, 0xFC, 2, 0, 0, 0x01, 0x18, 0, 0, 0, 0, 0, 0, 0, 0x40, 0x01, 0x00};
    const uint8_t name[] = {1, 0, 0, 0, 0xFC, 2,    0,    0,    0x01, 0x39, 0, 0,
                            0, 0, 0, 0, 0x50, 0x2A, 0x5A, 0x50, 0,    0,    1, 0};
    const uint8_t unknown[] = {1, 0, 0, 0, 0xFC, 2, 0, 0, 0x01, 0x99, 0, 0, 0, 0, 0, 0};
    uint8_t reply[273];
    uint32_t length = sizeof reply;
    ASSERT_EQ(SendCTPassThru(m_port->board, address, sizeof address, reply, &length), KDL_OK);
    EXPECT_EQ(loadBe<uint16_t>(reply + CT_RESPONSE), CT_ACCEPT);
    EXPECT_EQ(symbolicNameIn(reply), "Storage port 1");
    EXPECT_EQ(length, CT_NAME + strlen("Storage port 1"));

    length = sizeof reply;
    ASSERT_EQ(SendCTPassThru(m_port->board, name, sizeof name, reply, &length), KDL_OK);
    EXPECT_EQ(symbolicNameIn(reply), "Storage port 1");

    length = sizeof reply;
    ASSERT_EQ(SendCTPassThru(m_port->board, unknown, sizeof unknown, reply, &length), KDL_OK);
    EXPECT_EQ(loadBe<uint16_t>(reply + CT_RESPONSE), CT_REJECT);
    EXPECT_EQ(reply[CT_REASON], CT_COMMAND_NOT_SUPPORTED);
}
