// CTest runs this file on a simulated host: --scenario firmware.scn --net read-only=10.141.0.1 --clock-speed 50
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
        // Start a remote host. Its root file system is writable: "read-only" is only the name of the network between
        // the two hosts.
        constexpr char NETWORK_AND_ADDRESS[] = "read-only=10.141.0.2", NO_SETUP_COMMANDS[] = "", NO_ADAPTERS[] = "none";
        agent.emplace(NETWORK_AND_ADDRESS, NO_SETUP_COMMANDS, NO_ADAPTERS);
        // Make the root file system of this host read-only.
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
    // Usually, a file must be in the repository before it can be downloaded. A read-only host has no repository, so the
    // file is used where it is.
    const sim::Port& port = this->port(DIREZOV_G5);
    constexpr uint32_t NO_FLAGS = 0;
    const std::string newFile =
        folder.write("new firmware.grp", image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7"));
    EXPECT_EQ(RM_ImportHBAFileA(newFile.c_str()), RM_STATUS_OK);
    EXPECT_TRUE(listDirectory(clientRepository).empty());
    EXPECT_EQ(RM_DownloadFirmwareA(LOCAL_HOST, wwpnOf(port), newFile.c_str(), NO_FLAGS), RM_STATUS_OK);
    EXPECT_STREQ(port->firmwareVersion, "14.2.1.7");

    // RM_DownloadFirmwareUNIX() also uses the original file, and not a copy in the repository.
    const std::string olderContent = image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.6");
    const std::string olderFile = folder.write("older firmware.grp", olderContent);
    EXPECT_EQ(RM_DownloadFirmwareUNIX(LOCAL_HOST, wwpnOf(port), olderFile.c_str(), NO_FLAGS), RM_STATUS_OK);
    EXPECT_STREQ(port->firmwareVersion, "14.2.1.6");

    // A remote host stores the file under the name in `destination`, without the folder. REMOTE_PORT is an invented
    // name: each name that no local port has counts as a remote port.
    constexpr HBA_NAME REMOTE_PORT{{0x10, 0, 2, 0xD0, 0xF0, 0x20}};
    const char *const source = olderFile.c_str(), *const destination = olderFile.c_str();
    EXPECT_EQ(RM_SendHBAFileA(agent->host(), REMOTE_PORT, source, destination), RM_STATUS_OK);
    EXPECT_EQ(agent->query("file older firmware.grp"), olderContent);
}
