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
#include "jni/support/JniSupportStatus.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/testing/FullDisk.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestAccounts.h"

namespace {

constexpr int UNEXPECTED_EXIT = 99;  // exit status of a child process that did not do what the test expects

class LifeCycle : public JavaTest {
protected:
    // A process with a Java VM cannot be forked. So death tests start the test program again.
    LifeCycle() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
    ~LifeCycle() override { callNative("JniUnloadRmApi"); }

    // The table of CIM hosts exists only while the library is running.
    static bool isLibraryRunning()
    {
        uint32_t count = 0;
        return RM_GetCimCount(&count) == RM_STATUS_OK;
    }

    // Starts threads that call natives and the management API until the process ends. The library then stops while
    // they are using it.
    static void startBusyThreads()
    {
        for (int i = 0; i < 3; ++i) {
            std::thread([] {
                for (;; usleep(1000))
                    callNative("JniGetDiscoveryCIMCredentials");
            }).detach();
        }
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

    // Waits until a signal ends the process.
    [[noreturn]] static void waitForEndOfProcess()
    {
        std::this_thread::sleep_for(std::chrono::seconds(60));
        _exit(UNEXPECTED_EXIT);
    }
};

}  // namespace

TEST_F(LifeCycle, OneUnloadStopsLibraryAfterSeveralLoads)
{
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        EXPECT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        EXPECT_TRUE(isLibraryRunning());
        callNative("JniUnloadRmApi");
        EXPECT_FALSE(isLibraryRunning());
    }

    // An unload without a load does not stop a library that other code has started.
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    callNative("JniUnloadRmApi");
    EXPECT_TRUE(isLibraryRunning());
    RM_ExitLib();
}

TEST_F(LifeCycle, LoadsLibraryThatCannotStoreItsSecurityMode)
{
    // The first load writes the default settings. Then only the security mode is missing, and the disk is full.
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    callNative("JniUnloadRmApi");
    runShell("sed -i /SecureManagement/d " MAIN_SETTINGS_FILE);
    const FullDisk full;
    ASSERT_EQ(RM_InitLib(), RM_STATUS_ERROR_OPENING_RESOURCE);
    RM_ExitLib();

    EXPECT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    callNative("JniUnloadRmApi");
    EXPECT_FALSE(isLibraryRunning());
}

TEST_F(LifeCycle, OnlyRootCanLoadLibrary)
{
    EXPECT_EQ(callNative("JniIsAdminUser"), true);
    EXPECT_EQ(callNative("JniBoardInitFailed"), false);
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    ASSERT_EQ(chmod(MAIN_SETTINGS_FILE, 0664), 0);
    const auto loadAsNobody = [] {
        constexpr uid_t NOBODY = 65534;
        callNative("JniUnloadRmApi");
        if (setuid(NOBODY) != 0 || callNative("JniIsAdminUser") == true)
            _exit(UNEXPECTED_EXIT);
        _exit(int(callNative("JniLoadRmApi").number()));
    };
    EXPECT_EXIT(loadAsNobody(), testing::ExitedWithCode(RM_STATUS_ERROR_NOT_PRIVILEGED), "");
}

TEST_F(LifeCycle, SignalCancelsTestsAndEndsProcessWithStatus0)
{
    const auto endWithSignalDuringTest = [](int signal) {
        callNative("JniLoadRmApi");
        startBusyThreads();

        // An endless loopback test takes the port out of service.
        uint32_t handle = 0;
        RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(port(0xE200)), 1, RM_DIAG_UNTIL_CANCELED, 0, &handle);
        for (rm_diag_results results{}; results.ComplCycles == 0; usleep(1000))
            RM_DiagGetResults(LOCAL_HOST, wwpnOf(port(0xE200)), handle, &results);
        kill(getpid(), signal);
        waitForEndOfProcess();
    };
    EXPECT_EXIT(endWithSignalDuringTest(SIGTERM), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(sim::isOnline(port(0xE200))) << "the port must be back in service";
    EXPECT_EXIT(endWithSignalDuringTest(SIGINT), testing::ExitedWithCode(0), "");
}

TEST_F(LifeCycle, ProcessSurvivesIgnoredSignalsAndAlarms)
{
    const auto receiveSignals = [] {
        callNative("JniLoadRmApi");
        dup2(STDERR_FILENO, STDOUT_FILENO);  // EXPECT_EXIT only checks the standard error
        callNative("JniSetJniDebugMode", {1});
        callNative("JniIgnoreSignals", {1});
        for (const int signal : {SIGTERM, SIGALRM, SIGTERM, SIGALRM})
            raise(signal);
        callNative("JniIgnoreSignals", {0});
        raise(SIGINT);
        waitForEndOfProcess();
    };
    EXPECT_EXIT(receiveSignals(), testing::ExitedWithCode(0),
                "Ignoring signal 15\n.*Ignoring signal 15\n.* JNI: UnloadRmApi");
}

TEST_F(LifeCycle, LoginChecksPasswordOfAccount)
{
    addAccount("webuser", "-G vtmuser", "s3cret");
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);

    // The traces of a login do not contain the password.
    callNative("JniSetJniDebugMode", {1});
    testing::internal::CaptureStdout();
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", "s3cret"}), RM_STATUS_OK);
    const std::string traces = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {0});
    EXPECT_EQ(traces, " JNI: Java_RmApiJni_JniWeblaunchPassword()\n");

    EXPECT_NE(callNative("JniWeblaunchLogin", {"webuser", "wrong"}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", ""}), RM_STATUS_ERROR_CREDENTIALS);
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", nullptr}), BRIDGE_NO_OBJECT);
}
