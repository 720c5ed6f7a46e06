// CTest runs this file on a simulated host.
#include "common/Bytes.h"
#include "rmapi/storage/Luns.h"
#include "simulation/testing/StorageTest.h"

namespace {

// The LUNs of the target
constexpr uint32_t DISK = 0, LARGE_DISK = 1, TAPE = 2, HIGH_LUN = 261;
constexpr uint64_t LARGE_DISK_BLOCKS = 0x280000000;  // too large for a number of 32 bits
constexpr uint8_t TAPE_TYPE = 1;                     // SCSI device type

// A LunCapacity whose numbers have the byte order of the host.
struct Capacity {
    uint32_t blockLength;
    uint32_t lastBlock;
    uint64_t lastBlock64;

    bool operator==(const Capacity&) const = default;
};

void PrintTo(const Capacity& capacity, std::ostream* out)
{
    *out << "block length " << capacity.blockLength << ", last block " << capacity.lastBlock << " and "
         << capacity.lastBlock64;
}

class ScsiTest : public StorageTest {
protected:
    RM_STATUS readCapacity(uint32_t lun)
    {
        return GetScsiReadCapacity(m_name, m_target, fcpLun(lun), &m_capacity, sizeof m_capacity, m_sense,
                                   sizeof m_sense);
    }
    // Returns m_capacity, whose numbers are big-endian, in host byte order.
    Capacity capacity() const
    {
        return {.blockLength = loadBe<uint32_t>(&m_capacity.blockLength),
                .lastBlock = loadBe<uint32_t>(&m_capacity.lastBlock),
                .lastBlock64 = loadBe<uint64_t>(&m_capacity.lastBlock64)};
    }

    sim::Port& m_port = port(ZEVUDE);
    HBA_NAME m_name = wwpnOf(m_port);
    HBA_NAME m_target = addTarget(m_port, {{.number = DISK, .blockSize = 4096, .blocks = 1000, .vendor = "MAKER"},
                                           {.number = LARGE_DISK, .blockSize = 512, .blocks = LARGE_DISK_BLOCKS},
                                           {.number = TAPE, .type = TAPE_TYPE},
                                           {.number = HIGH_LUN, .blockSize = 512, .blocks = 2000}});
    uint8_t m_data[255] = {};
    uint8_t m_sense[255] = {};
    LunCapacity m_capacity{};
};

}  // namespace

TEST_F(ScsiTest, InquiryReturnsVendorAndDeviceType)
{
    constexpr size_t DEVICE_TYPE = 0, VENDOR = 8, VENDOR_SIZE = 8;  // offsets in the response, and a size
    ASSERT_EQ(GetScsiInquiry(m_name, m_target, fcpLun(DISK), m_data, SCSI_INQUIRY_SIZE, m_sense, SCSI_SENSE_SIZE),
              RM_STATUS_OK);
    EXPECT_EQ(std::string(m_data + VENDOR, m_data + VENDOR + VENDOR_SIZE), "MAKER   ");

    // This function sends the command through a virtual port. Here the port itself takes the place of a virtual port.
    ASSERT_EQ(
        GetVpScsiInquiry(m_name, m_name, m_target, fcpLun(TAPE), m_data, SCSI_INQUIRY_SIZE, m_sense, SCSI_SENSE_SIZE),
        RM_STATUS_OK);
    EXPECT_EQ(m_data[DEVICE_TYPE], TAPE_TYPE);
}

TEST_F(ScsiTest, ReadsCapacityOfSmallAndLargeDisks)
{
    // The number of the last block fits into 32 bits.
    ASSERT_EQ(readCapacity(DISK), RM_STATUS_OK);
    EXPECT_EQ(capacity(), (Capacity{.blockLength = 4096, .lastBlock = 999, .lastBlock64 = 0}));

    // The number of the last block needs 64 bits. A second command reads it into lastBlock64.
    constexpr uint32_t IN_LAST_BLOCK_64 = 0xFFFFFFFF;
    ASSERT_EQ(readCapacity(LARGE_DISK), RM_STATUS_OK);
    EXPECT_EQ(capacity(),
              (Capacity{.blockLength = 512, .lastBlock = IN_LAST_BLOCK_64, .lastBlock64 = LARGE_DISK_BLOCKS - 1}));

    // If the second command fails, lastBlock64 stays 0. Only this command is sent with SendFcpCmd().
    sim::injectFault({.call = "SendFcpCmd", .times = 1, .result = KDL_FAILED});
    ASSERT_EQ(readCapacity(LARGE_DISK), RM_STATUS_OK);
    EXPECT_EQ(capacity(), (Capacity{.blockLength = 512, .lastBlock = IN_LAST_BLOCK_64, .lastBlock64 = 0}));

    // This function sends the command through a virtual port. It must write all fields.
    constexpr int UNWRITTEN = 0xAA;
    memset(&m_capacity, UNWRITTEN, sizeof m_capacity);
    ASSERT_EQ(GetVpScsiReadCapacity(m_name, m_name, m_target, fcpLun(HIGH_LUN), &m_capacity, sizeof m_capacity, m_sense,
                                    SCSI_SENSE_SIZE),
              RM_STATUS_OK);
    EXPECT_EQ(capacity(), (Capacity{.blockLength = 512, .lastBlock = 1999, .lastBlock64 = 0}));
}

