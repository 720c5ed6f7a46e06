// CTest runs this file on a simulated host: --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmScsi.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}};
constexpr HBA_NAME VIRTUAL_PORT_TARGET = {{0x50, 0x2A, 0x5A, 0x50, 0, 1, 0, 1}};

// The sizes of the buffers for the replies to INQUIRY, READ CAPACITY and REPORT LUNS
constexpr uint32_t INQUIRY_SIZE = 252, CAPACITY_SIZE = 16, LUN_LIST_SIZE = 64;

constexpr uint32_t FIRST_LUN = 0;            // each target has this LUN
constexpr uint32_t LUN_ABOVE_255 = 300;      // a disk of the first target; commands encode LUNs above 255 differently
constexpr uint32_t VIRTUAL_PORT_DISK = 301;  // a LUN that only the virtual port can reach

// Sends SCSI commands through a port, and through a virtual port of this port. The two ports reach different targets.
class Scsi : public EitherHostTest {
protected:
    // Chooses the port with the board number 0, and gives it a virtual port with the name VIRTUAL_PORT.
    void choosePortWithVirtualPort(std::vector<std::string> changes = {})
    {
        changes.push_back("add-virtual-port 0 2f:00:00:00:00:00:00:01");
        choosePort(DIREZOV_G5, changes);
    }

    // These functions send a command, store its reply and its sense data, and return the status.
    RM_STATUS inquire(uint32_t lun) { return inquire(m_target, lun); }
    RM_STATUS inquire(HBA_NAME target, uint32_t lun)
    {
        return RM_ScsiInquiry(host, name, target, fcpLun(lun), createBuffer(INQUIRY_SIZE), INQUIRY_SIZE, m_sense,
                              sizeof m_sense);
    }
    RM_STATUS readCapacity(uint32_t lun)
    {
        return RM_ScsiReadCapacity(host, name, m_target, fcpLun(lun), createBuffer(CAPACITY_SIZE), CAPACITY_SIZE,
                                   m_sense, sizeof m_sense);
    }
    RM_STATUS reportLuns(uint32_t size)
    {
        return RM_ScsiReportLUNs(host, name, m_target, createBuffer(size), size, m_sense, sizeof m_sense);
    }
    RM_STATUS inquireThroughVirtualPort(uint32_t lun, HBA_NAME target = VIRTUAL_PORT_TARGET)
    {
        return RM_VpScsiInquiry(host, name, VIRTUAL_PORT, target, fcpLun(lun), createBuffer(INQUIRY_SIZE), INQUIRY_SIZE,
                                m_sense, sizeof m_sense);
    }
    RM_STATUS readCapacityThroughVirtualPort(uint32_t lun)
    {
        return RM_VpScsiReadCapacity(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(lun),
                                     createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense, sizeof m_sense);
    }
    RM_STATUS reportLunsThroughVirtualPort(uint32_t size)
    {
        return RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, createBuffer(size), size, m_sense,
                                   sizeof m_sense);
    }

    // Creates a buffer of exactly this size, so that the address sanitizer finds each write beyond its end.
    static constexpr char UNCHANGED_BYTE = '-';
    char* createBuffer(size_t size)
    {
        m_data = std::vector<char>(size, UNCHANGED_BYTE);
        return m_data.data();
    }
    // Replaces the data that the LUNs of this host return.
    void setLocalReply(const std::string& data)
    {
        std::string escaped;
        for (const char byte : data)
            escaped += "\\x" + hexText(&byte, 1);
        port(DIREZOV_G5).changeSetting("scsi-data", escaped);
    }
    // Lets the LUNs of this host return their usual data again. With this text, the simulated adapter replies as if
    // setLocalReply() had never been called.
    void restoreLocalReplies() { setLocalReply("usual data"); }
    // These functions return a part of the data that the last command has received. The second one returns the data as
    // hexadecimal digits.
    std::string received(size_t offset, size_t size) const { return {m_data.data() + offset, size}; }
    std::string receivedHex(size_t size) const { return formatHex(received(0, size)); }

    const HBA_NAME m_target = targetWwpn(port(DIREZOV_G5), 0);
    std::vector<char> m_data;
    uint8_t m_sense[18] = {};
};
ON_EITHER_HOST(Scsi);

}  // namespace

