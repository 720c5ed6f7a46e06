// run: simhost --scenario fcoe_chip.scn --net rm-chip=10.67.0.1
// run: threads
// The chip's settings through the public calls, of this host and of another one.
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

constexpr HBA_NAME HERE{}, CIM_HOST{{HOST_CIM}}, STRANGER{{0x10, 0, 0, 0, 0, 0, 0, 9}};
constexpr RM_ETS_PG GROUPS = {3, {0x0F, 0xF0, 0x03, 4, 5, 6, 7, 8}, {50, 30, 20, 14, 15, 16, 17, 18}};
const RM_CHIP_FIP_PARAMS FIP_OFF = {.off = {0x0EFC77, 0x1234}};
const RM_CHIP_FIP_PARAMS FIP_ON = {.FipMode = 1,
                                   .on = {{{1, 2, 3, 4, 5, 6, 7, 8}}, {{9, 8, 7, 6, 5, 4, 3, 2}}, 3, 0, 7, 1002}};

class FcfList {
public:
    explicit FcfList(uint32_t room) : m_words(2 + 10 * size_t{room}) { m_words[0] = room; }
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

// The calls of the second generation.
using Call = RM_STATUS (*)(HBA_NAME host, HBA_NAME port);
template <typename Record, auto GET>
RM_STATUS get(HBA_NAME host, HBA_NAME port)
{
    Record record;
    return GET(host, port, &record);
}
const Call DCB_CALLS[] = {
    get<RM_CEE_ADDL_PARAMS, RM_CEE_GetAddlParams>,
    get<RM_ETS_PG_INFO, RM_GetEtsPgInfo>,
    get<RM_CHIP_FIP_PARAMS, RM_GetFcoeFipParams>,
    [](HBA_NAME host, HBA_NAME port) { return RM_GetFcfList(host, port, FcfList(8)); },
    [](HBA_NAME host, HBA_NAME port) { return RM_SetEtsPgInfo(host, port, &GROUPS); },
    [](HBA_NAME host, HBA_NAME port) { return RM_SetFcoeFipParams(host, port, &FIP_ON); },
};

auto allCalls()
{
    std::vector<std::function<RM_STATUS(HBA_NAME, HBA_NAME)>> calls(std::begin(DCB_CALLS), std::end(DCB_CALLS));
    calls.push_back(get<ZozoviParams, RM_GetZozoviParams>);
    for (const uint32_t parameter : {1, 2, 3, 4, 5, 6})
        calls.push_back([=](HBA_NAME host, HBA_NAME port) { return RM_SetZozoviParam(host, port, parameter, 77); });
    return calls;
}

// ---- What holds for both hosts. The chip sees 128 forwarders.

void parametersAreReadBack(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    for (const uint32_t parameter : {1, 2, 3, 4, 5, 6})
        EXPECT_EQ(RM_SetZozoviParam(host, second, parameter, 0x10000 + parameter), 0u);
    EXPECT_EQ(RM_SetZozoviParam(host, second, 7, 1), 21u);
    ZozoviParams params;
    ASSERT_EQ(RM_GetZozoviParams(host, first, &params), 0u);
    EXPECT_THAT(wordsOf(params), ElementsAre(0x04016102, 0x50, 0, 0xABCD0001, 1, 56, 304, 3, 2, 8, 3, 1, 0x10005, 0x21,
                                             0x20, 5, 0x31, 0x41));
    ASSERT_EQ(RM_GetZozoviParams(host, second, &params), 0u);
    EXPECT_THAT(wordsOf(params), ElementsAre(0x04016102, 0x50, testing::_, 0xABCD0001, 0, 56, 304, 3, 0x10001, 0x10002,
                                             0x10003, 0x10004, 0x10005, 0x22, 0x40, 6, 0x32, 0x41));
    RM_CEE_ADDL_PARAMS additional;
    ASSERT_EQ(RM_CEE_GetAddlParams(host, first, &additional), 0u);
    EXPECT_THAT(wordsOf(additional), ElementsAre(1, 6, 0x80000000));
}

void groupsAreReadBack(HBA_NAME host, HBA_NAME port)
{
    EXPECT_EQ(RM_SetEtsPgInfo(host, port, &GROUPS), 0u);
    for (const RM_ETS_PG& wrong : {RM_ETS_PG{3, {1, 2, 4}, {50, 30, 19}}, RM_ETS_PG{3, {1, 2, 4}, {200, 100, 56}},
                                   RM_ETS_PG{3, {1, 3, 5}, {50, 30, 20}}, RM_ETS_PG{2, {1, 2}, {50, 50}}})
        EXPECT_EQ(RM_SetEtsPgInfo(host, port, &wrong), 4u);
    const RM_ETS_PG_INFO expected = {
        8, 1, {2, {0x18, 0xE7}, {60, 40}}, GROUPS, {0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17}, {1, 2}, {2, 3, 3}};
    RM_ETS_PG_INFO info;
    ASSERT_EQ(RM_GetEtsPgInfo(host, port, &info), 0u);
    EXPECT_EQ(wordsOf(info), wordsOf(expected));
}

void fipIsReadBack(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    EXPECT_EQ(RM_SetFcoeFipParams(host, first, &FIP_OFF), 0u);
    EXPECT_EQ(RM_SetFcoeFipParams(host, second, &FIP_ON), 0u);
    RM_CHIP_FIP_PARAMS params{};
    ASSERT_EQ(RM_GetFcoeFipParams(host, first, &params), 0u);
    EXPECT_THAT((std::array<uint32_t, 4>{params.version, params.FipMode, params.off.FcMap, params.off.value}),
                ElementsAre(1, 0, 0x0EFC77, 0x1234));
    ASSERT_EQ(RM_GetFcoeFipParams(host, second, &params), 0u);
    RM_ChipFipOn expected = FIP_ON.on;
    expected.preferredAddressing = 2;
    expected.value = 0xFFFF;
    EXPECT_EQ(params.FipMode, 1);
    EXPECT_EQ(memcmp(&params.on, &expected, sizeof expected), 0);
}

void forwardersAreListed(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    FcfList all(128), ofSecond(128), tooSmall(2);
    ASSERT_EQ(RM_GetFcfList(host, first, all), 0u);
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
    ASSERT_EQ(RM_GetFcfList(host, second, ofSecond), 0u);
    EXPECT_EQ(ofSecond->count, 127u);
    EXPECT_EQ(ofSecond->entries[0].Mac[4], 1);
    EXPECT_EQ(RM_GetFcfList(host, first, tooSmall), 7u);
    EXPECT_EQ(tooSmall->count, 128u);
}

void everythingIsReadBack(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    parametersAreReadBack(host, first, second);
    groupsAreReadBack(host, first);
    fipIsReadBack(host, first, second);
    forwardersAreListed(host, first, second);
}

// ---- This host

using ChipSettings = ChipTest;

TEST_F(ChipSettings, OnlyAPortThatIsNotOnlineTakesMaintenanceMode)
{
    changeChipSetting("fcfs", "128");
    sim::setLink(second, sim::LinkState::Down);
    everythingIsReadBack(HERE, wwpnOf(first), wwpnOf(second));
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL, sim::chipCommand(SET_MODE)), 0u);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, WhateverFailsTheChipEndsInNormalMode)
{
    const auto calls = allCalls();
    sim::setLink(second, sim::LinkState::Down);
    const sim::FcoeChip before = chip();

    for (const auto& call : calls) {
        SCOPED_TRACE(&call - calls.data());
        sim::testWithEachCallFailing({
            .prepare = [&] { chip() = before; },
            .operation = [&] { return call(HERE, wwpnOf(second)); },
            .check =
                [&](const sim::Outcome& outcome) {
                    const bool wasWayBack =
                        outcome.failedCall.command == sim::chipCommand(SET_MODE) && outcome.callsBefore == 1;
                    EXPECT_FALSE(chip().isInMaintenance);
                    EXPECT_TRUE(AdapterLock(second->board));
                    if (wasWayBack || outcome.failedCall.name == "HBA_CloseAdapter")
                        return;
                    EXPECT_NE(outcome.status, 0u);
                    EXPECT_EQ(memcmp(&chip(), &before, sizeof before), 0);
                },
        });
    }
}

