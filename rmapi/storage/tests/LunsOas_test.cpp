// run: simhost
#include <functional>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/storage/Luns.h"
#include "simulation/testing/StorageTest.h"

namespace {

constexpr uint32_t HIGH_LUN = 300;  // more than one byte

enum LunState : uint8_t { OFF = 0, ON = 1 };

struct Entry {
    uint64_t lun;
    int state;  // LunState
    int priority;

    bool operator==(const Entry&) const = default;
};
using Entries = std::vector<Entry>;

void PrintTo(const Entry& entry, std::ostream* out)
{
    *out << "LUN " << entry.lun << " is " << (entry.state == OFF ? "off" : "on") << " with priority " << entry.priority;
}

class OasTest : public StorageTest {
protected:
    // Reads one of the driver's two lists (OasList).
    Entries readList(int selector)
    {
        ListWithCapacity<RM_OAS_LUN_LIST_V2> list;
        list->count = 8;
        EXPECT_EQ(RIZ_GetOASLunListV2(m_name, m_name, m_target, selector, list), RM_STATUS_OK);
        Entries entries;
        for (const RM_OAS_LUN_ENTRY_V2* entry = list->entries; entry < list->entries + list->count; ++entry)
            entries.push_back({.lun = entry->lun, .state = entry->state, .priority = entry->priority});
        return entries;
    }

    // Changes a LUN in one of the driver's lists by a call of the driver library.
    void setInDriver(uint32_t selector, uint64_t lun, LunState state, uint8_t priority)
    {
        const OASSetRecord record{.version = 1, .state = state, .priority = priority, .reserved = {}, .lun = lun};
        ASSERT_EQ(KDL_SetOASLunV2(m_port->board, &m_name, &m_target, selector, &record), KDL_OK);
    }

    // Change a LUN by the functions under test. The second one also sets the priority.
    RM_STATUS setState(uint32_t lun, LunState state, int option)
    {
        return RIZ_SetOASLunState(m_name, m_name, m_target, lun, state, option);
    }
    RM_STATUS setInfo(uint32_t lun, LunState state, uint8_t priority, int option)
    {
        const RM_OAS_LUN_INFO info{.version = 1, .priority = priority, .reserved = {}, .lun = lun, .state = state};
        return RIZ_SetOASLunInfo(m_name, m_name, m_target, option, &info);
    }

    sim::Port& m_port = port(0xE300);
    HBA_NAME m_name = wwpnOf(m_port);
    HBA_NAME m_target = addTarget(m_port, {{.number = 0}, {.number = 1}, {.number = 2}, {.number = HIGH_LUN}});
};

}  // namespace

TEST_F(OasTest, ReadsListAndReportsItsSize)
{
    setInDriver(KDL_OAS_CURRENT, 1, ON, 5);
    setInDriver(KDL_OAS_CURRENT, HIGH_LUN, OFF, 6);

    ListWithCapacity<RM_OAS_LUN_LIST> list;  // its count is 0 at first
    EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, list), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(list->count, 2u);
    EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, list), RM_STATUS_OK);
    const RM_OAS_LUN_ENTRY* entries = list->entries;
    EXPECT_EQ(uint64_t{entries[0].lun}, 1u);
    EXPECT_EQ(entries[0].state, ON);
    EXPECT_EQ(uint64_t{entries[1].lun}, HIGH_LUN);
    EXPECT_EQ(memcmp(entries[1].fcpLun, "\x41\x2C\0\0\0\0\0", 8), 0);

    EXPECT_EQ(readList(OAS_CURRENT),
              (Entries{{.lun = 1, .state = ON, .priority = 5}, {.lun = HIGH_LUN, .state = OFF, .priority = 6}}));
    sim::injectFault({.call = "KDL_GetDrvInfo", .result = KDL_FAILED});  // the call is repeated
    EXPECT_EQ(readList(OAS_CONFIGURED), Entries{});
}

TEST_F(OasTest, ChangesLunOnlyInRequestedList)
{
    EXPECT_EQ(setState(1, ON, OAS_DRIVER_ONLY), RM_STATUS_OK);
    EXPECT_EQ(setInfo(2, ON, 3, OAS_CONFIGURATION_ONLY), RM_STATUS_OK);
    EXPECT_EQ(readList(OAS_CURRENT), (Entries{{.lun = 1, .state = ON, .priority = 0}}));
    EXPECT_EQ(readList(OAS_CONFIGURED), (Entries{{.lun = 2, .state = ON, .priority = 3}}));

    EXPECT_EQ(setInfo(1, ON, 4, OAS_BOTH), RM_STATUS_OK);
    EXPECT_EQ(setState(2, OFF, OAS_BOTH), RM_STATUS_OK);
    EXPECT_EQ(readList(OAS_CURRENT),
              (Entries{{.lun = 1, .state = ON, .priority = 4}, {.lun = 2, .state = OFF, .priority = 0}}));
    EXPECT_EQ(readList(OAS_CONFIGURED),
              (Entries{{.lun = 1, .state = ON, .priority = 4}, {.lun = 2, .state = OFF, .priority = 3}}));
}

