// CTest runs this file on a simulated host: --scenario luns.scn --net javascsi=10.71.0.1
// docs/testing.md explains these options.
//
// Tests how natives handle invalid replies and failures of LUNs and remote hosts.
#include "RmParams.h"
#include "jni/luns/tests/LunTest.h"
#include "simulation/testing/CtTest.h"

using testing::ElementsAre;

namespace {

// The tested natives ignore the first 4 bytes of each reply of the agent. Replies are written as hexadecimal digits.
constexpr char UNUSED_FIRST_WORD[] = "00000000";

// Formats the reply to SCSI_REPORT_LUNS. After the first word, it contains the length of the LUN list, another unused
// word, and 8 bytes for each LUN.
std::string formatLunList(const std::string& length, const std::string& luns)
{
    constexpr char UNUSED_WORD[] = "00000000";
    return UNUSED_FIRST_WORD + length + UNUSED_WORD + luns;
}

constexpr char INQUIRY_DATA[] = "0601", CAPACITY[] = "0602";  // tags of attributes

// Formats an attribute of a LUN: a tag and the length of the value, with two bytes each, and the value. All texts
// consist of hexadecimal digits.
std::string formatAttribute(const std::string& tag, const std::string& value)
{
    constexpr size_t DIGITS_PER_BYTE = 2;
    constexpr char HIGH_BYTE_OF_LENGTH[] = "00";  // all values in this file are shorter than 256 bytes
    const auto length = uint8_t(value.size() / DIGITS_PER_BYTE);
    return tag + HIGH_BYTE_OF_LENGTH + hexText(&length, 1) + value;
}

class Luns : public LunTest {
protected:
    Luns() : LunTest("javascsi") {}

    // Lets the agent report these attributes for each LUN.
    void setReportedAttributes(const std::vector<std::string>& attributes) const
    {
        std::string payload = UNUSED_FIRST_WORD + ("0000000" + std::to_string(attributes.size()));
        for (const std::string& attribute : attributes)
            payload += attribute;
        agent->sendOrder(formatOrderToReplyWithPayload(opcodes::LUN_ATTRIBUTES, payload));
    }
};

}  // namespace

TEST_F(Luns, GlobalLimitAppliesIfPortHasTooManyParameters)
{
    // The parameters of the port do not fit into the buffer, so the native reads the global parameter max-luns. Its
    // value is 255, so LUN 255 must be the last.
    selectRemotePort();
    constexpr size_t HEADER_SIZE = 8, PARAMETER_COUNT = 300;
    const std::string tooManyParameters(HEADER_SIZE + PARAMETER_COUNT * sizeof(RM_DriverParam), 0);
    agent->sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_PARAMETERS, formatHex(tooManyParameters)));
    EXPECT_EQ(readLunList(largeTarget).size(), 256);
}

TEST_F(Luns, ChecksLengthOfLunList)
{
    selectRemotePort();

    // The agent reports a LUN list that is too long for any buffer. The native must not repeat its request with a
    // larger buffer.
    agent->sendOrder(formatOrderToReplyWithPayload(opcodes::SCSI_REPORT_LUNS, formatLunList("fffffff8", "")));
    EXPECT_EQ(readLunList(target, RM_STATUS_ERROR_BUFFER_TOO_SMALL).size(), 0);
    EXPECT_EQ(agent->receivedRequests().size(), 1u);

    // The agent reports a length of the LUN list that is greater than the length of the whole reply.
    agent->sendOrder(formatOrderToReplyWithPayload(opcodes::SCSI_REPORT_LUNS, formatLunList("00001000", "")));
    EXPECT_EQ(readLunList(target, RM_STATUS_ERROR_BAD_DATA).size(), 0);

    // The list has 12 bytes, so it ends within its second LUN. This LUN is ignored.
    const std::string lun7 = "0007000000000000", halfOfLun8 = "00080000";
    agent->sendOrder(
        formatOrderToReplyWithPayload(opcodes::SCSI_REPORT_LUNS, formatLunList("0000000c", lun7 + halfOfLun8)));
    EXPECT_THAT(collectNumbers(readLunList(target), "scsiOSLun"), ElementsAre(7));
}

TEST_F(Luns, AcceptsShortCapacityData)
{
    selectRemotePort();
    const Java lun = readLunList(target)[0];
    const std::string disk = "0000000000000000", texts = formatHex("Vendor  Product         Rev.");

    // The capacity data are: last block (32 bits), block size, last block (64 bits). Older hosts do not send the third
    // number, which is only used if the first has its highest value.
    const struct {
        const char* title;
        std::string capacity;
        int64_t lastBlock, blockSize;
    } rows[] = {
        {"without the block size", "00000063", 0, 0},
        {"without the third number", "00000063 00000200", 0x63, 0x200},
        {"half of the third number", "ffffffff 00000200 00000001", 0xFFFFFFFF, 0x200},
        {"the third number is 0", "ffffffff 00000200 0000000000000000", 0xFFFFFFFF, 0x200},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const std::string capacity = formatHex(parseHex(row.capacity));  // without blanks
        setReportedAttributes({formatAttribute(INQUIRY_DATA, disk + texts), formatAttribute(CAPACITY, capacity)});
        const Java info = readLunInfo(lun);
        EXPECT_EQ(info[LAST_BLOCK], row.lastBlock);
        EXPECT_EQ(info[BLOCK_SIZE], row.blockSize);
    }

    // Without vendor, product and revision, the inquiry data are too short, so the native must fail.
    setReportedAttributes({formatAttribute(INQUIRY_DATA, disk)});
    EXPECT_EQ(readLunAttributes(lun), RM_STATUS_ERROR);
}

