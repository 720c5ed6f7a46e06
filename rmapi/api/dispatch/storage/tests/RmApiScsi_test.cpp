// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmScsi.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

constexpr HBA_NAME VIRTUAL_PORT = {{0x2F, 0, 0, 0, 0, 0, 0, 1}};
constexpr HBA_NAME ITS_TARGET = {{0x50, 0x2A, 0x5A, 0x50, 0, 1, 0, 1}};

class Scsi : public EitherHostTest {
protected:
    void start(std::vector<std::string> changes = {})
    {
        changes.push_back("add-virtual-port 0 2f:00:00:00:00:00:00:01");
        choosePort(0xE200, changes);
    }
    // In buffers of just that size.
    char* data(size_t size)
    {
        m_data = std::vector<char>(size, '-');
        return m_data.data();
    }
    // In place of what a LUN of this host answers.
    void arrive(const std::string& data)
    {
        std::string escaped;
        for (const char each : data)
            escaped += "\\x" + hexText(&each, 1);
        port(0xE200).changeSetting("scsi-data", escaped);
    }
    std::string answer(size_t from, size_t size) const { return {m_data.data() + from, size}; }

    const HBA_NAME m_target = targetWwpn(port(0xE200), 0);
    std::vector<char> m_data;
    uint8_t m_sense[18] = {};
};
ON_EITHER_HOST(Scsi);

}  // namespace

TEST_P(Scsi, CommandsReachALunAbove255)
{
    start();
    ASSERT_EQ(RM_ScsiInquiry(host, name, m_target, fcpLun(300), data(252), 252, m_sense, 18), 0u);
    EXPECT_EQ(answer(0, 252), parseHex("00000602 1f000000") + "SIMDISK Far Disk        1.0 " + std::string(216, 0));
    ASSERT_EQ(RM_ScsiReadCapacity(host, name, m_target, fcpLun(300), data(16), 16, m_sense, 18), 0u);
    EXPECT_EQ(formatHex(answer(0, 16)), "000003e7000002000000000000000000");
    ASSERT_EQ(RM_ScsiReportLUNs(host, name, m_target, data(33), 33, m_sense, 18), 0u);
    EXPECT_EQ(answer(0, 33), parseHex("00000018 00000000 0000000000000000 0001000000000000 412c000000000000") + "-");

    ASSERT_EQ(RM_ScsiReportLUNs(host, name, m_target, data(4), 4, m_sense, 18), 0u);
    EXPECT_EQ(formatHex(answer(0, 4)), "00000018") << "the length word tells what is needed";
}

TEST_P(Scsi, AVirtualPortReachesTargetsOfItsOwn)
{
    start();
    ASSERT_EQ(RM_VpScsiInquiry(host, name, VIRTUAL_PORT, ITS_TARGET, fcpLun(301), data(252), 252, m_sense, 18), 0u);
    EXPECT_EQ(answer(8, 24), "SIMDISK Virtual Port Own");
    ASSERT_EQ(RM_VpScsiReadCapacity(host, name, VIRTUAL_PORT, ITS_TARGET, fcpLun(301), data(16), 16, m_sense, 18), 0u);
    EXPECT_EQ(formatHex(answer(0, 16)), "000007cf000002000000000000000000");
    ASSERT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, ITS_TARGET, data(24), 24, m_sense, 18), 0u);
    EXPECT_EQ(answer(0, 24), parseHex("00000010 00000000 0000000000000000 412d000000000000"));
    EXPECT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, ITS_TARGET, data(23), 23, m_sense, 18), 191u);

    EXPECT_EQ(RM_VpScsiInquiry(host, name, VIRTUAL_PORT, m_target, 0, data(252), 252, m_sense, 18), 1u);
    EXPECT_NE(RM_ScsiInquiry(host, name, ITS_TARGET, 0, data(252), 252, m_sense, 18), 0u);
}

