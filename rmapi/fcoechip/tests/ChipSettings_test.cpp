// CTest runs this file on a simulated host: --scenario fcoe_chip.scn --net rm-chip=10.67.0.1
// ./test.sh tsan also runs this file, to find data races.
// Tests the public functions for the settings of the FCoE chip, on this host and on a remote host.
#include <thread>

#include "RmChip.h"
#include "rmapi/fcoechip/tests/ChipTest.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/Sweep.h"

namespace {

constexpr HBA_NAME LOCAL_HOST{}, CIM_HOST{{HOST_CIM}}, UNKNOWN_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};
constexpr uint32_t PARAMETERS[] = {ZOZOVI_PAUSE_TYPE, ZOZOVI_PPP_PRIORITY, ZOZOVI_FCOE_PRIORITY,
                                   ZOZOVI_PORT_TYPE,  ZOZOVI_FCOE_FORMAT,  ZOZOVI_PFC_FLAG};

// The values that the tests write. Only the first three groups count, but the chip stores all eight.
constexpr RM_ETS_PG GROUPS = {
    .groupCount = 3, .PgBitMap = {0x0F, 0xF0, 0x03, 4, 5, 6, 7, 8}, .PgBandwidth = {50, 30, 20, 14, 15, 16, 17, 18}};
const RM_CHIP_FIP_PARAMS FIP_OFF = {.FipMode = 0, .off = {.FcMap = 0x0EFC77, .value = 0x1234}};
const RM_CHIP_FIP_PARAMS FIP_ON = {.FipMode = 1,
                                   .on = {.SwitchName = {{1, 2, 3, 4, 5, 6, 7, 8}},
                                          .FabricName = {{9, 8, 7, 6, 5, 4, 3, 2}},
                                          .supportedAddressing = 3,
                                          .preferredAddressing = 0,
                                          .value = 7,
                                          .VlanId = 1002}};

// A list of forwarders with the given capacity
class FcfList {
public:
    explicit FcfList(uint32_t capacity) : m_words(HEADER_WORDS + ENTRY_WORDS * capacity) { m_words[0] = capacity; }
    RM_CHIP_FCF_LIST* operator->() { return reinterpret_cast<RM_CHIP_FCF_LIST*>(m_words.data()); }
    operator RM_CHIP_FCF_LIST*() { return operator->(); }

private:
    static constexpr size_t HEADER_WORDS = sizeof(RM_CHIP_FCF_LIST) / sizeof(uint32_t);
    static constexpr size_t ENTRY_WORDS = sizeof(RM_CHIP_FCF_ENTRY) / sizeof(uint32_t);

    std::vector<uint32_t> m_words;
};

// Returns the whole record as words of 32 bits, so that a test can compare records.
std::vector<uint32_t> wordsOf(const auto& record)
{
    const auto words = std::bit_cast<std::array<uint32_t, sizeof record / 4>>(record);
    return {words.begin(), words.end()};
}

// Returns one line for each field, so that a failed comparison names the fields that differ.
std::string listFields(const ZozoviParams& params)
{
    const std::pair<const char*, uint32_t> fields[] = {
        {"FwVersion", params.FwVersion},
        {"ResetStatus", params.ResetStatus},
        {"MaintStatus", params.MaintStatus},
        {"FwType", params.FwType},
        {"DcxPresent", params.DcxPresent},
        {"LogConfigSize", params.LogConfigSize},
        {"PanicLogSize", params.PanicLogSize},
        {"FcoeFormatSupported", params.FcoeFormatSupported},
        {"ConfigPauseType", params.ConfigPauseType},
        {"ConfigPPPPriority", params.ConfigPPPPriority},
        {"ConfigFCoEPriority", params.ConfigFCoEPriority},
        {"ConfigUifPortType", params.ConfigUifPortType},
        {"FcoeFormat", params.FcoeFormat},
        {"CurrentPauseType", params.CurrentPauseType},
        {"CurrentPPPPriority", params.CurrentPPPPriority},
        {"CurrentFCoEPriority", params.CurrentFCoEPriority},
        {"CurrentUifPortType", params.CurrentUifPortType},
        {"FcoeFormatCurrent", params.FcoeFormatCurrent},
    };
    std::ostringstream lines;
    for (const auto& [name, value] : fields)
        lines << name << " = 0x" << std::hex << value << '\n';
    return lines.str();
}

// ---- Calls of the public functions that return only the status. The tests that use them only check whether a call
// succeeds, so the records that were read are not needed.

