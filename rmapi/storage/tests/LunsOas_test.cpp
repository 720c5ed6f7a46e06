// CTest runs this file on a simulated host.
#include <functional>
#include <utility>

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

// Tests optimised access storage (OAS) with the driver's two lists of LUNs (see LunsOas.cpp).
class OasTest : public StorageTest {
protected:
    // Reads one of the driver's two lists (OAS_CURRENT or OAS_CONFIGURED).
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

    // setState() and setInfo() call the functions under test, which switch a LUN on or off. setInfo() also sets the
    // priority of the LUN. `option` says which lists are changed (see OasOption).
    RM_STATUS setState(uint32_t lun, LunState state, int option)
    {
        return RIZ_SetOASLunState(m_name, m_name, m_target, lun, state, option);
    }
    RM_STATUS setInfo(uint32_t lun, LunState state, uint8_t priority, int option)
    {
        const RM_OAS_LUN_INFO info{.version = 1, .priority = priority, .reserved = {}, .lun = lun, .state = state};
        return RIZ_SetOASLunInfo(m_name, m_name, m_target, option, &info);
    }

    sim::Port& m_port = port(DIREZOV_G6);
    HBA_NAME m_name = wwpnOf(m_port);
    HBA_NAME m_target = addTarget(m_port, {{.number = 0}, {.number = 1}, {.number = 2}, {.number = HIGH_LUN}});
};

}  // namespace

TEST_F(OasTest, ReadsListAndReportsItsSize)
{
    // The current list of the driver has two LUNs, with the priorities 5 and 6.
    setInDriver(KDL_OAS_CURRENT, 1, ON, 5);
    setInDriver(KDL_OAS_CURRENT, HIGH_LUN, OFF, 6);

    // The count of the list is 0, so the list has no space. The failed call stores the number of LUNs in the count, and
    // the second call succeeds.
    ListWithCapacity<RM_OAS_LUN_LIST> list;
    EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, list), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(list->count, 2u);
    EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, list), RM_STATUS_OK);
    const RM_OAS_LUN_ENTRY* entries = list->entries;
    EXPECT_EQ(uint64_t{entries[0].lun}, 1u);
    EXPECT_EQ(entries[0].state, ON);
    EXPECT_EQ(uint64_t{entries[1].lun}, HIGH_LUN);
    EXPECT_EQ(memcmp(entries[1].fcpLun, "\x41\x2C\0\0\0\0\0", 8), 0) << "LUN 300 in the format of SCSI";

    // readList() calls RIZ_GetOASLunListV2(), which also returns the priorities.
    EXPECT_EQ(readList(OAS_CURRENT),
              (Entries{{.lun = 1, .state = ON, .priority = 5}, {.lun = HIGH_LUN, .state = OFF, .priority = 6}}));

    // The configured list is empty. Here one call of the driver library fails, and must be repeated.
    sim::injectFault({.call = "KDL_GetDrvInfo", .result = KDL_FAILED});
    EXPECT_EQ(readList(OAS_CONFIGURED), Entries{});
}

TEST_F(OasTest, ChangesLunOnlyInRequestedList)
{
    // LUN 1 is changed only in the current list, and LUN 2 only in the configured list.
    EXPECT_EQ(setState(1, ON, OAS_DRIVER_ONLY), RM_STATUS_OK);
    EXPECT_EQ(setInfo(2, ON, 3, OAS_CONFIGURATION_ONLY), RM_STATUS_OK);
    EXPECT_EQ(readList(OAS_CURRENT), (Entries{{.lun = 1, .state = ON, .priority = 0}}));
    EXPECT_EQ(readList(OAS_CONFIGURED), (Entries{{.lun = 2, .state = ON, .priority = 3}}));

    // Both LUNs are changed in both lists. setState() keeps the priority 3 that LUN 2 has in the configured list.
    EXPECT_EQ(setInfo(1, ON, 4, OAS_BOTH), RM_STATUS_OK);
    EXPECT_EQ(setState(2, OFF, OAS_BOTH), RM_STATUS_OK);
    EXPECT_EQ(readList(OAS_CURRENT),
              (Entries{{.lun = 1, .state = ON, .priority = 4}, {.lun = 2, .state = OFF, .priority = 0}}));
    EXPECT_EQ(readList(OAS_CONFIGURED),
              (Entries{{.lun = 1, .state = ON, .priority = 4}, {.lun = 2, .state = OFF, .priority = 3}}));
}

