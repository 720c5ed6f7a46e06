// CTest runs this file on a simulated host: --scenario small_host.scn
// ./test.sh tsan also runs this file, to find data races.
// The host of this scenario has two ports. docs/testing.md explains the lines above.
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

// For CHbaDiscover::Startup()
constexpr bool LOCAL_ONLY = true, ALL_HOSTS = false;
constexpr uint32_t ON_REQUEST = 0;  // an interval of 0: cycles run only on request

class Discover : public AdapterTest {
protected:
    // Repeats work() on another thread until the test sets isTestDone. The test must then join the threads in
    // `threads`.
    template <typename Work>
    void repeatOnThread(const Work& work)
    {
        threads.emplace_back([this, work] {
            while (!isTestDone)
                work();
        });
    }

    CHbaDiscover discovery;
    std::atomic<bool> isTestDone = false;
    std::vector<std::thread> threads;
};

}  // namespace

TEST_F(Discover, CanBeStartedAndEndedWhileOtherThreadsUseIt)
{
    // Five threads use discovery without a pause, while the test starts and ends discovery 20 times. These threads end
    // when isTestDone is set.
    constexpr uint32_t PORTS = 2;
    constexpr uint32_t INTERVAL = 5;   // in seconds
    constexpr uint32_t ALL_ITEMS = 0;  // for DirectedDiscoveryUpdate()
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G5));
    std::atomic<int> callbacks = 0;
    discovery.RegisterCallBack([](uint32_t, void* count) { ++*static_cast<std::atomic<int>*>(count); },
                               DISC_REASON_EVERY | DISC_REASON_DIRECTED, &callbacks);
    repeatOnThread([&] { discovery.StartDiscoveryCycle(); });
    repeatOnThread([&] { discovery.KillDiscoveryCycle(/* hasWaitLimit */ false); });
    repeatOnThread([&] {
        discovery.PauseDiscovery();
        discovery.ChangeDiscoveryInterval(INTERVAL);
    });
    repeatOnThread([&] { discovery.DirectedDiscoveryUpdate(port, ALL_ITEMS); });
    repeatOnThread([&] {
        const auto ports = discovery.GetCurrentHbaList();
        EXPECT_TRUE(!ports || ports->GetCount() <= PORTS) << "the list has more ports than the host";
        discovery.GetCurrentSystemList();
    });

    // Each round lasts a little longer, so that discovery ends at another moment. Out-of-band discovery runs in every
    // second round.
    for (int round = 0; round < 20; ++round) {
        EXPECT_TRUE(discovery.Startup(INTERVAL, round % 2 ? INTERVAL : DISC_NO_OUT_OF_BAND, ALL_HOSTS));
        std::this_thread::sleep_for(round * 2ms);
        discovery.Terminate();
        const int callbacksBefore = callbacks;
        EXPECT_EQ(discovery.GetCurrentHbaList(), nullptr);
        EXPECT_EQ(callbacks, callbacksBefore) << "a callback was called after the end of discovery";
    }
    isTestDone = true;
    for (std::thread& thread : threads)
        thread.join();

    // After the other threads have ended, discovery must still find all ports.
    EXPECT_TRUE(discovery.Startup(ON_REQUEST, DISC_NO_OUT_OF_BAND, LOCAL_ONLY));
    while (discovery.GetCurrentHbaList()->GetCount() != PORTS)
        std::this_thread::sleep_for(1ms);
    discovery.Terminate();  // the callback uses a variable of this test, so it must not be called after the test
}

TEST_F(Discover, DoesNotEndTheLibraryForOtherUsers)
{
    // The test starts the library. Then it replaces the settings file by a folder, so that discovery cannot start the
    // library once more.
    constexpr char SAVED_SETTINGS[] = SETTINGS_DIR "away";
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    ASSERT_TRUE(rename(MAIN_SETTINGS_FILE, SAVED_SETTINGS) == 0 && mkdir(MAIN_SETTINGS_FILE, 0700) == 0);
    EXPECT_EQ(RM_InitLib(), RM_STATUS_ERROR);
    EXPECT_TRUE(discovery.Startup(ON_REQUEST, DISC_NO_OUT_OF_BAND, LOCAL_ONLY));
    ASSERT_TRUE(rmdir(MAIN_SETTINGS_FILE) == 0 && rename(SAVED_SETTINGS, MAIN_SETTINGS_FILE) == 0);

    // Discovery must not end the library, because it has not started the library itself.
    discovery.Terminate();
    uint32_t count;
    EXPECT_EQ(RM_GetCimCount(&count), RM_STATUS_OK) << "discovery has ended the library of this test";
    EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
}
