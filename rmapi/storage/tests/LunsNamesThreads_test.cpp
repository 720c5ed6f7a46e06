// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <thread>

#include "rmapi/storage/Luns.h"
#include "simulation/testing/StorageTest.h"

class LunNamesThreads : public StorageTest {};

TEST_F(LunNamesThreads, ThreadsGetRightDeviceNamesFromSharedCache)
{
    // The cache contains the device names of only one port. Here, threads read names of two ports, and so replace the
    // cached names all the time.
    constexpr uint32_t LUN = 1;
    constexpr int READS = 25;
    std::vector<std::thread> threads;
    for (const uint16_t deviceId : {DIREZOV_G5, ZEVUDE_PLUS, DIREZOV_G5, ZEVUDE_PLUS}) {
        sim::Port& port = this->port(deviceId);
        const sim::Target& target = sim::targets(port)[1];
        const std::string expectedName = std::string("/dev/") + sim::luns(port, target)[LUN].deviceName;
        threads.emplace_back([=, portName = wwpnOf(port), targetName = targetWwpn(port, 1)] {
            for (int i = 0; i < READS; ++i) {
                char deviceName[256];
                EXPECT_EQ(getOSDeviceName(portName, targetName, fcpLun(LUN), deviceName), RM_STATUS_OK);
                EXPECT_EQ(deviceName, expectedName);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}