TEST_P(Scsi, ACheckConditionBringsItsSenseData)
{
    start({"fail HBA_SendScsiInquiry result=9", "fail HBA_SendReportLUNs result=9"});
    const auto sense = [&] { return hexText(m_sense, sizeof m_sense); };
    const auto withReason = [](const std::string& key, const std::string& reason) {
        return "7000" + key + "000000000a00000000" + reason + "0000000000";
    };
    EXPECT_EQ(RM_ScsiInquiry(host, name, m_target, 0, data(252), 252, m_sense, 18), 187u);
    EXPECT_EQ(sense(), withReason("06", "29"));
    EXPECT_EQ(RM_ScsiReadCapacity(host, name, m_target, fcpLun(1), data(16), 16, m_sense, 18), 187u);
    EXPECT_EQ(sense(), withReason("05", "20")) << "a tape";
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, data(64), 64, m_sense, 18), 187u);
    EXPECT_EQ(sense(), withReason("06", "29"));
    EXPECT_EQ(answer(0, 4), "----");
    EXPECT_EQ(RM_VpScsiReadCapacity(host, name, VIRTUAL_PORT, ITS_TARGET, fcpLun(7), data(16), 16, m_sense, 18), 187u);
    EXPECT_EQ(sense(), withReason("05", "25")) << "no such LUN";
}

TEST_P(Scsi, ACheckConditionThroughAVirtualPortIsNoAnswer)
{
    start({"set 0 unit-attention 1"});
    EXPECT_EQ(RM_VpScsiInquiry(host, name, VIRTUAL_PORT, ITS_TARGET, 0, data(252), 252, m_sense, 18), 187u);
    EXPECT_EQ(std::exchange(m_sense[12], 0), 0x29);
    EXPECT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, ITS_TARGET, data(64), 64, m_sense, 18), 187u);
    EXPECT_EQ(m_sense[12], 0x29);
}

// For a port, a virtual port and both on another host: what did not arrive is neither a LUN nor a number.
TEST_P(Scsi, AnswersThatEndAtAnyByte)
{
    start();
    const auto ask = [&](auto call, auto... which) {
        return [=, this](size_t room) { return call(host, name, which..., data(room), room, m_sense, 18); };
    };
    const struct {
        const char* opcode;
        size_t length, least, room;
        std::function<RM_STATUS(size_t room)> call;
    } ROWS[] = {
        {"163", 36, 1, 252, ask(RM_ScsiInquiry, m_target, fcpLun(1))},
        {"166", 36, 1, 300, ask(RM_VpScsiInquiry, VIRTUAL_PORT, ITS_TARGET, fcpLun(301))},
        {"164", 8, 8, 16, ask(RM_ScsiReadCapacity, m_target, fcpLun(300))},
        {"167", 8, 8, 16, ask(RM_VpScsiReadCapacity, VIRTUAL_PORT, ITS_TARGET, fcpLun(301))},
        {"162", 32, 32, 40, ask(RM_ScsiReportLUNs, m_target)},
        {"165", 24, 24, 40, ask(RM_VpScsiReportLUNs, VIRTUAL_PORT, ITS_TARGET)},
    };
    for (const auto& row : ROWS) {
        ASSERT_EQ(row.call(row.room), 0u);
        const std::string whole = answer(0, row.length);
        for (size_t length = 0; length <= row.length; ++length) {
            SCOPED_TRACE(std::string(row.opcode) + " with " + std::to_string(length) + " bytes");
            const std::string part = whole.substr(0, length);
            if (isLocal())
                arrive(part);
            else
                agent->sendOrder(formatAcceptOrder(row.opcode, "00000000" + formatHex(part)));
            ASSERT_EQ(row.call(row.room), length < row.least ? 188u : 0u);
            // What stands behind a list that the driver library has written is its own affair.
            const size_t known = isLocal() && row.opcode == std::string("165") ? length : row.room;
            const std::string rest(known - length, row.least > 16 ? '-' : '\0');
            EXPECT_TRUE(length < row.least || answer(0, known) == part + rest) << hexText(m_data.data(), row.room);
        }
        arrive("its own");
    }
}

