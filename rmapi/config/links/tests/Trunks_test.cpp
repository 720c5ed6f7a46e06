// run: simhost --scenario trunks.scn --net trunks=10.73.0.1
#include "rmapi/config/links/Trunks.h"

#include <gmock/gmock.h>

#include "RmPortControl.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/remote/requests/RrmApiLinks.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Sweep.h"

namespace {

constexpr HBA_NAME LOCAL_HOST = {};
constexpr uint32_t LANES_SIZE = 3796;  // size of a record with the transceivers of four lanes

class Trunks : public StartedAdapterTest {
protected:
    static void setTrunkModeAndReboot(const sim::Port& port, int mode)
    {
        ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(port), mode), RM_STATUS_OK);
        sim::reboot(false);
    }
    // Returns the information about the trunks as a text, or the status code if it cannot be read.
    static std::string describeTrunks(HBA_NAME host, HBA_NAME port)
    {
        RM_TRUNK_INFO info{.version = 2};
        if (const RM_STATUS failed = RM_GetTrunkInfo(host, port, &info))
            return std::to_string(failed);
        testing::Message text;
        text << info.portCount << " ports " << info.linkCount << " links, mode " << info.trunkMode << "/"
             << info.configuredTrunkMode << (info.inSync ? " in sync" : "");
        for (uint32_t i = 0; i < info.trunkCount; ++i)
            text << ", " << hexText(&info.trunks[i].links, 1) << " " << mapTrunkSpeed(info.trunks[i].speed) << "G";
        return (text << ", " << hexText(info.linkMap, 8)).GetString();
    }
    // Returns one character for each lane: its number, which is the last character of the transceiver's serial number,
    // or '-' if the lane has no transceiver.
    static std::string listLanes(const RM_TRUNKED_SFF_DATA& data)
    {
        std::string lanes;
        for (const RM_SFF_DATA& lane : std::span(data.lanes, data.laneCount))
            lanes += lane.version ? lane.summary.VendorSN[11] : '-';
        return lanes;
    }
    // Reads the transceivers of all lanes in the port's trunk.
    static RM_STATUS readLanes(HBA_NAME host, HBA_NAME port, RM_TRUNKED_SFF_DATA& data, uint32_t size = LANES_SIZE)
    {
        RM_TRUNK_INFO info{};
        RM_GetTrunkInfo(host, port, &info);
        data = {.laneCount = 2 * info.trunkMode};
        return RM_GetTrunkedSffData(host, port, &info, &data, &size);
    }

    sim::Port& first = port(0xF400);
    sim::Port& second = port(0xF400, 1);
    RM_TRUNKED_SFF_DATA lanes{};
    uint32_t size = sizeof(RM_SFF_DATA);
};

class RemoteTrunks : public Trunks {
protected:
    RemoteTrunks() { OOB_RizOBTcpSockInit(); }
    ~RemoteTrunks() override { OOB_RizOBTcpSockUninit(); }

    // Prepares the agent's reply to readLanes(). The reply says that it contains `count` lanes with `length` bytes each
    // (two 32-bit numbers in hexadecimal), but contains `bytes` bytes.
    void prepareLanesReply(const std::string& count, const std::string& length, size_t bytes)
    {
        agent.sendOrder(formatAcceptOrder("1fd", "000000c9 00000000" + length + count + std::string(2 * bytes, '1')));
    }

    // A KZ35002 of the simulated second host
    static constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 11}};
    sim::TestAgent agent{"trunks=10.73.0.2", "adapterctl set 11 transceiver.2 none; adapterctl set 11 port-names 3210"};
};

}  // namespace

TEST_F(Trunks, ModeTakesEffectAfterReset)
{
    // The adapter has two ports and four links.
    first.changeSetting("port-names", "3210");
    second.changeSetting("port-names", "3210");
    const struct {
        int mode;
        const char *beforeReset, *afterReset;
    } steps[] = {
        {TRUNK_TWO_LINKS, "2 ports 4 links, mode 0/1, ffffffffffffffff",
         "2 ports 4 links, mode 1/1 in sync, 33 64G, cc 64G, 0302ffff0100ffff"},
        {TRUNK_FOUR_LINKS, "2 ports 4 links, mode 1/2, 33 64G, cc 64G, 0302ffff0100ffff",
         "2 ports 4 links, mode 2/2 in sync, ff 128G, 0302010000010203"},
        {TRUNK_NONE, "2 ports 4 links, mode 2/0, ff 128G, 0302010000010203",
         "2 ports 4 links, mode 0/0 in sync, ffffffffffffffff"},
    };
    for (const auto& [mode, beforeReset, afterReset] : steps) {
        ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(second), mode), RM_STATUS_OK);
        EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(first), mode), RM_STATUS_ERROR_TRUNKING_SAME_MODE);
        EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(second)), beforeReset);
        ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(first)), RM_STATUS_OK);
        EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(second)), afterReset);
        EXPECT_EQ(RM_GetSffData(LOCAL_HOST, wwpnOf(first), lanes.lanes, &size),
                  mode == TRUNK_NONE ? RM_STATUS_OK : RM_STATUS_ERROR_TRUNKING_ENABLED);
    }

    // An adapter with one port and two links. A trunk whose link is down is still reported.
    setTrunkModeAndReboot(port(0xF500), TRUNK_TWO_LINKS);
    sim::setLink(port(0xF500), sim::LinkState::Down);
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(port(0xF500))),
              "1 ports 2 links, mode 1/1 in sync, 03 128G, 0001ffffffffffff");

    // Version 1 of the record has no link map, so the map must not change.
    RM_TRUNK_INFO info{.version = 1, .linkMap = {{7}}};
    EXPECT_EQ(RM_GetTrunkInfo(LOCAL_HOST, wwpnOf(port(0xF500)), &info), RM_STATUS_OK);
    EXPECT_EQ(info.linkMap[0][0], 7);

    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    EXPECT_EQ(LRM_SetTrunkMode(UNKNOWN_PORT, TRUNK_TWO_LINKS), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Trunks, InvalidCombinationOfLinksIsError)
{
    setTrunkModeAndReboot(first, TRUNK_TWO_LINKS);
    second.changeSetting("links", "3");
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(first)), std::to_string(RM_STATUS_ERROR));
    first.changeSetting("links", "2");
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(first)), std::to_string(RM_STATUS_ERROR))
        << "two links for two ports are no trunk";
}

