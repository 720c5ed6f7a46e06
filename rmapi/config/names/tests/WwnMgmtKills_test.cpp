// run: simhost --speed 5 --scenario old_and_new.scn
//
// A process is killed at each step of a change of names.
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/testing/KillSweep.h"

namespace {

class KilledChange : public WwnTest, public testing::WithParamInterface<uint16_t> {
protected:
    static constexpr sim::NvParameters OWN = {{0x10, 0, 7, 1}, {0x20, 0, 7, 1}};
    static constexpr sim::NvParameters VOLATILE = {{0x10, 0, 7, 2}, {0x20, 0, 7, 2}};

    struct Case {
        const char* title;
        bool runsVolatile;
        std::function<StatusPair()> before;  // leaves a change pending
        std::function<StatusPair()> call;
    };

    void prepare(const Case& row)
    {
        store().reset();
        sim::writeFlashNames(adapter, OWN);
        if (row.runsVolatile)
            sim::writeVolatileNames(adapter, VOLATILE);
        sim::reloadDriver();
        if (row.before) {
            EXPECT_TRUE(ChildProcess([&] {
                            RM_InitLib();
                            EXPECT_EQ(row.before().first, 0u);
                        }).waitForSuccess());
        }
    }

    void check(const Case& row)
    {
        const auto [shown, status] = read(adapter, WWN_READ_PENDING);
        const bool isVolatile = status == RM_WWN_STATUS_VOLATILE_AFTER_REBOOT;
        if (status == RM_WWN_STATUS_NO_SUCH_NAMES)
            EXPECT_EQ(getNamesAfterReboot(adapter), getRunningNames(adapter));
        else  // names in flash may be hidden by volatile ones until the power is off
            EXPECT_EQ(shown, isVolatile ? getNamesAfterReboot(adapter) : getFlashNames(adapter));
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE).first, own);
        EXPECT_EQ(row.call().first,
                  isVolatile && shown == NEW_NAMES ? RM_STATUS_ERROR_WWN_NOT_SUPPORTED : RM_STATUS_OK);
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE).first, 0u);
        EXPECT_EQ(getFlashNames(adapter), own);
        EXPECT_EQ(getNamesAfterReboot(adapter), own);
    }

    void sweep(const Case& row)
    {
        SCOPED_TRACE(row.title);
        sim::testWithEachCallKilled(
            {.prepare = [&] { prepare(row); },
             .operation = [&] { return row.call().first; },
             .check = [&](const sim::Outcome&) { check(row); },
             .filter = [](const sim::Call& call) { return call.command == 0x03 || call.command == 0x32; }});
    }

    sim::Port& adapter = port(GetParam());
    const WwnPair own = convertNames(OWN);
};

}  // namespace

TEST_P(KilledChange, LeavesTheOwnNamesAndTellsWhatTheRebootBrings)
{
    constexpr uint32_t LASTING = WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED,
                       UNTIL_OFF = WWN_CHANGE_VOLATILE | WWN_UNCHECKED;
    const auto to = [&](const WwnPair& names, uint32_t kind) {
        return [&, kind] { return changeNames(adapter, names, kind); };
    };
    const auto back = [&](uint32_t kind) { return [&, kind] { return restoreNames(adapter, kind); }; };
    const Case lasting[] = {
        {"a change", false, {}, to(NEW_NAMES, LASTING)},
        {"a second one", false, to(OTHER_NAMES, LASTING), to(NEW_NAMES, LASTING)},
        {"own names, while others wait", false, to(OTHER_NAMES, LASTING), back(WWN_RESTORE_NON_VOLATILE)},
    };
    const Case withVolatileNames[] = {
        {"a volatile change", false, {}, to(NEW_NAMES, UNTIL_OFF)},
        {"a volatile change behind a lasting one", false, to(OTHER_NAMES, LASTING), to(NEW_NAMES, UNTIL_OFF)},
        {"a lasting change behind a volatile one", false, to(OTHER_NAMES, UNTIL_OFF), to(NEW_NAMES, LASTING)},
        {"own names in place of volatile ones", true, {}, back(WWN_RESTORE_NON_VOLATILE)},
        {"the factory's in place of volatile ones", true, {}, back(WWN_RESTORE_FACTORY)},
    };
    std::ranges::for_each(lasting, [&](const Case& row) { sweep(row); });
    if (adapter->sliMode >= 4)  // others restart for them, which takes long
        std::ranges::for_each(withVolatileNames, [&](const Case& row) { sweep(row); });
}

INSTANTIATE_TEST_SUITE_P(Generations, KilledChange, testing::Values(0xF100, 0xE200));
