// run: simhost
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <csignal>
#include <thread>

#include "RmAttributes.h"
#include "RmCim.h"
#include "RmDiag.h"
#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/FullDisk.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestAccounts.h"

namespace {

class LifeCycle : public JavaTest {
protected:
    // A child with a VM is made by starting the program anew.
    LifeCycle() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
    ~LifeCycle() override { callNative("JniUnloadRmApi"); }

    static bool isLibraryUp()
    {
        uint32_t count = 0;
        return RM_GetCimCount(&count) == 0;
    }

    static void keepThreadsInNatives()
    {
        for (int i = 0; i < 3; ++i) {
            std::thread([] {
                for (;; usleep(1000))
                    callNative("JniGetDiscoveryCIMCredentials");
            }).detach();
        }
        // Where natives spend their time: in the library, whose end then comes under their feet.
        for (const auto read : {RM_GetHBAAttributes, RM_GetPortAttributes, RM_GetPortStatistics}) {
            std::thread([read, name = wwpnOf(port(0xE300))] {
                std::vector<uint8_t> block(8192);
                for (;;) {
                    auto size = uint32_t(block.size());
                    read(LOCAL_HOST, name, reinterpret_cast<RM_AttributeBlock*>(block.data()), &size);
                }
            }).detach();
        }
    }
    [[noreturn]] static void awaitTheEnd()
    {
        std::this_thread::sleep_for(std::chrono::seconds(60));
        _exit(99);
    }
};

}  // namespace

TEST_F(LifeCycle, OneUnloadUndoesAnyNumberOfLoads)
{
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(callNative("JniLoadRmApi"), 0);
        EXPECT_EQ(callNative("JniLoadRmApi"), 0);
        EXPECT_TRUE(isLibraryUp());
        callNative("JniUnloadRmApi");
        EXPECT_FALSE(isLibraryUp());
    }

    ASSERT_EQ(RM_InitLib(), 0u);
    callNative("JniUnloadRmApi");
    EXPECT_TRUE(isLibraryUp()) << "it is another user's";
    RM_ExitLib();
}

TEST_F(LifeCycle, ALibraryThatCannotReadItsSecurityModeIsLoaded)
{
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);  // writes the other defaults
    callNative("JniUnloadRmApi");
    runShell("sed -i /SecureManagement/d " MAIN_SETTINGS_FILE);
    const FullDisk full;
    ASSERT_EQ(RM_InitLib(), 200u);
    RM_ExitLib();

    EXPECT_EQ(callNative("JniLoadRmApi"), 0);
    callNative("JniUnloadRmApi");
    EXPECT_FALSE(isLibraryUp());
}

TEST_F(LifeCycle, OnlyRootMayLoadIt)
{
    EXPECT_EQ(callNative("JniIsAdminUser"), true);
    EXPECT_EQ(callNative("JniBoardInitFailed"), false);
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    ASSERT_EQ(chmod(MAIN_SETTINGS_FILE, 0664), 0);
    const auto asNobody = [] {
        callNative("JniUnloadRmApi");
        if (setuid(65534) != 0 || callNative("JniIsAdminUser") == true)
            _exit(99);
        _exit(int(callNative("JniLoadRmApi").number()));
    };
    EXPECT_EXIT(asNobody(), testing::ExitedWithCode(65), "");
}

TEST_F(LifeCycle, ASignalUnderBusyThreadsBringsPortsBackAndEndsWithStatus0)
{
    const auto endBy = [](int signal) {
        callNative("JniLoadRmApi");
        keepThreadsInNatives();
        uint32_t handle = 0;
        RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(port(0xE200)), 1, RM_DIAG_UNTIL_CANCELED, 0, &handle);
        for (rm_diag_results results{}; results.ComplCycles == 0; usleep(1000))
            RM_DiagGetResults(LOCAL_HOST, wwpnOf(port(0xE200)), handle, &results);
        kill(getpid(), signal);
        awaitTheEnd();
    };
    EXPECT_EXIT(endBy(SIGTERM), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(sim::isOnline(port(0xE200)));
    EXPECT_EXIT(endBy(SIGINT), testing::ExitedWithCode(0), "");
}

TEST_F(LifeCycle, IgnoredSignalsAndAlarmsAreSurvived)
{
    const auto survive = [] {
        callNative("JniLoadRmApi");
        dup2(STDERR_FILENO, STDOUT_FILENO);  // where the test looks
        callNative("JniSetJniDebugMode", {1});
        callNative("JniIgnoreSignals", {1});
        for (const int signal : {SIGTERM, SIGALRM, SIGTERM, SIGALRM})
            raise(signal);
        callNative("JniIgnoreSignals", {0});
        raise(SIGINT);
        awaitTheEnd();
    };
    EXPECT_EXIT(survive(), testing::ExitedWithCode(0), "Ignoring signal 15\n.*Ignoring signal 15\n.* JNI: UnloadRmApi");
}

TEST_F(LifeCycle, ALoginIsCheckedAgainstTheAccount)
{
    addAccount("webuser", "-G vtmuser", "s3cret");
    ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", "s3cret"}), 0);
    const std::string traces = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {0});
    EXPECT_EQ(traces, " JNI: Java_RmApiJni_JniWeblaunchPassword()\n");

    EXPECT_NE(callNative("JniWeblaunchLogin", {"webuser", "wrong"}), 0);
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", ""}), 165);
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", nullptr}), 1003);
}
