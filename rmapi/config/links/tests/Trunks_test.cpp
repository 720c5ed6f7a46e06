// CTest runs this file on a simulated host: --scenario trunks.scn --net trunks=10.73.0.1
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
// A trunk consists of lanes. Each lane is a link with a transceiver of its own.
constexpr uint32_t LANE_SIZE = 948;                 // size of the data of one transceiver
constexpr uint32_t LANES_SIZE = 4 + 4 * LANE_SIZE;  // the number of lanes, and the data of four transceivers

constexpr bool KEEP_POWER = false;  // an argument of sim::reboot()

// A value of the setting "port-names": the numbers that the adapter reports for its four links. The default is "0123".
constexpr char REVERSED_LINKS[] = "3210";

// Replaces the default preparation of a sweep (see Sweep.h), which would undo all changes of the adapters before each
// repetition.
void keepAdapters() {}

class Trunks : public StartedAdapterTest {
protected:
    static void setTrunkModeAndReboot(const sim::Port& port, int mode)
    {
        ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(port), mode), RM_STATUS_OK);
        sim::reboot(KEEP_POWER);
    }
    // Describes the trunks of an adapter, or returns the status code of a failed read. For example, "port 0: 32--"
    // means that port 0 uses the links 3 and 2.
    static std::string describeTrunks(HBA_NAME host, HBA_NAME port)
    {
        constexpr uint8_t NO_LINK = 0xFF;
        RM_TRUNK_INFO info{.version = TRUNK_INFO_WITH_LINK_MAP};
        if (const RM_STATUS failed = RM_GetTrunkInfo(host, port, &info))
            return std::to_string(failed);
        testing::Message text;
        text << info.portCount << " ports, " << info.linkCount << " links, mode " << info.trunkMode << ", next mode "
             << info.configuredTrunkMode << (info.inSync ? ", in sync\n" : "\n");
        for (const RM_TrunkEntry& trunk : std::span(info.trunks, info.trunkCount))
            text << "trunk of links " << listBits(trunk.links & 0xF) << ", up: " << listBits(trunk.links >> 4) << ", "
                 << mapTrunkSpeed(trunk.speed) << " Gbit/s\n";
        for (int i = 0; i < 2; ++i) {
            text << "port " << i << ": ";
            for (const uint8_t link : info.linkMap[i])
                text << (link == NO_LINK ? "-" : std::to_string(link));
            text << "\n";
        }
        return text.GetString();
    }
    // Returns the numbers of the bits that are set, for example "01" for 0x3.
    static std::string listBits(int mask)
    {
        std::string numbers;
        for (int bit = 0; bit < 4; ++bit)
            if (mask & 1 << bit)
                numbers += std::to_string(bit);
        return numbers;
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
        data = {.laneCount = 2 * info.trunkMode};  // two lanes in mode 1, and four lanes in mode 2
        return RM_GetTrunkedSffData(host, port, &info, &data, &size);
    }

    sim::Port& first = port(ZEVUDE);
    sim::Port& second = port(ZEVUDE, 1);
    RM_TRUNKED_SFF_DATA laneData{};
};

class RemoteTrunks : public Trunks {
protected:
    RemoteTrunks() { OOB_RizOBTcpSockInit(); }
    ~RemoteTrunks() override { OOB_RizOBTcpSockUninit(); }

    // Prepares the agent's reply to readLanes(). The reply says that it contains `laneCount` records with `recordSize`
    // bytes each. In fact, the reply contains `dataSize` bytes.
    void prepareLanesReply(uint32_t laneCount, uint32_t recordSize, size_t dataSize)
    {
        const std::string requestMark = "000000c9", status = "00000000";
        // Agents send the size of a record in big-endian order, but the number of lanes in little-endian order.
        const uint32_t bigEndianSize = __builtin_bswap32(recordSize);
        agent.sendOrder(formatOrderToReplyWithPayload(
            opcodes::TRUNK_TRANSCEIVERS, requestMark + status + hexText(&bigEndianSize, 4) + hexText(&laneCount, 4) +
                                             formatHex(std::string(dataSize, '\x11'))));
    }

