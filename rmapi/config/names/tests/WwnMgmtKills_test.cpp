// run: simhost --speed 5 --scenario old_and_new.scn
//
// These tests kill a process at each step of a change of names, and then check what the next process reports.
#include "rmapi/config/names/tests/WwnTest.h"
#include "simulation/testing/KillSweep.h"

namespace {

class KilledChange : public WwnTest, public testing::WithParamInterface<uint16_t> {
protected:
    static constexpr sim::NvParameters NON_VOLATILE = {{0x10, 0, 7, 1}, {0x20, 0, 7, 1}};
    static constexpr sim::NvParameters VOLATILE = {{0x10, 0, 7, 2}, {0x20, 0, 7, 2}};

    struct Case {
        const char* title;
        bool usesVolatileNames;                     // whether the port has volatile names at the beginning
        std::function<StatusPair()> earlierChange;  // is still pending when `change` starts; can be empty
        std::function<StatusPair()> change;         // the process is killed during this change
    };

    void prepare(const Case& row)
    {
        store().reset();
        sim::writeFlashNames(adapter, NON_VOLATILE);
        if (row.usesVolatileNames)
            sim::writeVolatileNames(adapter, VOLATILE);
        sim::reloadDriver();
        if (row.earlierChange) {
            EXPECT_TRUE(ChildProcess([&] {
                            RM_InitLib();
                            EXPECT_EQ(row.earlierChange().first, RM_STATUS_OK);
                        }).waitForSuccess());
        }
    }

    void check(const Case& row)
    {
        // The pending names are those that the port will use after the reboot.
        const auto [pendingNames, status] = read(adapter, WWN_READ_PENDING);
        const bool isVolatile = status == RM_WWN_STATUS_VOLATILE_AFTER_REBOOT;
        if (status == RM_WWN_STATUS_NO_SUCH_NAMES)
            EXPECT_EQ(getNamesAfterReboot(adapter), getRunningNames(adapter));
        else  // old volatile names can still replace the new names in flash until the adapter loses power
            EXPECT_EQ(pendingNames, isVolatile ? getNamesAfterReboot(adapter) : getFlashNames(adapter));
        EXPECT_EQ(read(adapter, WWN_READ_NON_VOLATILE).first, own);

        // The change can be repeated, unless it is a volatile change that is already pending.
        EXPECT_EQ(row.change().first,
                  isVolatile && pendingNames == NEW_NAMES ? RM_STATUS_ERROR_WWN_NOT_SUPPORTED : RM_STATUS_OK);

        // The old names can be restored.
        EXPECT_EQ(restoreNames(adapter, WWN_RESTORE_NON_VOLATILE).first, RM_STATUS_OK);
        EXPECT_EQ(getFlashNames(adapter), own);
        EXPECT_EQ(getNamesAfterReboot(adapter), own);
    }

    void sweep(const Case& row)
    {
        SCOPED_TRACE(row.title);
        sim::testWithEachCallKilled(
            {.prepare = [&] { prepare(row); },
             .operation = [&] { return row.change().first; },
             .check = [&](const sim::Outcome&) { check(row); },
             .filter =
                 [](const sim::Call& call) { return call.command == WRITE_NV || call.command == WRITE_VOLATILE; }});
    }

    sim::Port& adapter = port(GetParam());
    const WwnPair own = convertNames(NON_VOLATILE);  // the non-volatile names at the beginning
};

}  // namespace

TEST_P(KilledChange, KeepsOldNamesAndReportsPendingNames)
{
    const auto change = [&](const WwnPair& names, uint32_t kind) {
        return [&, kind] { return changeNames(adapter, names, kind); };
    };
    const auto restore = [&](uint32_t kind) { return [&, kind] { return restoreNames(adapter, kind); }; };
    const Case nonVolatileCases[] = {
        {"a change", false, {}, change(NEW_NAMES, UNCHECKED_NON_VOLATILE)},
        {"a second change", false, change(OTHER_NAMES, UNCHECKED_NON_VOLATILE),
         change(NEW_NAMES, UNCHECKED_NON_VOLATILE)},
        {"restore during a pending change", false, change(OTHER_NAMES, UNCHECKED_NON_VOLATILE),
         restore(WWN_RESTORE_NON_VOLATILE)},
    };
    const Case volatileCases[] = {
        {"a volatile change", false, {}, change(NEW_NAMES, UNCHECKED_VOLATILE)},
        {"a volatile change after a non-volatile change", false, change(OTHER_NAMES, UNCHECKED_NON_VOLATILE),
         change(NEW_NAMES, UNCHECKED_VOLATILE)},
        {"a non-volatile change after a volatile change", false, change(OTHER_NAMES, UNCHECKED_VOLATILE),
         change(NEW_NAMES, UNCHECKED_NON_VOLATILE)},
        {"restore of the non-volatile names", true, {}, restore(WWN_RESTORE_NON_VOLATILE)},
        {"restore of the factory names", true, {}, restore(WWN_RESTORE_FACTORY)},
    };
    std::ranges::for_each(nonVolatileCases, [&](const Case& row) { sweep(row); });
    if (adapter->sliMode >= 4)  // SLI-3 adapters restart for each volatile change, which takes too long
        std::ranges::for_each(volatileCases, [&](const Case& row) { sweep(row); });
}

INSTANTIATE_TEST_SUITE_P(Generations, KilledChange, testing::Values(0xF100, 0xE200));
