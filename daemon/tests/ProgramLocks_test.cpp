// run: simhost --scenario small_host.scn --speed 5
//
// Other users lock all files and folders that they can open. The real daemon program and the changes of root must work
// nevertheless.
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

static RM_STATUS changePortName(HBA_NAME port)
{
    constexpr HBA_NAME WWPN = {{0x10, 0, 1, 2, 3, 4, 5, 6}}, WWNN = {{0x20, 0, 1, 2, 3, 4, 5, 6}};
    RM_WWN_STATUS changeStatus;
    RM_STATUS status;
    do
        status = RM_ChangeWWN({}, port, WWPN, WWNN, WWN_CHANGE_NON_VOLATILE | WWN_UNCHECKED, &changeStatus);
    while (status == RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS);
    return status;
}

TEST_F(ProgramLocks, OfOtherUsersDoNotBlockRootExceptForSettings)
{
    const std::string install = "/opt/dovove/vorevuzad/", data = "/var/opt/dovove/vorevuzad/";
    const std::string settingsLock = install + "misc/lockFile.sem", hostsLock = install + "misc/hbahost_lock.sem";
    ASSERT_TRUE(ChildProcess([] {
                    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
                    EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
                }).waitForSuccess());
    const ForeignLock locksOfOtherUsers(
        {"/etc/dovove", SETTINGS_DIR, install, install + "misc", data, data + "logs", "/run", "/dev/shm"});
    const ForeignLock locksOfGroupMembers({MAIN_SETTINGS_FILE, DISC_SETTINGS_FILE, settingsLock, hostsLock},
                                          getgrnam("vtmlocaluser")->gr_gid);

    RunningDaemon daemon([] { return execDaemon("-debug"); });
    EXPECT_TRUE(daemon.waitUntilServing());
    EXPECT_EQ(daemon.stop(), 0);
    ChildProcess root([port = wwpnOf(*store().findPortByBoard(0))] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_EQ(changePortName(port), RM_STATUS_OK);
        EXPECT_NE(setDiscConfigIntValue(60, "EXP_TIME"), 0) << "group members can hold the lock of this file";
        uint32_t isEnabled = 1;
        EXPECT_EQ(setManagementHostMode(&isEnabled), RM_STATUS_OK);
        EXPECT_EQ(AddGroupPrivileges(), RM_STATUS_OK);
        EXPECT_EQ(RemoveGroupPrivileges(), RM_STATUS_OK);
    });
    EXPECT_TRUE(root.waitForSuccess());
}
