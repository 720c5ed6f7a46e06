// run: simhost --scenario fcoe_chip.scn --net rm-chip=10.67.0.1
// run: threads
// Reads and changes the settings of the FCoE chip with the public functions, on this host and on a remote host.
#include <gmock/gmock.h>

#include <thread>

#include "RmChip.h"
#include "rmapi/fcoechip/tests/ChipTest.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/Sweep.h"
#include "simulation/testing/TestAgent.h"

using testing::ElementsAre;

namespace {

constexpr HBA_NAME LOCAL_HOST{}, CIM_HOST{{HOST_CIM}}, UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};
constexpr uint32_t PARAMETERS[] = {ZOZOVI_PAUSE_TYPE, ZOZOVI_PPP_PRIORITY, ZOZOVI_FCOE_PRIORITY,
                                   ZOZOVI_PORT_TYPE,  ZOZOVI_FCOE_FORMAT,  ZOZOVI_PFC_FLAG};
constexpr RM_ETS_PG GROUPS = {3, {0x0F, 0xF0, 0x03, 4, 5, 6, 7, 8}, {50, 30, 20, 14, 15, 16, 17, 18}};
const RM_CHIP_FIP_PARAMS FIP_OFF = {.off = {0x0EFC77, 0x1234}};
const RM_CHIP_FIP_PARAMS FIP_ON = {.FipMode = 1,
                                   .on = {{{1, 2, 3, 4, 5, 6, 7, 8}}, {{9, 8, 7, 6, 5, 4, 3, 2}}, 3, 0, 7, 1002}};

// A list of forwarders with the given capacity
class FcfList {
public:
    explicit FcfList(uint32_t capacity) : m_words(2 + 10 * size_t{capacity}) { m_words[0] = capacity; }
    RM_CHIP_FCF_LIST* operator->() { return reinterpret_cast<RM_CHIP_FCF_LIST*>(m_words.data()); }
    operator RM_CHIP_FCF_LIST*() { return operator->(); }

private:
    std::vector<uint32_t> m_words;
};

std::vector<uint32_t> wordsOf(const auto& record)
{
    const auto words = std::bit_cast<std::array<uint32_t, sizeof record / 4>>(record);
    return {words.begin(), words.end()};
}

// The functions that need firmware of the second generation
using Call = RM_STATUS (*)(HBA_NAME host, HBA_NAME port);
template <typename Record, auto GET>
RM_STATUS readRecord(HBA_NAME host, HBA_NAME port)
{
    Record record;
    return GET(host, port, &record);
}
const Call DCB_CALLS[] = {
    readRecord<RM_CEE_ADDL_PARAMS, RM_CEE_GetAddlParams>,
    readRecord<RM_ETS_PG_INFO, RM_GetEtsPgInfo>,
    readRecord<RM_CHIP_FIP_PARAMS, RM_GetFcoeFipParams>,
    [](HBA_NAME host, HBA_NAME port) { return RM_GetFcfList(host, port, FcfList(8)); },
    [](HBA_NAME host, HBA_NAME port) { return RM_SetEtsPgInfo(host, port, &GROUPS); },
    [](HBA_NAME host, HBA_NAME port) { return RM_SetFcoeFipParams(host, port, &FIP_ON); },
};

auto allCalls()
{
    std::vector<std::function<RM_STATUS(HBA_NAME, HBA_NAME)>> calls(std::begin(DCB_CALLS), std::end(DCB_CALLS));
    calls.push_back(readRecord<ZozoviParams, RM_GetZozoviParams>);
    for (const uint32_t parameter : PARAMETERS)
        calls.push_back([=](HBA_NAME host, HBA_NAME port) { return RM_SetZozoviParam(host, port, parameter, 77); });
    return calls;
}

// ---- Checks for both hosts. The chip reports 128 forwarders.

