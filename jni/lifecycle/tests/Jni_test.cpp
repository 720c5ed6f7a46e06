// CTest runs this file on a simulated host.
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

// EXPECT_EXIT() runs a function in a new process, and compares the exit status of this process. This is the status if
// the process did not do what the test expects:
constexpr int UNEXPECTED_EXIT = 99;

class LifeCycle : public JavaTest {
protected:
    static constexpr int SWITCH_ON = 1, SWITCH_OFF = 0;  // arguments of JniSetJniDebugMode and JniIgnoreSignals

    // A process with a Java VM cannot be forked. So EXPECT_EXIT() must start the test program again.
    LifeCycle() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
    ~LifeCycle() override { callNative("JniUnloadRmApi"); }

    // The table of CIM hosts exists only while the library is running.
    static bool isLibraryRunning()
    {
        uint32_t count = 0;
        return RM_GetCimCount(&count) == RM_STATUS_OK;
    }

    // Starts threads that call natives and the management API until the process ends. So these threads still use the
    // management library when a signal stops it.
    static void startBusyThreads()
    {
        for (int i = 0; i < 3; ++i) {
            std::thread([] {
                for (;; usleep(1000))
                    callNative("JniGetDiscoveryCIMCredentials");
            }).detach();
        }
        for (const auto read : {RM_GetHBAAttributes, RM_GetPortAttributes, RM_GetPortStatistics}) {
            std::thread([read, name = wwpnOf(port(DIREZOV_G6))] {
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
    // Load the library twice, and unload it only once. The second round shows that it can be loaded again after this.
    for (int round = 0; round < 2; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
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
    // The first load writes the default settings.
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    callNative("JniUnloadRmApi");

    // Remove the security mode from the settings, and fill the disk. Now the start of the library reports a failure.
    runShell("sed -i /SecureManagement/d " MAIN_SETTINGS_FILE);
    const FullDisk full;
    ASSERT_EQ(RM_InitLib(), RM_STATUS_ERROR_OPENING_RESOURCE);
    RM_ExitLib();

    // JniLoadRmApi() ignores this failure.
    EXPECT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    callNative("JniUnloadRmApi");
    EXPECT_FALSE(isLibraryRunning());
}

TEST_F(LifeCycle, OnlyRootCanLoadLibrary)
{
    // The test runs as root.
    EXPECT_EQ(callNative("JniIsAdminUser"), true);
    EXPECT_EQ(callNative("JniBoardInitFailed"), false);
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);

    // Let each user read the settings. Nevertheless only root can load the library. EXPECT_EXIT() runs loadAsNobody()
    // in a new process. The exit status of this process is the result of JniLoadRmApi.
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
    // The signal arrives while other threads use the library, and while a diagnostic test runs. The test must be
    // cancelled, because otherwise the port would remain out of service.
    const auto endWithSignalDuringTest = [](int signal) {
        callNative("JniLoadRmApi");
        startBusyThreads();

        // An endless loopback test takes the port out of service. Wait until the test has really begun.
        const HBA_NAME name = wwpnOf(port(DIREZOV_G5));
        constexpr uint8_t INTERNAL = 1, CONTINUE_AFTER_ERRORS = 0;
        uint32_t handle = 0;
        RM_DiagLoopBackTest(LOCAL_HOST, name, INTERNAL, RM_DIAG_UNTIL_CANCELED, CONTINUE_AFTER_ERRORS, &handle);
        for (rm_diag_results results{}; results.ComplCycles == 0; usleep(1000))
            RM_DiagGetResults(LOCAL_HOST, name, handle, &results);

        kill(getpid(), signal);
        waitForEndOfProcess();
    };
    EXPECT_EXIT(endWithSignalDuringTest(SIGTERM), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(sim::isOnline(port(DIREZOV_G5))) << "the port must be back in service";
    EXPECT_EXIT(endWithSignalDuringTest(SIGINT), testing::ExitedWithCode(0), "");
}

TEST_F(LifeCycle, ProcessSurvivesIgnoredSignalsAndAlarms)
{
    // While signals are ignored, the process must survive SIGTERM (signal 15) and SIGALRM. The library prints a trace
    // for each ignored SIGTERM. After that, SIGINT must unload the library and end the process.
    const auto receiveSignals = [] {
        callNative("JniLoadRmApi");
        dup2(STDERR_FILENO, STDOUT_FILENO);  // EXPECT_EXIT only checks the standard error
        callNative("JniSetJniDebugMode", {SWITCH_ON});
        callNative("JniIgnoreSignals", {SWITCH_ON});
        for (const int signal : {SIGTERM, SIGALRM, SIGTERM, SIGALRM})
            raise(signal);
        callNative("JniIgnoreSignals", {SWITCH_OFF});
        raise(SIGINT);
        waitForEndOfProcess();
    };
    EXPECT_EXIT(receiveSignals(), testing::ExitedWithCode(0),
                "Ignoring signal 15\n.*Ignoring signal 15\n.* JNI: UnloadRmApi");
}

TEST_F(LifeCycle, LoginChecksPasswordOfAccount)
{
    addAccount("webuser", "-G vtmuser", "s3cret");  // a member of a management group
    ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);

    // The traces of a login do not contain the password. They show the native under the name JniWeblaunchPassword.
    callNative("JniSetJniDebugMode", {SWITCH_ON});
    testing::internal::CaptureStdout();
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", "s3cret"}), RM_STATUS_OK);
    const std::string traces = testing::internal::GetCapturedStdout();
    callNative("JniSetJniDebugMode", {SWITCH_OFF});
    EXPECT_EQ(traces, " JNI: Java_RmApiJni_JniWeblaunchPassword()\n");

    // A wrong password, no password, and null are refused.
    EXPECT_NE(callNative("JniWeblaunchLogin", {"webuser", "wrong"}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", ""}), RM_STATUS_ERROR_CREDENTIALS);
    EXPECT_EQ(callNative("JniWeblaunchLogin", {"webuser", nullptr}), BRIDGE_NO_OBJECT);
}