TEST_P(Scsi, ReachesLunAbove255)
{
    // LUN_ABOVE_255 is the LUN 300 of the first target.
    choosePort(DIREZOV_G5);

    // INQUIRY returns the type of the device and its names. The rest of the buffer is filled with zeros.
    ASSERT_EQ(inquire(LUN_ABOVE_255), RM_STATUS_OK);
    const std::string header = parseHex("00000602 1f000000"), names = "SIMDISK Far Disk        1.0 ";
    EXPECT_EQ(received(0, INQUIRY_SIZE), header + names + std::string(INQUIRY_SIZE - header.size() - names.size(), 0));

    // The disk has 1000 blocks of 512 bytes. READ CAPACITY returns the number of the last block.
    ASSERT_EQ(readCapacity(LUN_ABOVE_255), RM_STATUS_OK);
    const std::string lastBlock = "000003e7", blockSize = "00000200";
    EXPECT_EQ(receivedHex(CAPACITY_SIZE), lastBlock + blockSize + "0000000000000000");

    // REPORT LUNS returns the size of the list, and the LUNs 0, 1 and 300. A LUN above 255 begins with 4 (300 is
    // 0x12c). The byte after the list is unchanged.
    const std::string listSize = "00000018", reserved = "00000000";
    const std::string lun0 = "0000000000000000", lun1 = "0001000000000000", lun300 = "412c000000000000";
    const std::string list = parseHex(listSize + reserved + lun0 + lun1 + lun300);
    ASSERT_EQ(reportLuns(uint32_t(list.size() + 1)), RM_STATUS_OK);
    EXPECT_EQ(received(0, list.size() + 1), list + "-");

    // The buffer has only four bytes. It receives the size of the whole list.
    ASSERT_EQ(reportLuns(4), RM_STATUS_OK);
    EXPECT_EQ(receivedHex(4), listSize);
}

TEST_P(Scsi, ReachesTargetsOfVirtualPort)
{
    // VIRTUAL_PORT_DISK is the LUN 301 of a target that only the virtual port can reach.
    choosePortWithVirtualPort();
    ASSERT_EQ(inquireThroughVirtualPort(VIRTUAL_PORT_DISK), RM_STATUS_OK);
    EXPECT_EQ(received(8, 24), "SIMDISK Virtual Port Own");

    // The disk has 2000 blocks of 512 bytes.
    ASSERT_EQ(readCapacityThroughVirtualPort(VIRTUAL_PORT_DISK), RM_STATUS_OK);
    const std::string lastBlock = "000007cf", blockSize = "00000200";
    EXPECT_EQ(receivedHex(CAPACITY_SIZE), lastBlock + blockSize + "0000000000000000");

    // The target has the LUNs 0 and 301 (0x12d). A LUN above 255 begins with 4. For a virtual port, the buffer must be
    // large enough for the whole list.
    constexpr uint32_t LIST_SIZE = 24;
    const std::string listSize = "00000010", reserved = "00000000";
    const std::string lun0 = "0000000000000000", lun301 = "412d000000000000";
    const std::string list = listSize + reserved + lun0 + lun301;
    ASSERT_EQ(reportLunsThroughVirtualPort(LIST_SIZE), RM_STATUS_OK);
    EXPECT_EQ(receivedHex(LIST_SIZE), list);
    EXPECT_EQ(reportLunsThroughVirtualPort(LIST_SIZE - 1), RM_STATUS_ERROR_BUFFER_TOO_SMALL);

    // The virtual port and the physical port cannot reach the targets of each other.
    EXPECT_EQ(inquireThroughVirtualPort(FIRST_LUN, m_target), RM_STATUS_ERROR);
    EXPECT_NE(inquire(VIRTUAL_PORT_TARGET, FIRST_LUN), RM_STATUS_OK);
}

