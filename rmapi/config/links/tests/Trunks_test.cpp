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

constexpr HBA_NAME HERE = {};

class Trunks : public StartedAdapterTest {
protected:
    static void bringIntoForce(const sim::Port& port, int mode)
    {
        ASSERT_EQ(RM_SetTrunkMode(HERE, wwpnOf(port), mode), 0u);
        sim::reboot(false);
    }
    static std::string described(HBA_NAME host, HBA_NAME port)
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
    // The last character of a module's serial number is its lane; '-' for a record of zeros.
    static std::string lanesIn(const RM_TRUNKED_SFF_DATA& data)
    {
        std::string lanes;
        for (const RM_SFF_DATA& lane : std::span(data.lanes, data.laneCount))
            lanes += lane.version ? lane.summary.VendorSN[11] : '-';
        return lanes;
    }
    static RM_STATUS readLanes(HBA_NAME host, HBA_NAME port, RM_TRUNKED_SFF_DATA& data, uint32_t size = 3796)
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

    // The accept of a read of lanes: so many are announced, of this length, and so many bytes follow.
    void answerWithLanes(const std::string& count, const std::string& length, size_t bytes)
    {
        agent.sendOrder(formatAcceptOrder("1fd", "000000c9 00000000" + length + count + std::string(2 * bytes, '1')));
    }

    static constexpr HBA_NAME THERE = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 11}};  // of the second host, a KZ35002
    sim::TestAgent agent{"trunks=10.73.0.2", "adapterctl set 11 transceiver.2 none; adapterctl set 11 port-names 3210"};
};

}  // namespace

TEST_F(Trunks, EachModeComesIntoForceWithAReset)
{
    first.changeSetting("port-names", "3210");
    second.changeSetting("port-names", "3210");
    const std::tuple<int, const char*, const char*> steps[] = {
        {1, "2 ports 4 links, mode 0/1, ffffffffffffffff",
         "2 ports 4 links, mode 1/1 in sync, 33 64G, cc 64G, 0302ffff0100ffff"},
        {2, "2 ports 4 links, mode 1/2, 33 64G, cc 64G, 0302ffff0100ffff",
         "2 ports 4 links, mode 2/2 in sync, ff 128G, 0302010000010203"},
        {0, "2 ports 4 links, mode 2/0, ff 128G, 0302010000010203",
         "2 ports 4 links, mode 0/0 in sync, ffffffffffffffff"},
    };
    for (const auto& [mode, before, after] : steps) {
        ASSERT_EQ(RM_SetTrunkMode(HERE, wwpnOf(second), mode), 0u);
        EXPECT_EQ(RM_SetTrunkMode(HERE, wwpnOf(first), mode), 870u);
        EXPECT_EQ(described(HERE, wwpnOf(second)), before);
        ASSERT_EQ(RM_ResetHBA(HERE, wwpnOf(first)), 0u);
        EXPECT_EQ(described(HERE, wwpnOf(second)), after);
        EXPECT_EQ(RM_GetSffData(HERE, wwpnOf(first), lanes.lanes, &size), mode ? 118u : 0u);
    }

    bringIntoForce(port(0xF500), 1);
    sim::setLink(port(0xF500), sim::LinkState::Down);
    EXPECT_EQ(described(HERE, wwpnOf(port(0xF500))), "1 ports 2 links, mode 1/1 in sync, 03 128G, 0001ffffffffffff");
    RM_TRUNK_INFO info{.version = 1, .linkMap = {{7}}};
    EXPECT_EQ(RM_GetTrunkInfo(HERE, wwpnOf(port(0xF500)), &info), 0u);
    EXPECT_EQ(info.linkMap[0][0], 7);
    EXPECT_EQ(LRM_SetTrunkMode({{0x10, 0, 1}}, 1), 251u);
}

TEST_F(Trunks, LinksThatFitNoModeAreAnError)
{
    bringIntoForce(first, 1);
    second.changeSetting("links", "3");
    EXPECT_EQ(described(HERE, wwpnOf(first)), "1");
    first.changeSetting("links", "2");
    EXPECT_EQ(described(HERE, wwpnOf(first)), "1") << "two links, but two ports";
}

TEST_F(Trunks, OnlyTheOwnAdapterIsAskedAndFailuresAreTold)
{
    const HBA_NAME name = wwpnOf(first);
    const AdapterLock held(port(0xF500)->board);
    sim::testWithEachCallFailing({.operation = [&] { return RM_SetTrunkMode(HERE, name, 2); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_EQ(RM_SetTrunkMode(HERE, name, 2), outcome.status ? 0u : 870u);
                                      }});
    sim::reboot(false);
    first.changeSetting("port-names", "3210");
    const std::string right = described(HERE, name);
    std::string read;
    sim::testWithEachCallFailing({.prepare = [] {},
                                  .operation = [&] { return (read = described(HERE, name)) != right; },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_THAT(read, testing::AnyOf(right, "1", "148"));
                                          EXPECT_NE(outcome.failedCall.board, port(0xF500)->board);
                                      }});
}

