// run: simhost --speed 10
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

class Ramdisk : public DriverParamsTest {
protected:
    Ramdisk() : script(std::string(FRFC_SCRIPTS_DIR) + "/frfc-install.sh"), original(contentOf(script))
    {
        write(sim::STARTED_SCRIPTS_FILE, "");
        for (const char* file : {"/run/finish-script", "/run/builder"})
            std::filesystem::remove(file);
    }
    ~Ramdisk() override
    {
        // Wait until no process builds the ramdisk any more, and none follows.
        finishScript();
        EXPECT_TRUE(
            waitUntil([] { return readSemaphoreValue() == 1 && usleep(1000000) == 0 && readSemaphoreValue() == 1; }));
        EXPECT_TRUE(replaceFile(script.c_str(), original, 0755));
    }

    // Installs a script that runs until finishScript(), and that writes the id of the process that started it.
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

    // Changes a parameter permanently for all ports. No child process must remain in this process.
    void set(const char* request)
    {
        EXPECT_EQ(SetDriverParam(wwpnOf(port(0xE200)), request, SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), RM_STATUS_OK);
        EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "no child process must remain";
    }

    // Returns 0 while a process builds the ramdisk, or else 1. Returns -1 if there is no semaphore.
    static int readSemaphoreValue()
    {
        sem_t* semaphore = sem_open("/createRizRamDisk", 0);
        int value = -1;
        if (semaphore == SEM_FAILED)
            return value;
        sem_getvalue(semaphore, &value);
        sem_close(semaphore);
        return value;
    }
    // Returns false if the condition does not become true within five minutes of simulated time.
    static bool waitUntil(const std::function<bool()>& condition)
    {
        for (int i = 0; i < 3000 && !condition(); ++i)
            usleep(100000);
        return condition();
    }
    // Waits until the driver's script has been started this number of times.
    static bool waitForRuns(int times)
    {
        std::string expected;
        for (int i = 0; i < times; ++i)
            expected += "frfc-install.sh --createramdisk\n";
        return waitUntil([&] { return contentOf(sim::STARTED_SCRIPTS_FILE) == expected; });
    }

    const std::string script, original;
};

TEST_F(Ramdisk, IsBuiltAfterAChange)
{
    const std::string before =
        "# Parameters of the driver\n"
        "options frfc frfc_log_verbose=0x0 frfc_nodev_tmo_long=7 frfc_nodev_tmo=20\n"
        "alias scsi_hostadapter frfc\n";
    write(MODPROBE_FILE, before);
    installWaitingScript();
    finishScript();

    // The change reaches all ports and the file.
    const auto start = std::chrono::steady_clock::now();
    set("nodev-tmo=45");
    for (int board = 0; board < static_cast<int>(RizGetDovoveBoardCount()); ++board)
        EXPECT_EQ(readCurrentValue(*store().findPortByBoard(board), "nodev-tmo"), 45u) << board;
    EXPECT_EQ(contentOf(MODPROBE_FILE),
              "# Parameters of the driver\n"
              "alias scsi_hostadapter frfc\n"
              "# Dovove frfc options\n"
              "options frfc frfc_log_verbose=0x0 frfc_nodev_tmo_long=7 frfc_nodev_tmo=45\n");
    EXPECT_EQ(contentOf("/etc/riz-frfc.conf.old"), before);

    // Then the ramdisk is built, after a delay.
    EXPECT_TRUE(waitForRuns(1));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 5s) << "it must wait for more changes";
    EXPECT_TRUE(waitForEnd(waitForBuilder()));
    EXPECT_EQ(readSemaphoreValue(), 1);

    // A change that fails does not build the ramdisk again.
    std::filesystem::rename("/etc/modprobe.d", "/etc/modprobe.gone");
    EXPECT_EQ(SetDriverParam(wwpnOf(port(0xE200)), "nodev-tmo=46", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT),
              RM_STATUS_ERROR_PARAM_FILE_OPEN);
    std::filesystem::rename("/etc/modprobe.gone", "/etc/modprobe.d");
    usleep(6000000);
    EXPECT_TRUE(waitForRuns(1));
}

TEST_F(Ramdisk, IsBuiltAgainIfTheOptionsChangeInTheMeantime)
{
    installWaitingScript();
    set("nodev-tmo=45");
    ASSERT_TRUE(waitForRuns(1));

    // Two changes while the script runs lead to one more run.
    set("nodev-tmo=46");
    set("nodev-tmo=45");
    EXPECT_EQ(readSemaphoreValue(), 0);
    finishScript();
    EXPECT_TRUE(waitForRuns(2));
}

TEST_F(Ramdisk, IsBuiltByTheNextProcessIfTheFirstWasKilled)
{
    installWaitingScript();
    set("nodev-tmo=45");
    ASSERT_TRUE(waitForRuns(1));

    const int first = waitForBuilder();
    ASSERT_GT(first, 1);
    ASSERT_EQ(kill(first, SIGKILL), 0);
    ASSERT_TRUE(waitForEnd(first));
    EXPECT_EQ(readSemaphoreValue(), 0);

    set("nodev-tmo=46");
    EXPECT_TRUE(waitForRuns(2));
}

// A program that reads the output of this process must not have to wait until the ramdisk is built.
TEST_F(Ramdisk, IsBuiltByAProcessThatInheritsNoFiles)
{
    installWaitingScript();
    int output[2];
    ASSERT_EQ(pipe(output), 0);

    // When this process closes the pipe, the reader sees the end of the pipe at once.
    set("nodev-tmo=45");
    close(output[1]);
    pollfd end{output[0], POLLIN, 0};
    EXPECT_EQ(poll(&end, 1, 60000), 1);
    close(output[0]);
}

TEST_F(Ramdisk, SystemLogContainsTheReasonIfItIsNotBuilt)
{
    // All members of a group can change the script, so root must not run it. The log contains one line for both
    // changes.
    const sim::SystemLog log;
    ASSERT_EQ(chmod(script.c_str(), 0775), 0);
    set("nodev-tmo=45");
    set("nodev-tmo=46");

    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].text, script + " is not run: others than root can change it");
    ASSERT_EQ(chmod(script.c_str(), 0755), 0);
}

TEST_F(Ramdisk, CommandLineToolIsFoundByItsName)
{
    EXPECT_EQ(GetZozIroPid(), 0);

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