// Nothing but the bytes themselves tells here what arrived.
TEST_P(Scsi, FullAnswersWithUnusualBytes)
{
    if (!isLocal())
        return;
    start();
    const std::string list = parseHex("00000010 00000000 0001000000000000 f2010203040506ff");
    arrive(list);
    ASSERT_EQ(RM_ScsiReportLUNs(host, name, m_target, data(24), 24, m_sense, 18), 0u);
    EXPECT_EQ(answer(0, 24), list);
    arrive(std::string(36, 0));
    ASSERT_EQ(RM_ScsiInquiry(host, name, m_target, 0, data(252), 252, m_sense, 18), 0u);
    EXPECT_EQ(answer(0, 252), std::string(252, 0));
    arrive(parseHex("0000ffff 00000200 ffffffff"));
    ASSERT_EQ(RM_ScsiReadCapacity(host, name, m_target, 0, data(16), 16, m_sense, 18), 0u);
    EXPECT_EQ(answer(0, 16), parseHex("0000ffff 00000200 00000000 00000000"));
}

TEST_P(Scsi, BuffersAreCheckedBeforeAnythingIsSent)
{
    start();
    sim::resetCallCounts();
    EXPECT_EQ(RM_ScsiInquiry(host, name, m_target, 0, data(251), 251, m_sense, 18), 191u);
    EXPECT_EQ(RM_ScsiReadCapacity(host, name, m_target, 0, data(16), 16, m_sense, 17), 191u);
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, data(4), -1, m_sense, 18), 191u);
    EXPECT_EQ(RM_VpScsiReportLUNs(host, name, VIRTUAL_PORT, ITS_TARGET, data(4), -1, m_sense, 18), 191u);
    EXPECT_EQ(RM_ScsiReportLUNs(host, name, m_target, data(4), 4, nullptr, 18), 186u);
    EXPECT_EQ(RM_GetFcpTargetMapping(host, name, nullptr), 186u);
    EXPECT_EQ(RM_VpScsiReadCapacity(CIM_HOST, name, VIRTUAL_PORT, ITS_TARGET, 0, data(16), 16, m_sense, 18), 2u);
    EXPECT_EQ(isLocal() ? sim::callCount(-1) : agent->receivedRequests().size(), 0u);
}

TEST_P(Scsi, MappingHasEveryLun)
{
    start();
    auto mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 0);
    EXPECT_EQ(RM_GetFcpTargetMapping(host, name, mapping.get()), isLocal() ? 7u : 191u);
    ASSERT_EQ(mapping->NumberOfEntries, 39u) << "more than one page";

    mapping = makeEntryList(&RM_FcpTargetMapping::NumberOfEntries, 39);
    ASSERT_EQ(RM_GetFcpTargetMapping(host, name, mapping.get()), 0u);
    const RM_FcpScsiEntry* entry = mapping->entries;
    for (const sim::Target& target : sim::targets(port(0xE200))) {
        for (const sim::Lun& lun : sim::luns(port(0xE200), target)) {
            EXPECT_EQ(entry->OSDeviceName, lun.deviceName[0] ? std::string("/dev/") + lun.deviceName : "");
            EXPECT_EQ(std::tie(entry->ScsiOSLun, entry->FcId), std::tie(lun.number, target.fcId));
            EXPECT_EQ(int32_t(entry->ScsiTargetNumber), target.scsiId);
            EXPECT_TRUE(entry->PortWWN == nameFromBytes(target.wwpn) && entry->NodeWWN == nameFromBytes(target.wwnn));
            EXPECT_EQ(entry++->FcpLun, fcpLun(lun.number));
        }
    }
}
