// CTest runs this file on a simulated host: --clock-speed 10
#include <poll.h>
#include <semaphore.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>

#include "simulation/simhost/Host.h"
#include "simulation/testing/DriverParamsTest.h"
#include "simulation/testing/SystemLog.h"

using namespace std::chrono_literals;

// The ramdisk contains a copy of the driver's options. After each permanent change, a separate process runs the script
// frfc-install.sh, which builds the ramdisk again.
class Ramdisk : public DriverParamsTest {
protected:
    Ramdisk() : script(std::string(FRFC_SCRIPTS_DIR) + "/frfc-install.sh"), original(readFileContent(script))
    {
        write(sim::STARTED_SCRIPTS_FILE, "");
        for (const char* file : {"/run/finish-script", "/run/builder"})
            std::filesystem::remove(file);
    }
    ~Ramdisk() override
    {
        // Wait until no process builds the ramdisk any more, and none follows within a second.
        finishScript();
        EXPECT_TRUE(waitUntil([] {
            if (isBeingBuilt())
                return false;
            sleep(1);
            return !isBeingBuilt();
        }));
        EXPECT_TRUE(replaceFile(script.c_str(), original, 0755));
    }

    // Installs a script that does not end until finishScript() is called. The script also writes the id of the process
    // that has started it to the file /run/builder.
    void installWaitingScript()
    {
        const std::string wait = "echo $PPID >/run/builder\nuntil [ -e /run/finish-script ]; do sleep 0.1; done\n";
        ASSERT_TRUE(replaceFile(script.c_str(), original + wait, 0755));
    }
    static void finishScript() { write("/run/finish-script", ""); }

    // Waits until a process has started the script, and returns the id of this process.
    static int waitForBuilder()
    {
        int process = 0;
        EXPECT_TRUE(waitUntil([&] {
            std::string text;
            if (!readWholeFile("/run/builder", text))
                return false;
            process = atoi(text.c_str());
            return process > 1;
        }));
        return process;
    }
    static bool waitForEnd(int process)
    {
        return waitUntil([&] { return kill(process, 0) != 0; });
    }

    // Changes a parameter permanently for all ports. Checks that the change does not leave a child process behind.
    void setPermanently(const char* request)
    {
        EXPECT_EQ(SetDriverParam(wwpnOf(port(DIREZOV_G5)), request, SET_PARAM_GLOBAL | SET_PARAM_PERMANENT),
                  RM_STATUS_OK);
        EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "no child process must remain";
    }

    // Returns whether a process builds the ramdisk. Such a process holds a semaphore, whose value is then 0.
    static bool isBeingBuilt()
    {
        sem_t* semaphore = sem_open("/createRizRamDisk", 0);
        if (semaphore == SEM_FAILED) {
            ADD_FAILURE() << "the semaphore does not exist";
            return false;
        }
        int value = -1;
        sem_getvalue(semaphore, &value);
        sem_close(semaphore);
        EXPECT_TRUE(value == 0 || value == 1) << value;
        return value == 0;
    }
    // Returns false if the condition does not become true within five minutes. The clock of the simulated host runs
    // faster than the real clock, also for usleep().
    static bool waitUntil(const std::function<bool()>& condition)
    {
        constexpr int CHECKS = 3000, PAUSE_IN_MICROSECONDS = 100'000;
        for (int i = 0; i < CHECKS && !condition(); ++i)
            usleep(PAUSE_IN_MICROSECONDS);
        return condition();
    }
    // Waits until the driver's script has been started exactly this number of times. Returns false if it has been
    // started more often.
    static bool waitForExactRuns(int times)
    {
        std::string expected;
        for (int i = 0; i < times; ++i)
            expected += "frfc-install.sh --createramdisk\n";
        return waitUntil([&] { return readFileContent(sim::STARTED_SCRIPTS_FILE) == expected; });
    }

    const std::string script, original;
};