TEST_F(Trunks, ReportsFailuresAndDoesNotUseOtherAdapters)
{
    // Set the mode, and let a different call fail each time. The other adapter is busy, which must not matter.
    const HBA_NAME name = wwpnOf(first);
    const AdapterLock held(port(0xF500)->board);
    sim::testWithEachCallFailing({.operation = [&] { return RM_SetTrunkMode(LOCAL_HOST, name, TRUNK_FOUR_LINKS); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, name, TRUNK_FOUR_LINKS),
                                                    outcome.status ? RM_STATUS_OK : RM_STATUS_ERROR_TRUNKING_SAME_MODE);
                                      }});

    // Read the trunks, and let a different call fail each time.
    sim::reboot(false);
    first.changeSetting("port-names", "3210");
    const std::string correctText = describeTrunks(LOCAL_HOST, name);
    std::string text;
    sim::testWithEachCallFailing({.prepare = [] {},
                                  .operation =
                                      [&] {
                                          text = describeTrunks(LOCAL_HOST, name);
                                          return text != correctText;
                                      },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_THAT(text, testing::AnyOf(correctText, "1", "148"));
                                          EXPECT_NE(outcome.failedCall.board, port(0xF500)->board);
                                      }});
}

TEST_F(Trunks, FailureDoesNotLookLikeMissingSupport)
{
    constexpr int READ_TOPOLOGY = 0x95;  // a command to the adapter
    RizClearCNAMgmt();                   // the library forgets what the ports support
    const int fault =
        sim::injectFault({.board = first->board, .command = READ_TOPOLOGY, .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(first), TRUNK_FOUR_LINKS), RM_STATUS_ERROR_MAILBOX_FAILED);
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(first)), std::to_string(RM_STATUS_ERROR_MAILBOX_FAILED));
    sim::removeFault(fault);
    EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(first), TRUNK_FOUR_LINKS), RM_STATUS_OK);
}

TEST_F(Trunks, ReadsTransceiverOfEachLane)
{
    // The port does not belong to a trunk yet.
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(first), lanes), RM_STATUS_ERROR_INVALID_ARG);

    // The trunk of the second port consists of the lanes 2 and 3. A failure must not lead to the lanes of the first
    // port.
    setTrunkModeAndReboot(first, TRUNK_TWO_LINKS);
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(second), lanes), RM_STATUS_OK);
    EXPECT_EQ(listLanes(lanes), "23");
    sim::testWithEachCallFailing({.prepare = [] {},
                                  .operation = [&] { return readLanes(LOCAL_HOST, wwpnOf(second), lanes); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_TRUE(outcome.status ||
                                                      listLanes(lanes).find_first_of("01") == std::string::npos);
                                      }});

    // A trunk of four lanes. The third lane has no transceiver.
    setTrunkModeAndReboot(first, TRUNK_FOUR_LINKS);
    first.changeSetting("transceiver.2", "none");
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(first), lanes), RM_STATUS_OK);
    EXPECT_EQ(listLanes(lanes), "01-3");
    first.changeSetting("transceiver", "none");
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(first), lanes), RM_STATUS_ERROR);
}

TEST_F(Trunks, FindsDriverParamOnOtherPortsOfAdapter)
{
    const HBA_NAME name = wwpnOf(first);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(name, "log-verbose"), 0u);
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, name, "log-verbose=1", 0), RM_STATUS_OK);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(name, "log-verbose"), 0u);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(wwpnOf(second), "log-verbose"), 1u);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(wwpnOf(port(0xF500)), "log-verbose"), 0u);
}

