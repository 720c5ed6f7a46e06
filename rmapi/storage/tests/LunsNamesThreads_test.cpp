// run: simhost
// run: threads
#include <thread>

#include "platform/testing/StorageTest.h"
#include "rmapi/storage/Luns.h"

class LunNamesThreads : public StorageTest {};

// The names of one port push those of the other out.
TEST_F(LunNamesThreads, EachGetsTheNameThatItAskedFor)
{
    std::vector<std::thread> threads;
    for (const uint16_t device : {0xE200, 0xF500, 0xE200, 0xF500}) {
        sim::Port& port = this->port(device);
        const std::string expected = std::string("/dev/") + sim::luns(port, sim::targets(port)[1])[1].device;
        threads.emplace_back([=, name = nameOf(port), target = target(port, 1)] {
            for (int i = 0; i < 25; ++i) {
                char found[256];
                EXPECT_EQ(getOSDeviceName(name, target, fcpLun(1), found), 0u);
                EXPECT_EQ(found, expected);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}