template <typename Record, auto READ>
RM_STATUS getStatusOfReading(HBA_NAME host, HBA_NAME port)
{
    Record record;
    return READ(host, port, &record);
}
constexpr auto readParameters = getStatusOfReading<ZozoviParams, RM_GetZozoviParams>;
constexpr auto readPfcAndDcbx = getStatusOfReading<RM_CEE_ADDL_PARAMS, RM_CEE_GetAddlParams>;
constexpr auto readPriorityGroups = getStatusOfReading<RM_ETS_PG_INFO, RM_GetEtsPgInfo>;
constexpr auto readFip = getStatusOfReading<RM_CHIP_FIP_PARAMS, RM_GetFcoeFipParams>;

RM_STATUS readForwarders(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t CAPACITY = 8;  // the call fails if the chip reports more forwarders
    return RM_GetFcfList(host, port, FcfList(CAPACITY));
}

struct Call {
    std::string name;
    std::function<RM_STATUS(HBA_NAME host, HBA_NAME port)> run;
};

// The functions that need firmware of the second generation
const std::vector<Call> SECOND_GENERATION_CALLS = {
    {"read PFC and DCBX", readPfcAndDcbx},
    {"read priority groups", readPriorityGroups},
    {"read FIP", readFip},
    {"read forwarders", readForwarders},
    {"set priority groups", [](HBA_NAME host, HBA_NAME port) { return RM_SetEtsPgInfo(host, port, &GROUPS); }},
    {"set FIP", [](HBA_NAME host, HBA_NAME port) { return RM_SetFcoeFipParams(host, port, &FIP_ON); }},
};

std::vector<Call> listAllCalls()
{
    constexpr uint32_t NEW_VALUE = 77;
    std::vector<Call> calls = SECOND_GENERATION_CALLS;
    calls.push_back({"read parameters", readParameters});
    for (const uint32_t parameter : PARAMETERS)
        calls.push_back({"set parameter " + std::to_string(parameter), [=](HBA_NAME host, HBA_NAME port) {
                             return RM_SetZozoviParam(host, port, parameter, NEW_VALUE);
                         }});
    return calls;
}

// ---- Checks for both hosts. The chip reports 128 forwarders.

constexpr uint32_t FORWARDER_COUNT = 128;

// Changes the parameters of the second port, and checks the parameters of both ports.
void changeAndCheckParameters(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    // Write a different value to each parameter of the second port.
    const auto newValueOf = [](uint32_t parameter) { return 0x10000 + parameter; };
    constexpr uint32_t UNKNOWN_PARAMETER = 7;
    for (const uint32_t parameter : PARAMETERS)
        EXPECT_EQ(RM_SetZozoviParam(host, second, parameter, newValueOf(parameter)), RM_STATUS_OK) << parameter;
    EXPECT_EQ(RM_SetZozoviParam(host, second, UNKNOWN_PARAMETER, 1), RM_STATUS_ERROR_PARAM_VALUE);

    // The first port keeps its settings. Only the format of frames is new, because the ports share this setting.
    ZozoviParams params;
    ASSERT_EQ(RM_GetZozoviParams(host, first, &params), RM_STATUS_OK);
    // All values except FcoeFormat are initial values of the simulated chip.
    ZozoviParams expected = {
        .FwVersion = 0x04016102,
        .ResetStatus = 0x50,
        .MaintStatus = 0,
        .FwType = ZOZOVI_FW_OPERATIONAL,
        .DcxPresent = 1,
        .LogConfigSize = 56,
        .PanicLogSize = 304,
        .FcoeFormatSupported = 3,
        .ConfigPauseType = 2,
        .ConfigPPPPriority = 8,
        .ConfigFCoEPriority = 3,
        .ConfigUifPortType = 1,
        .FcoeFormat = newValueOf(ZOZOVI_FCOE_FORMAT),
        .CurrentPauseType = 1,
        .CurrentPPPPriority = 0x20,
        .CurrentFCoEPriority = 5,
        .CurrentUifPortType = 2,
        .FcoeFormatCurrent = 2,
    };
    EXPECT_EQ(listFields(params), listFields(expected));

    // The second port has the new settings (Config…). The settings that are in force (Current…) come from the switch,
    // and do not change.
    ASSERT_EQ(RM_GetZozoviParams(host, second, &params), RM_STATUS_OK);
    // If the port is offline, the chip is in maintenance mode while its settings are read. So MaintStatus is not
    // checked.
    expected.MaintStatus = params.MaintStatus;
    expected.DcxPresent = 0;  // the simulated ports have different values
    expected.ConfigPauseType = newValueOf(ZOZOVI_PAUSE_TYPE);
    expected.ConfigPPPPriority = newValueOf(ZOZOVI_PPP_PRIORITY);
    expected.ConfigFCoEPriority = newValueOf(ZOZOVI_FCOE_PRIORITY);
    expected.ConfigUifPortType = newValueOf(ZOZOVI_PORT_TYPE);
    expected.CurrentPauseType = 2;
    expected.CurrentPPPPriority = 0x40;
    expected.CurrentFCoEPriority = 6;
    expected.CurrentUifPortType = 1;
    EXPECT_EQ(listFields(params), listFields(expected));

    // The PFC flag is in another record, and both ports share it. It has only one byte, so it receives the low byte of
    // the new value.
    constexpr uint32_t INITIAL_DCBX_MODE = 0x80000000;  // of the simulated chip
    RM_CEE_ADDL_PARAMS additional;
    ASSERT_EQ(RM_CEE_GetAddlParams(host, first, &additional), RM_STATUS_OK);
    const RM_CEE_ADDL_PARAMS expectedAdditional = {
        .version = 1, .PfcFlag = uint8_t(newValueOf(ZOZOVI_PFC_FLAG)), .DcbxMode = INITIAL_DCBX_MODE};
    EXPECT_EQ(additional.PfcFlag, expectedAdditional.PfcFlag);
    EXPECT_EQ(additional.DcbxMode, expectedAdditional.DcbxMode);
    EXPECT_EQ(wordsOf(additional), wordsOf(expectedAdditional)) << "the words of the whole record";
}

