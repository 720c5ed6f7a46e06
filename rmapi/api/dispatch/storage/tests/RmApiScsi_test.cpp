// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmScsi.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}};
constexpr HBA_NAME VIRTUAL_PORT_TARGET = {{0x50, 0x2A, 0x5A, 0x50, 0, 1, 0, 1}};

// The sizes of the buffers for the replies to INQUIRY and READ CAPACITY.
constexpr uint32_t INQUIRY_SIZE = 252, CAPACITY_SIZE = 16;

class Scsi : public EitherHostTest {
protected:
    void start(std::vector<std::string> changes = {})
    {
        changes.push_back("add-virtual-port 0 2f:00:00:00:00:00:00:01");
        choosePort(0xE200, changes);
    }
    // Creates a buffer of exactly this size, filled with "-". So the address sanitizer finds each write beyond the end.
    char* createBuffer(size_t size)
    {
        m_data = std::vector<char>(size, '-');
        return m_data.data();
    }
    // Replaces the data that the LUNs of this host return.
    void setLocalReply(const std::string& data)
    {
        std::string escaped;
        for (const char byte : data)
            escaped += "\\x" + hexText(&byte, 1);
        port(0xE200).changeSetting("scsi-data", escaped);
    }
    std::string received(size_t offset, size_t size) const { return {m_data.data() + offset, size}; }

    const HBA_NAME m_target = targetWwpn(port(0xE200), 0);
    std::vector<char> m_data;
    uint8_t m_sense[18] = {};
};
ON_EITHER_HOST(Scsi);

}  // namespace

TEST_P(Scsi, ReachesLunAbove255)
{
    start();
    ASSERT_EQ(RM_ScsiInquiry(host, name, m_target, fcpLun(300), createBuffer(INQUIRY_SIZE), INQUIRY_SIZE, m_sense,
                             sizeof m_sense),
              RM_STATUS_OK);
    EXPECT_EQ(received(0, 252), parseHex("00000602 1f000000") + "SIMDISK Far Disk        1.0 " + std::string(216, 0));
    ASSERT_EQ(RM_ScsiReadCapacity(host, name, m_target, fcpLun(300), createBuffer(CAPACITY_SIZE), CAPACITY_SIZE,
                                  m_sense, sizeof m_sense),
              RM_STATUS_OK);
    EXPECT_EQ(formatHex(received(0, 16)), "000003e7000002000000000000000000");
    ASSERT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(33), 33, m_sense, sizeof m_sense), RM_STATUS_OK);
    EXPECT_EQ(received(0, 33), parseHex("00000018 00000000 0000000000000000 0001000000000000 412c000000000000") + "-");

    ASSERT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(4), 4, m_sense, sizeof m_sense), RM_STATUS_OK);
    EXPECT_EQ(formatHex(received(0, 4)), "00000018") << "the buffer must contain the length of the whole list";
}

TEST_P(Scsi, ReachesTargetsOfVirtualPort)
{
    start();
    ASSERT_EQ(RM_VpScsiInquiry(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(301), createBuffer(INQUIRY_SIZE),
                               INQUIRY_SIZE, m_sense, sizeof m_sense),
              RM_STATUS_OK);
    EXPECT_EQ(received(8, 24), "SIMDISK Virtual Port Own");
    ASSERT_EQ(RM_VpScsiReadCapacity(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(301),
                                    createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense, sizeof m_sense),
              RM_STATUS_OK);
    EXPECT_EQ(formatHex(received(0, 16)), "000007cf000002000000000000000000");
    ASSERT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, createBuffer(24), 24, m_sense,
                                  sizeof m_sense),
              RM_STATUS_OK);
    EXPECT_EQ(received(0, 24), parseHex("00000010 00000000 0000000000000000 412d000000000000"));
    EXPECT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, createBuffer(23), 23, m_sense,
                                  sizeof m_sense),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);

    // The virtual port and the physical port cannot reach the targets of each other.
    EXPECT_EQ(RM_VpScsiInquiry(host, name, VIRTUAL_PORT, m_target, 0, createBuffer(INQUIRY_SIZE), INQUIRY_SIZE, m_sense,
                               sizeof m_sense),
              RM_STATUS_ERROR);
    EXPECT_NE(RM_ScsiInquiry(host, name, VIRTUAL_PORT_TARGET, 0, createBuffer(INQUIRY_SIZE), INQUIRY_SIZE, m_sense,
                             sizeof m_sense),
              RM_STATUS_OK);
}