TEST_F(ChipSettings, AModeThatWasSetWithoutAnAnswerIsTakenBack)
{
    sim::setLink(first, sim::LinkState::Down);
    sim::injectFault({.call = sim::CHIP_CALL, .result = 1, .takesEffect = true});
    EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), 3, 5), 1u);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, CallersTakeTurns)
{
    sim::setLink(first, sim::LinkState::Down);
    sim::injectFault({.call = sim::CHIP_CALL, .times = 0, .delayMs = 10, .takesEffect = true});
    {
        std::jthread other([&] { EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), 1, 71), 0u); });
        EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), 2, 72), 0u);
    }
    EXPECT_EQ(chip().channels[0].pauseType, 71u);
    EXPECT_EQ(chip().channels[0].pausePriorities, 72u);

    const AdapterLock held(board);
    sim::resetCallCounts();
    EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), 3, 5), 1u);
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL), 0u);
}

TEST_F(ChipSettings, NoPortEndsTheModeForAnother)
{
    constexpr uint32_t CHANGES = 200;
    const auto change = [](const sim::Port& port) {
        for (uint32_t value = 1; value <= CHANGES; ++value)
            ASSERT_EQ(RM_SetZozoviParam(HERE, wwpnOf(port), ZOZOVI_FCOE_PRIORITY, value), 0u) << value;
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

TEST_F(ChipSettings, OnlyAChangeOfTheModeTakesAllPorts)
{
    const AdapterLock held(second->board);
    EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 5), 0u);
    EXPECT_EQ((get<ZozoviParams, RM_GetZozoviParams>(HERE, wwpnOf(first))), 0u);
    sim::setLink(first, sim::LinkState::Down);
    EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 6), 1u);
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
    EXPECT_EQ(chip().channels[0].fcoePriority, 5u);
}