void changeAndCheckPriorityGroups(HBA_NAME host, HBA_NAME port)
{
    // GROUPS contains three groups, which share the bandwidth: 50, 30 and 20 %.
    EXPECT_EQ(RM_SetEtsPgInfo(host, port, &GROUPS), RM_STATUS_OK);

    // The library only accepts exactly three groups. Together, they must have 100 % of the bandwidth.
    const struct {
        const char* fault;
        RM_ETS_PG groups;
    } invalid[] = {
        {"only 99 % of the bandwidth", {.groupCount = 3, .PgBitMap = {1, 2, 4}, .PgBandwidth = {50, 30, 19}}},
        {"356 %, which is 100 in one byte", {.groupCount = 3, .PgBitMap = {1, 2, 4}, .PgBandwidth = {200, 100, 56}}},
        {"priority 0 is in all groups", {.groupCount = 3, .PgBitMap = {1, 3, 5}, .PgBandwidth = {50, 30, 20}}},
        {"only two groups", {.groupCount = 2, .PgBitMap = {1, 2}, .PgBandwidth = {50, 50}}},
    };
    for (const auto& row : invalid)
        EXPECT_EQ(RM_SetEtsPgInfo(host, port, &row.groups), RM_STATUS_ERROR_INVALID_ARG) << row.fault;

    // The groups in force (`operational`) come from the switch, which can also use two groups. The simulated chip
    // invents `inSync` and `priorities`. The library always returns the same values in `fixed` and `fixed2`.
    const RM_ETS_PG_INFO expected = {
        .groupCount = 8,  // the most groups that the simulated chip can have
        .inSync = 1,
        .operational = {.groupCount = 2, .PgBitMap = {0x18, 0xE7}, .PgBandwidth = {60, 40}},
        .configured = GROUPS,
        .priorities = {0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17},
        .fixed = {1, 2},
        .fixed2 = {2, 3, 3},
    };
    RM_ETS_PG_INFO info;
    ASSERT_EQ(RM_GetEtsPgInfo(host, port, &info), RM_STATUS_OK);
    EXPECT_EQ(wordsOf(info.operational), wordsOf(expected.operational)) << "the groups that are in force";
    EXPECT_EQ(wordsOf(info.configured), wordsOf(expected.configured)) << "the configured groups";
    EXPECT_EQ(wordsOf(info), wordsOf(expected)) << "the words of the whole record";
}

// Disables FIP for the first port, enables FIP for the second port, and reads the settings of both ports.
void changeAndCheckFip(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    EXPECT_EQ(RM_SetFcoeFipParams(host, first, &FIP_OFF), RM_STATUS_OK);
    EXPECT_EQ(RM_SetFcoeFipParams(host, second, &FIP_ON), RM_STATUS_OK);

    RM_CHIP_FIP_PARAMS params{};
    ASSERT_EQ(RM_GetFcoeFipParams(host, first, &params), RM_STATUS_OK);
    EXPECT_EQ(params.version, 1u);
    EXPECT_EQ(params.FipMode, 0);
    EXPECT_EQ(params.off.FcMap, FIP_OFF.off.FcMap);
    EXPECT_EQ(params.off.value, FIP_OFF.off.value);

    constexpr uint8_t FPMA = 2;  // the library replaces the addressing mode 0 by this mode
    ASSERT_EQ(RM_GetFcoeFipParams(host, second, &params), RM_STATUS_OK);
    EXPECT_EQ(params.FipMode, 1);
    EXPECT_EQ(params.on.SwitchName, FIP_ON.on.SwitchName);
    EXPECT_EQ(params.on.FabricName, FIP_ON.on.FabricName);
    EXPECT_EQ(params.on.supportedAddressing, FIP_ON.on.supportedAddressing);
    EXPECT_EQ(params.on.preferredAddressing, FPMA);
    EXPECT_EQ(params.on.value, 0xFFFF) << "the library replaces the value of the caller";
    EXPECT_EQ(params.on.VlanId, FIP_ON.on.VlanId);
}