TEST_F(Ramdisk, IsBuiltAfterAChange)
{
    // After a permanent change, the library runs a script that builds the ramdisk. This happens in another process.
    const std::string before =
        "# Parameters of the driver\n"
        "options frfc frfc_log_verbose=0x0 frfc_nodev_tmo_long=7 frfc_nodev_tmo=20\n"
        "alias scsi_hostadapter frfc\n";
    write(MODPROBE_FILE, before);
    // Install a script that writes the id of its parent process for waitForBuilder(). This test does not need the pause
    // in the script.
    installWaitingScript();
    finishScript();

    // A change of a parameter reaches all ports and the configuration file.
    const auto start = std::chrono::steady_clock::now();
    setPermanently("nodev-tmo=45");
    for (int board = 0; board < static_cast<int>(RizGetDovoveBoardCount()); ++board)
        EXPECT_EQ(readCurrentValue(*simulatedAdapters().findPortByBoard(board), "nodev-tmo"), 45u) << board;
    EXPECT_EQ(readFileContent(MODPROBE_FILE),
              "# Parameters of the driver\n"
              "alias scsi_hostadapter frfc\n"
              "# Dovove frfc options\n"
              "options frfc frfc_log_verbose=0x0 frfc_nodev_tmo_long=7 frfc_nodev_tmo=45\n");
    // The copy of the old file is in another folder, because modprobe would also read it in /etc/modprobe.d.
    constexpr char BACKUP_OF_MODPROBE_FILE[] = "/etc/riz-frfc.conf.old";
    EXPECT_EQ(readFileContent(BACKUP_OF_MODPROBE_FILE), before);

    // Then the ramdisk is built, after a delay.
    EXPECT_TRUE(waitForExactRuns(1));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 5s) << "the library must wait for more changes";
    const int builder = waitForBuilder();  // the process that runs the script
    EXPECT_TRUE(waitForEnd(builder));
    EXPECT_FALSE(isBeingBuilt());

    // A change that fails does not build the ramdisk again.
    std::filesystem::rename("/etc/modprobe.d", "/etc/modprobe.gone");
    EXPECT_EQ(SetDriverParam(wwpnOf(port(DIREZOV_G5)), "nodev-tmo=46", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT),
              RM_STATUS_ERROR_PARAM_FILE_OPEN);
    std::filesystem::rename("/etc/modprobe.gone", "/etc/modprobe.d");
    sleep(6);  // longer than the delay before the ramdisk is built
    EXPECT_TRUE(waitForExactRuns(1)) << "the script must not have run a second time";
}

TEST_F(Ramdisk, IsBuiltAgainIfTheOptionsChangeInTheMeantime)
{
    // The first change starts the script, which then waits until finishScript() is called.
    installWaitingScript();
    setPermanently("nodev-tmo=45");
    ASSERT_TRUE(waitForExactRuns(1));

    // Two changes while the script runs lead to one more run.
    setPermanently("nodev-tmo=46");
    setPermanently("nodev-tmo=45");
    EXPECT_TRUE(isBeingBuilt());
    finishScript();
    EXPECT_TRUE(waitForExactRuns(2));
}

TEST_F(Ramdisk, IsBuiltByTheNextProcessIfTheFirstWasKilled)
{
    // After a change of a parameter, the library starts a process, which runs the script that builds the ramdisk.
    installWaitingScript();
    setPermanently("nodev-tmo=45");
    ASSERT_TRUE(waitForExactRuns(1));

    // This process is killed, and so it does not release its semaphore.
    const int firstBuilder = waitForBuilder();
    ASSERT_GT(firstBuilder, 1);
    ASSERT_EQ(kill(firstBuilder, SIGKILL), 0);
    ASSERT_TRUE(waitForEnd(firstBuilder));
    EXPECT_TRUE(isBeingBuilt()) << "the semaphore must still look as if the ramdisk was being built";

    // The next change starts the script nevertheless.
    setPermanently("nodev-tmo=46");
    EXPECT_TRUE(waitForExactRuns(2));
}

// If another program reads the output of a process that changes a parameter, this program must not have to wait until
// the ramdisk is built.
TEST_F(Ramdisk, IsBuiltByAProcessThatInheritsNoFiles)
{
    // This process has a pipe, and starts the process that builds the ramdisk.
    installWaitingScript();
    int output[2];
    ASSERT_EQ(pipe(output), 0);
    setPermanently("nodev-tmo=45");

    // When this process closes the pipe, the reader sees the end of the pipe at once.
    constexpr int ONE_MINUTE = 60000;
    close(output[1]);
    pollfd reader{output[0], POLLIN, 0};
    EXPECT_EQ(poll(&reader, 1, ONE_MINUTE), 1) << "another process still has the pipe open";
    close(output[0]);
}

TEST_F(Ramdisk, SystemLogContainsTheReasonIfNoRamdiskIsBuilt)
{
    // All members of a group can change the script, so root must not run it. The parameter is changed twice, but the
    // log contains only one line.
    const sim::SystemLog log;
    ASSERT_EQ(chmod(script.c_str(), 0775), 0);
    setPermanently("nodev-tmo=45");
    setPermanently("nodev-tmo=46");

    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].text, script + " is not run: others than root can change it");
    ASSERT_EQ(chmod(script.c_str(), 0755), 0);
}

TEST_F(Ramdisk, CommandLineToolIsFoundByItsName)
{
    constexpr int NOT_RUNNING = 0;
    EXPECT_EQ(GetZozIroPid(), NOT_RUNNING);

    // Start another program under the name of the tool.
    std::filesystem::copy_file("/bin/sleep", "/tmp/zoziro");
    const pid_t tool = fork();
    if (tool == 0) {
        execl("/tmp/zoziro", "zoziro", "1000", nullptr);
        _exit(1);
    }
    EXPECT_TRUE(waitUntil([&] { return GetZozIroPid() == tool; }));

    kill(tool, SIGKILL);
    waitpid(tool, nullptr, 0);
}
