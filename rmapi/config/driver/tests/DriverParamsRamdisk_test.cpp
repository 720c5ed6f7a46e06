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
        for (const char* file : {"/run/go-on", "/run/rebuilder"})
            std::filesystem::remove(file);
    }
    ~Ramdisk() override
    {
        goOn();
        EXPECT_TRUE(comesTrue([] { return semaphoreValue() == 1 && usleep(1000000) == 0 && semaphoreValue() == 1; }));
        EXPECT_TRUE(replaceFile(script.c_str(), original, 0755));
    }

    // Each run lasts until the test says so, and tells who started it.
    void installWaitingScript()
    {
        const std::string wait = "echo $PPID >/run/rebuilder\nuntil [ -e /run/go-on ]; do sleep 0.1; done\n";
        ASSERT_TRUE(replaceFile(script.c_str(), original + wait, 0755));
    }
    static void goOn() { write("/run/go-on", ""); }

    // The process that has started the script, and looks at the options once more after it.
    static int rebuilder()
    {
        int process = 0;
        EXPECT_TRUE(comesTrue([&] {
            std::string text;
            return readWholeFile("/run/rebuilder", text) && (process = atoi(text.c_str())) > 1;
        }));
        return process;
    }
    static bool ends(int process)
    {
        return comesTrue([&] { return kill(process, 0) != 0; });
    }

    void set(const char* request)
    {
        EXPECT_EQ(SetDriverParam(wwpnOf(port(0xE200)), request, SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), 0u);
        EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a child is left";
    }

    static int semaphoreValue()
    {
        sem_t* semaphore = sem_open("/createRizRamDisk", 0);
        int value = -1;
        if (semaphore == SEM_FAILED)
            return value;
        sem_getvalue(semaphore, &value);
        sem_close(semaphore);
        return value;
    }
    static bool comesTrue(const std::function<bool()>& condition)
    {
        for (int i = 0; i < 3000 && !condition(); ++i)
            usleep(100000);
        return condition();
    }
    static bool hasRun(int times)
    {
        std::string runs;
        while (times-- > 0)
            runs += "frfc-install.sh --createramdisk\n";
        return comesTrue([&] { return contentOf(sim::STARTED_SCRIPTS_FILE) == runs; });
    }

    const std::string script, original;
};

TEST_F(Ramdisk, IsRebuiltAfterAChange)
{
    const std::string before =
        "# Parameters of the driver\n"
        "options frfc frfc_log_verbose=0x0 frfc_nodev_tmo_long=7 frfc_nodev_tmo=20\n"
        "alias scsi_hostadapter frfc\n";
    write(MODPROBE_FILE, before);
    installWaitingScript();
    goOn();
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
    EXPECT_TRUE(hasRun(1));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 5s) << "further changes may follow";
    EXPECT_TRUE(ends(rebuilder()));
    EXPECT_EQ(semaphoreValue(), 1);

    std::filesystem::rename("/etc/modprobe.d", "/etc/modprobe.gone");
    EXPECT_EQ(SetDriverParam(wwpnOf(port(0xE200)), "nodev-tmo=46", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), 160u);
    std::filesystem::rename("/etc/modprobe.gone", "/etc/modprobe.d");
    usleep(6000000);
    EXPECT_TRUE(hasRun(1));
}

TEST_F(Ramdisk, IsRebuiltOnceMoreWhenAChangeCameTooLate)
{
    installWaitingScript();
    set("nodev-tmo=45");
    ASSERT_TRUE(hasRun(1));
    set("nodev-tmo=46");
    set("nodev-tmo=45");
    EXPECT_EQ(semaphoreValue(), 0);
    goOn();
    EXPECT_TRUE(hasRun(2));
}

TEST_F(Ramdisk, IsRebuiltByAnotherWhenTheFirstWasKilled)
{
    installWaitingScript();
    set("nodev-tmo=45");
    ASSERT_TRUE(hasRun(1));
    const int first = rebuilder();
    ASSERT_GT(first, 1);
    ASSERT_EQ(kill(first, SIGKILL), 0);
    ASSERT_TRUE(ends(first));
    EXPECT_EQ(semaphoreValue(), 0);
    set("nodev-tmo=46");
    EXPECT_TRUE(hasRun(2));
}

// Whoever reads the output of a program that changes a parameter does not wait for the ramdisk.
TEST_F(Ramdisk, IsRebuiltByAProcessThatHoldsNothingOfItsParent)
{
    installWaitingScript();
    int output[2];
    ASSERT_EQ(pipe(output), 0);
    set("nodev-tmo=45");
    close(output[1]);
    pollfd end{output[0], POLLIN, 0};
    EXPECT_EQ(poll(&end, 1, 60000), 1);
    close(output[0]);
}

TEST_F(Ramdisk, SystemLogTellsWhyItIsNotRebuilt)
{
    const sim::SystemLog log;
    ASSERT_EQ(chmod(script.c_str(), 0775), 0);
    set("nodev-tmo=45");
    set("nodev-tmo=46");
    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].text, script + " is not run: others than root can change it");
    ASSERT_EQ(chmod(script.c_str(), 0755), 0);
}

TEST_F(Ramdisk, ToolIsFoundByItsName)
{
    EXPECT_EQ(GetZozIroPid(), 0);
    std::filesystem::copy_file("/bin/sleep", "/tmp/zoziro");
    const pid_t tool = fork();
    if (tool == 0) {
        execl("/tmp/zoziro", "zoziro", "1000", nullptr);
        _exit(1);
    }
    EXPECT_TRUE(comesTrue([&] { return GetZozIroPid() == tool; }));
    kill(tool, SIGKILL);
    waitpid(tool, nullptr, 0);
}