void checkForwarderLists(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    // The list is complete. The chip is simulated, and all numbers in its list are invented. In most fields of an
    // entry, the lowest byte is the index of this entry.
    constexpr uint8_t LAST = FORWARDER_COUNT - 1;
    FcfList all(FORWARDER_COUNT);
    ASSERT_EQ(RM_GetFcfList(host, first, all), RM_STATUS_OK);
    EXPECT_EQ(all->count, FORWARDER_COUNT);
    EXPECT_EQ(all->value, 0x700u);
    const RM_CHIP_FCF_ENTRY lastEntry = {
        .Mac = {0x0E, 0xFC, 0, 0x10, 0, LAST},
        .value = 0x100 + LAST,
        .name = {{0x20, 1, 2, 3, 4, 5, 0, LAST}},
        .name2 = {{0x10, 1, 2, 3, 4, 5, 0, LAST}},
        .value2 = 0x0EFC00 + LAST,
        .value3 = 8000 + LAST,
        .value4 = 0x200 + LAST,
        .value5 = 0x300 + LAST,
        .value6 = 0x400 + LAST,
        .value7 = 0x500 + LAST,
    };
    EXPECT_EQ(wordsOf(all->entries[LAST]), wordsOf(lastEntry)) << "the words of the whole entry";

    // The second port finds one forwarder less than the first port. The fifth byte of an address is the index of the
    // port.
    FcfList ofSecond(FORWARDER_COUNT);
    ASSERT_EQ(RM_GetFcfList(host, second, ofSecond), RM_STATUS_OK);
    EXPECT_EQ(ofSecond->count, FORWARDER_COUNT - 1);
    EXPECT_EQ(ofSecond->entries[0].Mac[4], 1);

    // If the list is too small, the caller receives the necessary capacity.
    FcfList tooSmall(2);
    EXPECT_EQ(RM_GetFcfList(host, first, tooSmall), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(tooSmall->count, FORWARDER_COUNT);
}

void changeAndCheckAllSettings(HBA_NAME host, HBA_NAME first, HBA_NAME second)
{
    changeAndCheckParameters(host, first, second);
    changeAndCheckPriorityGroups(host, first);
    changeAndCheckFip(host, first, second);
    checkForwarderLists(host, first, second);
}

// ---- Local ports

using ChipSettings = ChipTest;

TEST_F(ChipSettings, CallsForAnOnlinePortDoNotUseMaintenanceMode)
{
    // The second port has no link, so each call for this port uses maintenance mode. The first port has a link, so the
    // calls for this port must not use it. changeAndCheckAllSettings() expects FORWARDER_COUNT forwarders ("fcfs").
    changeChipSetting("fcfs", std::to_string(FORWARDER_COUNT));
    sim::setLink(second, sim::LinkState::Down);
    changeAndCheckAllSettings(LOCAL_HOST, wwpnOf(first), wwpnOf(second));
    EXPECT_EQ(sim::callCount(first->board, sim::CHIP_CALL, sim::chipCommand(SET_MODE)), 0u);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, ChipReturnsToNormalModeAfterEachFailure)
{
    // Calls each function of listAllCalls() several times, for a port without a link. Each time, a different call to
    // the driver library fails.
    sim::setLink(second, sim::LinkState::Down);
    const sim::FcoeChip before = chip();

    const auto checkChipAndPort = [&](const sim::Outcome& outcome) {
        EXPECT_FALSE(chip().isInMaintenance);
        EXPECT_TRUE(AdapterLock(second->board)) << "the semaphore of the port must be released";

        // Two failures have no effect:
        // - The second SET_MODE command ends maintenance mode. If this command fails, the library sends it again.
        // - The library ignores a failure to close the adapter.
        const bool wasEndOfMaintenance =
            outcome.failedCall.command == sim::chipCommand(SET_MODE) && outcome.callsBefore == 1;
        if (wasEndOfMaintenance || outcome.failedCall.name == "HBA_CloseAdapter")
            return;
        EXPECT_NE(outcome.status, RM_STATUS_OK);
        EXPECT_EQ(memcmp(&chip(), &before, sizeof before), 0) << "a failed call must not change a setting";
    };

    for (const Call& call : listAllCalls()) {
        SCOPED_TRACE(call.name);
        sim::testWithEachCallFailing({
            .prepare = [&] { chip() = before; },
            .operation = [&] { return call.run(LOCAL_HOST, wwpnOf(second)); },
            .check = checkChipAndPort,
        });
    }
}

TEST_F(ChipSettings, CallFailsIfTheChipStaysInMaintenanceMode)
{
    // The chip begins maintenance mode, but then refuses both attempts to end it.
    sim::setLink(first, sim::LinkState::Down);
    for (const Call& call : listAllCalls()) {
        SCOPED_TRACE(call.name);
        sim::injectFault({.call = sim::CHIP_CALL,
                          .command = sim::chipCommand(SET_MODE),
                          .skip = 1,
                          .times = 2,
                          .status = CHIP_FAILURE});
        EXPECT_EQ(call.run(LOCAL_HOST, wwpnOf(first)), RM_STATUS_ERROR);
        EXPECT_TRUE(chip().isInMaintenance);

        // The caller tries again, and this ends maintenance mode.
        EXPECT_EQ(call.run(LOCAL_HOST, wwpnOf(first)), RM_STATUS_OK);
        EXPECT_FALSE(chip().isInMaintenance);
    }
}

TEST_F(ChipSettings, MaintenanceModeEndsEvenIfItsBeginningWasReportedAsFailed)
{
    // The first command begins maintenance mode. The chip executes this command, but the driver reports a failure.
    constexpr int DRIVER_FAILURE = 1;
    sim::setLink(first, sim::LinkState::Down);
    sim::injectFault({.call = sim::CHIP_CALL, .result = DRIVER_FAILURE, .callTakesEffect = true});
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 5), RM_STATUS_ERROR);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, CallsWaitForEachOtherButNotForOtherOwnersOfThePort)
{
    // The port has no link, so each change also begins and ends maintenance mode. This needs several commands to the
    // chip, and each of them takes 10 ms.
    constexpr uint32_t ALL_COMMANDS = 0;  // for sim::Fault::times
    constexpr uint32_t NEW_PAUSE_TYPE = 71, NEW_PRIORITIES = 72;
    sim::setLink(first, sim::LinkState::Down);
    sim::injectFault({.call = sim::CHIP_CALL, .times = ALL_COMMANDS, .delayMs = 10, .callTakesEffect = true});

    // Two threads change two parameters. One command sets both, so each call also writes the other parameter again. If
    // the calls did not wait for each other, one change could be lost.
    {
        std::jthread otherThread([&] {
            EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_PAUSE_TYPE, NEW_PAUSE_TYPE), RM_STATUS_OK);
        });
        EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_PPP_PRIORITY, NEW_PRIORITIES), RM_STATUS_OK);
    }
    EXPECT_EQ(chip().channels[0].pauseType, NEW_PAUSE_TYPE);
    EXPECT_EQ(chip().channels[0].pausePriorities, NEW_PRIORITIES);

    // The test holds the semaphore of the port, as a download would do. The next call does not wait for the semaphore.
    // It fails at once, and sends no command.
    const AdapterLock held(board);
    sim::resetCallCounts();
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 5), RM_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(board, sim::CHIP_CALL), 0u);
}