    // A port of the simulated second host, on an adapter of the model KZ35002
    static constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 11}};
    sim::TestAgent agent{"trunks=10.73.0.2", "adapterctl set 11 transceiver.2 none; adapterctl set 11 port-names 3210"};
};

}  // namespace

TEST_F(Trunks, ModeTakesEffectAfterReset)
{
    // A line such as "trunk of links 01" counts the links from 0. A line such as "port 0: 32--" contains the numbers
    // that are printed on the adapter. Here they are reversed: link 0 has the printed number 3. "in sync" means that
    // the present mode is also the next mode.
    first.changeSetting("port-names", REVERSED_LINKS);
    second.changeSetting("port-names", REVERSED_LINKS);
    const std::string noTrunks =
        "port 0: ----\n"
        "port 1: ----\n";
    const std::string twoTrunks =
        "trunk of links 01, up: 01, 64 Gbit/s\n"
        "trunk of links 23, up: 23, 64 Gbit/s\n"
        "port 0: 32--\n"
        "port 1: 10--\n";
    // All links belong to port 0. The numbers of port 1 have no meaning.
    const std::string oneTrunk =
        "trunk of links 0123, up: 0123, 128 Gbit/s\n"
        "port 0: 3210\n"
        "port 1: 0123\n";
    const struct {
        const char* title;
        int newMode;
        std::string beforeReset, afterReset;
    } steps[] = {
        {.title = "from no trunk to two trunks",
         .newMode = TRUNK_TWO_LINKS,
         .beforeReset = "2 ports, 4 links, mode 0, next mode 1\n" + noTrunks,
         .afterReset = "2 ports, 4 links, mode 1, next mode 1, in sync\n" + twoTrunks},
        {.title = "from two trunks to one trunk",
         .newMode = TRUNK_FOUR_LINKS,
         .beforeReset = "2 ports, 4 links, mode 1, next mode 2\n" + twoTrunks,
         .afterReset = "2 ports, 4 links, mode 2, next mode 2, in sync\n" + oneTrunk},
        {.title = "from one trunk to no trunk",
         .newMode = TRUNK_NONE,
         .beforeReset = "2 ports, 4 links, mode 2, next mode 0\n" + oneTrunk,
         .afterReset = "2 ports, 4 links, mode 0, next mode 0, in sync\n" + noTrunks},
    };
    uint32_t size = sizeof(RM_SFF_DATA);
    for (const auto& step : steps) {
        SCOPED_TRACE(step.title);
        // The mode belongs to the whole adapter: the first port already has the mode that was set for the second port.
        ASSERT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(second), step.newMode), RM_STATUS_OK);
        EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(first), step.newMode), RM_STATUS_ERROR_TRUNKING_SAME_MODE);
        EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(second)), step.beforeReset);
        ASSERT_EQ(RM_ResetHBA(LOCAL_HOST, wwpnOf(first)), RM_STATUS_OK);
        EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(second)), step.afterReset);

        // RM_GetSffData() fails for a port that belongs to a trunk.
        EXPECT_EQ(RM_GetSffData(LOCAL_HOST, wwpnOf(first), laneData.lanes, &size),
                  step.newMode == TRUNK_NONE ? RM_STATUS_OK : RM_STATUS_ERROR_TRUNKING_ENABLED);
    }

    // The next adapter has one port and two links. If both links are down, the trunk is still reported, with the sum of
    // the speeds of its links.
    setTrunkModeAndReboot(port(ZEVUDE_PLUS), TRUNK_TWO_LINKS);
    sim::setLink(port(ZEVUDE_PLUS), sim::LinkState::Down);
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(port(ZEVUDE_PLUS))),
              "1 ports, 2 links, mode 1, next mode 1, in sync\n"
              "trunk of links 01, up: , 128 Gbit/s\n"
              "port 0: 01--\n"
              "port 1: ----\n");

    // A caller can request the older version 1 of the record. It has no link map, so the map must not change.
    RM_TRUNK_INFO info{.version = 1, .linkMap = {{7}}};
    EXPECT_EQ(RM_GetTrunkInfo(LOCAL_HOST, wwpnOf(port(ZEVUDE_PLUS)), &info), RM_STATUS_OK);
    EXPECT_EQ(info.linkMap[0][0], 7);

    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    EXPECT_EQ(LRM_SetTrunkMode(UNKNOWN_PORT, TRUNK_TWO_LINKS), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
}