// Changes the parameters of the second port, and checks those of both ports.
void checkParameters(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    constexpr uint32_t UNKNOWN_PARAMETER = 7;
    for (const uint32_t parameter : PARAMETERS)
        EXPECT_EQ(RM_SetZozoviParam(host, second, parameter, 0x10000 + parameter), RM_STATUS_OK);
    EXPECT_EQ(RM_SetZozoviParam(host, second, UNKNOWN_PARAMETER, 1), RM_STATUS_ERROR_PARAM_VALUE);
    ZozoviParams params;
    ASSERT_EQ(RM_GetZozoviParams(host, first, &params), RM_STATUS_OK);
    EXPECT_THAT(wordsOf(params), ElementsAre(0x04016102, 0x50, 0, 0xABCD0001, 1, 56, 304, 3, 2, 8, 3, 1, 0x10005, 0x21,
                                             0x20, 5, 0x31, 0x41));
    ASSERT_EQ(RM_GetZozoviParams(host, second, &params), RM_STATUS_OK);
    EXPECT_THAT(wordsOf(params), ElementsAre(0x04016102, 0x50, testing::_, 0xABCD0001, 0, 56, 304, 3, 0x10001, 0x10002,
                                             0x10003, 0x10004, 0x10005, 0x22, 0x40, 6, 0x32, 0x41));
    RM_CEE_ADDL_PARAMS additional;
    ASSERT_EQ(RM_CEE_GetAddlParams(host, first, &additional), RM_STATUS_OK);
    EXPECT_THAT(wordsOf(additional), ElementsAre(1, 6, 0x80000000));
}

void checkPriorityGroups(HBA_NAME host, HBA_NAME port)
{
    EXPECT_EQ(RM_SetEtsPgInfo(host, port, &GROUPS), RM_STATUS_OK);
    // The bandwidths must be 100 % together, a priority can only be in one group, and there must be three groups.
    for (const RM_ETS_PG& wrong : {RM_ETS_PG{3, {1, 2, 4}, {50, 30, 19}}, RM_ETS_PG{3, {1, 2, 4}, {200, 100, 56}},
                                   RM_ETS_PG{3, {1, 3, 5}, {50, 30, 20}}, RM_ETS_PG{2, {1, 2}, {50, 50}}})
        EXPECT_EQ(RM_SetEtsPgInfo(host, port, &wrong), RM_STATUS_ERROR_INVALID_ARG);
    const RM_ETS_PG_INFO expected = {
        8, 1, {2, {0x18, 0xE7}, {60, 40}}, GROUPS, {0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17}, {1, 2}, {2, 3, 3}};
    RM_ETS_PG_INFO info;
    ASSERT_EQ(RM_GetEtsPgInfo(host, port, &info), RM_STATUS_OK);
    EXPECT_EQ(wordsOf(info), wordsOf(expected));
}

void checkFip(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    EXPECT_EQ(RM_SetFcoeFipParams(host, first, &FIP_OFF), RM_STATUS_OK);
    EXPECT_EQ(RM_SetFcoeFipParams(host, second, &FIP_ON), RM_STATUS_OK);
    RM_CHIP_FIP_PARAMS params{};
    ASSERT_EQ(RM_GetFcoeFipParams(host, first, &params), RM_STATUS_OK);
    EXPECT_THAT((std::array<uint32_t, 4>{params.version, params.FipMode, params.off.FcMap, params.off.value}),
                ElementsAre(1, 0, 0x0EFC77, 0x1234));
    ASSERT_EQ(RM_GetFcoeFipParams(host, second, &params), RM_STATUS_OK);
    // The chip receives the default addressing.
    RM_ChipFipOn expected = FIP_ON.on;
    expected.preferredAddressing = 2;
    expected.value = 0xFFFF;
    EXPECT_EQ(params.FipMode, 1);
    EXPECT_EQ(memcmp(&params.on, &expected, sizeof expected), 0);
}