TEST_P(Scsi, ReturnsSenseDataWithCheckCondition)
{
    // With a check condition, a device returns no data, but sense data. They say what has happened.
    const std::string UNIT_ATTENTION = "06", ILLEGAL_REQUEST = "05";                      // sense keys
    const std::string RESET_OCCURRED = "29", UNKNOWN_COMMAND = "20", UNKNOWN_LUN = "25";  // additional sense codes
    const auto readSense = [&] { return hexText(m_sense, sizeof m_sense); };
    const auto formatSense = [](const std::string& key, const std::string& code) {
        return "7000" + key + "000000000a00000000" + code + "0000000000";
    };

    // The first INQUIRY and the first REPORT LUNS fail, because the target was reset. The result 9 is
    // HBA_STATUS_SCSI_CHECK_CONDITION.
    choosePortWithVirtualPort({"fail HBA_SendScsiInquiry result=9", "fail HBA_SendReportLUNs result=9"});
    EXPECT_EQ(inquire(FIRST_LUN), RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(UNIT_ATTENTION, RESET_OCCURRED));
    EXPECT_EQ(reportLuns(LUN_LIST_SIZE), RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(UNIT_ATTENTION, RESET_OCCURRED));
    EXPECT_EQ(received(0, 4), "----") << "the buffer must be unchanged";

    // A tape does not support READ CAPACITY.
    constexpr uint32_t TAPE = 1;
    EXPECT_EQ(readCapacity(TAPE), RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(ILLEGAL_REQUEST, UNKNOWN_COMMAND));

    constexpr uint32_t MISSING_LUN = 7;
    EXPECT_EQ(readCapacityThroughVirtualPort(MISSING_LUN), RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(ILLEGAL_REQUEST, UNKNOWN_LUN));
}

TEST_P(Scsi, ReturnsSenseDataThroughVirtualPort)
{
    constexpr size_t SENSE_CODE = 12;  // the offset of the additional sense code
    constexpr uint8_t RESET_OCCURRED = 0x29;
    choosePortWithVirtualPort({"set 0 unit-attention 1"});  // all targets report that they were reset
    EXPECT_EQ(inquireThroughVirtualPort(FIRST_LUN), RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_CODE], RESET_OCCURRED);
    m_sense[SENSE_CODE] = 0;
    EXPECT_EQ(reportLunsThroughVirtualPort(LUN_LIST_SIZE), RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_CODE], RESET_OCCURRED);
}

