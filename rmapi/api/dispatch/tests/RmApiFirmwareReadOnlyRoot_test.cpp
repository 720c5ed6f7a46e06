// run: simhost --scenario firmware.scn --net read-only=10.141.0.1 --speed 50
// A process checks only once whether the root file system is read-only. So this test needs its own process.
#include <sys/mount.h>

#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/FirmwareTest.h"
#include "simulation/testing/TestAgent.h"

class FirmwareOnReadOnlyRoot : public FirmwareTest {
protected:
    static void SetUpTestSuite()
    {
        OOB_RizOBTcpSockInit();
        agent.emplace("read-only=10.141.0.2", "", "none");
        ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
    }
    static void TearDownTestSuite()
    {
        agent.reset();
        OOB_RizOBTcpSockUninit();
    }

    static inline std::optional<sim::TestAgent> agent;
};

TEST_F(FirmwareOnReadOnlyRoot, IsUsedWithoutCopyInRepository)
{
    const std::string path = folder.write("new firmware.grp", image::createGrpImage(0xE200, "14.2.1.7"));
    EXPECT_EQ(RM_ImportHBAFileA(path.c_str()), RM_STATUS_OK);
    EXPECT_TRUE(listDirectory(clientRepository).empty());
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(port(0xE200)), path.c_str(), 0), RM_STATUS_OK);
    EXPECT_STREQ(port(0xE200)->firmwareVersion, "14.2.1.7");

    const std::string older = folder.write("older firmware.grp", image::createGrpImage(0xE200, "14.2.1.6"));
    EXPECT_EQ(RM_DownloadFirmwareUNIX(LOCAL_HOST, wwpnOf(port(0xE200)), older.c_str(), 0), RM_STATUS_OK);
    EXPECT_STREQ(port(0xE200)->firmwareVersion, "14.2.1.6");

    constexpr HBA_NAME REMOTE_PORT{{0x10, 0, 2, 0xD0, 0xF0, 0x20}};
    EXPECT_EQ(RM_SendHBAFileA(agent->host(), REMOTE_PORT, older.c_str(), older.c_str()), RM_STATUS_OK);
    EXPECT_EQ(agent->query("file older firmware.grp"), image::createGrpImage(0xE200, "14.2.1.6"));
}