TEST_F(ChipSettings, PortDoesNotEndMaintenanceModeDuringACallForAnotherPort)
{
    // Without a link, each change needs maintenance mode, which both ports share. A change would fail if the process
    // for the other port ended maintenance mode at the wrong time.
    constexpr uint32_t CHANGES = 200;
    const auto changeManyTimes = [](const sim::Port& port) {
        for (uint32_t value = 1; value <= CHANGES; ++value)
            ASSERT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(port), ZOZOVI_FCOE_PRIORITY, value), RM_STATUS_OK) << value;
    };
    sim::setLink(first, sim::LinkState::Down);
    sim::setLink(second, sim::LinkState::Down);

    ChildProcess otherProcess([&] { changeManyTimes(second); });
    changeManyTimes(first);
    EXPECT_TRUE(otherProcess.waitForSuccess());

    for (const sim::ChipChannel& channel : chip().channels)
        EXPECT_EQ(channel.fcoePriority, CHANGES);
    EXPECT_FALSE(chip().isInMaintenance);
}

TEST_F(ChipSettings, OnlyOfflinePortsNeedTheSemaphoresOfAllPorts)
{
    // Hold the semaphore of the second port. The first port is online, so its settings can still be read and changed.
    const AdapterLock held(second->board);
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 5), RM_STATUS_OK);
    EXPECT_EQ(readParameters(LOCAL_HOST, wwpnOf(first)), RM_STATUS_OK);

    // Without a link, a change needs maintenance mode, which affects both ports. So the library also needs the
    // semaphore of the second port, but cannot acquire it.
    sim::setLink(first, sim::LinkState::Down);
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_PRIORITY, 6), RM_STATUS_ERROR);
    EXPECT_EQ(countSentCommands(SET_MODE), 0u);
    EXPECT_EQ(chip().channels[0].fcoePriority, 5u);
}

