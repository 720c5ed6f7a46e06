// Builds the initial ramdisk after a change of the driver's options, because the ramdisk contains a copy of these
// options.
//
// A background process does this, because the process that changed the options can end at any time. It first waits some
// seconds for more changes. If the options change later, it builds the ramdisk again. Each change starts such a
// process, but only one continues.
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
static constexpr uint32_t WAIT_FOR_MORE_CHANGES = 5000000;  // in microseconds

int GetZozIroPid()
{
    return findProcess("zoziro", __func__);  // findProcess() writes the name of its caller to the log
}

// Returns a value that is different after each change of the options. A change replaces the whole file, so the file
// gets a new inode number and a new time.
static auto readOptionsVersion()
{
    struct stat status {};
    const char* path = findOrCreateOptionsFile();
    if (path)
        stat(path, &status);
    return std::tuple(status.st_ino, status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
}

static std::string getRamdiskScriptPath()
{
    return std::string(FRFC_SCRIPTS_DIR) + "/frfc-install.sh";
}

// Builds the ramdisk. Builds it again if the options have changed in the meantime.
static void create_init_ram_disk(const NamedSemaphore& semaphore)
{
    for (;;) {
        SemaphoreHold hold(semaphore, NO_WAIT);
        if (hold.error())
            return;  // another process is building the ramdisk, and will notice the new options
        riz_usleep(WAIT_FOR_MORE_CHANGES);
        const auto version = readOptionsVersion();
        runTrustedScriptWithoutLog({getRamdiskScriptPath(), "--createramdisk"});
        hold.release();
        if (version == readOptionsVersion())
            return;
    }
}

// Separates this process from its terminal, and closes all inherited files. Otherwise the reader of an open pipe would
// wait until the ramdisk is complete.
static void detachFromTerminalAndFiles()
{
    if (setpgrp() != 0) {
        constexpr std::string_view MESSAGE = "\nERROR: create_ram_disk: can't change process group.";
        (void)!write(STDOUT_FILENO, MESSAGE.data(), MESSAGE.size());
        _exit(-1);
    }
    signal(SIGHUP, SIG_IGN);
    umask(022);  // so that only root can write the files that the script creates
    const int null = open("/dev/null", O_RDWR);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        dup2(null, stream);
    closefrom(STDERR_FILENO + 1);
}

// Starts a second child, which builds the ramdisk, and ends the first child. So the original process does not have to
// wait for the second child.
//
// The children must never write to the log or call exit(). These calls need locks, which another thread may have held
// during fork(). In a child, such a lock is never released.
[[noreturn]] static void startSecondChildAndExit(const NamedSemaphore& semaphore)
{
    const pid_t worker = fork();
    if (worker != 0)
        _exit(worker < 0);
    detachFromTerminalAndFiles();
    create_init_ram_disk(semaphore);
    _exit(0);
}

// Waits until the first child has ended. Its only task is to start the second child (see startSecondChildAndExit()).
// Returns false if the first child could not do this.
static bool waitForEndOfChildProcess(pid_t firstChild)
{
    int status = 0;
    pid_t ended;
    do
        ended = waitpid(firstChild, &status, 0);
    while (ended < 0 && errno == EINTR);
    // If another thread has already waited for the child, waitpid() fails, and `status` is still 0. Then assume
    // success, because fork() rarely fails.
    return status == 0;
}

// Starts a background process that builds the ramdisk. Returns 0, or 1 if the process cannot be started.
int fork_ramdisk_task()
{
    // This line only opens the semaphore. The second child acquires it while it builds the ramdisk, so that no other
    // process builds the ramdisk at the same time.
    const NamedSemaphore semaphore(SEMAPHORE_NAME, SlotLock::RAMDISK_SLOT);
    if (!semaphore)
        return 1;
    // The children must not write to the log. So if they will refuse to run the script, log the reason now.
    logIfScriptUntrusted(getRamdiskScriptPath());
    // The first child ends at once. The second child builds the ramdisk, and nobody has to wait for its end.
    const pid_t firstChild = fork();
    if (firstChild == 0)
        startSecondChildAndExit(semaphore);
    if (firstChild > 0 && waitForEndOfChildProcess(firstChild))
        return 0;
    rm_printf("\ncreate_ram_disk: can't fork child; returning error.");
    return 1;
}