TEST_P(Scsi, ReturnsSenseDataWithCheckCondition)
{
    const std::string UNIT_ATTENTION = "06", ILLEGAL_REQUEST = "05";                      // sense keys
    const std::string RESET_OCCURRED = "29", UNKNOWN_COMMAND = "20", UNKNOWN_LUN = "25";  // additional sense codes
    start({"fail HBA_SendScsiInquiry result=9", "fail HBA_SendReportLUNs result=9"});
    const auto readSense = [&] { return hexText(m_sense, sizeof m_sense); };
    const auto formatSense = [](const std::string& key, const std::string& code) {
        return "7000" + key + "000000000a00000000" + code + "0000000000";
    };
    EXPECT_EQ(
        RM_ScsiInquiry(host, name, m_target, 0, createBuffer(INQUIRY_SIZE), INQUIRY_SIZE, m_sense, sizeof m_sense),
        RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(UNIT_ATTENTION, RESET_OCCURRED));
    EXPECT_EQ(RM_ScsiReadCapacity(host, name, m_target, fcpLun(1), createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense,
                                  sizeof m_sense),
              RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(ILLEGAL_REQUEST, UNKNOWN_COMMAND)) << "LUN 1 is a tape";
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(64), 64, m_sense, sizeof m_sense),
              RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(UNIT_ATTENTION, RESET_OCCURRED));
    EXPECT_EQ(received(0, 4), "----");
    EXPECT_EQ(RM_VpScsiReadCapacity(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(7),
                                    createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense, sizeof m_sense),
              RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(readSense(), formatSense(ILLEGAL_REQUEST, UNKNOWN_LUN));
}

TEST_P(Scsi, ReturnsSenseDataThroughVirtualPort)
{
    constexpr size_t SENSE_CODE = 12;  // the offset of the additional sense code
    constexpr uint8_t RESET_OCCURRED = 0x29;
    start({"set 0 unit-attention 1"});
    EXPECT_EQ(RM_VpScsiInquiry(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, 0, createBuffer(INQUIRY_SIZE),
                               INQUIRY_SIZE, m_sense, sizeof m_sense),
              RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_CODE], RESET_OCCURRED);
    m_sense[SENSE_CODE] = 0;
    EXPECT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, createBuffer(64), 64, m_sense,
                                  sizeof m_sense),
              RM_STATUS_ERROR_CHECK_CONDITION);
    EXPECT_EQ(m_sense[SENSE_CODE], RESET_OCCURRED);
}

// Each reply is cut after each of its bytes. A reply without all its LUNs or numbers is a failure.
TEST_P(Scsi, RefusesIncompleteReplies)
{
    start();
    const auto bindCommand = [&](auto command, auto... targetAndLun) {
        return [=, this](size_t capacity) {
            return command(host, name, targetAndLun..., createBuffer(capacity), capacity, m_sense, sizeof m_sense);
        };
    };
    const struct {
        const char* opcode;  // of the request to a remote host
        size_t length;       // of the complete reply
        size_t minLength;    // shorter replies are refused
        size_t capacity;
        std::function<RM_STATUS(size_t capacity)> send;
    } ROWS[] = {
        {"163", 36, 1, 252, bindCommand(RM_ScsiInquiry, m_target, fcpLun(1))},
        {"166", 36, 1, 300, bindCommand(RM_VpScsiInquiry, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(301))},
        {"164", 8, 8, 16, bindCommand(RM_ScsiReadCapacity, m_target, fcpLun(300))},
        {"167", 8, 8, 16, bindCommand(RM_VpScsiReadCapacity, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, fcpLun(301))},
        {"162", 32, 32, 40, bindCommand(RM_ScsiReportLUNs, m_target)},
        {"165", 24, 24, 40, bindCommand(RM_VpScsiReportLUNs, VIRTUAL_PORT, VIRTUAL_PORT_TARGET)},
    };
    for (const auto& row : ROWS) {
        ASSERT_EQ(row.send(row.capacity), RM_STATUS_OK);
        const std::string completeReply = received(0, row.length);
        for (size_t length = 0; length <= row.length; ++length) {
            SCOPED_TRACE(std::string(row.opcode) + " with " + std::to_string(length) + " bytes");
            const std::string cutReply = completeReply.substr(0, length);
            if (isLocal())
                setLocalReply(cutReply);
            else
                agent->sendOrder(formatAcceptOrder(row.opcode, "00000000" + formatHex(cutReply)));
            ASSERT_EQ(row.send(row.capacity), length < row.minLength ? RM_STATUS_ERROR_BAD_DATA : RM_STATUS_OK);

            // Lists of LUNs leave the rest of the buffer unchanged, and other commands fill it with zeros. For a
            // virtual port of this host, the driver library writes the list, and can change the bytes after it.
            const bool isListOfLuns = row.minLength > CAPACITY_SIZE;
            const bool isWrittenByDriverLibrary = isLocal() && row.opcode == std::string("165");
            const size_t checkedSize = isWrittenByDriverLibrary ? length : row.capacity;
            const std::string rest(checkedSize - length, isListOfLuns ? '-' : '\0');
            EXPECT_TRUE(length < row.minLength || received(0, checkedSize) == cutReply + rest)
                << hexText(m_data.data(), row.capacity);
        }
        setLocalReply("its own");  // the LUNs return their usual data again
    }
}

