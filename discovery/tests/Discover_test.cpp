// run: simhost --scenario small_host.scn
// run: threads
#include "discovery/Discover.h"

#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "RmCim.h"
#include "RmLibrary.h"
#include "common/Settings.h"
#include "simulation/testing/AdapterTest.h"

using namespace std::chrono_literals;

namespace {
class Discover : public AdapterTest {
protected:
    // Again and again, until the test is done.
    template <typename Work>
    void meanwhile(const Work& work)
    {
        threads.emplace_back([this, work] {
            while (!done)
                work();
        });
    }

    CHbaDiscover engine;
    std::atomic<bool> done = false;
    std::vector<std::thread> threads;
};
}  // namespace

TEST_F(Discover, CanBeStartedAndEndedWhileOthersUseIt)
{
    const HBA_NAME port = wwpnOf(this->port(0xE200));
    std::atomic<int> callbacks = 0;
    engine.RegisterCallBack([](uint32_t, void* count) { ++*static_cast<std::atomic<int>*>(count); }, 9, &callbacks);
    meanwhile([&] { engine.StartDiscoveryCycle(); });
    meanwhile([&] { engine.KillDiscoveryCycle(false); });
    meanwhile([&] {
        engine.PauseDiscovery();
        engine.ChangeDiscoveryInterval(5);
    });
    meanwhile([&] { engine.DirectedDiscoveryUpdate(port, 0); });
    meanwhile([&] {
        const auto ports = engine.GetCurrentHbaList();
        EXPECT_TRUE(!ports || ports->GetCount() <= 2);
        engine.GetCurrentSystemList();
    });
    for (int round = 0; round < 20; ++round) {
        EXPECT_TRUE(engine.Startup(5, round % 2 ? 5 : DISC_NO_OUT_OF_BAND, false));
        std::this_thread::sleep_for(round * 2ms);
        engine.Terminate();
        const int before = callbacks;
        EXPECT_EQ(engine.GetCurrentHbaList(), nullptr);
        EXPECT_EQ(callbacks, before);
    }
    done = true;
    for (std::thread& thread : threads)
        thread.join();

    EXPECT_TRUE(engine.Startup(0, DISC_NO_OUT_OF_BAND, true));
    while (engine.GetCurrentHbaList()->GetCount() != 2)
        std::this_thread::sleep_for(1ms);
}

TEST_F(Discover, EndsOnlyItsOwnUseOfTheLibrary)
{
    constexpr char AWAY[] = SETTINGS_DIR "away";
    ASSERT_EQ(RM_InitLib(), 0u);
    ASSERT_TRUE(rename(MAIN_SETTINGS_FILE, AWAY) == 0 && mkdir(MAIN_SETTINGS_FILE, 0700) == 0);
    EXPECT_EQ(RM_InitLib(), 1u);
    EXPECT_TRUE(engine.Startup(0, DISC_NO_OUT_OF_BAND, true));
    ASSERT_TRUE(rmdir(MAIN_SETTINGS_FILE) == 0 && rename(AWAY, MAIN_SETTINGS_FILE) == 0);
    engine.Terminate();
    uint32_t count;
    EXPECT_EQ(RM_GetCimCount(&count), 0u) << "it has stopped the library of this test";
    EXPECT_EQ(RM_ExitLib(), 0u);
}