TEST_P(Scsi, RefusesIncompleteReplies)
{
    // Send each command many times, each time with a reply that is longer by one byte. The library must refuse a reply
    // that lacks some of its LUNs or numbers.
    choosePortWithVirtualPort();

    // Returns a function that sends a command with a buffer of the given capacity. For example,
    // bindCommand(RM_ScsiReportLUNs, m_target)(40) requests the LUNs of `m_target` with a buffer of 40 bytes.
    const auto bindCommand = [&](auto command, auto... targetAndLun) {
        return [=, this](size_t capacity) {
            return command(host, name, targetAndLun..., createBuffer(capacity), capacity, m_sense, sizeof m_sense);
        };
    };

    // The library fills the rest of the buffer with zeros, but does not change it after a list of LUNs. For a local
    // virtual port, the driver library may change the bytes after this list, so the test does not check them.
    constexpr char ZERO = 0;
    constexpr std::nullopt_t UNCHECKED = std::nullopt;
    const std::optional<char> byteAfterVirtualPortLuns = isLocal() ? UNCHECKED : std::optional(UNCHANGED_BYTE);
    const struct {
        const char* title;
        const char* opcode;                  // of the request to a remote host
        size_t length;                       // of the complete reply
        size_t minLength;                    // shorter replies are refused
        size_t capacity;                     // of the buffer
        std::optional<char> byteAfterReply;  // each byte of the buffer after the reply
        std::function<RM_STATUS(size_t capacity)> send;
    } ROWS[] = {
        {.title = "INQUIRY",
         .opcode = opcodes::SCSI_INQUIRY,
         .length = 36,
         .minLength = 1,
         .capacity = 252,
         .byteAfterReply = ZERO,
         .send = bindCommand(RM_ScsiInquiry, m_target, fcpLun(1))},
        {.title = "INQUIRY of virtual port",
         .opcode = opcodes::VIRTUAL_SCSI_INQUIRY,
         .length = 36,
         .minLength = 1,
         .capacity = 300,
         .byteAfterReply = ZERO,
         .send = bindCommand(RM_VpScsiInquiry, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(VIRTUAL_PORT_DISK))},
        {.title = "READ CAPACITY",
         .opcode = opcodes::SCSI_READ_CAPACITY,
         .length = 8,
         .minLength = 8,
         .capacity = 16,
         .byteAfterReply = ZERO,
         .send = bindCommand(RM_ScsiReadCapacity, m_target, fcpLun(LUN_ABOVE_255))},
        {.title = "READ CAPACITY of virtual port",
         .opcode = opcodes::VIRTUAL_SCSI_READ_CAPACITY,
         .length = 8,
         .minLength = 8,
         .capacity = 16,
         .byteAfterReply = ZERO,
         .send = bindCommand(RM_VpScsiReadCapacity, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(VIRTUAL_PORT_DISK))},
        {.title = "REPORT LUNS",
         .opcode = opcodes::SCSI_REPORT_LUNS,
         .length = 32,
         .minLength = 32,
         .capacity = 40,
         .byteAfterReply = UNCHANGED_BYTE,
         .send = bindCommand(RM_ScsiReportLUNs, m_target)},
        {.title = "REPORT LUNS of virtual port",
         .opcode = opcodes::VIRTUAL_SCSI_REPORT_LUNS,
         .length = 24,
         .minLength = 24,
         .capacity = 40,
         .byteAfterReply = byteAfterVirtualPortLuns,
         .send = bindCommand(RM_VpScsiReportLUNs, VIRTUAL_PORT, VIRTUAL_PORT_TARGET)},
    };
    const auto setReply = [&](const char* opcode, const std::string& reply) {
        const std::string unusedWord = "00000000";  // each reply of an agent begins with such a word
        if (isLocal())
            setLocalReply(reply);
        else
            agent->sendOrder(formatOrderToReplyWithPayload(opcode, unusedWord + formatHex(reply)));
    };
    for (const auto& row : ROWS) {
        ASSERT_EQ(row.send(row.capacity), RM_STATUS_OK) << row.title;
        const std::string completeReply = received(0, row.length);
        for (size_t length = 0; length <= row.length; ++length) {
            SCOPED_TRACE(std::string(row.title) + " with " + std::to_string(length) + " bytes");
            const std::string cutReply = completeReply.substr(0, length);
            setReply(row.opcode, cutReply);
            const bool isAccepted = length >= row.minLength;
            ASSERT_EQ(row.send(row.capacity), isAccepted ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA);
            if (!isAccepted)
                continue;
            std::string expectedBuffer = cutReply;
            if (row.byteAfterReply)
                expectedBuffer.resize(row.capacity, *row.byteAfterReply);
            EXPECT_EQ(receivedHex(expectedBuffer.size()), formatHex(expectedBuffer));
        }
        restoreLocalReplies();
    }
}

TEST_P(Scsi, AcceptsCompleteLocalRepliesWithUnusualBytes)
{
    // To find out whether a reply has arrived, the library first writes 0xFF or 0 into the buffer, and then checks
    // whether this byte has changed. It must also accept replies that contain the same byte.
    if (!isLocal())
        return;
    choosePort(DIREZOV_G5);

    // The last LUN of the list ends with the byte 0xFF.
    const std::string listSize = "00000010", reserved = "00000000", lun1 = "0001000000000000",
                      unusualLun = "f2010203040506ff";
    const std::string list = listSize + reserved + lun1 + unusualLun;
    setLocalReply(parseHex(list));
    constexpr uint32_t LIST_SIZE = 24;
    ASSERT_EQ(reportLuns(LIST_SIZE), RM_STATUS_OK);
    EXPECT_EQ(receivedHex(LIST_SIZE), list);

    // The reply to INQUIRY contains only zeros.
    constexpr size_t USUAL_LENGTH = 36;
    setLocalReply(std::string(USUAL_LENGTH, 0));
    ASSERT_EQ(inquire(FIRST_LUN), RM_STATUS_OK);
    EXPECT_EQ(received(0, INQUIRY_SIZE), std::string(INQUIRY_SIZE, 0));

    // The reply to READ CAPACITY is too long. The bytes after both numbers are replaced by zeros.
    const std::string lastBlock = "0000ffff", blockSize = "00000200", surplus = "ffffffff";
    setLocalReply(parseHex(lastBlock + blockSize + surplus));
    ASSERT_EQ(readCapacity(FIRST_LUN), RM_STATUS_OK);
    EXPECT_EQ(receivedHex(CAPACITY_SIZE), lastBlock + blockSize + "0000000000000000");
}