TEST_F(ChipSettings, WhoCannotIsRefused)
{
    changeChipSetting("version", "0x00016102");
    sim::setLink(first, sim::LinkState::Down);
    for (const Call call : DCB_CALLS) {
        sim::resetCallCounts();
        EXPECT_EQ(call(HERE, wwpnOf(first)), 248u);
        EXPECT_EQ(countSentCommands(SET_MODE), 2u);
        EXPECT_EQ(call(HERE, wwpnOf(withoutChip)), 251u);
        EXPECT_EQ(call(CIM_HOST, STRANGER), 2u);
    }
    EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), 6, 1), 248u);
    EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(first), 5, 1), 0u);
    EXPECT_EQ(RM_SetZozoviParam(HERE, wwpnOf(withoutChip), 5, 1), 251u);
    EXPECT_EQ((get<ZozoviParams, RM_GetZozoviParams>(HERE, wwpnOf(withoutChip))), 251u);
    EXPECT_EQ(LRM_SetZozoviParam(STRANGER, 5, 1), 190u);
    EXPECT_EQ(LRM_SetEtsPgInfo(STRANGER, &GROUPS), 3u);

    EXPECT_EQ(RM_GetZozoviParams(HERE, wwpnOf(first), nullptr), 4u);
    EXPECT_EQ(RM_CEE_GetAddlParams(HERE, wwpnOf(first), nullptr), 4u);
    for (const uint32_t room : {0, 129})
        EXPECT_EQ(RM_GetFcfList(CIM_HOST, wwpnOf(first), FcfList(room)), 4u);
}

TEST_F(ChipSettings, AListNeverCountsMoreThanItsRoom)
{
    changeChipSetting("damage", "fcf-count");
    FcfList list(3);
    EXPECT_EQ(RM_GetFcfList(HERE, wwpnOf(first), list), 0u);
    EXPECT_EQ(list->count, 3u);
}

// ---- Another host

class ChipSettingsThere : public ChipTest {
protected:
    ChipSettingsThere() { OOB_RizOBTcpSockInit(); }
    ~ChipSettingsThere() override { OOB_RizOBTcpSockUninit(); }

    // The agent accepts with so many bytes, all 0 behind the header but the word at byte 108.
    void answer(const std::string& opcode, size_t size, const std::string& word = "00000000") const
    {
        std::string bytes = "020000000a10200080020000";
        bytes.resize(2 * 108, '0');
        bytes += word;
        bytes.resize(2 * size, '0');
        agent.sendOrder("answer " + opcode + " " + bytes);
    }

    // All that the calls can set.
    auto settingsOf(HBA_NAME name) const
    {
        ZozoviParams params{};
        RM_ETS_PG_INFO groups{};
        RM_CHIP_FIP_PARAMS fip{};
        EXPECT_EQ(RM_GetZozoviParams(host, name, &params), 0u);
        EXPECT_EQ(RM_GetEtsPgInfo(host, name, &groups), 0u);
        EXPECT_EQ(RM_GetFcoeFipParams(host, name, &fip), 0u);
        return std::tuple(wordsOf(params), wordsOf(groups), wordsOf(fip));
    }