TEST_F(ScsiTest, RefusedCommandReturnsSenseData)
{
    constexpr size_t SENSE_KEY = 2;  // offset in the sense data
    constexpr uint8_t ILLEGAL_REQUEST = 5, UNIT_ATTENTION = 6;
    const auto expectIllegalRequest = [&](const char* function, RM_STATUS status) {
        EXPECT_EQ(status, RM_STATUS_ERROR_CHECK_CONDITION) << function;
        EXPECT_EQ(m_sense[SENSE_KEY], ILLEGAL_REQUEST) << function;
        memset(m_sense, 0, sizeof m_sense);
    };

    // A tape has no capacity, so it refuses the command.
    expectIllegalRequest("GetScsiReadCapacity", readCapacity(TAPE));

    // The function for virtual ports sends a refused command once more, because a target refuses the first command
    // after a reset.
    sim::resetCallCounts();
    expectIllegalRequest("GetVpScsiReadCapacity",
                         GetVpScsiReadCapacity(m_name, m_name, m_target, fcpLun(TAPE), &m_capacity, sizeof m_capacity,
                                               m_sense, sizeof m_sense));
    EXPECT_EQ(sim::callCount(m_port->board, "KDL_SendReadCapacityByWWN"), 2u);

    // The target reports more sense data than the buffer can contain.
    m_port.changeSetting("fcp-sense-length", "4000");
    expectIllegalRequest("GetExtScsiReadCapacity", GetExtScsiReadCapacity(m_name, m_target, fcpLun(TAPE), &m_capacity,
                                                                          sizeof m_capacity, m_sense, sizeof m_sense));

    // The caller's buffer is smaller than the sense data. The byte after the buffer must stay unchanged. The injected
    // fault refuses the command as after a reset, with the sense key UNIT_ATTENTION.
    constexpr uint32_t SENSE_SIZE = 20;
    constexpr uint8_t UNWRITTEN = 0xEE;
    m_sense[SENSE_SIZE] = UNWRITTEN;
    sim::injectFault({.call = "HBA_SendScsiInquiry", .times = 1, .result = HBA_STATUS_SCSI_CHECK_CONDITION});
    EXPECT_EQ(GetScsiInquiry(m_name, m_target, fcpLun(DISK), m_data, SCSI_INQUIRY_SIZE, m_sense, SENSE_SIZE),
              RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_KEY], UNIT_ATTENTION);
    EXPECT_EQ(m_sense[SENSE_SIZE], UNWRITTEN);
}

TEST_F(ScsiTest, ListsLunsThroughVirtualPort)
{
    // The target has four LUNs. Each of them has 8 bytes in the list.
    constexpr size_t LUNS = 4, LUN_SIZE = 8;
    const auto reportLuns = [&](uint32_t size) {
        // The port itself takes the place of a virtual port.
        return GetVpScsiReportLUNs(m_name, m_name, m_target, m_data, size, m_sense, SCSI_SENSE_SIZE);
    };

    // The response begins with the size of the list, a big-endian number. The last entry is the highest LUN. fcpLun()
    // returns its bytes in the order of the response.
    ASSERT_EQ(reportLuns(sizeof m_data), RM_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(m_data), LUNS * LUN_SIZE);
    EXPECT_EQ(loadLe<uint64_t>(m_data + SCSI_LUN_LIST_HEADER_SIZE + (LUNS - 1) * LUN_SIZE), fcpLun(HIGH_LUN));

    // The buffer has space for only one LUN.
    EXPECT_EQ(reportLuns(SCSI_LUN_LIST_HEADER_SIZE + LUN_SIZE), RM_STATUS_ERROR_BUFFER_TOO_SMALL);

    // The driver reports an underrun: the response is shorter than the buffer. This is not an error.
    sim::injectFault(
        {.call = "KDL_SendReportLUNsByWWN", .times = 1, .result = KDL_SCSI_UNDERRUN, .callTakesEffect = true});
    EXPECT_EQ(reportLuns(sizeof m_data), RM_STATUS_OK);
}

