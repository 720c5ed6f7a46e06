// run: simhost --speed 10
//
// These tests use files in /dev/shm that another user has created before root first starts the library.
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

constexpr char HOLDERS[] = "/dev/shm/RizHbaSem_holders";
constexpr char ROOTS_FILE[] = "/dev/shm/of-another-program";

std::vector<std::string> listPaths()
{
    std::vector<std::string> paths = {HOLDERS};
    for (const SemaphorePort& port : PORTS)
        paths.push_back("/dev/shm/sem.RizHbaSem_00" + std::to_string(port.board));
    return paths;
}

bool createSemaphoreFile(const std::string& path, unsigned value)
{
    sem_t semaphore{};
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666));
    return sem_init(&semaphore, true, value) == 0 &&
           writeAll(file.get(), {reinterpret_cast<const char*>(&semaphore), sizeof semaphore});
}

const struct {
    const char* kind;
    bool (*create)(const std::string& path);
} FOREIGN_FILES[] = {
    {"a free semaphore", [](const std::string& path) { return createSemaphoreFile(path, 1); }},
    {"a taken semaphore", [](const std::string& path) { return createSemaphoreFile(path, 0); }},
    {"an empty file", [](const std::string& path) { return mknod(path.c_str(), S_IFREG | 0666, 0) == 0; }},
    {"a pipe", [](const std::string& path) { return mkfifo(path.c_str(), 0666) == 0; }},
    {"a link", [](const std::string& path) { return symlink("/etc/passwd", path.c_str()) == 0; }},
    {"a link to nothing", [](const std::string& path) { return symlink("/dev/shm/nothing", path.c_str()) == 0; }},
    {"a hard link to a file that all users can write",
     [](const std::string& path) { return link(ROOTS_FILE, path.c_str()) == 0; }},
    {"a directory",
     [](const std::string& path) {
         return mkdir(path.c_str(), 0777) == 0 && mkdir((path + "/in").c_str(), 0777) == 0;
     }},
};

// Another user creates all files that root needs.
bool createAsStranger(bool (*create)(const std::string& path))
{
    return runInOtherProcess([=] {
        umask(0);
        return setreuid(STRANGER, STRANGER) == 0 && std::ranges::all_of(listPaths(), create);
    });
}

// Truncates the files through descriptors that another user has kept open. This would crash a process that has mapped
// one.
void truncateAll(const std::vector<Descriptor>& files)
{
    for (const Descriptor& file : files)
        (void)!ftruncate(file.get(), 0);
}

bool startLibrary()
{
    return fillSemaphoreTable(PORTS) == RM_STATUS_OK;
}

bool canUseAllPorts()
{
    return std::ranges::all_of(PORTS, [](const SemaphorePort& port) { return bool(AdapterLock(port.board)); });
}

}  // namespace

TEST(OwnSharedMemory, ReplacesFilesOfOtherUsers)
{
    ASSERT_EQ(mknod(ROOTS_FILE, S_IFREG, 0) | chmod(ROOTS_FILE, 0666), 0);
    for (const auto& [kind, create] : FOREIGN_FILES) {
        SCOPED_TRACE(kind);

        // Another user creates the files, and keeps them open.
        for (const std::string& path : listPaths())
            std::filesystem::remove_all(path);
        ASSERT_TRUE(createAsStranger(create));
        std::vector<Descriptor> files;
        for (const std::string& path : listPaths())
            files.emplace_back(open(path.c_str(), O_RDWR | O_NONBLOCK | O_NOFOLLOW));

        // Root can start the library and use all ports, also after a process that held ports was killed.
        EXPECT_TRUE(runInOtherProcess([&] {
            const bool hasStarted = startLibrary();
            truncateAll(files);
            return hasStarted && canUseAllPorts();
        }));
        OtherProcess([] {
            return startLibrary() && acquireAllAdapterSemaphores(PORTS[0].name) == RM_STATUS_OK;
        }).kill();
        EXPECT_TRUE(runInOtherProcess([] { return startLibrary() && canUseAllPorts(); }))
            << "the ports of a killed process must be free";
        for (const std::string& path : listPaths())
            EXPECT_TRUE(isRootSharedMemory(std::filesystem::path(path).filename()));
    }
}

// A file cannot be replaced if something is mounted on it. Root must not use this file, because its owner could
// truncate it and so crash the process.
TEST(OwnSharedMemory, DoesNotUseForeignFilesThatCannotBeReplaced)
{
    static constexpr char SEMAPHORE[] = "/dev/shm/sem.RizHbaSem_000";
    for (const std::string& path : listPaths())
        std::filesystem::remove_all(path);
    ASSERT_TRUE(createAsStranger(FOREIGN_FILES[0].create));
    for (const char* path : {HOLDERS, SEMAPHORE})
        ASSERT_EQ(mount(path, path, nullptr, MS_BIND, nullptr), 0);
    // Only the port of the semaphore that cannot be replaced does not work.
    EXPECT_TRUE(runInOtherProcess([] {
        return !startLibrary() && AdapterLock(0).status() == RM_STATUS_ERROR && AdapterLock(1) && AdapterLock(2);
    }));
    for (const char* path : {HOLDERS, SEMAPHORE})
        ASSERT_EQ(umount(path), 0);
    EXPECT_TRUE(runInOtherProcess([] { return startLibrary() && canUseAllPorts(); }));
}

TEST(OwnSharedMemory, PortsAreBusyWhileAnotherProcessCreatesTheFile)
{
    ASSERT_TRUE(startLibrary());
    std::filesystem::remove(HOLDERS);
    {
        const RootLock creatingProcess("shm", 0s);
        ASSERT_TRUE(creatingProcess);
        EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    }
    EXPECT_TRUE(AdapterLock(0));
}

TEST(OwnSharedMemory, IsCreatedEvenIfAnotherUserKeepsCreatingTheSameFile)
{
    static constexpr char SEMAPHORE[] = "/dev/shm/sem.RizHbaSem_000";
    for (int round = 0; round < 10; ++round) {
        std::filesystem::remove(SEMAPHORE);
        ChildProcess stranger([] {
            while (setreuid(STRANGER, STRANGER) == 0)
                mknod(SEMAPHORE, S_IFREG | 0666, 0);
        });
        while (access(SEMAPHORE, F_OK) != 0)
            usleep(100);
        EXPECT_TRUE(runInOtherProcess([] { return startLibrary() && canUseAllPorts(); }));

        EXPECT_TRUE(isRootSharedMemory("sem.RizHbaSem_000"));
    }
}
