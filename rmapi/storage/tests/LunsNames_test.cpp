// CTest runs this file on a simulated host: --clock-speed 100
#include <chrono>
#include <ctime>

#include "common/Settings.h"
#include "rmapi/storage/Luns.h"
#include "simulation/testing/StorageTest.h"

static time_t gClockSetBackBy;  // the number of seconds by which a test has set the wall clock back

// Replaces time() of the C library, because the wall clock of a simulated host cannot be set. Cached device names must
// expire after five minutes, even if somebody sets the wall clock back.
extern "C" time_t time(time_t* copy) noexcept
{
    const time_t now = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now()) - gClockSetBackBy;
    if (copy)
        *copy = now;
    return now;
}

namespace {

constexpr size_t DEVICE_NAME_SIZE = 256;

class LunNamesTest : public StorageTest {
protected:
    // Returns the device name that getOSDeviceName() finds for a LUN, or an empty text after a failure. Also checks the
    // status of getOSDeviceName().
    std::string readDeviceName(sim::Port& port, const HBA_NAME& target, uint32_t lun,
                               RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        char name[DEVICE_NAME_SIZE] = "old";
        EXPECT_EQ(getOSDeviceName(wwpnOf(port), target, fcpLun(lun), name), expectedStatus);
        return name;
    }

    // Returns how often the library has read the device names of LUNs from the HBA API, and sets this count to 0.
    uint32_t takeReadCount()
    {
        constexpr int ANY_BOARD = -1;
        const uint32_t count = sim::callCount(ANY_BOARD, "HBA_GetFcpTargetMapping");
        sim::resetCallCounts();
        return count;
    }

    // Returns the device name that a LUN has in the simulated host.
    static std::string expectedDeviceName(sim::Port& port, size_t targetIndex, size_t lunIndex)
    {
        return std::string("/dev/") + sim::luns(port, sim::targets(port)[targetIndex])[lunIndex].deviceName;
    }
};

}  // namespace

TEST_F(LunNamesTest, DeviceNamesOfOnePortAreCachedForFiveMinutes)
{
    constexpr uint32_t FIVE_MINUTES_AND_ONE_SECOND = 301'000'000;  // in microseconds
    constexpr time_t ONE_HOUR = 3600;
    sim::Port& port1 = port(DIREZOV_G5);
    sim::Port& port2 = port(ZEVUDE_PLUS);

    // The first call reads the names of all LUNs of the port. So the second call finds its name in the cache.
    EXPECT_EQ(readDeviceName(port1, targetWwpn(port1, 0), 0), expectedDeviceName(port1, 0, 0));
    EXPECT_EQ(takeReadCount(), 1u);
    EXPECT_EQ(readDeviceName(port1, targetWwpn(port1, 1), 1), expectedDeviceName(port1, 1, 1));
    EXPECT_EQ(takeReadCount(), 0u);

    // The cache contains only names of port1. So the names of port2 are read.
    EXPECT_EQ(readDeviceName(port2, targetWwpn(port2, 0), 0), expectedDeviceName(port2, 0, 0));
    EXPECT_EQ(takeReadCount(), 1u);

    // The cache expires after five minutes, even if somebody has set the wall clock back. The time of this simulated
    // host runs 100 times faster.
    riz_usleep(FIVE_MINUTES_AND_ONE_SECOND);
    gClockSetBackBy = ONE_HOUR;
    EXPECT_EQ(readDeviceName(port2, targetWwpn(port2, 0), 0), expectedDeviceName(port2, 0, 0));
    EXPECT_EQ(takeReadCount(), 1u);
    gClockSetBackBy = 0;
}

TEST_F(LunNamesTest, UnknownLunCausesNamesToBeReadAgain)
{
    constexpr uint32_t UNKNOWN_LUN = 77;
    sim::Port& port = this->port(DIREZOV_G5);
    readDeviceName(port, targetWwpn(port, 0), 0);  // fills the cache

    // The LUNs of a new target are not in the cache. The names are read twice, because the first list has space for
    // only 32 names.
    constexpr size_t LUNS = 40, NEW_TARGET_INDEX = 2;
    const HBA_NAME newTarget = addTarget(port, std::vector<sim::Lun>(LUNS));
    takeReadCount();
    EXPECT_EQ(readDeviceName(port, newTarget, 0), expectedDeviceName(port, NEW_TARGET_INDEX, 0));
    EXPECT_EQ(takeReadCount(), 2u);

    // The target does not have this LUN.
    EXPECT_EQ(readDeviceName(port, newTarget, UNKNOWN_LUN, RM_STATUS_ERROR_NOT_FOUND), "");

    // The unknown LUN causes the names to be read again, but reading fails. After that, the other names must still be
    // found.
    sim::injectFault({.call = "HBA_GetFcpTargetMapping", .times = 1, .result = HBA_STATUS_ERROR});
    EXPECT_EQ(readDeviceName(port, newTarget, UNKNOWN_LUN, RM_STATUS_ERROR), "");
    EXPECT_EQ(readDeviceName(port, newTarget, 0), expectedDeviceName(port, NEW_TARGET_INDEX, 0));

    // A driver of this version reports no device names. The unknown LUN causes the names to be read again, and then
    // none are left.
    strcpy(port->driverVersion, "7.4.1");
    EXPECT_EQ(readDeviceName(port, newTarget, UNKNOWN_LUN, RM_STATUS_ERROR_NOT_FOUND), "");
    EXPECT_EQ(readDeviceName(port, newTarget, 0, RM_STATUS_ERROR_NOT_FOUND), "");

    // The port does not exist.
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    char name[DEVICE_NAME_SIZE];
    EXPECT_EQ(getOSDeviceName(UNKNOWN_PORT, newTarget, 0, name), RM_STATUS_ERROR_WWN_FORMAT);
}

TEST_F(LunNamesTest, FindsRemotePortOfScsiTarget)
{
    // getSysfsTargetOSDeviceName() finds the name of the remote port in sysfs, such as "rport-2:0-3". All simulated
    // targets are on the SCSI bus 0.
    constexpr int FOUND = 0, NOT_FOUND = 1;
    constexpr int SCSI_BUS = 0, OTHER_BUS = 1;
    sim::Port& port = this->port(DIREZOV_G5);
    const sim::Target& target = sim::targets(port)[1];
    char name[DEVICE_NAME_SIZE] = "";
    ASSERT_EQ(getSysfsTargetOSDeviceName(port->scsiHost, SCSI_BUS, target.scsiId, name), FOUND);
    EXPECT_EQ(name, "rport-" + std::to_string(port->scsiHost) + ":0-" + std::to_string(target.number));
    EXPECT_EQ(getSysfsTargetOSDeviceName(port->scsiHost, OTHER_BUS, target.scsiId, name), NOT_FOUND);
}