TEST_F(Trunks, InvalidCombinationOfLinksIsError)
{
    // Without the fourth link, the trunk of the second port has only one link. So the trunks cannot be read, and
    // describeTrunks() returns the status code.
    setTrunkModeAndReboot(first, TRUNK_TWO_LINKS);
    second.changeSetting("links", "3");
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(first)), std::to_string(RM_STATUS_ERROR));

    // The adapter has only two links for its two ports. So it cannot have a trunk.
    first.changeSetting("links", "2");
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(first)), std::to_string(RM_STATUS_ERROR));

    // An adapter with four links needs a second port for its second trunk. This adapter has only one port, and refuses
    // the mode.
    port(ZEVUDE_PLUS).changeSetting("links", "4");
    EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(port(ZEVUDE_PLUS)), TRUNK_TWO_LINKS),
              RM_STATUS_ERROR_HW_NOT_SUPPORTED);
}

TEST_F(Trunks, ReportsFailuresAndDoesNotUseOtherAdapters)
{
    const HBA_NAME name = wwpnOf(first);
    const AdapterLock lockOfOtherAdapter(port(ZEVUDE_PLUS)->board);  // the calls below must not need this adapter

    // Set the mode repeatedly. Each time, a different call to the driver library or the HBA API fails. The mode must be
    // set if, and only if, RM_SetTrunkMode() reports success.
    sim::testWithEachCallFailing({
        .operation = [&] { return RM_SetTrunkMode(LOCAL_HOST, name, TRUNK_FOUR_LINKS); },
        .check =
            [&](const sim::Outcome& outcome) {
                const bool isSet = outcome.status == RM_STATUS_OK;
                EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, name, TRUNK_FOUR_LINKS),
                          isSet ? RM_STATUS_ERROR_TRUNKING_SAME_MODE : RM_STATUS_OK);
            },
    });

    // Read the trunks, and let a different call fail each time. describeTrunks() then returns the status as a text. The
    // reversed link numbers show whether the library wrongly reports its default numbers after a failure.
    sim::reboot(KEEP_POWER);  // activates the mode that was set above
    first.changeSetting("port-names", REVERSED_LINKS);
    const std::string correctText = describeTrunks(LOCAL_HOST, name);
    std::string text;
    sim::testWithEachCallFailing({
        // keepAdapters() does nothing. By default, the adapters would lose their settings before each repetition.
        .prepare = keepAdapters,
        .operation =
            [&] {
                text = describeTrunks(LOCAL_HOST, name);
                return text == correctText ? RM_STATUS_OK : RM_STATUS_ERROR;
            },
        .check =
            [&](const sim::Outcome& outcome) {
                EXPECT_THAT(text, testing::AnyOf(correctText, std::to_string(RM_STATUS_ERROR),
                                                 std::to_string(RM_STATUS_ERROR_MAILBOX_FAILED)));
                EXPECT_NE(outcome.failedCall.board, port(ZEVUDE_PLUS)->board)
                    << "the library must not use the other adapter";
            },
    });
}

TEST_F(Trunks, FailureDoesNotLookLikeMissingSupport)
{
    // The library forgets what the ports support, and cannot find out whether the port supports trunks.
    constexpr int READ_TOPOLOGY = 0x95;  // a command to the adapter
    RizClearCNAMgmt();
    const int fault = sim::injectFault(
        {.board = first->board, .command = READ_TOPOLOGY, .times = sim::ALL_CALLS, .result = KDL_FAILED});
    EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(first), TRUNK_FOUR_LINKS), RM_STATUS_ERROR_MAILBOX_FAILED);
    EXPECT_EQ(describeTrunks(LOCAL_HOST, wwpnOf(first)), std::to_string(RM_STATUS_ERROR_MAILBOX_FAILED));

    // When the command succeeds again, the mode can be set.
    sim::removeFault(fault);
    EXPECT_EQ(RM_SetTrunkMode(LOCAL_HOST, wwpnOf(first), TRUNK_FOUR_LINKS), RM_STATUS_OK);
}