// For a local port, the HBA API does not report the length of a reply. So the library must find the end of the data.
TEST_P(Scsi, AcceptsCompleteLocalRepliesWithUnusualBytes)
{
    if (!isLocal())
        return;
    start();
    const std::string list = parseHex("00000010 00000000 0001000000000000 f2010203040506ff");
    setLocalReply(list);
    ASSERT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(24), 24, m_sense, sizeof m_sense), RM_STATUS_OK);
    EXPECT_EQ(received(0, 24), list);
    setLocalReply(std::string(36, 0));
    ASSERT_EQ(
        RM_ScsiInquiry(host, name, m_target, 0, createBuffer(INQUIRY_SIZE), INQUIRY_SIZE, m_sense, sizeof m_sense),
        RM_STATUS_OK);
    EXPECT_EQ(received(0, 252), std::string(252, 0));
    setLocalReply(parseHex("0000ffff 00000200 ffffffff"));
    ASSERT_EQ(RM_ScsiReadCapacity(host, name, m_target, 0, createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense,
                                  sizeof m_sense),
              RM_STATUS_OK);
    EXPECT_EQ(received(0, 16), parseHex("0000ffff 00000200 00000000 00000000"));
}

TEST_P(Scsi, ChecksBuffersBeforeItSendsCommand)
{
    start();
    sim::resetCallCounts();
    EXPECT_EQ(RM_ScsiInquiry(host, name, m_target, 0, createBuffer(INQUIRY_SIZE - 1), INQUIRY_SIZE - 1, m_sense,
                             sizeof m_sense),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_ScsiReadCapacity(host, name, m_target, 0, createBuffer(CAPACITY_SIZE), CAPACITY_SIZE, m_sense,
                                  sizeof m_sense - 1),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(4), -1, m_sense, sizeof m_sense),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, createBuffer(4), -1, m_sense,
                                  sizeof m_sense),
              RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, createBuffer(4), 4, nullptr, 18), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_GetFcpTargetMapping(host, name, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(RM_VpScsiReadCapacity(CIM_HOST, name, VIRTUAL_PORT, VIRTUAL_PORT_TARGET, 0, createBuffer(CAPACITY_SIZE),
                                    CAPACITY_SIZE, m_sense, sizeof m_sense),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(isLocal() ? sim::callCount(-1) : agent->receivedRequests().size(), 0u);
}

TEST_P(Scsi, ListsAllLuns)
{
    start();
    constexpr uint32_t LUNS = 39;
    auto mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 0);
    EXPECT_EQ(RM_GetFcpTargetMapping(host, name, mapping.get()),
              isLocal() ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    ASSERT_EQ(mapping->NumberOfEntries, LUNS) << "the list must need more than one reply";

    mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, LUNS);
    ASSERT_EQ(RM_GetFcpTargetMapping(host, name, mapping.get()), RM_STATUS_OK);
    const RM_FcpScsiEntry* entry = mapping->entries;
    for (const sim::Target& target : sim::targets(port(0xE200))) {
        for (const sim::Lun& lun : sim::luns(port(0xE200), target)) {
            EXPECT_EQ(entry->OSDeviceName, lun.deviceName[0] ? std::string("/dev/") + lun.deviceName : "");
            EXPECT_EQ(std::tie(entry->ScsiOSLun, entry->FcId), std::tie(lun.number, target.fcId));
            EXPECT_EQ(int32_t(entry->ScsiTargetNumber), target.scsiId);
            EXPECT_TRUE(entry->PortWWN == nameFromBytes(target.wwpn) && entry->NodeWWN == nameFromBytes(target.wwnn));
            EXPECT_EQ(entry->FcpLun, fcpLun(lun.number));
            ++entry;
        }
    }
}
