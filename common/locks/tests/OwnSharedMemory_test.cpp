// CTest runs this file on a simulated host: --clock-speed 10
//
// The clock is fast because a test waits 3 seconds for a busy port.
//
// These tests use files in /dev/shm that another user has created before root.
#include "common/locks/OwnSharedMemory.h"

#include <sys/mount.h>
#include <sys/stat.h>

#include <chrono>
#include <vector>

#include "common/Files.h"
#include "common/locks/RootLock.h"
#include "common/locks/tests/SemaphoresFixture.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/ForeignLock.h"
#include "simulation/testing/Processes.h"

using namespace std::chrono_literals;

namespace {

// The files that the library needs: the port holders' file (see SemaphoresHolders.h), and the semaphores of the ports
constexpr char HOLDERS_FILE[] = "/dev/shm/RizHbaSem_holders";
constexpr char SEMAPHORE_OF_PORT_0[] = "/dev/shm/sem.RizHbaSem_000";
const std::vector<std::string> LIBRARY_FILES = {
    HOLDERS_FILE,
    SEMAPHORE_OF_PORT_0,
    "/dev/shm/sem.RizHbaSem_001",
    "/dev/shm/sem.RizHbaSem_002",
};

void removeFilesOfLibrary()
{
    for (const std::string& path : LIBRARY_FILES)
        std::filesystem::remove_all(path);
}

// Creates a file that contains a semaphore with this value.
bool createSemaphoreFile(const std::string& path, unsigned value)
{
    sem_t semaphore{};
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666));
    return sem_init(&semaphore, true, value) == 0 &&
           writeAll(file.get(), {reinterpret_cast<const char*>(&semaphore), sizeof semaphore});
}

bool createFreeSemaphore(const std::string& path)
{
    constexpr unsigned FREE = 1;
    return createSemaphoreFile(path, FREE);
}

// A file of root that all users can write
constexpr char ROOTS_FILE[] = "/dev/shm/of-another-program";

const struct {
    const char* kind;
    bool (*create)(const std::string& path);
} FILES_OF_OTHER_USER[] = {
    {"a free semaphore", createFreeSemaphore},
    {"a taken semaphore", [](const std::string& path) { return createSemaphoreFile(path, 0); }},
    {"an empty file", [](const std::string& path) { return mknod(path.c_str(), S_IFREG | 0666, 0) == 0; }},
    {"a pipe", [](const std::string& path) { return mkfifo(path.c_str(), 0666) == 0; }},
    {"a link", [](const std::string& path) { return symlink("/etc/passwd", path.c_str()) == 0; }},
    {"a link to nothing", [](const std::string& path) { return symlink("/dev/shm/nothing", path.c_str()) == 0; }},
    // The file behind this link belongs to root. Root must replace it nevertheless, because all users can write it.
    {"a hard link to a file that all users can write",
     [](const std::string& path) { return link(ROOTS_FILE, path.c_str()) == 0; }},
    {"a directory",
     [](const std::string& path) {
         return mkdir(path.c_str(), 0777) == 0 && mkdir((path + "/in").c_str(), 0777) == 0;
     }},
};

// Lets another user create all files that the library needs. Returns whether this has succeeded.
bool createFilesOfLibraryAsStranger(bool (*create)(const std::string& path))
{
    return runInOtherProcess([=] {
        umask(0);
        return setreuid(STRANGER, STRANGER) == 0 && std::ranges::all_of(LIBRARY_FILES, create);
    });
}

// Opens the semaphores of all ports, as the start of the library does.
bool openSemaphores()
{
    return openSemaphoresOfPorts(PORTS) == RM_STATUS_OK;
}

bool canUseAllPorts()
{
    return std::ranges::all_of(PORTS, [](const SemaphorePort& port) { return bool(AdapterLock(port.board)); });
}

}  // namespace

