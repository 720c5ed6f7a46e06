// run: simhost --scenario small_host.scn --net secure-update=10.97.0.1 --speed 2
//
// With secure management on, users who are not root update an adapter of another host from Java.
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

constexpr char OTHER_HOST[] = "10.97.0.2";
constexpr HBA_NAME FAR = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};  // the 0xE200 of storage_2.scn
constexpr char OLD[] = "12.8.351.47";
constexpr char SECURE_HOST[] =
    "useradd -M -G vtmadmin admin && echo admin:s3cret | chpasswd\n"
    "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
    "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE;

class SecureUpdate : public BatchJobs {
protected:
    // Each user has a process and a VM of his own, and the test has none.
    void SetUp() override
    {
        addAccount("admin", "-G vtmadmin", "s3cret");
        addAccount("guest", "-G vtmuser", "s3cret");
        std::filesystem::permissions(folder.path(""), std::filesystem::perms::all);
        ASSERT_TRUE(ChildProcess(switchSecureManagementOn).waitForSuccess());
    }
    void TearDown() override {}

    static void switchSecureManagementOn()
    {
        constexpr int SECURE = 5;
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        const Java mode =
            createObject("ManagementMode").set("mode", SECURE).set("tcpPortNumber", agent::TRANSPORT_PORT);
        EXPECT_EQ(callNative("JniSetManagementMode", {mode.set("readOnly", false).set("userModifiable", true)}), 0);
        // The change has started the discovery daemon anew, which a user could only have the agent of this host do.
        while (!std::filesystem::exists("/run/varezuderozuv.pid"))
            std::this_thread::sleep_for(20ms);
    }

    // Only root may be able to reach the project's folder, so what lies there is loaded before.
    static void become(const char* user)
    {
        callNative("JniIsAdminUser");
        dlopen((std::filesystem::read_symlink("/proc/1/exe").parent_path().parent_path() / "lib/libsimhba.so").c_str(),
               RTLD_NOW);
        const passwd account = *getpwnam(user);
        if (initgroups(user, account.pw_gid) != 0 || setgid(account.pw_gid) != 0 || setuid(account.pw_uid) != 0)
            throw std::runtime_error("still root");
    }

    static bool as(const char* user, const std::function<void()>& work)
    {
        ChildProcess frontEnd([&] {
            become(user);
            ASSERT_EQ(callNative("JniIsAdminUser"), false);
            ASSERT_EQ(callNative("JniLoadRmApi"), 0);
            work();
            callNative("JniUnloadRmApi");
            EXPECT_EQ(takeJniWarnings(), "");
        });
        return frontEnd.waitForSuccess();
    }

    static Java logIn(const char* user)
    {
        const Java result = createObject("SecureManagement");
        EXPECT_EQ(callNative("JniAuthenticateUser", {user, "s3cret", result}), 0);
        return result.lastArguments("setSecureMgmtGroup")[0];
    }

    Java startCopying(const std::string& file) const
    {
        return startBatch(createBatch(BOE_JOB_FIRMWARE, file, {createSelectedPort(FAR, agent.host(), "other")}));
    }

    // The events of both phases.
    std::vector<std::string> update(const std::string& file) const
    {
        const Java job = startCopying(file);
        std::vector<std::string> events = collectEventsUntil(job, BOE_CB_PREEXEC_DONE);
        EXPECT_EQ(callNative("JniBOEExecuteBatchJob", {job}), 6000);
        std::ranges::move(collectEventsUntil(job, BOE_CB_JOB_DONE), std::back_inserter(events));
        EXPECT_EQ(callNative("JniAreBatchEventsAvailable", {job}), 0);
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {job}), 6000);
        return events;
    }

    Java shownVersion() const
    {
        const Java attributes = createObject("HbaAttributes");
        EXPECT_EQ(callNative("JniGetAdapterAttributes", {agent.host(), FAR, attributes, false}), 0);
        return attributes["firmwareVersion"];
    }

    std::string report(const std::string& name) const
    {
        EXPECT_EQ(callNative("JniGetReport", {folder.path(name), "xml"}), 0);
        return folder.read(name);
    }

    const sim::TestAgent agent{std::string("secure-update=") + OTHER_HOST, SECURE_HOST, "storage_2.scn"};
};

TEST_F(SecureUpdate, AnAdministratorUpdatesTheOtherHostAndAUserCannot)
{
    constexpr char NEWER[] = "14.4.0.9";
    const std::string file = writeFirmwareFile(),
                      newer = folder.write("newer.grp", sim::image::createGrpImage(0xE200, NEWER));

    const auto updates = [&] {
        EXPECT_THAT(update(file), ElementsAre("106 other", "108 other 165 ")) << "without a login";
        EXPECT_EQ(shownVersion(), OLD);

        EXPECT_EQ(logIn("admin"), GROUP_ADMIN);
        EXPECT_THAT(update(file), ElementsAre("106 other", "107 other", "102 other", "103 other"));
        EXPECT_EQ(shownVersion(), NEW_VERSION);
        EXPECT_EQ(callNative("JniAddOOBHost", {createObject("Host").set("hostName", OTHER_HOST), 0}), 0);
        EXPECT_THAT(report("after the update"), HasSubstr(NEW_VERSION));

        const Java unfinished = startCopying(newer);
        EXPECT_THAT(collectEventsUntil(unfinished, BOE_CB_PREEXEC_DONE), ElementsAre("106 other", "107 other"));
        EXPECT_EQ(callNative("JniBOECloseBatchJob", {unfinished}), 6000);
    };
    ASSERT_TRUE(as("admin", updates));

    // Both repositories hold that file already, and the one here belongs to the administrator.
    const auto isRefused = [&] {
        EXPECT_EQ(logIn("guest"), GROUP_USER);
        EXPECT_THAT(update(newer), ElementsAre("106 other", "108 other 181 "));
        EXPECT_EQ(callNative("JniDownloadFirmware", {agent.host(), FAR, newer}), 181);
        EXPECT_EQ(shownVersion(), NEW_VERSION);
        EXPECT_THAT(report("after the refusal"), AllOf(HasSubstr(NEW_VERSION), Not(HasSubstr(NEWER))));
    };
    EXPECT_TRUE(as("guest", isRefused));
}

}  // namespace
