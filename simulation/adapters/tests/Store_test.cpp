// CTest runs this file on a simulated host.
#include "simulation/adapters/Store.h"

#include <csignal>
#include <mutex>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace {

using sim::Port;
using sim::Store;
using StoreTest = AdapterTest;

// A record that a test stores for a port. It is larger than a page of memory, to test that processes share all its
// pages.
struct Counter {
    uint32_t value;
    uint8_t padding[5000];
};

}  // namespace

TEST_F(StoreTest, IsSharedByAllProcesses)
{
    Port& port = *Store::get()->findPortByBoard(3);
    ASSERT_EQ(port.record<Counter>("counter").value, 0u);

    // Another process changes data of each kind. The name of a blob can contain any characters.
    ASSERT_TRUE(runInOtherProcess([] {
        const Port& samePort = *Store::get()->findPortByBoard(3);
        samePort->temperature = 99;
        samePort.record<Counter>("counter").value = 7;
        samePort.record<Counter>("first used by the child").padding[4999] = 5;
        samePort.writeBlob("/dbg/core%1", "abc", 3);
        samePort.changeSetting("sensor", "broken");
        return true;
    }));

    // This process finds all changes.
    EXPECT_EQ(port->temperature, 99);
    EXPECT_EQ(port.record<Counter>("counter").value, 7u);
    EXPECT_EQ(port.record<Counter>("first used by the child").padding[4999], 5);
    std::vector<uint8_t> content;
    ASSERT_TRUE(port.readBlob("/dbg/core%1", content));
    EXPECT_EQ(std::string(content.begin(), content.end()), "abc");
    EXPECT_EQ(port.listBlobs("/dbg/"), std::vector<std::string>{"/dbg/core%1"});
    EXPECT_EQ(port.setting("sensor"), "broken");

    // Another port does not have the setting, so setting() returns the given default.
    EXPECT_EQ(Store::get()->findPortByBoard(4)->setting("sensor", "none"), "none");
}

TEST_F(StoreTest, LocksCanBeUsedAfterTheirHolderWasKilled)
{
    // A process locks a port, and kills itself before it unlocks the port. runInOtherProcess() returns false for a
    // killed process.
    EXPECT_FALSE(runInOtherProcess([] {
        Store::get()->port(0).lock();
        return raise(SIGKILL) == 0;
    }));

    // After that, this process can lock the port, and a third process too.
    Port& port = Store::get()->port(0);
    port.lock();
    port.unlock();
    EXPECT_TRUE(runInOtherProcess([] {
        std::lock_guard guard(Store::get()->port(0));
        return true;
    }));
}

TEST_F(StoreTest, ResetRestoresTheStateOfTheScenario)
{
    // The test changes the temperature, two records, a blob and a setting of a port.
    Port& changed = port(DIREZOV_G5);
    Counter& counter = changed.record<Counter>("counter");
    counter.value = 7;
    changed->temperature = 99;
    changed.writeBlob("region 23", "abc", 3);
    changed.changeSetting("temperature.warning", "1");
    ASSERT_TRUE(runInOtherProcess([&] {
        changed.record<Counter>("created by a child").value = 8;
        return true;
    }));

    // The reset undoes all these changes. The reference `counter` can still be used.
    simulatedAdapters().restoreInitialState();
    EXPECT_EQ(counter.value, 0u);
    EXPECT_EQ(changed.record<Counter>("created by a child").value, 0u);
    constexpr int SCENARIO_CELSIUS = 48;
    constexpr uint64_t SCENARIO_WARNING_CELSIUS = 90;
    EXPECT_EQ(changed->temperature, SCENARIO_CELSIUS);
    EXPECT_EQ(changed.getNumericSetting("temperature.warning"), SCENARIO_WARNING_CELSIUS);
    EXPECT_TRUE(changed.listBlobs("").empty());
}