TEST_F(OasTest, FailedChangeOfOneListLeavesBothListsUnchanged)
{
    // To change both lists, the library first changes the current list, and then the configured list. One of these two
    // calls of the driver fails. Neither list may have changed in the end.
    const char* const SET_STATE = "KDL_SetOASLun";                    // called by setState()
    const char* const SET_INFO = "KDL_SetOASLunV2";                   // called by setInfo()
    enum FailingCall : uint32_t { FIRST_CALL = 0, SECOND_CALL = 1 };  // the number of calls that succeed before
    constexpr bool UNCHANGED = false, CHANGED = true;
    const struct {
        const char* driverCall;
        FailingCall failingCall;
        int result;
        // A call that returns KDL_OAS_INITIATOR_LOST or KDL_OAS_TARGET_LOST can have changed the list nevertheless. No
        // row tests this for SECOND_CALL, because the library cannot restore the configured list.
        bool callTakesEffect;
        RM_STATUS expectedStatus;
    } rows[] = {
        {SET_STATE, FIRST_CALL, KDL_FAILED, UNCHANGED, RM_STATUS_ERROR},
        {SET_STATE, FIRST_CALL, KDL_OAS_TARGET_UNKNOWN, UNCHANGED, RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {SET_STATE, SECOND_CALL, KDL_OAS_INITIATOR_UNKNOWN, UNCHANGED, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_STATE, SECOND_CALL, KDL_OAS_DISABLED, UNCHANGED, RM_STATUS_ERROR_FEATURE_DISABLED},
        {SET_INFO, FIRST_CALL, KDL_FAILED, UNCHANGED, RM_STATUS_ERROR},
        {SET_INFO, FIRST_CALL, KDL_OAS_TARGET_UNKNOWN, UNCHANGED, RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {SET_INFO, FIRST_CALL, KDL_OAS_INITIATOR_LOST, CHANGED, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_INFO, FIRST_CALL, KDL_OAS_TARGET_LOST, CHANGED, RM_STATUS_ERROR_TARGET_NOT_FOUND},
        {SET_INFO, SECOND_CALL, KDL_OAS_INITIATOR_UNKNOWN, UNCHANGED, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_INFO, SECOND_CALL, KDL_OAS_INITIATOR_LOST, UNCHANGED, RM_STATUS_ERROR_INITIATOR_NOT_FOUND},
        {SET_INFO, SECOND_CALL, KDL_OAS_DISABLED, UNCHANGED, RM_STATUS_ERROR_FEATURE_DISABLED},
    };

    // HIGH_LUN is the LUN that will be changed. It has different priorities in the two lists. LUN 1 must not change.
    constexpr uint8_t NEW_PRIORITY = 9;
    setInDriver(KDL_OAS_CURRENT, 1, OFF, 2);
    setInDriver(KDL_OAS_CURRENT, HIGH_LUN, ON, 5);
    setInDriver(KDL_OAS_CONFIGURED, HIGH_LUN, ON, 7);
    const Entries currentList = readList(OAS_CURRENT), configuredList = readList(OAS_CONFIGURED);
    for (const auto& row : rows) {
        for (const LunState newState : {OFF, ON}) {
            SCOPED_TRACE(testing::Message() << row.driverCall << " returns " << row.result << " at the "
                                            << (row.failingCall == FIRST_CALL ? "first" : "second")
                                            << " call; the LUN is switched " << (newState == ON ? "on" : "off"));
            const int fault = sim::injectFault({.call = row.driverCall,
                                                .skip = row.failingCall,
                                                .times = 1,
                                                .result = row.result,
                                                .callTakesEffect = row.callTakesEffect});
            const RM_STATUS status = row.driverCall == SET_STATE ? setState(HIGH_LUN, newState, OAS_BOTH)
                                                                 : setInfo(HIGH_LUN, newState, NEW_PRIORITY, OAS_BOTH);
            EXPECT_EQ(status, row.expectedStatus);
            sim::removeFault(fault);
            EXPECT_EQ(readList(OAS_CURRENT), currentList);
            EXPECT_EQ(readList(OAS_CONFIGURED), configuredList);
        }
    }

    // The first call adds LUN 2 to the current list, and the second call fails. The library cannot remove the LUN from
    // this list, so it switches the LUN off.
    sim::injectFault({.call = SET_INFO, .skip = SECOND_CALL, .times = 1, .result = KDL_FAILED});
    EXPECT_EQ(setInfo(2, ON, NEW_PRIORITY, OAS_BOTH), RM_STATUS_ERROR);
    EXPECT_EQ(readList(OAS_CURRENT).back(), (Entry{.lun = 2, .state = OFF, .priority = 0}));
    EXPECT_EQ(readList(OAS_CONFIGURED), configuredList);
}

TEST_F(OasTest, SwitchesAllLunsOff)
{
    // Two functions can switch all LUNs off. Each of them uses a different call of the driver library.
    constexpr uint8_t NO_PRIORITY = 0;
    const struct {
        const char* driverCall;
        std::function<RM_STATUS(int option)> switchOffAllOasLuns;
    } functions[] = {
        {.driverCall = "KDL_SetOASLun",
         .switchOffAllOasLuns = [&](int option) { return setState(OAS_ALL_LUNS, OFF, option); }},
        {.driverCall = "KDL_SetOASLunV2",
         .switchOffAllOasLuns = [&](int option) { return setInfo(OAS_ALL_LUNS, OFF, NO_PRIORITY, option); }},
    };
    const auto createList = [](LunState lun0, LunState lun1, LunState lun2) {
        return Entries{{.lun = 0, .state = lun0, .priority = NO_PRIORITY},
                       {.lun = 1, .state = lun1, .priority = NO_PRIORITY},
                       {.lun = 2, .state = lun2, .priority = NO_PRIORITY}};
    };
    for (const auto& [driverCall, switchOffAllOasLuns] : functions) {
        SCOPED_TRACE(driverCall);
        for (const uint32_t selector : {KDL_OAS_CURRENT, KDL_OAS_CONFIGURED}) {
            setInDriver(selector, 0, ON, NO_PRIORITY);
            setInDriver(selector, 1, OFF, NO_PRIORITY);
            setInDriver(selector, 2, ON, NO_PRIORITY);
        }

        // Only the configured list is changed. LUN 1 is already off, so there are two driver calls.
        sim::resetCallCounts();
        EXPECT_EQ(switchOffAllOasLuns(OAS_CONFIGURATION_ONLY), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(m_port->board, driverCall), 2u);
        EXPECT_EQ(readList(OAS_CURRENT), createList(ON, OFF, ON));
        EXPECT_EQ(readList(OAS_CONFIGURED), createList(OFF, OFF, OFF));

        // The change of LUN 0 in the current list fails, but LUN 2 must still be switched off. The function returns the
        // reason of a failure only if the last change fails.
        sim::injectFault({.call = driverCall, .times = 1, .result = KDL_OAS_DISABLED});
        EXPECT_EQ(switchOffAllOasLuns(OAS_BOTH), RM_STATUS_ERROR);
        EXPECT_EQ(readList(OAS_CURRENT), createList(ON, OFF, OFF));

        // Only LUN 0 is still on. Its change fails once, and the function returns the reason. Then it succeeds.
        sim::injectFault({.call = driverCall, .times = 1, .result = KDL_OAS_DISABLED});
        EXPECT_EQ(switchOffAllOasLuns(OAS_DRIVER_ONLY), RM_STATUS_ERROR_FEATURE_DISABLED);
        EXPECT_EQ(switchOffAllOasLuns(OAS_DRIVER_ONLY), RM_STATUS_OK);
        EXPECT_EQ(readList(OAS_CURRENT), createList(OFF, OFF, OFF));
    }
}

TEST_F(OasTest, RefusedCallsChangeNothing)
{
    constexpr uint32_t LUN = 1;
    constexpr uint8_t NO_PRIORITY = 0;
    setInDriver(KDL_OAS_CURRENT, LUN, ON, NO_PRIORITY);
    const auto expectStatusOfAllCalls = [&](RM_STATUS expectedStatus, const char* reason) {
        SCOPED_TRACE(reason);
        ListWithCapacity<RM_OAS_LUN_LIST> list;
        list->count = 8;
        EXPECT_EQ(setState(LUN, OFF, OAS_BOTH), expectedStatus);
        EXPECT_EQ(setInfo(LUN, OFF, NO_PRIORITY, OAS_BOTH), expectedStatus);
        EXPECT_EQ(setState(OAS_ALL_LUNS, OFF, OAS_BOTH), expectedStatus);
        EXPECT_EQ(setInfo(OAS_ALL_LUNS, OFF, NO_PRIORITY, OAS_DRIVER_ONLY), expectedStatus);
        EXPECT_EQ(RIZ_GetOASLunList(m_name, m_name, m_target, OAS_CURRENT, list), expectedStatus);
    };

    // Two functions of the driver library fail, one after the other.
    sim::injectFault({.call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    expectStatusOfAllCalls(RM_STATUS_ERROR, "the driver's features cannot be read");
    sim::removeAllFaults();
    sim::injectFault({.call = "KDL_GetOASLunList", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    expectStatusOfAllCalls(RM_STATUS_ERROR, "the list cannot be read");
    sim::removeAllFaults();

    m_port.changeSetting("oas", "0");
    expectStatusOfAllCalls(RM_STATUS_ERROR_FEATURE_DISABLED, "OAS is disabled");
    m_port.changeSetting("oas", "1");

    // No target has this name.
    const HBA_NAME target = std::exchange(m_target, HBA_NAME{{0x50, 1}});
    expectStatusOfAllCalls(RM_STATUS_ERROR_TARGET_NOT_FOUND, "unknown target");
    m_target = target;

    // The driver does not support OAS. The library must not even try to read the list.
    m_port->features &= ~KDL_FEATURE_OAS;
    sim::resetCallCounts();
    expectStatusOfAllCalls(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, "the driver does not support OAS");
    EXPECT_EQ(sim::callCount(m_port->board, "KDL_GetOASLunList"), 0u);
    m_port->features |= KDL_FEATURE_OAS;

    // The option is unknown, or the call switches OAS on for all LUNs. With OAS_ALL_LUNS, OAS can only be switched off.
    for (const int unknownOption : {-1, 3}) {
        SCOPED_TRACE(testing::Message() << "option " << unknownOption);
        EXPECT_EQ(setState(LUN, OFF, unknownOption), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(setInfo(OAS_ALL_LUNS, OFF, NO_PRIORITY, unknownOption), RM_STATUS_ERROR_INVALID_ARG);
    }
    EXPECT_EQ(setState(OAS_ALL_LUNS, ON, OAS_BOTH), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(setInfo(OAS_ALL_LUNS, ON, NO_PRIORITY, OAS_BOTH), RM_STATUS_ERROR_INVALID_ARG);

    // An unknown port, and an initiator that is neither the port nor one of its virtual ports
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    EXPECT_EQ(RIZ_SetOASLunState(UNKNOWN_PORT, m_name, m_target, LUN, OFF, OAS_BOTH), RM_STATUS_ERROR_WWN_FORMAT);
    EXPECT_EQ(RIZ_SetOASLunState(m_name, UNKNOWN_PORT, m_target, LUN, OFF, OAS_BOTH),
              RM_STATUS_ERROR_INITIATOR_NOT_FOUND);

    // After all these calls, the list is as before.
    EXPECT_EQ(readList(OAS_CURRENT), (Entries{{.lun = LUN, .state = ON, .priority = NO_PRIORITY}}));
}
