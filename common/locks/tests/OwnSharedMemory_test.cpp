// run: simhost --speed 10
//
// What a stranger may have put in the place of root's shared memory before root's first start.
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

std::vector<std::string> everyName()
{
    std::vector<std::string> paths = {HOLDERS};
    for (const SemaphorePort& port : PORTS)
        paths.push_back("/dev/shm/sem.RizHbaSem_00" + std::to_string(port.board));
    return paths;
}

bool writeSemaphore(const std::string& path, unsigned value)
{
    sem_t semaphore{};
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666));
    return sem_init(&semaphore, true, value) == 0 &&
           writeAll(file.get(), {reinterpret_cast<const char*>(&semaphore), sizeof semaphore});
}

const struct {
    const char* kind;
    bool (*put)(const std::string& path);
} PLANTED[] = {
    {"a free semaphore", [](const std::string& path) { return writeSemaphore(path, 1); }},
    {"a taken semaphore", [](const std::string& path) { return writeSemaphore(path, 0); }},
    {"an empty file", [](const std::string& path) { return mknod(path.c_str(), S_IFREG | 0666, 0) == 0; }},
    {"a pipe", [](const std::string& path) { return mkfifo(path.c_str(), 0666) == 0; }},
    {"a link", [](const std::string& path) { return symlink("/etc/passwd", path.c_str()) == 0; }},
    {"a link to nothing", [](const std::string& path) { return symlink("/dev/shm/nothing", path.c_str()) == 0; }},
    {"a name for a file that all may write",
     [](const std::string& path) { return link(ROOTS_FILE, path.c_str()) == 0; }},
    {"a directory",
     [](const std::string& path) {
         return mkdir(path.c_str(), 0777) == 0 && mkdir((path + "/in").c_str(), 0777) == 0;
     }},
};

bool plant(bool (*put)(const std::string& path))
{
    return runInOtherProcess([=] {
        umask(0);
        return setreuid(STRANGER, STRANGER) == 0 && std::ranges::all_of(everyName(), put);
    });
}

// The stranger still has the file open.
void cutAll(const std::vector<Descriptor>& files)
{
    for (const Descriptor& file : files)
        (void)!ftruncate(file.get(), 0);
}

bool start()
{
    return fillSemaphoreTable(PORTS) == RM_STATUS_OK;
}

bool canUseAllPorts()
{
    return std::ranges::all_of(PORTS, [](const SemaphorePort& port) { return bool(AdapterLock(port.board)); });
}

}  // namespace

TEST(OwnSharedMemory, TakesThePlaceOfWhatAStrangerHasPutThere)
{
    ASSERT_EQ(mknod(ROOTS_FILE, S_IFREG, 0) | chmod(ROOTS_FILE, 0666), 0);
    for (const auto& [kind, put] : PLANTED) {
        SCOPED_TRACE(kind);
        for (const std::string& path : everyName())
            std::filesystem::remove_all(path);
        ASSERT_TRUE(plant(put));
        std::vector<Descriptor> files;
        for (const std::string& path : everyName())
            files.emplace_back(open(path.c_str(), O_RDWR | O_NONBLOCK | O_NOFOLLOW));

        EXPECT_TRUE(runInOtherProcess([&] {
            const bool hasStarted = start();
            cutAll(files);
            return hasStarted && canUseAllPorts();
        }));
        OtherProcess([] { return start() && acquireAllAdapterSemaphores(PORTS[0].name) == RM_STATUS_OK; }).kill();
        EXPECT_TRUE(runInOtherProcess([] { return start() && canUseAllPorts(); })) << "after a holder was killed";
        for (const std::string& path : everyName())
            EXPECT_TRUE(isRootSharedMemory(std::filesystem::path(path).filename()));
    }
}

// As when something is mounted on it. Whoever used it could be killed by a cut.
TEST(OwnSharedMemory, IsNotThatOfAStrangerWhereHisHasToStay)
{
    static constexpr char SEMAPHORE[] = "/dev/shm/sem.RizHbaSem_000";
    for (const std::string& path : everyName())
        std::filesystem::remove_all(path);
    ASSERT_TRUE(plant(PLANTED[0].put));
    for (const char* path : {HOLDERS, SEMAPHORE})
        ASSERT_EQ(mount(path, path, nullptr, MS_BIND, nullptr), 0);
    EXPECT_TRUE(runInOtherProcess(
        [] { return !start() && AdapterLock(0).status() == RM_STATUS_ERROR && AdapterLock(1) && AdapterLock(2); }));
    for (const char* path : {HOLDERS, SEMAPHORE})
        ASSERT_EQ(umount(path), 0);
    EXPECT_TRUE(runInOtherProcess([] { return start() && canUseAllPorts(); }));
}

TEST(OwnSharedMemory, KeepsPortsBusyWhileAnotherMakesIt)
{
    ASSERT_TRUE(start());
    std::filesystem::remove(HOLDERS);
    {
        const RootLock other("shm", 0s);
        ASSERT_TRUE(other);
        EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    }
    EXPECT_TRUE(AdapterLock(0));
}

TEST(OwnSharedMemory, IsMadeAlsoBesideAQuickStranger)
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
        EXPECT_TRUE(runInOtherProcess([] { return start() && canUseAllPorts(); }));
        EXPECT_TRUE(isRootSharedMemory("sem.RizHbaSem_000"));
    }
}