TEST_F(Trunks, AnAdapterThatDoesNotAnswerMayBeAbleToTrunk)
{
    constexpr int READ_TOPOLOGY = 0x95;
    RizClearCNAMgmt();
    const int fault =
        sim::injectFault({.board = first->board, .command = READ_TOPOLOGY, .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(RM_SetTrunkMode(HERE, wwpnOf(first), 2), 148u);
    EXPECT_EQ(described(HERE, wwpnOf(first)), "148");
    sim::removeFault(fault);
    EXPECT_EQ(RM_SetTrunkMode(HERE, wwpnOf(first), 2), 0u);
}

TEST_F(Trunks, EachLaneHasItsTransceiver)
{
    EXPECT_EQ(readLanes(HERE, wwpnOf(first), lanes), 4u);
    bringIntoForce(first, 1);
    EXPECT_EQ(readLanes(HERE, wwpnOf(second), lanes), 0u);
    EXPECT_EQ(lanesIn(lanes), "23");
    sim::testWithEachCallFailing({.prepare = [] {},
                                  .operation = [&] { return readLanes(HERE, wwpnOf(second), lanes); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_TRUE(outcome.status ||
                                                      lanesIn(lanes).find_first_of("01") == std::string::npos);
                                      }});
    bringIntoForce(first, 2);
    first.changeSetting("transceiver.2", "none");
    EXPECT_EQ(readLanes(HERE, wwpnOf(first), lanes), 0u);
    EXPECT_EQ(lanesIn(lanes), "01-3");
    first.changeSetting("transceiver", "none");
    EXPECT_EQ(readLanes(HERE, wwpnOf(first), lanes), 1u);
}

TEST_F(Trunks, AParameterIsLookedUpOnTheOtherPorts)
{
    const HBA_NAME name = wwpnOf(first);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(name, "log-verbose"), 0u);
    ASSERT_EQ(RM_SetDriverParam(HERE, name, "log-verbose=1", 0), 0u);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(name, "log-verbose"), 0u);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(wwpnOf(second), "log-verbose"), 1u);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(wwpnOf(port(0xF500)), "log-verbose"), 0u);
}

TEST_F(RemoteTrunks, AnotherHostTellsWhatItReads)
{
    RM_SFF_DATA here{}, there{};
    ASSERT_EQ(RM_GetSffData(HERE, wwpnOf(first), &here, &size), 0u);
    ASSERT_EQ(RM_GetSffData(agent.host(), THERE, &there, &size), 0u);
    EXPECT_EQ(hexText(there.pageA0, 68), hexText(here.pageA0, 68));
    EXPECT_EQ(hexText(there.pageA2, 167), hexText(here.pageA2, 167));
    EXPECT_EQ(hexText(&there.summary, 78), hexText(&here.summary, 78));
    int32_t ownPart = 0, part = 0;
    EXPECT_EQ(RM_GetFlashPart(HERE, wwpnOf(first), &ownPart), 0u);
    EXPECT_EQ(RM_GetFlashPart(agent.host(), THERE, &part), 2u);
    EXPECT_EQ(RRM_GetFlashPart(agent.host(), THERE, &part), 0u);
    EXPECT_EQ(part, ownPart);

    ASSERT_EQ(RM_SetTrunkMode(agent.host(), THERE, 2), 0u);
    EXPECT_EQ(RM_SetTrunkMode(agent.host(), THERE, 2), 1u) << "870 does not fit a byte";
    ASSERT_EQ(RM_ResetHBA(agent.host(), THERE), 0u);
    EXPECT_EQ(described(agent.host(), THERE), "2 ports 4 links, mode 2/2 in sync, ff 128G, 0302010000010203");
    EXPECT_EQ(RM_GetSffData(agent.host(), THERE, &there, &size), 118u);
    ASSERT_EQ(readLanes(agent.host(), THERE, lanes), 0u);
    EXPECT_EQ(lanesIn(lanes), "01-3");
    EXPECT_FLOAT_EQ(lanes.lanes[3].summary.RxPower, 0.55f);
    EXPECT_EQ(readLanes(agent.host(), THERE, lanes, 3795), 1u);
    agent.sendOrder("surplus 1000");
    EXPECT_EQ(described(agent.host(), THERE), "188");
    EXPECT_EQ(readLanes(agent.host(), THERE, lanes), 0u);
    EXPECT_EQ(lanes.laneCount, 4u);
}

TEST_F(RemoteTrunks, RepliesAreNotTrusted)
{
    const struct {
        const char *count, *length;
        size_t bytes;
        RM_STATUS status;
        uint32_t lanes;
    } replies[] = {
        {"04000000", "000003b4", 2 * 948, 0, 2}, {"04000000", "000003b4", 2 * 948 + 4, 188, 0},
        {"01000000", "000003b4", 948, 1, 0},     {"02000000", "000003b8", 4 * 948, 1, 0},
        {"ffffffff", "000003b4", 5 * 948, 0, 4}, {"02000000", "000003b4", 10 * 948, 1, 0},
    };
    for (const auto& reply : replies) {
        answerWithLanes(reply.count, reply.length, reply.bytes);
        EXPECT_EQ(readLanes(agent.host(), THERE, lanes), reply.status) << reply.bytes;
        EXPECT_EQ(lanes.laneCount, reply.lanes);
        EXPECT_EQ(strlen(lanes.lanes[0].summary.DateCode), reply.lanes ? 8u : 0u);
    }
    EXPECT_EQ(RM_GetSffData(agent.host(), THERE, lanes.lanes, &(size = 900)), 1u);
    EXPECT_EQ(lanes.lanes[0].version, 0u);

    const std::string head = "answer 761 " + formatHex(parseHex("03000000 0a102400 80024000") + std::string(236, 0));
    const std::string words = "0000000200000001000000020000000000000000000000010000000" + std::string(33, '0');
    for (const std::string& map : {std::string(), std::string(32, '0')}) {
        agent.sendOrder(head + words + map);
        EXPECT_EQ(described(agent.host(), THERE), "1 ports 2 links, mode 0/0 in sync, 0001020300010203");
    }
    agent.sendOrder(head + words.substr(8));
    EXPECT_EQ(described(agent.host(), THERE), "188");
}