TEST_F(Trunks, ReadsTransceiverOfEachLane)
{
    // The port does not belong to a trunk yet.
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(first), laneData), RM_STATUS_ERROR_INVALID_ARG);

    // The trunk of the second port consists of the lanes 2 and 3. If a call fails, the lanes 0 and 1 of the first port
    // must not be returned instead.
    setTrunkModeAndReboot(first, TRUNK_TWO_LINKS);
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(second), laneData), RM_STATUS_OK);
    EXPECT_EQ(listLanes(laneData), "23");

    // Some programs always request four lanes. They receive the two lanes of the port, and not those of another port.
    const RM_TRUNK_INFO twoTrunks{.linkCount = 4, .trunkMode = TRUNK_TWO_LINKS};
    const struct {
        const sim::Port& port;
        const char* expectedLanes;
    } rows[] = {{first, "01--"}, {second, "23--"}};
    for (const auto& row : rows) {
        memset(&laneData, 0xA5, sizeof laneData);
        laneData.laneCount = TRUNK_MAX_LINKS;
        uint32_t size = LANES_SIZE;
        EXPECT_EQ(RM_GetTrunkedSffData(LOCAL_HOST, wwpnOf(row.port), &twoTrunks, &laneData, &size), RM_STATUS_OK);
        EXPECT_EQ(listLanes(laneData), row.expectedLanes);
    }

    sim::testWithEachCallFailing({
        // keepAdapters() does nothing. By default, the adapters would lose their settings before each repetition.
        .prepare = keepAdapters,
        .operation = [&] { return readLanes(LOCAL_HOST, wwpnOf(second), laneData); },
        .check =
            [&](const sim::Outcome& outcome) {
                if (outcome.status == RM_STATUS_OK) {
                    EXPECT_THAT(listLanes(laneData), testing::Not(testing::ContainsRegex("[01]")));
                }
            },
    });

    // The trunk consists of four lanes. The third lane has no transceiver.
    setTrunkModeAndReboot(first, TRUNK_FOUR_LINKS);
    first.changeSetting("transceiver.2", "none");
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(first), laneData), RM_STATUS_OK);
    EXPECT_EQ(listLanes(laneData), "01-3");

    // No lane has a transceiver.
    first.changeSetting("transceiver", "none");
    EXPECT_EQ(readLanes(LOCAL_HOST, wwpnOf(first), laneData), RM_STATUS_ERROR);
}

TEST_F(Trunks, FindsDriverParamOnOtherPortsOfAdapter)
{
    // IsDrvParamSetOnHBAPorts() checks the other ports of the same adapter. At the beginning, the parameter is 0 for
    // all ports.
    const HBA_NAME name = wwpnOf(first);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(name, "log-verbose"), 0u);

    // A call for the second port finds the value of the first port. A call for the first port does not, because the
    // function only checks the other ports.
    constexpr uint32_t TEMPORARILY = 0;
    ASSERT_EQ(RM_SetDriverParam(LOCAL_HOST, name, "log-verbose=1", TEMPORARILY), RM_STATUS_OK);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(name, "log-verbose"), 0u);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(wwpnOf(second), "log-verbose"), 1u);
    EXPECT_EQ(IsDrvParamSetOnHBAPorts(wwpnOf(port(ZEVUDE_PLUS)), "log-verbose"), 0u) << "a port of another adapter";
}