TEST_F(ScsiTest, ChecksBuffersAndNames)
{
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}}, UNKNOWN_TARGET = {{0x50, 1}};

    // All functions that send a SCSI command must check their arguments in the same way. The lambdas give all rows the
    // same parameters, and select LUN 0.
    using Function =
        RM_STATUS (*)(HBA_NAME port, HBA_NAME target, void* data, uint32_t size, void* sense, uint32_t senseSize);
    const struct {
        const char* name;
        Function function;
        uint32_t minSize;
        RM_STATUS statusForUnknownPort;
    } rows[] = {
        {.name = "GetScsiInquiry",
         .function = [](auto port, auto target,
                        auto... buffers) { return GetScsiInquiry(port, target, 0, buffers...); },
         .minSize = SCSI_INQUIRY_SIZE,
         .statusForUnknownPort = RM_STATUS_ERROR_WWN_FORMAT},
        {.name = "GetVpScsiInquiry",
         .function = [](auto port, auto target,
                        auto... buffers) { return GetVpScsiInquiry(port, port, target, 0, buffers...); },
         .minSize = SCSI_INQUIRY_SIZE,
         .statusForUnknownPort = RM_STATUS_ERROR_INVALID_HANDLE},
        {.name = "GetScsiReadCapacity",
         .function =
             [](auto port, auto target, void* data, auto... sizes) {
                 return GetScsiReadCapacity(port, target, 0, static_cast<LunCapacity*>(data), sizes...);
             },
         .minSize = sizeof(LunCapacity),
         .statusForUnknownPort = RM_STATUS_ERROR_WWN_FORMAT},
        {.name = "GetExtScsiReadCapacity",
         .function =
             [](auto port, auto target, void* data, auto... sizes) {
                 return GetExtScsiReadCapacity(port, target, 0, static_cast<LunCapacity*>(data), sizes...);
             },
         .minSize = sizeof(LunCapacity),
         .statusForUnknownPort = RM_STATUS_ERROR_WWN_FORMAT},
        {.name = "GetVpScsiReadCapacity",
         .function =
             [](auto port, auto target, void* data, auto... sizes) {
                 return GetVpScsiReadCapacity(port, port, target, 0, static_cast<LunCapacity*>(data), sizes...);
             },
         .minSize = sizeof(LunCapacity),
         .statusForUnknownPort = RM_STATUS_ERROR_INVALID_HANDLE},
        {.name = "GetVpScsiReportLUNs",
         .function = [](auto port, auto target,
                        auto... buffers) { return GetVpScsiReportLUNs(port, port, target, buffers...); },
         .minSize = SCSI_LUN_LIST_LENGTH_SIZE,
         .statusForUnknownPort = RM_STATUS_ERROR_INVALID_HANDLE},
    };
    alignas(8) uint8_t data[255];
    constexpr uint32_t SIZE = sizeof data;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        // Missing buffers
        EXPECT_EQ(row.function(m_name, m_target, nullptr, SIZE, m_sense, SIZE), RM_STATUS_ERROR_NULL_BUFFER);
        EXPECT_EQ(row.function(m_name, m_target, data, SIZE, nullptr, SIZE), RM_STATUS_ERROR_NULL_BUFFER);
        // Buffers that are too small by one byte
        EXPECT_EQ(row.function(m_name, m_target, data, row.minSize - 1, m_sense, SIZE),
                  RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        EXPECT_EQ(row.function(m_name, m_target, data, SIZE, m_sense, SCSI_SENSE_SIZE - 1),
                  RM_STATUS_ERROR_BUFFER_TOO_SMALL);
        // Unknown names. For an unknown target, it does not matter which failure is returned.
        EXPECT_EQ(row.function(UNKNOWN_PORT, m_target, data, SIZE, m_sense, SIZE), row.statusForUnknownPort);
        EXPECT_NE(row.function(m_name, UNKNOWN_TARGET, data, SIZE, m_sense, SIZE), RM_STATUS_OK);
    }
}
