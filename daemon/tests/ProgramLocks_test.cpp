// CTest runs this file on a simulated host: --scenario small_host.scn --clock-speed 5
//
// Other users lock all files and folders that they can open. The daemon must start nevertheless, and root must be able
// to change ports and settings.
#include <grp.h>

#include <filesystem>

#include "RmLibrary.h"
#include "RmNames.h"
#include "common/DiscSettings.h"
#include "common/Settings.h"
#include "common/security/GroupPermissions.h"
#include "daemon/tests/DaemonTest.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/ForeignLock.h"

using ProgramLocks = AdapterTest;

// Changes the names of a port. RM_ChangeWWN() only starts the change. It must be called again as long as it returns
// RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS.
static RM_STATUS changePortNames(HBA_NAME port)
{
    constexpr HBA_NAME LOCAL_HOST = {};
    constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
    RM_WWN_STATUS changeStatus;
    RM_STATUS status;
    do
        status = RM_ChangeWWN(LOCAL_HOST, port, WWPN, WWNN, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, &changeStatus);
    while (status == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
    return status;
}

TEST_F(ProgramLocks, OfOtherUsersOnlyPreventChangesOfDiscoverySettings)
{
    // AddGroupPrivileges() gives the members of the management groups access to some files.
    ChildProcess preparation([] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
    });
    ASSERT_TRUE(preparation.waitForSuccess());

    // Two users lock files and folders: one without any rights, and a member of a management group.
    const std::string install = "/opt/dovove/vorevuzad/", data = "/var/opt/dovove/vorevuzad/";
    const std::string settingsLock = install + "misc/lockFile.sem", hostsLock = install + "misc/hbahost_lock.sem";
    const ForeignLock locksOfOtherUsers(
        {"/etc/dovove", SETTINGS_DIR, install, install + "misc", data, data + "logs", "/run", "/dev/shm"});
    const ForeignLock locksOfGroupMembers({MAIN_SETTINGS_FILE, DISC_SETTINGS_FILE, settingsLock, hostsLock},
                                          getgrnam("vtmlocaluser")->gr_gid);

    // These locks must prevent the daemon neither from starting nor from stopping.
    RunningDaemon daemon(execDaemonInForeground);
    EXPECT_TRUE(daemon.waitUntilServing());
    EXPECT_EQ(daemon.stop(), 0);

    // Only the settings of discovery cannot be changed now, because a member of a management group has locked
    // `settingsLock`. For the other settings, root uses a lock that only root can hold.
    ChildProcess root([port = wwpnOf(*simulatedAdapters().findPortByBoard(0))] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_EQ(changePortNames(port), RM_STATUS_OK);
        EXPECT_NE(setDiscConfigIntValue(60, "EXP_TIME"), 0);
        uint32_t isEnabled = 1;
        EXPECT_EQ(setManagementHostMode(&isEnabled), RM_STATUS_OK);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    });
    EXPECT_TRUE(root.waitForSuccess());
}
