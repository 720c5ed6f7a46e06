// CTest runs this file on a simulated host: --scenario small_host.scn --net secure-update=10.97.0.1 --clock-speed 2
//
// If secure management is enabled, members of the management groups can update adapters of a remote host from Java.
#include <dlfcn.h>
#include <grp.h>

#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "jni/batch/tests/BatchJobsTest.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/TestAccounts.h"
#include "simulation/testing/TestAgent.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr char REMOTE_ADDRESS[] = "10.97.0.2";
constexpr char REMOTE_NAME[] = "other";  // the host name in batch jobs and their events
// A port of the remote host. It belongs to an adapter of the family DIREZOV_G5. The file storage_2.scn describes all
// adapters of this host.
constexpr HBA_NAME UPDATED_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
constexpr char OLD_VERSION[] = "12.8.351.47";

constexpr char PASSWORD[] = "s3cret";  // password of all users in this test

// Commands that add two users on the remote host, and enable secure management there. "admin" is an administrator. The
// local host has the same users (see SetUp()).
constexpr char ENABLE_SECURE_MANAGEMENT[] =
    "useradd -M -G vtmadmin admin && echo admin:s3cret | chpasswd\n"
    "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
    "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE;

// Returns an event of the remote host in the format of collectEventsUntil(). After a failure, the text ends with a
// blank, because the parameter of the event is empty in this test.
std::string describeEvent(BOE_CALLBACK_REASON reason, RM_STATUS status = RM_STATUS_OK)
{
    constexpr char NO_PARAMETER[] = "";
    const std::string text = std::to_string(reason) + " " + REMOTE_NAME;
    return status == RM_STATUS_OK ? text : text + " " + std::to_string(status) + " " + NO_PARAMETER;
}

class SecureUpdate : public BatchJobs {
protected:
    // This function must not call a native method (as LoadedJavaTest::SetUp() does), because this would start a Java
    // VM. The forked processes of the users could then not start their own VM.
    void SetUp() override
    {
        addAccount("admin", "-G vtmadmin", PASSWORD);
        addAccount("guest", "-G vtmuser", PASSWORD);
        std::filesystem::permissions(folder.path(""), std::filesystem::perms::all);
        ASSERT_TRUE(ChildProcess(enableSecureManagement).waitForSuccess());
    }
    void TearDown() override {}

    static void enableSecureManagement()
    {
        constexpr int SECURED_MODE = 5;
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        const Java mode =
            createObject("ManagementMode").set("mode", SECURED_MODE).set("tcpPortNumber", agent::TRANSPORT_PORT);
        EXPECT_EQ(callNative("JniSetManagementMode", {mode.set("readOnly", false).set("userModifiable", true)}),
                  RM_STATUS_OK);

        // The change of the mode restarts the discovery daemon. Wait until the daemon is running again. Otherwise, the
        // processes of "admin" and "guest" would have to start it, which only root can do.
        while (!std::filesystem::exists("/run/varezuderozuv.pid"))
            std::this_thread::sleep_for(20ms);
    }

    // Changes the user of this process. The new user may have no access to the folder of the project, so the libraries
    // are loaded first.
    static void changeUser(const char* user)
    {
        callNative("JniIsAdminUser");  // loads the library with the native methods
        // The HBA API accesses the simulated adapters through libsimhba.so (see /etc/hba.conf). This library is in the
        // same build as process 1 of the simulated host, which is bin/simhost.
        const auto build = std::filesystem::read_symlink("/proc/1/exe").parent_path().parent_path();
        dlopen((build / "lib/libsimhba.so").c_str(), RTLD_NOW);
        const passwd account = *getpwnam(user);
        if (initgroups(user, account.pw_gid) != 0 || setgid(account.pw_gid) != 0 || setuid(account.pw_uid) != 0)
            throw std::runtime_error("cannot change the user");
    }

    // Calls `work` in a new process of this user. Returns true if all checks in this process have succeeded.
    static bool runAs(const char* user, const std::function<void()>& work)
    {
        ChildProcess frontEnd([&] {
            changeUser(user);
            ASSERT_EQ(callNative("JniIsAdminUser"), false);
            ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
            work();
            callNative("JniUnloadRmApi");
            EXPECT_EQ(takeJniWarnings(), "");
        });
        return frontEnd.waitForSuccess();
    }

    // Logs in to the remote host, and returns the management group of the user.
    static Java logIn(const char* user)
    {
        const Java result = createObject("SecureManagement");
        EXPECT_EQ(callNative("JniAuthenticateUser", {user, PASSWORD, result}), RM_STATUS_OK);
        return result.lastArguments("setSecureMgmtGroup")[0];
    }

