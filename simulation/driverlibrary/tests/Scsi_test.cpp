// CTest runs this file on a simulated host.
#include "simulation/adapters/Scsi.h"

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testing/AdapterTest.h"

namespace {

constexpr uint64_t BLOCKS = 0x123456789;  // more than READ CAPACITY(10) can report
constexpr uint32_t BLOCK_SIZE = 4096;
constexpr uint32_t DISK_LUN = 261, MISSING_LUN = 1;

constexpr uint32_t SENSE_SIZE = 18;  // size of the sense data, with which a target reports the reason for a failure

class DriverScsi : public AdapterTest {
protected:
    // Adds a target with one disk to the port.
    DriverScsi()
    {
        sim::Target target{.wwpn = {0x50, 1}, .wwnn = {0x50}, .fcId = 0x010203};
        sim::Lun disk{
            .number = DISK_LUN, .blockSize = BLOCK_SIZE, .blocks = BLOCKS, .vendor = "ACME", .product = "Large disk"};
        EXPECT_TRUE(sim::addTarget(m_port, target, {disk}));
    }

    // These functions send commands through a virtual port. They store the data and the sense data in the members, and
    // return the result of the call.
    int sendInquiry(uint64_t fcpLun)
    {
        constexpr uint8_t STANDARD_INQUIRY = 0, NO_PAGE = 0;
        prepareBuffers(sizeof m_data);
        return KDL_SendScsiInquiryByWWN(m_port->board, &m_virtualPort, &m_target, fcpLun, STANDARD_INQUIRY, NO_PAGE,
                                        m_data, &m_dataLength, m_sense, &m_senseLength);
    }
    int readCapacity(uint32_t lun)
    {
        constexpr uint32_t CAPACITY_SIZE = 8;
        prepareBuffers(CAPACITY_SIZE);
        return KDL_SendReadCapacityByWWN(m_port->board, &m_virtualPort, &m_target, lun, m_data, &m_dataLength, m_sense,
                                         &m_senseLength);
    }
    int reportLuns(uint32_t bufferSize)
    {
        prepareBuffers(bufferSize);
        return KDL_SendReportLUNsByWWN(m_port->board, &m_virtualPort, &m_target, m_data, &m_dataLength, m_sense,
                                       &m_senseLength);
    }

    void prepareBuffers(uint32_t dataSize)
    {
        m_dataLength = dataSize;
        m_senseLength = sizeof m_sense;
    }

    sim::Port& m_port = port(DIREZOV_G5);
    const HBA_NAME m_target{{0x50, 1}}, m_virtualPort{{0x20}};
    uint8_t m_data[64] = {};
    uint8_t m_sense[255] = {};
    uint32_t m_dataLength = sizeof m_data;
    uint32_t m_senseLength = sizeof m_sense;
};

}  // namespace

TEST_F(DriverScsi, SendsCommandsThroughVirtualPort)
{
    // The functions below send their commands through a virtual port, to a target with one disk. In FCP, the number of
    // a LUN above 255 has the prefix 0x4000.
    uint64_t fcpLun;
    sim::encodeLun(&fcpLun, DISK_LUN);
    EXPECT_EQ(loadBe<uint64_t>(&fcpLun), uint64_t{0x4000 | DISK_LUN} << 48);

    // INQUIRY returns the vendor and the product, filled with blanks. These data are shorter than the buffer, which
    // also counts as success.
    constexpr size_t VENDOR = 8, REVISION = 32;  // byte offsets in the data; the product is between them
    constexpr uint32_t INQUIRY_SIZE = 36;
    ASSERT_EQ(sendInquiry(fcpLun), KDL_SCSI_UNDERRUN);
    EXPECT_EQ(std::string(m_data + VENDOR, m_data + REVISION), "ACME    Large disk      ");
    EXPECT_EQ(m_dataLength, INQUIRY_SIZE);
    EXPECT_EQ(m_senseLength, 0u);

    // READ CAPACITY returns the number of the last block and the block size, with 32 bits each. The disk has more
    // blocks than 32 bits can count, so the first number is 0xFFFFFFFF.
    ASSERT_EQ(readCapacity(DISK_LUN), KDL_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 0xFFFFFFFFu);
    EXPECT_EQ(loadBe<uint32_t>(m_data + 4), BLOCK_SIZE);

    // The buffer for REPORT LUNS has only space for the length of the list. The list has one entry of 8 bytes.
    constexpr uint32_t LIST_LENGTH_SIZE = 4;
    ASSERT_EQ(reportLuns(LIST_LENGTH_SIZE), KDL_SCSI_TOO_SMALL);
    EXPECT_EQ(m_dataLength, LIST_LENGTH_SIZE);
    EXPECT_EQ(loadBe<uint32_t>(m_data), 8u);

    // A command to a missing LUN: the call succeeds, but returns sense data instead of the capacity.
    constexpr size_t SENSE_KEY = 2;
    constexpr uint8_t ILLEGAL_REQUEST = 5;
    EXPECT_EQ(readCapacity(MISSING_LUN), KDL_SCSI_UNDERRUN);
    EXPECT_EQ(m_senseLength, SENSE_SIZE);
    EXPECT_EQ(m_sense[SENSE_KEY], ILLEGAL_REQUEST);

    sim::removeTarget(m_port, m_target.wwn);
    EXPECT_EQ(readCapacity(DISK_LUN), KDL_FAILED);
}