TEST_F(Luns, ReadsLunItselfIfHostReturnsNoAttributes)
{
    selectRemotePort();
    const Java lun = readLunList(target)[0];
    agent->refuse(opcodes::LUN_ATTRIBUTES, RM_STATUS_ERROR);
    constexpr char NO_DEVICE_NAME[] = "Unavailable";  // only the host has the device name, and not the LUN itself

    // The first command for the capacity fails. The native repeats this command.
    constexpr int64_t LAST_BLOCK_OF_DISK = 8589934592 - 1;  // luns.scn contains the number of blocks
    agent->refuse(opcodes::SCSI_READ_CAPACITY, RM_STATUS_ERROR);
    agent->sendOrder(std::string("times ") + opcodes::SCSI_READ_CAPACITY + " 1");
    EXPECT_EQ(readLunInfo(lun),
              (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", LAST_BLOCK_OF_DISK, 512, NO_DEVICE_NAME}));

    // All commands for the capacity fail. The native returns the other values.
    constexpr int NO_CAPACITY = 0, NO_BLOCK_SIZE = 0;
    agent->refuse(opcodes::SCSI_READ_CAPACITY, RM_STATUS_ERROR);
    EXPECT_EQ(readLunInfo(lun),
              (JavaList{"SIMDISK ", "Virtual Disk    ", "1.0 ", NO_CAPACITY, NO_BLOCK_SIZE, NO_DEVICE_NAME}));

    // The command INQUIRY also fails. The native cannot describe the LUN without the data of this command.
    agent->refuse(opcodes::SCSI_INQUIRY, RM_STATUS_ERROR);
    EXPECT_EQ(readLunAttributes(lun), RM_STATUS_ERROR_LINK_UNAVAILABLE);
}

TEST_F(Luns, FailsForLocalLunWithoutInquiryData)
{
    selectLocalPort();
    const Java lun = readLunList(target)[0];
    sim::injectFault({.call = "HBA_SendScsiInquiry", .times = sim::ALL_CALLS, .result = HBA_STATUS_ERROR});
    EXPECT_EQ(readLunAttributes(lun), RM_STATUS_ERROR);
}

TEST_F(Luns, ListsLunsWithoutPrioritiesButNotWithoutPortSettings)
{
    constexpr int OFF = 0, UNKNOWN = 2;  // whether a LUN has priority (OAS)
    constexpr size_t LUNS_OF_TARGET = 6;
    selectRemotePort();

    // In each row, the agent refuses one of the requests for masks, priorities and port settings. The native can list
    // the LUNs without priorities, and without masks if the refusal has the status RM_STATUS_ERROR. After any other
    // refusal, it must return `status` and no LUNs.
    const struct {
        const char* title;
        const char* opcode;
        RM_STATUS vendorCode;
        RM_STATUS explanation = 0;
        RM_STATUS status;
        int oasState = OFF;
    } rows[] = {
        {.title = "masks, without a reason",
         .opcode = opcodes::LUN_MASKS,
         .vendorCode = RM_STATUS_ERROR,
         .status = RM_STATUS_OK},
        {.title = "masks, because there is no target",
         .opcode = opcodes::LUN_MASKS,
         .vendorCode = RM_STATUS_ERROR_TARGET_NOT_FOUND,
         .status = RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {.title = "priorities",
         .opcode = opcodes::OAS_LIST,
         .vendorCode = RM_STATUS_ERROR_FEATURE_DISABLED,
         .status = RM_STATUS_OK,
         .oasState = UNKNOWN},
        // Only for this request, the library also uses the explanation of the refusal.
        {.title = "attributes of the adapter",
         .opcode = opcodes::ADAPTER_ATTRIBUTES,
         .vendorCode = RM_STATUS_ERROR_HBA_BUSY,
         .explanation = RM_STATUS_ERROR_HBA_BUSY,
         .status = RM_STATUS_ERROR_HBA_BUSY},
        // The native does not return the code of this refusal. It expects a list of parameters in the reply, and finds
        // the reply too short.
        {.title = "parameters of the driver",
         .opcode = opcodes::DRIVER_PARAMETERS,
         .vendorCode = RM_STATUS_ERROR_HBA_BUSY,
         .status = RM_STATUS_ERROR_BAD_DATA},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        constexpr char VENDOR_SPECIFIC[] = " ff ";  // the reason of the refusal
        std::ostringstream order;
        order << "refuse " << row.opcode << VENDOR_SPECIFIC << std::hex << row.explanation << " " << row.vendorCode;
        agent->replyNormally();
        agent->sendOrder(order.str());
        const size_t lunCount = row.status == RM_STATUS_OK ? LUNS_OF_TARGET : 0;
        EXPECT_EQ(collectNumbers(readLunList(target, row.status), "oasStatus"), Numbers(lunCount, row.oasState))
            << "the list must contain the OAS state of " << lunCount << " LUNs";
    }
}