    Java startCopyingFile(const std::string& file) const
    {
        return startBatch(
            createBatch(BOE_JOB_FIRMWARE, file, {createSelectedPort(UPDATED_PORT, agent.host(), REMOTE_NAME)}));
    }

    // Runs a batch job, which copies the file to the remote host, and then updates the firmware of UPDATED_PORT.
    // Returns the events of both steps.
    std::vector<std::string> update(const std::string& file) const
    {
        const Java job = startCopyingFile(file);
        std::vector<std::string> events = collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {job}), BOE_RSLT_SUCCESS);
        std::ranges::move(collectEventsUntil(job, BOE_CB_JOB_DONE), std::back_inserter(events));
        EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {job}), 0)
            << "there must be no event after the end of the job";
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), BOE_RSLT_SUCCESS);
        return events;
    }

    Java readVersion() const
    {
        const Java attributes = createObject("HbaAttributes");
        EXPECT_EQ(callNative("JniGetAdapterAttributes", {agent.host(), UPDATED_PORT, attributes, false}), RM_STATUS_OK);
        return attributes["firmwareVersion"];
    }

    std::string createReport(const std::string& name) const
    {
        EXPECT_EQ(callNative("JniGetReport", {folder.path(name), "xml"}), RM_STATUS_OK);
        return folder.read(name);
    }

    const sim::TestAgent agent{std::string("secure-update=") + REMOTE_ADDRESS, ENABLE_SECURE_MANAGEMENT,
                               "storage_2.scn"};
};

TEST_F(SecureUpdate, IsAllowedForAdministratorsAndRefusedForUsers)
{
    constexpr char NEWER_VERSION[] = "14.4.0.9";
    const std::string file = writeFirmwareFile();  // contains NEW_VERSION
    const std::string newerFile =
        folder.write("newer.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, NEWER_VERSION));

    const auto updateAsAdministrator = [&] {
        // Without a login, the remote host refuses the file.
        EXPECT_THAT(update(file), ElementsAre(describeEvent(BOE_CB_COPY_START),
                                              describeEvent(BOE_CB_COPY_FAILED, RM_STATUS_ERROR_CREDENTIALS)));
        EXPECT_EQ(readVersion(), OLD_VERSION);

        // After the login, the update succeeds.
        EXPECT_EQ(logIn("admin"), GROUP_ADMIN);
        EXPECT_THAT(update(file), ElementsAre(describeEvent(BOE_CB_COPY_START), describeEvent(BOE_CB_COPY_SUCCESS),
                                              describeEvent(BOE_CB_FWDL_START), describeEvent(BOE_CB_FWDL_SUCCESS)));
        EXPECT_EQ(readVersion(), NEW_VERSION);

        // A report shows the new version too. It contains all hosts in the host list.
        EXPECT_EQ(callNative("JniAddOOBHost", {createObject("Host").set("hostName", REMOTE_ADDRESS), 0}), RM_STATUS_OK);
        EXPECT_THAT(createReport("after the update"), HasSubstr(NEW_VERSION));

        // A second job copies a newer file, but is closed before it updates the port.
        const Java unfinished = startCopyingFile(newerFile);
        EXPECT_THAT(collectEventsUntil(unfinished, BOE_CB_PREEXEC_DONE),
                    ElementsAre(describeEvent(BOE_CB_COPY_START), describeEvent(BOE_CB_COPY_SUCCESS)));
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {unfinished}), BOE_RSLT_SUCCESS);
    };
    // runAs() runs the function in a new process of this user.
    ASSERT_TRUE(runAs("admin", updateAsAdministrator));

    // The job of the administrator has copied the newer file to the remote host. A user must not be able to install it,
    // neither with a batch job nor with JniDownloadFirmware().
    const auto failToUpdateAsUser = [&] {
        EXPECT_EQ(logIn("guest"), GROUP_USER);
        EXPECT_THAT(update(newerFile),
                    ElementsAre(describeEvent(BOE_CB_COPY_START),
                                describeEvent(BOE_CB_COPY_FAILED, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS)));
        EXPECT_EQ(callNative("JniDownloadFirmware", {agent.host(), UPDATED_PORT, newerFile}),
                  RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);

        // The user can still read versions. They have not changed.
        EXPECT_EQ(readVersion(), NEW_VERSION);
        EXPECT_THAT(createReport("after the refusal"), AllOf(HasSubstr(NEW_VERSION), Not(HasSubstr(NEWER_VERSION))));
    };
    EXPECT_TRUE(runAs("guest", failToUpdateAsUser));
}

}  // namespace