TEST_F(DriverScsi, FcpCommandReturnsStatusDataAndSense)
{
    // The FCP command contains a SCSI command: READ CAPACITY(16), which reports numbers of 64 bits.
    constexpr size_t LUN = 0, DIRECTION = 11, SCSI_COMMAND = 12;  // byte offsets
    // Both commands contain the size of the expected data, in four bytes each. It is less than 256, so only the last
    // byte is not 0.
    constexpr size_t LAST_BYTE_OF_SCSI_LENGTH = SCSI_COMMAND + 13, LAST_BYTE_OF_FCP_LENGTH = 31;
    constexpr uint8_t READS_DATA = 2, CAPACITY_SIZE = 32;
    constexpr uint8_t SERVICE_ACTION_IN = 0x9E, READ_CAPACITY_16 = 0x10;
    uint8_t command[32] = {};
    sim::encodeLun(command + LUN, DISK_LUN);
    command[DIRECTION] = READS_DATA;
    command[SCSI_COMMAND] = SERVICE_ACTION_IN;
    command[SCSI_COMMAND + 1] = READ_CAPACITY_16;
    command[LAST_BYTE_OF_SCSI_LENGTH] = CAPACITY_SIZE;
    command[LAST_BYTE_OF_FCP_LENGTH] = CAPACITY_SIZE;

    constexpr size_t STATUS = 11, SENSE_LENGTH = 16, SENSE = 32;  // byte offsets in the response
    constexpr uint8_t GOOD = 0, CHECK_CONDITION = 2;              // statuses
    uint8_t response[160] = {};
    const auto sendCommand = [&] {
        uint32_t responseLength = sizeof response;
        return SendFcpCmd(m_port->board, &m_target, command, sizeof command, m_data, &m_dataLength, response,
                          &responseLength);
    };
    ASSERT_EQ(sendCommand(), KDL_OK);
    EXPECT_EQ(response[STATUS], GOOD);
    EXPECT_EQ(m_dataLength, CAPACITY_SIZE);
    EXPECT_EQ(loadBe<uint64_t>(m_data), BLOCKS - 1) << "the number of the last block";
    EXPECT_EQ(loadBe<uint32_t>(m_data + 8), BLOCK_SIZE);

    // The same command to a missing LUN: the call succeeds, and the response contains sense data.
    constexpr uint8_t FIXED_FORMAT = 0x70;  // the first byte of the sense data
    sim::encodeLun(command + LUN, DISK_LUN + 1);
    ASSERT_EQ(sendCommand(), KDL_OK);
    EXPECT_EQ(response[STATUS], CHECK_CONDITION);
    EXPECT_EQ(loadLe<uint32_t>(response + SENSE_LENGTH), SENSE_SIZE);
    EXPECT_EQ(response[SENSE], FIXED_FORMAT);
}

TEST_F(DriverScsi, NameServerRepliesToCtRequests)
{
    enum Command : uint16_t {
        READ_PORT_NAME = 0x0118,  // returns the symbolic name of the port that has the given address
        READ_NODE_NAME = 0x0139,  // returns the symbolic name of the node that has the given WWNN
        UNKNOWN_COMMAND = 0x0199,
    };

    // A request consists of a preamble of 16 bytes, which contains the service and the command, and of the parameter.
    const auto makeRequest = [](Command command, std::initializer_list<uint8_t> parameter) {
        constexpr uint16_t NAME_SERVER = 0xFC02;
        std::vector<uint8_t> request(16);
        request[0] = 1;  // revision
        storeBe<uint16_t>(&request[4], NAME_SERVER);
        storeBe<uint16_t>(&request[8], command);
        request.insert(request.end(), parameter);
        return request;
    };

    // In the reply, the preamble contains the result, and a name follows it.
    constexpr size_t RESULT = 8, REASON = 13, NAME_LENGTH = 16, NAME = 17;  // byte offsets
    constexpr uint16_t REJECT = 0x8001, ACCEPT = 0x8002;
    constexpr uint8_t COMMAND_NOT_SUPPORTED = 0x0B;
    uint8_t reply[273];
    uint32_t replyLength = 0;
    const auto sendRequest = [&](const std::vector<uint8_t>& request) {
        replyLength = sizeof reply;
        return SendCTPassThru(m_port->board, request.data(), uint32_t(request.size()), reply, &replyLength);
    };
    const auto nameInReply = [&] { return std::string(reply + NAME, reply + NAME + reply[NAME_LENGTH]); };

    // Both requests return the name of the second target of the scenario. The first request contains the address of
    // this target, and the second one its WWNN.
    const std::string nameOfTarget = "Storage port 1";
    ASSERT_EQ(sendRequest(makeRequest(READ_PORT_NAME, {0, 0x40, 0x01, 0x00})), KDL_OK);
    EXPECT_EQ(loadBe<uint16_t>(reply + RESULT), ACCEPT);
    EXPECT_EQ(nameInReply(), nameOfTarget);
    EXPECT_EQ(replyLength, NAME + nameOfTarget.size());
    ASSERT_EQ(sendRequest(makeRequest(READ_NODE_NAME, {0x50, 0x2A, 0x5A, 0x50, 0, 0, 1, 0})), KDL_OK);
    EXPECT_EQ(nameInReply(), nameOfTarget);

    ASSERT_EQ(sendRequest(makeRequest(UNKNOWN_COMMAND, {})), KDL_OK);
    EXPECT_EQ(loadBe<uint16_t>(reply + RESULT), REJECT);
    EXPECT_EQ(reply[REASON], COMMAND_NOT_SUPPORTED);
}
