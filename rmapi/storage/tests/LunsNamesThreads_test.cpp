// run: simhost
// run: threads
#include <thread>

#include "rmapi/storage/Luns.h"
#include "simulation/testing/StorageTest.h"

class LunNamesThreads : public StorageTest {};

// The cache keeps the device names of only one port. So threads that read the names of two ports replace the cached
// names all the time.
TEST_F(LunNamesThreads, ThreadsGetRightDeviceNamesFromSharedCache)
{
    std::vector<std::thread> threads;
    for (const uint16_t deviceId : {0xE200, 0xF500, 0xE200, 0xF500}) {
        sim::Port& port = this->port(deviceId);
        const std::string expected = std::string("/dev/") + sim::luns(port, sim::targets(port)[1])[1].deviceName;
        threads.emplace_back([=, name = wwpnOf(port), target = targetWwpn(port, 1)] {
            for (int i = 0; i < 25; ++i) {
                char deviceName[256];
                EXPECT_EQ(getOSDeviceName(name, target, fcpLun(1), deviceName), RM_STATUS_OK);
                EXPECT_EQ(deviceName, expected);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}