TEST_P(Scsi, ChecksBuffersBeforeItSendsCommand)
{
    constexpr uint32_t NEGATIVE_SIZE = -1;
    constexpr uint64_t LUN_0 = 0;
    // The test runs twice: for a port of this host, and for a port of a remote host.
    choosePortWithVirtualPort();
    RizGetBoardNumber(&name);  // after a virtual port was added, this asks the driver once for the board numbers
    sim::resetCallCounts();

    // A buffer for data or for sense data is too small.
    EXPECT_EQ(RM_ScsiInquiry(host, name, m_target, LUN_0, createBuffer(INQUIRY_SIZE - 1), INQUIRY_SIZE - 1, m_sense,
                             sizeof m_sense),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_ScsiReadCapacity(host, name, m_target, LUN_0, createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense,
                                  sizeof m_sense - 1),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(4), NEGATIVE_SIZE, m_sense, sizeof m_sense),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, createBuffer(4), NEGATIVE_SIZE,
                                  m_sense, sizeof m_sense),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);

    // A buffer is missing, or the host does not support the command.
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(4), 4, nullptr, sizeof m_sense),
              RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetFcpTargetMapping(host, name, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VpScsiReadCapacity(CIM_HOST, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, LUN_0,
                                    createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense, sizeof m_sense),
              RM_STATUS_ERROR_NOT_SUPPORTED);

    constexpr int ANY_BOARD = -1;
    const size_t commands = isLocal() ? sim::callCount(ANY_BOARD) : agent->receivedRequests().size();
    EXPECT_EQ(commands, 0u) << "nothing may be sent to the adapter or to the remote host";
}

TEST_P(Scsi, ListsAllLuns)
{
    // The test runs twice: for a port of this host, and for a port of a remote host. The lists must not contain the LUN
    // that only the virtual port can reach.
    choosePortWithVirtualPort();

    // The first list has a capacity of 0, and receives only the number of LUNs. A remote host needs several replies for
    // so many LUNs.
    constexpr uint32_t LUNS = 39;
    auto mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 0);
    EXPECT_EQ(RM_GetFcpTargetMapping(host, name, mapping.get()),
              isLocal() ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    ASSERT_EQ(mapping->NumberOfEntries, LUNS);

    // The second list contains all LUNs of all targets, in the order of the simulated adapter.
    mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, LUNS);
    ASSERT_EQ(RM_GetFcpTargetMapping(host, name, mapping.get()), RM_STATUS_OK);
    const RM_FcpScsiEntry* entry = mapping->entries;
    for (const sim::Target& target : sim::targets(port(DIREZOV_G5))) {
        for (const sim::Lun& lun : sim::luns(port(DIREZOV_G5), target)) {
            SCOPED_TRACE(testing::Message() << "target " << target.scsiId << ", LUN " << lun.number);
            EXPECT_EQ(entry->OSDeviceName, lun.deviceName[0] ? std::string("/dev/") + lun.deviceName : "");
            EXPECT_EQ(entry->ScsiOSLun, lun.number);
            EXPECT_EQ(entry->FcId, target.fcId);
            EXPECT_EQ(int32_t(entry->ScsiTargetNumber), target.scsiId);
            EXPECT_EQ(entry->PortWWN, nameFromBytes(target.wwpn));
            EXPECT_EQ(entry->NodeWWN, nameFromBytes(target.wwnn));
            EXPECT_EQ(entry->FcpLun, fcpLun(lun.number));
            ++entry;
        }
    }
}
