// run: simhost
#include "simulation/adapters/Scsi.h"

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

namespace {

constexpr uint64_t LARGE = 0x123456789;  // blocks, more than READ CAPACITY(10) can tell

class DriverScsi : public AdapterTest {
protected:
    DriverScsi()
    {
        sim::Target target{.wwpn = {0x50, 1}, .wwnn = {0x50}, .fcId = 0x010203};
        sim::Lun disk{.number = 261, .blockSize = 4096, .blocks = LARGE, .vendor = "ACME", .product = "Large disk"};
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

TEST_F(DriverScsi, TargetsAnswerCommandsThroughAVirtualPort)
{
    const HBA_NAME virtualPort{{0x20}};
    uint64_t fcpLun;
    sim::storeLun(&fcpLun, 261);
    EXPECT_EQ(loadBe<uint64_t>(&fcpLun), 0x4105000000000000u);
    ASSERT_EQ(KDL_SendScsiInquiryByWWN(m_port->board, &virtualPort, &m_target, fcpLun, 0, 0, m_data, &m_dataLength,
                                       m_sense, &m_senseLength),
              KDL_SCSI_UNDERRUN);
    EXPECT_EQ(std::string(m_data + 8, m_data + 32), "ACME    Large disk      ");
    EXPECT_EQ(m_dataLength, 36u);
    EXPECT_EQ(m_senseLength, 0u);

    m_dataLength = 8;
    m_senseLength = sizeof m_sense;
    ASSERT_EQ(KDL_SendReadCapacityByWWN(m_port->board, &virtualPort, &m_target, 261, m_data, &m_dataLength, m_sense,
                                        &m_senseLength),
              0);
    EXPECT_EQ(loadBe<uint64_t>(m_data), 0xFFFFFFFF00001000u);

    m_dataLength = 4;  // only the length of the list
    ASSERT_EQ(
        KDL_SendReportLUNsByWWN(m_port->board, &virtualPort, &m_target, m_data, &m_dataLength, m_sense, &m_senseLength),
        3);
    EXPECT_EQ(m_dataLength, 4u);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 8u);

    // A LUN that is not there: the call succeeds and leaves sense data.
    m_senseLength = sizeof m_sense;
    EXPECT_EQ(KDL_SendReadCapacityByWWN(m_port->board, &virtualPort, &m_target, 1, m_data, &m_dataLength, m_sense,
                                        &m_senseLength),
              KDL_SCSI_UNDERRUN);
    EXPECT_EQ(m_senseLength, 18u);
    EXPECT_EQ(m_sense[2], 5);

    sim::removeTarget(m_port, m_target.wwn);
    EXPECT_EQ(KDL_SendReadCapacityByWWN(m_port->board, &virtualPort, &m_target, 261, m_data, &m_dataLength, m_sense,
                                        &m_senseLength),
              1);
}

TEST_F(DriverScsi, FcpCommandsBringStatusDataAndSense)
{
    uint8_t command[32] = {0x41, 0x05};
    command[11] = 2;
    command[12] = 0x9E;
    command[13] = 0x10;
    command[25] = 32;
    command[31] = 32;
    uint8_t response[160] = {};
    uint32_t responseLength = sizeof response;
    ASSERT_EQ(
        SendFcpCmd(m_port->board, &m_target, command, sizeof command, m_data, &m_dataLength, response, &responseLength),
        0);
    EXPECT_EQ(response[11], 0);
    EXPECT_EQ(m_dataLength, 32u);
    EXPECT_EQ(loadBe<uint64_t>(m_data), LARGE - 1);
    EXPECT_EQ(loadBe<uint32_t>(m_data + 8), 4096u);

    command[1] = 6;
    responseLength = sizeof response;
    ASSERT_EQ(
        SendFcpCmd(m_port->board, &m_target, command, sizeof command, m_data, &m_dataLength, response, &responseLength),
        0);
    EXPECT_EQ(response[11], 2);
    EXPECT_EQ(loadLe<uint32_t>(response + 16), 18u);
    EXPECT_EQ(response[32], 0x70);
}

TEST_F(DriverScsi, NameServerAnswersBelowThePreamble)
{
    // GSPN_ID, GSNN_NN and a command that nobody knows.
    const uint8_t address[] = {1, 0, 0, 0, 0xFC, 2, 0, 0, 0x01, 0x18, 0, 0, 0, 0, 0, 0, 0, 0x40, 0x01, 0x00};
    const uint8_t name[] = {1, 0, 0, 0, 0xFC, 2,    0,    0,    0x01, 0x39, 0, 0,
                            0, 0, 0, 0, 0x50, 0x2A, 0x5A, 0x50, 0,    0,    1, 0};
    const uint8_t unknown[] = {1, 0, 0, 0, 0xFC, 2, 0, 0, 0x01, 0x99, 0, 0, 0, 0, 0, 0};
    uint8_t reply[273];
    uint32_t length = sizeof reply;
    ASSERT_EQ(SendCTPassThru(m_port->board, address, sizeof address, reply, &length), 0);
    EXPECT_EQ(loadBe<uint16_t>(reply + 8), 0x8002);
    EXPECT_EQ(std::string(reply + 17, reply + 17 + reply[16]), "Storage port 1");
    EXPECT_EQ(length, 17u + 14u);
    length = sizeof reply;
    ASSERT_EQ(SendCTPassThru(m_port->board, name, sizeof name, reply, &length), 0);
    EXPECT_EQ(std::string(reply + 17, reply + 17 + reply[16]), "Storage port 1");
    length = sizeof reply;
    ASSERT_EQ(SendCTPassThru(m_port->board, unknown, sizeof unknown, reply, &length), 0);
    EXPECT_EQ(loadBe<uint16_t>(reply + 8), 0x8001);
    EXPECT_EQ(reply[13], 0x0B);
}
