// run: simhost --speed 100
#include <chrono>
#include <ctime>

#include "common/Settings.h"
#include "platform/testing/StorageTest.h"
#include "rmapi/storage/Luns.h"

// Somebody may set the wall clock back, which a simulated host cannot.
static time_t gSetBack;

extern "C" time_t time(time_t* copy) noexcept
{
    const time_t now = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now()) - gSetBack;
    if (copy)
        *copy = now;
    return now;
}

namespace {

class LunNamesTest : public StorageTest {
protected:
    std::string find(sim::Port& port, const HBA_NAME& target, uint32_t lun, RM_STATUS expected = 0)
    {
        char name[256] = "old";
        EXPECT_EQ(getOSDeviceName(nameOf(port), target, fcpLun(lun), name), expected);
        return name;
    }

    // How often the names were read since the last time.
    uint32_t reads()
    {
        const uint32_t count = sim::callCount(-1, "HBA_GetFcpTargetMapping");
        sim::resetCallCounts();
        return count;
    }

    static std::string device(sim::Port& port, size_t place, size_t lun)
    {
        return std::string("/dev/") + sim::luns(port, sim::targets(port)[place])[lun].device;
    }
};

}  // namespace

TEST_F(LunNamesTest, AreReadOnceForAllLunsOfAPort)
{
    sim::Port& one = port(0xE200);
    sim::Port& other = port(0xF500);
    EXPECT_EQ(find(one, target(one, 0), 0), device(one, 0, 0));
    EXPECT_EQ(reads(), 1u);
    EXPECT_EQ(find(one, target(one, 1), 1), device(one, 1, 1));
    EXPECT_EQ(reads(), 0u);
    EXPECT_EQ(find(other, target(other, 0), 0), device(other, 0, 0));
    EXPECT_EQ(reads(), 1u);

    riz_usleep(301'000'000);
    gSetBack = 3600;
    EXPECT_EQ(find(other, target(other, 0), 0), device(other, 0, 0));
    EXPECT_EQ(reads(), 1u) << "after five minutes";
    gSetBack = 0;
}

TEST_F(LunNamesTest, AnUnknownLunIsLookedForAnew)
{
    sim::Port& port = this->port(0xE200);
    find(port, target(port, 0), 0);
    // More than the usual list holds.
    const HBA_NAME added = addTarget(port, std::vector<sim::Lun>(40));
    reads();
    EXPECT_EQ(find(port, added, 0), device(port, 2, 0));
    EXPECT_EQ(reads(), 2u) << "one that was too short";
    EXPECT_EQ(find(port, added, 77, 72), "");
    reads();

    sim::inject({.call = "HBA_GetFcpTargetMapping", .times = 1, .result = 1});
    EXPECT_EQ(find(port, added, 77, 1), "");
    EXPECT_EQ(find(port, added, 0), device(port, 2, 0));
    strcpy(port->driverVersion, "7.4.1");
    EXPECT_EQ(find(port, added, 77, 72), "");
    EXPECT_EQ(find(port, added, 0, 72), "") << "such a driver tells no names";
    char name[256];
    EXPECT_EQ(getOSDeviceName({{0x10, 0, 1}}, added, 0, name), 5u);
}

TEST_F(LunNamesTest, RemotePortOfATarget)
{
    sim::Port& port = this->port(0xE200);
    const sim::Target& target = sim::targets(port)[1];
    char name[256] = "";
    ASSERT_EQ(getSysfsTargetOSDeviceName(port->scsiHost, 0, target.scsiId, name), 0);
    EXPECT_EQ(name, "rport-" + std::to_string(port->scsiHost) + ":0-" + std::to_string(target.number));
    EXPECT_EQ(getSysfsTargetOSDeviceName(port->scsiHost, 1, target.scsiId, name), 1);
}