TEST_F(OasTest, FailedChangeOfOneListLeavesBothListsUnchanged)
{
    const char* const SET_STATE = "KDL_SetOASLun";
    const char* const SET_INFO = "KDL_SetOASLunV2";
    // Values of callsBefore. The function changes the current list first, and then the configured list.
    constexpr uint32_t CURRENT_LIST = 0, CONFIGURED_LIST = 1;
    const struct {
        const char* failingCall;
        uint32_t callsBefore;
        int result;
        bool takesEffect;  // although the call fails
        RM_STATUS expectedStatus;
    } rows[] = {
        {SET_STATE, CURRENT_LIST, KDL_FAILED, false, RM_STATUS_ERROR},
        {SET_STATE, CURRENT_LIST, KDL_OAS_TARGET_UNKNOWN, false, RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {SET_STATE, CONFIGURED_LIST, KDL_OAS_INITIATOR_UNKNOWN, false, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_STATE, CONFIGURED_LIST, KDL_OAS_DISABLED, false, RM_STATUS_ERROR_FEATURE_DISABLED},
        {SET_INFO, CURRENT_LIST, KDL_FAILED, false, RM_STATUS_ERROR},
        {SET_INFO, CURRENT_LIST, KDL_OAS_TARGET_UNKNOWN, false, RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {SET_INFO, CURRENT_LIST, KDL_OAS_INITIATOR_LOST, true, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_INFO, CURRENT_LIST, KDL_OAS_TARGET_LOST, true, RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {SET_INFO, CONFIGURED_LIST, KDL_OAS_INITIATOR_UNKNOWN, false, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_INFO, CONFIGURED_LIST, KDL_OAS_INITIATOR_LOST, false, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_INFO, CONFIGURED_LIST, KDL_OAS_DISABLED, false, RM_STATUS_ERROR_FEATURE_DISABLED},
    };
    setInDriver(KDL_OAS_CURRENT, 1, OFF, 2);
    setInDriver(KDL_OAS_CURRENT, HIGH_LUN, ON, 5);
    setInDriver(KDL_OAS_CONFIGURED, HIGH_LUN, ON, 7);
    const Entries currentList = readList(OAS_CURRENT), configuredList = readList(OAS_CONFIGURED);
    for (const auto& row : rows) {
        for (const LunState newState : {OFF, ON}) {
            SCOPED_TRACE(testing::Message() << row.failingCall << " returns " << row.result << " after "
                                            << row.callsBefore << " calls; the new state is " << int(newState));
            const int fault = sim::injectFault({.call = row.failingCall,
                                                .skip = row.callsBefore,
                                                .times = 1,
                                                .result = row.result,
                                                .takesEffect = row.takesEffect});
            EXPECT_EQ(row.failingCall == SET_STATE ? setState(HIGH_LUN, newState, OAS_BOTH)
                                                   : setInfo(HIGH_LUN, newState, 9, OAS_BOTH),
                      row.expectedStatus);
            sim::removeFault(fault);
            EXPECT_EQ(readList(OAS_CURRENT), currentList);
            EXPECT_EQ(readList(OAS_CONFIGURED), configuredList);
        }
    }

    // If the LUN was not in the current list before, the failed change adds the LUN to this list, but switched off.
    sim::injectFault({.call = SET_INFO, .skip = CONFIGURED_LIST, .times = 1, .result = KDL_FAILED});
    EXPECT_EQ(setInfo(2, ON, 9, OAS_BOTH), RM_STATUS_ERROR);
    EXPECT_EQ(readList(OAS_CURRENT).back(), (Entry{.lun = 2, .state = OFF, .priority = 0}));
    EXPECT_EQ(readList(OAS_CONFIGURED), configuredList);
}

TEST_F(OasTest, SwitchesAllLunsOff)
{
    // Two functions can switch all LUNs off. Each of them uses a different call of the driver library.
    const struct {
        const char* driverCall;
        std::function<RM_STATUS(int option)> switchAllOff;
    } functions[] = {
        {.driverCall = "KDL_SetOASLun",
         .switchAllOff = [&](int option) { return setState(OAS_ALL_LUNS, OFF, option); }},
        {.driverCall = "KDL_SetOASLunV2",
         .switchAllOff = [&](int option) { return setInfo(OAS_ALL_LUNS, OFF, 0, option); }},
    };
    const auto listWithStates = [](LunState lun0, LunState lun1, LunState lun2) {
        return Entries{{.lun = 0, .state = lun0, .priority = 0},
                       {.lun = 1, .state = lun1, .priority = 0},
                       {.lun = 2, .state = lun2, .priority = 0}};
    };
    for (const auto& [driverCall, switchAllOff] : functions) {
        SCOPED_TRACE(driverCall);
        for (const uint32_t selector : {KDL_OAS_CURRENT, KDL_OAS_CONFIGURED}) {
            setInDriver(selector, 0, ON, 0);
            setInDriver(selector, 1, OFF, 0);
            setInDriver(selector, 2, ON, 0);
        }
        sim::resetCallCounts();
        EXPECT_EQ(switchAllOff(OAS_CONFIGURATION_ONLY), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(m_port->board, driverCall), 2u) << "LUN 1 was already off";
        EXPECT_EQ(readList(OAS_CURRENT), listWithStates(ON, OFF, ON));
        EXPECT_EQ(readList(OAS_CONFIGURED), listWithStates(OFF, OFF, OFF));

        // If the change of LUN 0 fails, LUN 2 is still switched off.
        sim::injectFault({.call = driverCall, .times = 1, .result = KDL_OAS_DISABLED});
        EXPECT_EQ(switchAllOff(OAS_BOTH), RM_STATUS_ERROR);
        EXPECT_EQ(readList(OAS_CURRENT), listWithStates(ON, OFF, OFF));
        sim::injectFault({.call = driverCall, .times = 1, .result = KDL_OAS_DISABLED});
        EXPECT_EQ(switchAllOff(OAS_DRIVER_ONLY), RM_STATUS_ERROR_FEATURE_DISABLED);
        EXPECT_EQ(switchAllOff(OAS_DRIVER_ONLY), RM_STATUS_OK);
        EXPECT_EQ(readList(OAS_CURRENT), listWithStates(OFF, OFF, OFF));
    }
}

TEST_F(OasTest, RefusedCallsChangeNothing)
{
    setInDriver(KDL_OAS_CURRENT, 1, ON, 0);
    const auto expectStatusOfAllCalls = [&](RM_STATUS expectedStatus, const char* reason) {
        SCOPED_TRACE(reason);
        ListWithCapacity<RM_OAS_LUN_LIST> list;
        list->count = 8;
        EXPECT_EQ(setState(1, OFF, OAS_BOTH), expectedStatus);
        EXPECT_EQ(setInfo(1, OFF, 0, OAS_BOTH), expectedStatus);
        EXPECT_EQ(setState(OAS_ALL_LUNS, OFF, OAS_BOTH), expectedStatus);
        EXPECT_EQ(setInfo(OAS_ALL_LUNS, OFF, 0, OAS_DRIVER_ONLY), expectedStatus);
        EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, list), expectedStatus);
    };

    // Failures of the driver
    sim::injectFault({.call = "KDL_GetDrvInfo", .times = 0, .result = KDL_FAILED});
    expectStatusOfAllCalls(RM_STATUS_ERROR, "the driver's features cannot be read");
    sim::removeAllFaults();
    sim::injectFault({.call = "KDL_GetOASLunList", .times = 0, .result = KDL_FAILED});
    expectStatusOfAllCalls(RM_STATUS_ERROR, "the list cannot be read");
    sim::removeAllFaults();
    m_port.changeSetting("oas", "0");
    expectStatusOfAllCalls(RM_STATUS_ERROR_FEATURE_DISABLED, "OAS is disabled");
    m_port.changeSetting("oas", "1");

    // A name that does not belong to any target
    std::swap(m_target.wwn[7], m_target.wwn[6]);
    expectStatusOfAllCalls(RM_STATUS_ERROR_TARGET_NOT_FOUND, "unknown target");
    std::swap(m_target.wwn[7], m_target.wwn[6]);

    m_port->features &= ~KDL_FEATURE_OAS;
    sim::resetCallCounts();
    expectStatusOfAllCalls(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, "the driver does not support OAS");
    EXPECT_EQ(sim::callCount(m_port->board, "KDL_GetOASLunList"), 0u);
    m_port->features |= KDL_FEATURE_OAS;

    // Invalid arguments
    for (const int unknownOption : {-1, 3}) {
        EXPECT_EQ(setState(1, OFF, unknownOption), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(setInfo(OAS_ALL_LUNS, OFF, 0, unknownOption), RM_STATUS_ERROR_INVALID_ARG);
    }
    EXPECT_EQ(setState(OAS_ALL_LUNS, ON, OAS_BOTH), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setInfo(OAS_ALL_LUNS, ON, 0, OAS_BOTH), RM_STATUS_ERROR_INVALID_ARG);
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    EXPECT_EQ(RIZ_SetOASLunState(UNKNOWN_PORT, m_name, m_target, 1, OFF, OAS_BOTH), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(RIZ_SetOASLunState(m_name, UNKNOWN_PORT, m_target, 1, OFF, OAS_BOTH),
              RM_STATUS_ERROR_INITIATOR_NOT_FOUND);

    EXPECT_EQ(readList(OAS_CURRENT), (Entries{{.lun = 1, .state = ON, .priority = 0}}));
}
