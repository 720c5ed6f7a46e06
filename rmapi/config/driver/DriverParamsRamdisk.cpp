// The initial ramdisk holds a copy of the driver's options, so each change of them asks for a new one.
//
// A process of its own makes it, because the one that changed the options may end at any time. Of several only one
// works: it waits a moment for further changes, and starts over when one came after the driver's script had begun.
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <tuple>

#include "common/Files.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/locks/SemaphoresNamed.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/driver/DriverParamsFiles.h"

static constexpr char SEMAPHORE_NAME[] = "/createRizRamDisk";
static constexpr std::chrono::milliseconds NO_WAIT(0);
static constexpr uint32_t COLLECTING_TIME = 5000000;  // microseconds

int GetZozIroPid()
{
    return findProcess("zoziro", __func__);
}

// Each change puts a new file in place of the old one.
static auto optionsState()
{
    struct stat status {};
    const char* path = findDriverOptionsFile();
    if (path)
        stat(path, &status);
    return std::tuple(status.st_ino, status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
}

static std::string driverScript()
{
    return std::string(FRFC_SCRIPTS_DIR) + "/frfc-install.sh";
}

static void create_init_ram_disk(const NamedSemaphore& semaphore)
{
    for (;;) {
        SemaphoreHold hold(semaphore, NO_WAIT);
        if (hold.error())
            return;  // its holder looks at the options once more when it is done
        riz_usleep(COLLECTING_TIME);
        const auto built = optionsState();
        runTrustedScriptWithoutLog({driverScript(), "--createramdisk"});
        hold.release();
        if (built == optionsState())
            return;
    }
}

// Leaves the terminal and everything that others may wait for: pipes, sockets, locked files.
static void detach()
{
    if (setpgrp() != 0) {
        constexpr std::string_view MESSAGE = "\nERROR: create_ram_disk: can't change process group.";
        (void)!write(STDOUT_FILENO, MESSAGE.data(), MESSAGE.size());
        _exit(-1);
    }
    signal(SIGHUP, SIG_IGN);
    umask(022);  // a daemon may have none, and the script writes files
    const int nothing = open("/dev/null", O_RDWR);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        dup2(nothing, stream);
    closefrom(STDERR_FILENO + 1);
}

// Other threads may have held any lock at the fork, so nothing here logs, or ends other than at once.
[[noreturn]] static void runDetached(const NamedSemaphore& semaphore)
{
    const pid_t worker = fork();  // belongs to process 1 as soon as this one ends
    if (worker != 0)
        _exit(worker < 0);
    detach();
    create_init_ram_disk(semaphore);
    _exit(0);
}

static bool endedWell(pid_t child)
{
    int status = 0;
    pid_t ended;
    do
        ended = waitpid(child, &status, 0);
    while (ended < 0 && errno == EINTR);
    return status == 0;  // also when somebody else has reaped it
}

int fork_ramdisk_task()
{
    const NamedSemaphore semaphore(SEMAPHORE_NAME, HolderLock::RAMDISK_SLOT);
    if (!semaphore)
        return 1;
    logIfScriptUntrusted(driverScript());
    const pid_t child = fork();
    if (child == 0)
        runDetached(semaphore);
    if (child > 0 && endedWell(child))
        return 0;
    rm_printf("\ncreate_ram_disk: can't fork child; returning error.");
    return 1;
}