TEST_F(ChipSettings, UnsupportedCallsAndInvalidArgumentsAreRefused)
{
    // The chip has firmware of the first generation, where the highest byte of the version is 0. To read the version,
    // the library needs maintenance mode, because the port has no link.
    changeChipSetting("version", "0x00016102");
    sim::setLink(first, sim::LinkState::Down);
    for (const Call& call : SECOND_GENERATION_CALLS) {
        SCOPED_TRACE(call.name);
        sim::resetCallCounts();
        EXPECT_EQ(call.run(LOCAL_HOST, wwpnOf(first)), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
        EXPECT_EQ(countSentCommands(SET_MODE), 2u) << "maintenance mode must begin and end";
        EXPECT_EQ(call.run(LOCAL_HOST, wwpnOf(withoutChip)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
        EXPECT_EQ(call.run(CIM_HOST, UNKNOWN_PORT), RM_STATUS_ERROR_NOT_SUPPORTED);  // CIM hosts support no such call
    }

    // The first generation supports all parameters except the PFC flag.
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_PFC_FLAG, 1), RM_STATUS_ERROR_HW_NOT_SUPPORTED);
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(first), ZOZOVI_FCOE_FORMAT, 1), RM_STATUS_OK);

    // The calls fail for an adapter without the chip, and for a port that does not exist. For an unknown port, each
    // function has a status of its own.
    EXPECT_EQ(RM_SetZozoviParam(LOCAL_HOST, wwpnOf(withoutChip), ZOZOVI_FCOE_FORMAT, 1),
              RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(readParameters(LOCAL_HOST, wwpnOf(withoutChip)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(LRM_SetZozoviParam(UNKNOWN_PORT, ZOZOVI_FCOE_FORMAT, 1), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(LRM_SetEtsPgInfo(UNKNOWN_PORT, &GROUPS), RM_STATUS_ERROR_INVALID_HANDLE);

    // The library refuses null pointers, and lists whose capacity is not between 1 and 128. RM_GetFcfList() checks the
    // capacity first, even for a CIM host, which does not support this function.
    EXPECT_EQ(RM_GetZozoviParams(LOCAL_HOST, wwpnOf(first), nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_CEE_GetAddlParams(LOCAL_HOST, wwpnOf(first), nullptr), RM_STATUS_ERROR_INVALID_ARG);
    for (const uint32_t capacity : {0, 129})
        EXPECT_EQ(RM_GetFcfList(CIM_HOST, wwpnOf(first), FcfList(capacity)), RM_STATUS_ERROR_INVALID_ARG) << capacity;
}

TEST_F(ChipSettings, ListContainsNoMoreForwardersThanItsCapacity)
{
    // The chip says that it has returned 1000 forwarders more than it really has.
    changeChipSetting("damage", "fcf-count");
    FcfList list(3);
    EXPECT_EQ(RM_GetFcfList(LOCAL_HOST, wwpnOf(first), list), RM_STATUS_OK);
    EXPECT_EQ(list->count, 3u);
}

// ---- Remote ports

class RemoteChipSettings : public ChipTest {
protected:
    RemoteChipSettings() { OOB_RizOBTcpSockInit(); }
    ~RemoteChipSettings() override { OOB_RizOBTcpSockUninit(); }

    // Makes the agent accept each request with this opcode, and send a reply of this size. Its record begins with the
    // number 3, and the rest is 0. For the opcode CHIP_FORWARDERS, this is a list of 3 forwarders.
    void setReply(const std::string& opcode, size_t size) const
    {
        constexpr size_t DIGITS_PER_BYTE = 2;
        std::string payload = std::string("00000000") + "00000003";  // a reserved word, then the record
        payload.resize(DIGITS_PER_BYTE * (size - HEADER_SIZE), '0');
        agent.sendOrder(formatOrderToReplyWithPayload(opcode, payload));
    }

    // Reads all settings that the functions in listAllCalls() can change.
    auto readSettings(HBA_NAME name) const
    {
        ZozoviParams params{};
        RM_ETS_PG_INFO groups{};
        RM_CHIP_FIP_PARAMS fip{};
        EXPECT_EQ(RM_GetZozoviParams(host, name, &params), RM_STATUS_OK);
        EXPECT_EQ(RM_GetEtsPgInfo(host, name, &groups), RM_STATUS_OK);
        EXPECT_EQ(RM_GetFcoeFipParams(host, name, &fip), RM_STATUS_OK);
        return std::tuple(listFields(params), wordsOf(groups), wordsOf(fip));
    }

    static constexpr size_t HEADER_SIZE = 104;  // in bytes; the same for requests and replies

    const sim::TestAgent agent{"rm-chip=10.67.0.2",
                               "adapterctl set 0 fcoe-chip.fcfs " + std::to_string(FORWARDER_COUNT),
                               "second_fcoe_chip.scn"};
    const HBA_NAME host = agent.host(), port = remoteWwpnOf(first);
};

TEST_F(RemoteChipSettings, SettingsCanBeChangedAndConsoleTestsCanBeRun)
{
    // Run the same checks as for the chip of this host, now for the chip of a remote host. The remote adapter
    // `withoutChip` does not support these functions.
    changeAndCheckAllSettings(host, port, remoteWwpnOf(second));
    for (const Call& call : SECOND_GENERATION_CALLS)
        EXPECT_EQ(call.run(host, remoteWwpnOf(withoutChip)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED) << call.name;

    // Run a test of the maintenance console on the remote host. After its header, the request contains a reserved word,
    // the number of the test, 8 bytes that must be 0, and the names of the port and the host. The parameters 1 to 6 are
    // not sent.
    constexpr uint32_t SET_MAINTENANCE_TEST = 3, UNKNOWN_TEST = 11;
    constexpr size_t WORD = 4, PAYLOAD_SIZE = 32, TEST_NUMBER = HEADER_SIZE + WORD, CHECKED_SIZE = WORD + 8;
    agent.replyNormally();  // clears the list of received requests
    EXPECT_EQ(RM_ZozoviTest(host, port, SET_MAINTENANCE_TEST, 1, 2, 3, 4, 5, 6), RM_STATUS_OK);
    const std::string request = agent.receivedRequests().at(0);
    EXPECT_EQ(request.size(), HEADER_SIZE + PAYLOAD_SIZE);
    EXPECT_EQ(formatHex(request.substr(TEST_NUMBER, CHECKED_SIZE)), "00000003" + std::string(16, '0'));

    // The test with the number 3 has put the chip into maintenance mode. There is no test with the number 11.
    ZozoviParams params;
    EXPECT_EQ(RM_GetZozoviParams(host, port, &params), RM_STATUS_OK);
    EXPECT_EQ(params.MaintStatus, 1u);
    EXPECT_EQ(RM_ZozoviTest(host, port, UNKNOWN_TEST, 0, 0, 0, 0, 0, 0), RM_STATUS_ERROR_INVALID_ARG);

    // Without their arguments, some tests would damage the chip: for example, they would erase its MAC addresses. So
    // the library does not send these tests.
    constexpr uint32_t WRITE_MEMORY_TEST = 6, SET_MAC_ADDRESSES_TEST = 7, LOOPBACK_TEST = 8, DIAGNOSTICS_TEST = 9;
    agent.replyNormally();  // clears the list of received requests
    for (const uint32_t test : {WRITE_MEMORY_TEST, SET_MAC_ADDRESSES_TEST, LOOPBACK_TEST, DIAGNOSTICS_TEST})
        EXPECT_EQ(RM_ZozoviTest(host, port, test, 1, 2, 3, 4, 5, 6), RM_STATUS_ERROR_NOT_SUPPORTED) << test;
    EXPECT_EQ(RM_ZozoviTest(host, port, SET_MAC_ADDRESSES_TEST, 0, 0, 0, 0, 0, 0), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_TRUE(agent.receivedRequests().empty());

    // If all arguments are 0, the remote host does what the caller wants. For example, it switches the loopback off.
    for (const uint32_t test : {WRITE_MEMORY_TEST, LOOPBACK_TEST, DIAGNOSTICS_TEST})
        EXPECT_EQ(RM_ZozoviTest(host, port, test, 0, 0, 0, 0, 0, 0), RM_STATUS_OK) << test;
}

TEST_F(RemoteChipSettings, ChipReturnsToNormalModeAfterEachFailure)
{
    // Only a port without a link needs maintenance mode. So take down the link of the second port on both hosts.
    sim::setLink(second, sim::LinkState::Down);
    agent.sendOrder("adapterctl link " + std::to_string(second->board) + " down");
    // One of the functions in listAllCalls() reads the forwarders, and only has space for 8 of them.
    agent.sendOrder("adapterctl set 0 fcoe-chip.fcfs 3");
    for (const Call& call : listAllCalls()) {
        // Call the function for the chip of this host first, to count its commands. The last one ends maintenance mode.
        sim::resetCallCounts();
        ASSERT_EQ(call.run(LOCAL_HOST, wwpnOf(second)), RM_STATUS_OK) << call.name;
        constexpr int ANY_BOARD = -1;
        const uint32_t lastCommand = sim::callCount(ANY_BOARD, sim::CHIP_CALL) - 1;

        // Then call it for the remote chip, which refuses a different command each time.
        const auto before = readSettings(remoteWwpnOf(second));
        for (uint32_t refusedCommand = 0; refusedCommand <= lastCommand; ++refusedCommand) {
            SCOPED_TRACE(testing::Message() << call.name << ", refused command " << refusedCommand);
            agent.sendOrder("chip-refuses " + std::to_string(refusedCommand));
            const RM_STATUS status = call.run(host, remoteWwpnOf(second));
            if (refusedCommand == lastCommand) {
                EXPECT_EQ(status, RM_STATUS_OK) << "the command that ends maintenance mode must be repeated";
            } else {
                EXPECT_NE(status, RM_STATUS_OK);
                EXPECT_EQ(readSettings(remoteWwpnOf(second)), before) << "a failed call must not change a setting";
            }

            // Check that the chip is in normal mode again. For this, read the parameters of the first port (`port`),
            // which is online. Reading them for an offline port would itself need maintenance mode.
            ZozoviParams params{.MaintStatus = 1};
            EXPECT_EQ(RM_GetZozoviParams(host, port, &params), RM_STATUS_OK);
            EXPECT_EQ(params.MaintStatus, 0u) << "the chip must be in normal mode";
        }
    }
}

TEST_F(RemoteChipSettings, ShortRepliesRefusalsAndNullPointersAreReported)
{
    // A reply that ends before its record is complete must be refused.
    constexpr size_t WORD = 4, LIST_HEADER_SIZE = 8, FORWARDER_SIZE = 42;
    // The offset of the record in a reply. Usually, one reserved word stands before the record. In the reply with the
    // parameters, 32 bytes stand before it.
    constexpr size_t RECORD = HEADER_SIZE + WORD, PARAMETERS_RECORD = HEADER_SIZE + 32;
    const struct {
        const char* opcode;
        RM_STATUS (*read)(HBA_NAME host, HBA_NAME port);
        size_t minSize;  // the offset of the record, and the size of its members; most members have one word
    } reads[] = {
        {opcodes::CHIP_ADDITIONAL_SETTINGS, readPfcAndDcbx, RECORD + 3 * WORD},
        {opcodes::CHIP_PRIORITY_GROUPS, readPriorityGroups, RECORD + 19 * WORD},  // some agents leave out a 20th word
        {opcodes::CHIP_FIP, readFip, RECORD + 8 * WORD},
        {opcodes::CHIP_FORWARDERS, readForwarders, RECORD + LIST_HEADER_SIZE + 3 * FORWARDER_SIZE},  // 3 forwarders
        {opcodes::CHIP_SETTINGS, readParameters, PARAMETERS_RECORD + 18 * WORD},
    };
    for (const auto& [opcode, read, minSize] : reads) {
        SCOPED_TRACE(std::string("opcode ") + opcode);
        constexpr size_t MUCH_TOO_SMALL = RECORD + 2;  // at most half a word of the record
        for (const size_t size : {MUCH_TOO_SMALL, minSize - 1, minSize}) {
            setReply(opcode, size);
            EXPECT_EQ(read(host, port), size == minSize ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA) << size;
        }
    }

    // A refusal contains a reason and a vendor byte, which is the status for the caller. If this byte is NO_STATUS, the
    // caller receives RM_STATUS_ERROR. But if the reason is UNKNOWN_COMMAND, RM_SetEtsPgInfo() always returns
    // RM_STATUS_ERROR_NOT_SUPPORTED.
    constexpr char SET_CHIP_PARAMETER[] = "11c";
    constexpr char UNKNOWN_COMMAND[] = "1", UNABLE_TO_PERFORM[] = "9", VENDOR_SPECIFIC[] = "ff";
    constexpr char NO_STATUS[] = "0", HBA_BUSY[] = "40";
    const struct {
        std::string reason, vendorByte;
        RM_STATUS groupsStatus, parameterStatus;
    } refusals[] = {
        {UNKNOWN_COMMAND, NO_STATUS, RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR},
        {UNKNOWN_COMMAND, HBA_BUSY, RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_HBA_BUSY},
        {UNABLE_TO_PERFORM, HBA_BUSY, RM_STATUS_ERROR_HBA_BUSY, RM_STATUS_ERROR_HBA_BUSY},
        {VENDOR_SPECIFIC, NO_STATUS, RM_STATUS_ERROR, RM_STATUS_ERROR},
    };
    for (const auto& row : refusals) {
        SCOPED_TRACE("reason " + row.reason + ", vendor byte " + row.vendorByte);
        const std::string refusal = " " + row.reason + " 0 " + row.vendorByte;  // reason, explanation, vendor byte
        agent.sendOrder(std::string("refuse ") + opcodes::SET_CHIP_PRIORITY_GROUPS + refusal);
        agent.sendOrder(std::string("refuse ") + SET_CHIP_PARAMETER + refusal);
        EXPECT_EQ(RM_SetEtsPgInfo(host, port, &GROUPS), row.groupsStatus);
        EXPECT_EQ(RM_SetZozoviParam(host, port, ZOZOVI_PAUSE_TYPE, 1), row.parameterStatus);
    }

    // The library refuses null pointers.
    EXPECT_EQ(RM_SetFcoeFipParams(host, port, nullptr), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(RM_GetZozoviParams(host, port, nullptr), RM_STATUS_ERROR_INVALID_ARG);
}

}  // namespace