TEST_F(RemoteTrunks, TransceiverFlashPartAndTrunksCanBeRead)
{
    // Both hosts report the same data of a transceiver, except for the serial number. So the test compares only the
    // bytes before the serial number.
    constexpr size_t SERIAL_NUMBER_IN_A0 = 68, SERIAL_NUMBER_IN_A2 = 167, SERIAL_NUMBER_IN_SUMMARY = 78;
    RM_SFF_DATA local{}, remote{};
    uint32_t size = sizeof(RM_SFF_DATA);
    ASSERT_EQ(RM_GetSffData(LOCAL_HOST, wwpnOf(first), &local, &size), RM_STATUS_OK);
    ASSERT_EQ(RM_GetSffData(agent.host(), REMOTE_PORT, &remote, &size), RM_STATUS_OK);
    EXPECT_EQ(hexText(remote.pageA0, SERIAL_NUMBER_IN_A0), hexText(local.pageA0, SERIAL_NUMBER_IN_A0));
    EXPECT_EQ(hexText(remote.pageA2, SERIAL_NUMBER_IN_A2), hexText(local.pageA2, SERIAL_NUMBER_IN_A2));
    EXPECT_EQ(hexText(&remote.summary, SERIAL_NUMBER_IN_SUMMARY), hexText(&local.summary, SERIAL_NUMBER_IN_SUMMARY));

    // The flash part of a remote adapter can be read only with the internal function RRM_GetFlashPart().
    int32_t localPart = 0, part = 0;
    EXPECT_EQ(RM_GetFlashPart(LOCAL_HOST, wwpnOf(first), &localPart), RM_STATUS_OK);
    EXPECT_EQ(RM_GetFlashPart(agent.host(), REMOTE_PORT, &part), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(RRM_GetFlashPart(agent.host(), REMOTE_PORT, &part), RM_STATUS_OK);
    EXPECT_EQ(part, localPart);

    // The reply has only one byte for the status, so RM_STATUS_ERROR_TRUNKING_SAME_MODE (870) becomes RM_STATUS_ERROR.
    // After the reset, all links belong to port 0. "3210" are their printed numbers, which the fixture has reversed.
    // The numbers of port 1 have no meaning.
    ASSERT_EQ(RM_SetTrunkMode(agent.host(), REMOTE_PORT, TRUNK_FOUR_LINKS), RM_STATUS_OK);
    EXPECT_EQ(RM_SetTrunkMode(agent.host(), REMOTE_PORT, TRUNK_FOUR_LINKS), RM_STATUS_ERROR);
    ASSERT_EQ(RM_ResetHBA(agent.host(), REMOTE_PORT), RM_STATUS_OK);
    EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT),
              "2 ports, 4 links, mode 2, next mode 2, in sync\n"
              "trunk of links 0123, up: 0123, 128 Gbit/s\n"
              "port 0: 3210\n"
              "port 1: 0123\n");
    EXPECT_EQ(RM_GetSffData(agent.host(), REMOTE_PORT, &remote, &size), RM_STATUS_ERROR_TRUNKING_ENABLED);

    // The fixture has removed the transceiver of the third lane (the setting "transceiver.2"). So this lane has no
    // data.
    ASSERT_EQ(readLanes(agent.host(), REMOTE_PORT, laneData), RM_STATUS_OK);
    EXPECT_EQ(listLanes(laneData), "01-3");
    // The simulated transceivers receive 0.52 mW in lane 0, and 0.01 mW more in each further lane.
    EXPECT_FLOAT_EQ(laneData.lanes[3].summary.RxPower, 0.55f);
    EXPECT_EQ(readLanes(agent.host(), REMOTE_PORT, laneData, LANES_SIZE - 1), RM_STATUS_ERROR)
        << "the buffer is too small";

    // The agent reports 1000 trunks and 1000 lanes more than it sends. The library rejects the reply with the trunks.
    // In the reply with the lanes, it counts only the lanes that it has received.
    agent.sendOrder("surplus 1000");
    EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT), std::to_string(RM_STATUS_ERROR_BAD_DATA));
    EXPECT_EQ(readLanes(agent.host(), REMOTE_PORT, laneData), RM_STATUS_OK);
    EXPECT_EQ(laneData.laneCount, 4u);
}