void checkForwarders(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    FcfList all(128), ofSecond(128), tooSmall(2);
    ASSERT_EQ(RM_GetFcfList(host, first, all), RM_STATUS_OK);
    EXPECT_EQ(all->count, 128u);
    EXPECT_EQ(all->value, 0x700u);
    const RM_CHIP_FCF_ENTRY last = {{0x0E, 0xFC, 0, 0x10, 0, 127},
                                    0x17F,
                                    {{0x20, 1, 2, 3, 4, 5, 0, 127}},
                                    {{0x10, 1, 2, 3, 4, 5, 0, 127}},
                                    0x0EFC7F,
                                    8127,
                                    0x27F,
                                    0x37F,
                                    0x47F,
                                    0x57F};
    EXPECT_EQ(wordsOf(all->entries[127]), wordsOf(last));
    ASSERT_EQ(RM_GetFcfList(host, second, ofSecond), RM_STATUS_OK);
    EXPECT_EQ(ofSecond->count, 127u);
    EXPECT_EQ(ofSecond->entries[0].Mac[4], 1);
    // If the list is too small, the caller receives the necessary capacity.
    EXPECT_EQ(RM_GetFcfList(host, first, tooSmall), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(tooSmall->count, 128u);
}

void checkAllSettings(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    checkParameters(host, first, second);
    checkPriorityGroups(host, first);
    checkFip(host, first, second);
    checkForwarders(host, first, second);
}

// ---- Local ports

using ChipSettings = ChipTest;

TEST_F(ChipSettings, OnlinePortKeepsTheModeOfTheChip)
{
    changeChipSetting("fcfs", "128");
    sim::setLink(second, sim::LinkState::Down);
    checkAllSettings(LOCAL_HOST, wwpnOf(first), wwpnOf(second));
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL, sim::chipCommand(SET_MODE)), 0u);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, ChipReturnsToNormalModeAfterEachFailure)
{
    const auto calls = allCalls();
    sim::setLink(second, sim::LinkState::Down);
    const sim::FcoeChip before = chip();

    for (const auto& call : calls) {
        SCOPED_TRACE(&call - calls.data());
        sim::testWithEachCallFailing({
            .prepare = [&] { chip() = before; },
            .operation = [&] { return call(LOCAL_HOST, wwpnOf(second)); },
            .check =
                [&](const sim::Outcome& outcome) {
                    // The second command for the mode ends maintenance mode. If it fails, it is repeated.
                    const bool wasEndOfMaintenance =
                        outcome.failedCall.command == sim::chipCommand(SET_MODE) && outcome.callsBefore == 1;
                    EXPECT_FALSE(chip().isInMaintenance);
                    EXPECT_TRUE(AdapterLock(second->board));
                    if (wasEndOfMaintenance || outcome.failedCall.name == "HBA_CloseAdapter")
                        return;
                    EXPECT_NE(outcome.status, RM_STATUS_OK);
                    EXPECT_EQ(memcmp(&chip(), &before, sizeof before), 0);
                },
        });
    }
}

TEST_F(ChipSettings, MaintenanceModeEndsEvenIfItsCommandHasReportedAFailure)
{
    sim::setLink(first, sim::LinkState::Down);
    sim::injectFault({.call = sim::CHIP_CALL, .result = 1, .takesEffect = true});
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), 3, 5), RM_STATUS_ERROR);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, CallsWaitForEachOtherButNotForOtherOwnersOfThePort)
{
    sim::setLink(first, sim::LinkState::Down);
    sim::injectFault({.call = sim::CHIP_CALL, .times = 0, .delayMs = 10, .takesEffect = true});
    {
        std::jthread other([&] { EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), 1, 71), RM_STATUS_OK); });
        EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), 2, 72), RM_STATUS_OK);
    }
    EXPECT_EQ(chip().channels[0].pauseType, 71u);
    EXPECT_EQ(chip().channels[0].pausePriorities, 72u);

    // Another owner holds the semaphore of the port.
    const AdapterLock held(board);
    sim::resetCallCounts();
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), 3, 5), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL), 0u);
}

TEST_F(ChipSettings, PortDoesNotEndMaintenanceModeDuringACallForAnotherPort)
{
    constexpr uint32_t CHANGES = 200;
    const auto change = [](const sim::Port& port) {
        for (uint32_t value = 1; value <= CHANGES; ++value)
            ASSERT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(port), ZOZOVI_FCOE_PRIORITY, value), RM_STATUS_OK) << value;
    };
    sim::setLink(first, sim::LinkState::Down);
    sim::setLink(second, sim::LinkState::Down);
    ChildProcess other([&] { change(second); });
    change(first);
    EXPECT_TRUE(other.waitForSuccess());
    for (const sim::ChipChannel& channel : chip().channels)
        EXPECT_EQ(channel.fcoePriority, CHANGES);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, OnlyOfflinePortsNeedTheSemaphoresOfAllPorts)
{
    const AdapterLock held(second->board);
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 5), RM_STATUS_OK);
    EXPECT_EQ((readRecord<ZozoviParams, RM_GetZozoviParams>(LOCAL_HOST, wwpnOf(first))), RM_STATUS_OK);
    sim::setLink(first, sim::LinkState::Down);
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 6), RM_STATUS_ERROR);
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
    EXPECT_EQ(chip().channels[0].fcoePriority, 5u);
}