TEST(OwnSharedMemory, ReplacesFilesOfOtherUsers)
{
    ASSERT_EQ(mknod(ROOTS_FILE, S_IFREG, 0), 0);
    ASSERT_EQ(chmod(ROOTS_FILE, 0666), 0);
    for (const auto& [kind, create] : FILES_OF_OTHER_USER) {
        SCOPED_TRACE(kind);

        // Another user creates the files, and keeps them open. The test opens them on his behalf.
        removeFilesOfLibrary();
        ASSERT_TRUE(createFilesOfLibraryAsStranger(create));
        std::vector<Descriptor> openedByStranger;
        for (const std::string& path : LIBRARY_FILES)
            openedByStranger.emplace_back(open(path.c_str(), O_RDWR | O_NONBLOCK | O_NOFOLLOW));

        // Root opens the semaphores and uses all ports. Meanwhile, the files of the other user are truncated through
        // his descriptors. This would crash the process of root if it had mapped one of these files into its memory.
        EXPECT_TRUE(runInOtherProcess([&] {
            const bool areOpen = openSemaphores();
            for (const Descriptor& file : openedByStranger)
                (void)!ftruncate(file.get(), 0);  // fails for files that could not be opened, such as links
            return areOpen && canUseAllPorts();
        }));

        // The new files work like the usual ones: the ports of a killed process are free again.
        OtherProcess([] {
            return openSemaphores() && acquireAllAdapterSemaphores(PORT_2.name) == RM_STATUS_OK;
        }).kill();
        EXPECT_TRUE(runInOtherProcess([] { return openSemaphores() && canUseAllPorts(); }));
        for (const std::string& path : LIBRARY_FILES)
            EXPECT_TRUE(isSharedMemoryOwnedByRoot(std::filesystem::path(path).filename())) << path;
    }
}

TEST(OwnSharedMemory, DoesNotUseFilesOfOtherUsersThatCannotBeReplaced)
{
    // A file cannot be replaced if something is mounted on it. Root must not use this file, because its owner could
    // truncate it and so crash the process.

    // Another user has created all files. Two of them are mount points, which cannot be replaced.
    removeFilesOfLibrary();
    ASSERT_TRUE(createFilesOfLibraryAsStranger(createFreeSemaphore));
    for (const char* path : {HOLDERS_FILE, SEMAPHORE_OF_PORT_0})
        ASSERT_EQ(mount(path, path, nullptr, MS_BIND, nullptr), 0);

    // PORT_0 cannot be used, because its semaphore cannot be replaced. The port holders' file cannot be replaced
    // either, but the other ports can be used with their semaphores only.
    ChildProcess root([] {
        EXPECT_FALSE(openSemaphores());
        EXPECT_EQ(AdapterLock(PORT_0.board).status(), RM_STATUS_ERROR);
        EXPECT_TRUE(AdapterLock(PORT_1.board));
        EXPECT_TRUE(AdapterLock(PORT_2.board));
    });
    EXPECT_TRUE(root.waitForSuccess());

    // When nothing is mounted on the files, they can be replaced.
    for (const char* path : {HOLDERS_FILE, SEMAPHORE_OF_PORT_0})
        ASSERT_EQ(umount(path), 0);
    EXPECT_TRUE(runInOtherProcess([] { return openSemaphores() && canUseAllPorts(); }));
}

TEST(OwnSharedMemory, PortsAreBusyWhileAnotherProcessCreatesTheFile)
{
    // The port holders' file is removed after the semaphores have been opened. So this process has to create the file
    // when it acquires a port.
    ASSERT_TRUE(openSemaphores());
    std::filesystem::remove(HOLDERS_FILE);
    {
        // Each process holds this lock while it creates the port holders' file.
        const RootLock creatingProcess("shm", 0s);
        ASSERT_TRUE(creatingProcess);
        EXPECT_EQ(AdapterLock(PORT_0.board).status(), RM_STATUS_ERROR_HBA_BUSY);
    }
    EXPECT_TRUE(AdapterLock(PORT_0.board));
}

TEST(OwnSharedMemory, IsCreatedEvenIfAnotherUserKeepsCreatingTheSameFile)
{
    for (int round = 0; round < 10; ++round) {
        SCOPED_TRACE(round);

        // Another user creates the file again and again, so it exists again directly after root has removed it.
        std::filesystem::remove(SEMAPHORE_OF_PORT_0);
        ChildProcess stranger([] {
            while (setreuid(STRANGER, STRANGER) == 0)
                mknod(SEMAPHORE_OF_PORT_0, S_IFREG | 0666, 0);
        });
        while (access(SEMAPHORE_OF_PORT_0, F_OK) != 0)
            usleep(100);

        // The library must replace the file nevertheless. The other user continues until the end of the round.
        EXPECT_TRUE(runInOtherProcess([] { return openSemaphores() && canUseAllPorts(); }));
        EXPECT_TRUE(isSharedMemoryOwnedByRoot("sem.RizHbaSem_000"));
    }
}