TEST_F(RemoteTrunks, ChecksSizesInReplies)
{
    // Each row is a reply with the transceivers of the lanes. The library accepts replies of up to 9216 bytes
    // (CT_REPLY_SIZE). Nine records fit into such a reply, but ten do not.
    constexpr uint32_t UNLIMITED = UINT32_MAX;
    const struct {
        const char* title;
        uint32_t laneCount, recordSize;  // as the reply says
        size_t dataSize;                 // the real size of all records
        RM_STATUS expectedStatus;
        uint32_t expectedLanes;
    } replies[] = {
        {"the reply contains two of four lanes", 4, LANE_SIZE, 2 * LANE_SIZE, RM_STATUS_OK, 2},
        {"the third lane is incomplete", 4, LANE_SIZE, 2 * LANE_SIZE + 4, RM_STATUS_ERROR_BAD_DATA, 0},
        {"a valid reply contains at least two lanes", 1, LANE_SIZE, LANE_SIZE, RM_STATUS_ERROR, 0},
        {"the records are too long", 2, LANE_SIZE + 4, 4 * LANE_SIZE, RM_STATUS_ERROR, 0},
        // The number of lanes is wrong, so only the size of the reply and the capacity of the record limit it.
        {"only four of five lanes are used", UNLIMITED, LANE_SIZE, 5 * LANE_SIZE, RM_STATUS_OK, 4},
        {"the whole reply is longer than 9216 bytes", 2, LANE_SIZE, 10 * LANE_SIZE, RM_STATUS_ERROR, 0},
    };
    for (const auto& reply : replies) {
        SCOPED_TRACE(reply.title);
        prepareLanesReply(reply.laneCount, reply.recordSize, reply.dataSize);
        EXPECT_EQ(readLanes(agent.host(), REMOTE_PORT, laneData), reply.expectedStatus);
        EXPECT_EQ(laneData.laneCount, reply.expectedLanes);

        // The text in the reply fills its whole field, and has no terminating zero. The library must add the zero.
        EXPECT_EQ(strlen(laneData.lanes[0].summary.DateCode), reply.expectedLanes ? 8u : 0u);
    }
    uint32_t tooSmallSize = LANE_SIZE - 1;
    EXPECT_EQ(RM_GetSffData(agent.host(), REMOTE_PORT, laneData.lanes, &tooSmallSize), RM_STATUS_ERROR)
        << "the buffer is too small for one transceiver";
    EXPECT_EQ(laneData.lanes[0].version, 0u);

    // An older agent sends no link map, or a map of zeros. Then the library reports the link numbers 0 to 3 for each
    // port.
    //
    // These replies begin with the longer header of revision 3, which formatOrderToReplyWithPayload() does not support.
    // All parts are in hexadecimal digits.
    constexpr size_t REST_OF_HEADER = 228, LINK_MAP_SIZE = 16;
    const std::string revision = "03000000", service = "0a102400", accepted = "80024000";
    const std::string header = revision + service + accepted + formatHex(std::string(REST_OF_HEADER, 0));
    const std::string unusedWordAndStatus = "00000000 00000000";
    const std::string version = "00000002";
    const std::string otherNumbers =
        "00000001"                              // ports
        "00000002"                              // links
        "00000000 00000000 00000001"            // mode, next mode, in sync
        "00000000"                              // number of trunks
        "00000000 00000000 00000000 00000000";  // trunks
    const auto prepareTrunksReply = [&](const std::string& payload) {
        const std::string withoutBlanks = formatHex(parseHex(header + unusedWordAndStatus + payload));
        agent.sendOrder(std::string("reply ") + opcodes::TRUNKS + ' ' + withoutBlanks);
    };
    for (const std::string& linkMap : {std::string(), formatHex(std::string(LINK_MAP_SIZE, 0))}) {
        SCOPED_TRACE(linkMap.empty() ? "no link map" : "a map of zeros");
        prepareTrunksReply(version + otherNumbers + linkMap);
        EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT),
                  "1 ports, 2 links, mode 0, next mode 0, in sync\n"
                  "port 0: 0123\n"
                  "port 1: 0123\n");
    }

    // The version at the beginning of the reply is missing. So the reply is too short.
    prepareTrunksReply(otherNumbers);
    EXPECT_EQ(describeTrunks(agent.host(), REMOTE_PORT), std::to_string(RM_STATUS_ERROR_BAD_DATA));
}