TEST_F(ChipSettings, UnsupportedCallsAreRefused)
{
    // The chip has firmware of the first generation.
    changeChipSetting("version", "0x00016102");
    sim::setLink(first, sim::LinkState::Down);
    for (const Call call : DCB_CALLS) {
        sim::resetCallCounts();
        EXPECT_EQ(call(LOCAL_HOST, wwpnOf(first)), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
        EXPECT_EQ(countSentCommands(SET_MODE), 2u) << "maintenance mode must begin and end";
        EXPECT_EQ(call(LOCAL_HOST, wwpnOf(withoutChip)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        EXPECT_EQ(call(CIM_HOST, UNKNOWN_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);
    }
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_PFC_FLAG, 1), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_FORMAT, 1), RM_STATUS_OK);
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(withoutChip), ZOZOVI_FCOE_FORMAT, 1),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ((readRecord<ZozoviParams, RM_GetZozoviParams>(LOCAL_HOST, wwpnOf(withoutChip))),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(LRM_SetZozoviParam(UNKNOWN_PORT, ZOZOVI_FCOE_FORMAT, 1), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(LRM_SetEtsPgInfo(UNKNOWN_PORT, &GROUPS), RM_STATUS_ERROR_INVALID_HANDLE);

    // Null pointers, and lists whose capacity is not allowed
    EXPECT_EQ(RM_GetZozoviParams(LOCAL_HOST, wwpnOf(first), nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_CEE_GetAddlParams(LOCAL_HOST, wwpnOf(first), nullptr), RM_STATUS_ERROR_INVALID_ARG);
    for (const uint32_t capacity : {0, 129})
        EXPECT_EQ(RM_GetFcfList(CIM_HOST, wwpnOf(first), FcfList(capacity)), RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(ChipSettings, ListContainsNoMoreForwardersThanItsCapacity)
{
    changeChipSetting("damage", "fcf-count");
    FcfList list(3);
    EXPECT_EQ(RM_GetFcfList(LOCAL_HOST, wwpnOf(first), list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 3u);
}

// ---- Remote ports

class ChipSettingsThere : public ChipTest {
protected:
    ChipSettingsThere() { OOB_RizOBTcpSockInit(); }
    ~ChipSettingsThere() override { OOB_RizOBTcpSockUninit(); }

    // Makes the agent reply with success. The reply has the given size, and contains only its header and the word at
    // offset 108.
    void setReply(const std::string& opcode, size_t size, const std::string& word = "00000000") const
    {
        constexpr size_t WORD_OFFSET = 108, DIGITS_PER_BYTE = 2;
        std::string bytes = "020000000a10200080020000";
        bytes.resize(DIGITS_PER_BYTE * WORD_OFFSET, '0');
        bytes += word;
        bytes.resize(DIGITS_PER_BYTE * size, '0');
        agent.sendOrder("answer " + opcode + " " + bytes);
    }

    // Reads all settings that the functions can change.
    auto readSettings(HBA_NAME name) const
    {
        ZozoviParams params{};
        RM_ETS_PG_INFO groups{};
        RM_CHIP_FIP_PARAMS fip{};
        EXPECT_EQ(RM_GetZozoviParams(host, name, &params), RM_STATUS_OK);
        EXPECT_EQ(RM_GetEtsPgInfo(host, name, &groups), RM_STATUS_OK);
        EXPECT_EQ(RM_GetFcoeFipParams(host, name, &fip), RM_STATUS_OK);
        return std::tuple(wordsOf(params), wordsOf(groups), wordsOf(fip));
    }

    const sim::TestAgent agent{"rm-chip=10.67.0.2", "adapterctl set 0 fcoe-chip.fcfs 128", "second_fcoe_chip.scn"};
    const HBA_NAME host = agent.host(), port = remoteWwpnOf(first);
};

TEST_F(ChipSettingsThere, SettingsAreChangedAndReadBack)
{
    checkAllSettings(host, port, remoteWwpnOf(second));
    for (const Call call : DCB_CALLS)
        EXPECT_EQ(call(host, remoteWwpnOf(withoutChip)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The console of a remote chip only supports tests without parameters.
    constexpr uint32_t SET_MAINTENANCE_TEST = 3, UNKNOWN_TEST = 11;
    agent.sendOrder("normal");
    EXPECT_EQ(RM_ZozoviTest(host, port, SET_MAINTENANCE_TEST, 1, 2, 3, 4, 5, 6), RM_STATUS_OK);
    const std::string request = agent.receivedRequests().at(0);
    EXPECT_EQ(request.size(), 136u);
    EXPECT_EQ(request.substr(108, 12), std::string("\0\0\0\3\0\0\0\0\0\0\0\0", 12))
        << "the request must contain the number of the test, but no parameters";
    ZozoviParams params;
    EXPECT_EQ(RM_GetZozoviParams(host, port, &params), RM_STATUS_OK);
    EXPECT_EQ(params.MaintStatus, 1u);
    EXPECT_EQ(RM_ZozoviTest(host, port, UNKNOWN_TEST, 0, 0, 0, 0, 0, 0), RM_STATUS_ERROR_INVALID_ARG);
}

// The same call on this host shows how many commands the call sends to the chip. The last command ends maintenance
// mode. The first port is online, so reading its settings does not change the mode of the chip.
TEST_F(ChipSettingsThere, ChipReturnsToNormalModeAfterEachFailure)
{
    sim::setLink(second, sim::LinkState::Down);
    agent.sendOrder("adapterctl link " + std::to_string(second->board) + " down");
    agent.sendOrder("adapterctl set 0 fcoe-chip.fcfs 3");
    const auto calls = allCalls();
    for (const auto& call : calls) {
        sim::resetCallCounts();
        ASSERT_EQ(call(LOCAL_HOST, wwpnOf(second)), RM_STATUS_OK);
        const uint32_t lastCommand = sim::callCount(-1, sim::CHIP_CALL) - 1;
        const auto before = readSettings(remoteWwpnOf(second));
        for (uint32_t failingCommand = 0; failingCommand <= lastCommand; ++failingCommand) {
            SCOPED_TRACE(testing::Message() << "call " << &call - calls.data() << ", command " << failingCommand);
            agent.sendOrder("chip-refuses " + std::to_string(failingCommand));
            EXPECT_EQ(call(host, remoteWwpnOf(second)) == RM_STATUS_OK, failingCommand == lastCommand)
                << "the last command must be repeated";
            ZozoviParams params{.MaintStatus = 1};
            EXPECT_EQ(RM_GetZozoviParams(host, port, &params), RM_STATUS_OK);
            EXPECT_EQ(params.MaintStatus, 0u);
            EXPECT_TRUE(failingCommand == lastCommand || readSettings(remoteWwpnOf(second)) == before);
        }
    }
}

TEST_F(ChipSettingsThere, ShortRepliesAndRefusalsAreReported)
{
    // A reply with fewer bytes than minSize is refused.
    const struct {
        const char* opcode;
        Call call;
        size_t minSize;
    } reads[] = {{"134", DCB_CALLS[0], 120},
                 {"135", DCB_CALLS[1], 184},
                 {"137", DCB_CALLS[2], 140},
                 {"139", DCB_CALLS[3], 116 + 3 * 42},
                 {"10e", readRecord<ZozoviParams, RM_GetZozoviParams>, 208}};
    for (const auto& [opcode, call, minSize] : reads) {
        SCOPED_TRACE(opcode);
        for (const size_t size : {size_t{110}, minSize - 1, minSize}) {
            setReply(opcode, size, "00000003");
            EXPECT_EQ(call(host, port), size == minSize ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA) << size;
        }
    }

    // The agent refuses the requests. Its reply can contain a second status in the data. The two functions convert these
    // statuses differently.
    const std::pair<std::string, std::array<RM_STATUS, 2>> refusals[] = {
        {"1 0 0", {RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR}},
        {"1 0 40", {RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_HBA_BUSY}},
        {"9 0 40", {RM_STATUS_ERROR_HBA_BUSY, RM_STATUS_ERROR_HBA_BUSY}},
        {"ff 0 0", {RM_STATUS_ERROR, RM_STATUS_ERROR}},
    };
    for (const auto& [refusal, statuses] : refusals) {
        agent.sendOrder("refuse 136 " + refusal);
        agent.sendOrder("refuse 11c " + refusal);
        EXPECT_EQ(RM_SetEtsPgInfo(host, port, &GROUPS), statuses[0]) << refusal;
        EXPECT_EQ(RM_SetZozoviParam(host, port, 1, 1), statuses[1]) << refusal;
    }
    EXPECT_EQ(RM_SetFcoeFipParams(host, port, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetZozoviParams(host, port, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

}  // namespace