    const sim::TestAgent agent{"rm-chip=10.67.0.2", "adapterctl set 0 fcoe-chip.fcfs 128", "second_fcoe_chip.scn"};
    const HBA_NAME host = agent.host(), port = remoteWwpnOf(first);
};

TEST_F(ChipSettingsThere, EverythingIsReadBack)
{
    everythingIsReadBack(host, port, remoteWwpnOf(second));
    for (const Call call : DCB_CALLS)
        EXPECT_EQ(call(host, remoteWwpnOf(withoutChip)), 251u);

    agent.sendOrder("normal");
    EXPECT_EQ(RM_ZozoviTest(host, port, 3, 1, 2, 3, 4, 5, 6), 0u);
    const std::string request = agent.receivedRequests().at(0);
    EXPECT_EQ(request.size(), 136u);
    EXPECT_EQ(request.substr(108, 12), std::string("\0\0\0\3\0\0\0\0\0\0\0\0", 12)) << "only the number";
    ZozoviParams params;
    EXPECT_EQ(RM_GetZozoviParams(host, port, &params), 0u);
    EXPECT_EQ(params.MaintStatus, 1u);
    EXPECT_EQ(RM_ZozoviTest(host, port, 11, 0, 0, 0, 0, 0, 0), 4u);
}

// The twin on this host shows which commands a call takes. The first port is online, and so leaves the mode as it is.
TEST_F(ChipSettingsThere, WhateverFailsTheChipEndsInNormalMode)
{
    sim::setLink(second, sim::LinkState::Down);
    agent.sendOrder("adapterctl link " + std::to_string(second->board) + " down");
    agent.sendOrder("adapterctl set 0 fcoe-chip.fcfs 3");
    const auto calls = allCalls();
    for (const auto& call : calls) {
        sim::resetCallCounts();
        ASSERT_EQ(call(HERE, wwpnOf(second)), 0u);
        const uint32_t wayBack = sim::callCount(-1, sim::CHIP_CALL) - 1;
        const auto before = settingsOf(remoteWwpnOf(second));
        for (uint32_t failing = 0; failing <= wayBack; ++failing) {
            SCOPED_TRACE(testing::Message() << "call " << &call - calls.data() << ", command " << failing);
            agent.sendOrder("chip-refuses " + std::to_string(failing));
            EXPECT_EQ(call(host, remoteWwpnOf(second)) == 0, failing == wayBack) << "the way back is tried again";
            ZozoviParams params{.MaintStatus = 1};
            EXPECT_EQ(RM_GetZozoviParams(host, port, &params), 0u);
            EXPECT_EQ(params.MaintStatus, 0u);
            EXPECT_TRUE(failing == wayBack || settingsOf(remoteWwpnOf(second)) == before);
        }
    }
}

TEST_F(ChipSettingsThere, ShortRepliesAndRefusals)
{
    const struct {
        const char* opcode;
        Call call;
        size_t least;
    } reads[] = {{"134", DCB_CALLS[0], 120},
                 {"135", DCB_CALLS[1], 184},
                 {"137", DCB_CALLS[2], 140},
                 {"139", DCB_CALLS[3], 116 + 3 * 42},
                 {"10e", get<ZozoviParams, RM_GetZozoviParams>, 208}};
    for (const auto& [opcode, call, least] : reads) {
        SCOPED_TRACE(opcode);
        for (const size_t size : {size_t{110}, least - 1, least}) {
            answer(opcode, size, "00000003");
            EXPECT_EQ(call(host, port), size == least ? 0u : 188u) << size;
        }
    }

    const std::pair<std::string, std::array<RM_STATUS, 2>> refusals[] = {
        {"1 0 0", {2, 1}}, {"1 0 40", {2, 64}}, {"9 0 40", {64, 64}}, {"ff 0 0", {1, 1}}};
    for (const auto& [refusal, statuses] : refusals) {
        agent.sendOrder("refuse 136 " + refusal);
        agent.sendOrder("refuse 11c " + refusal);
        EXPECT_EQ(RM_SetEtsPgInfo(host, port, &GROUPS), statuses[0]) << refusal;
        EXPECT_EQ(RM_SetZozoviParam(host, port, 1, 1), statuses[1]) << refusal;
    }
    EXPECT_EQ(RM_SetFcoeFipParams(host, port, nullptr), 4u);
    EXPECT_EQ(RM_GetZozoviParams(host, port, nullptr), 4u);
}

}  // namespace