TEST_F(RemoteTrunks, RemoteHostReportsSameDataAsLocalHost)
{
    // Both hosts report the same data of a transceiver.
    RM_SFF_DATA local{}, remote{};
    ASSERT_EQ(RM_GetSffData(LOCAL_HOST, wwpnOf(first), &local, &size), RM_STATUS_OK);
    ASSERT_EQ(RM_GetSffData(agent.host(), REMOTE_PORT, &remote, &size), RM_STATUS_OK);
    EXPECT_EQ(hexText(remote.pageA0, 68), hexText(local.pageA0, 68));
    EXPECT_EQ(hexText(remote.pageA2, 167), hexText(local.pageA2, 167));
    EXPECT_EQ(hexText(&remote.summary, 78), hexText(&local.summary, 78));

    // The flash part of a remote adapter can be read only with the internal function RRM_GetFlashPart().
    int32_t localPart = 0, part = 0;
    EXPECT_EQ(RM_GetFlashPart(LOCAL_HOST, wwpnOf(first), &localPart), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFlashPart(agent.host(), REMOTE_PORT, &part), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RRM_GetFlashPart(agent.host(), REMOTE_PORT, &part), RM_STATUS_OK);
    EXPECT_EQ(part, localPart);

    // A trunk can be set up on the remote host. The reply has only one byte for the status, so
    // RM_STATUS_ERROR_TRUNKING_SAME_MODE (870) becomes RM_STATUS_ERROR.
    ASSERT_EQ(RM_SetTrunkMode(agent.host(), REMOTE_PORT, TRUNK_FOUR_LINKS), RM_STATUS_OK);
    EXPECT_EQ(RM_SetTrunkMode(agent.host(), REMOTE_PORT, TRUNK_FOUR_LINKS), RM_STATUS_ERROR);
    ASSERT_EQ(RM_ResetHBA(agent.host(), REMOTE_PORT), RM_STATUS_OK);
    EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT),
              "2 ports 4 links, mode 2/2 in sync, ff 128G, 0302010000010203");
    EXPECT_EQ(RM_GetSffData(agent.host(), REMOTE_PORT, &remote, &size), RM_STATUS_ERROR_TRUNKING_ENABLED);
    ASSERT_EQ(readLanes(agent.host(), REMOTE_PORT, lanes), RM_STATUS_OK);
    EXPECT_EQ(listLanes(lanes), "01-3");
    EXPECT_FLOAT_EQ(lanes.lanes[3].summary.RxPower, 0.55f);
    EXPECT_EQ(readLanes(agent.host(), REMOTE_PORT, lanes, LANES_SIZE - 1), RM_STATUS_ERROR);

    // Replies with 1000 additional bytes. Only the reply about the transceivers may be longer.
    agent.sendOrder("surplus 1000");
    EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT), std::to_string(RM_STATUS_ERROR_BAD_DATA));
    EXPECT_EQ(readLanes(agent.host(), REMOTE_PORT, lanes), RM_STATUS_OK);
    EXPECT_EQ(lanes.laneCount, 4u);
}

TEST_F(RemoteTrunks, ChecksSizesInReplies)
{
    // Replies with the transceivers of the lanes
    constexpr size_t LANE = sizeof(RM_SFF_DATA);  // 0x3b4
    const struct {
        const char *count, *length;
        size_t bytes;
        RM_STATUS expectedStatus;
        uint32_t expectedLanes;
    } replies[] = {
        {"04000000", "000003b4", 2 * LANE, RM_STATUS_OK, 2},
        {"04000000", "000003b4", 2 * LANE + 4, RM_STATUS_ERROR_BAD_DATA, 0},
        {"01000000", "000003b4", LANE, RM_STATUS_ERROR, 0},
        {"02000000", "000003b8", 4 * LANE, RM_STATUS_ERROR, 0},
        {"ffffffff", "000003b4", 5 * LANE, RM_STATUS_OK, 4},
        {"02000000", "000003b4", 10 * LANE, RM_STATUS_ERROR, 0},
    };
    for (const auto& reply : replies) {
        prepareLanesReply(reply.count, reply.length, reply.bytes);
        EXPECT_EQ(readLanes(agent.host(), REMOTE_PORT, lanes), reply.expectedStatus) << reply.bytes;
        EXPECT_EQ(lanes.laneCount, reply.expectedLanes);
        EXPECT_EQ(strlen(lanes.lanes[0].summary.DateCode), reply.expectedLanes ? 8u : 0u);
    }
    size = 900;  // too small for one transceiver
    EXPECT_EQ(RM_GetSffData(agent.host(), REMOTE_PORT, lanes.lanes, &size), RM_STATUS_ERROR);
    EXPECT_EQ(lanes.lanes[0].version, 0u);

    // Replies with the information about the trunks: the link map can be missing or longer, but the other numbers must
    // be complete.
    const std::string header = "answer 761 " + formatHex(parseHex("03000000 0a102400 80024000") + std::string(236, 0));
    const std::string numbers = "0000000200000001000000020000000000000000000000010000000" + std::string(33, '0');
    for (const std::string& map : {std::string(), std::string(32, '0')}) {
        agent.sendOrder(header + numbers + map);
        EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT), "1 ports 2 links, mode 0/0 in sync, 0001020300010203");
    }
    agent.sendOrder(header + numbers.substr(8));
    EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT), std::to_string(RM_STATUS_ERROR_BAD_DATA));
}
