// CTest runs this file on a simulated host: --clock-speed 20
// ./test.sh tsan also runs this file, to find data races.
//
// The clock is fast because a test waits 30 seconds for a lock.
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <optional>
#include <thread>

#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

namespace {
constexpr int SUCCESS = 1, FAILURE = 0;  // results of the RM_...Semaphore() functions
constexpr int UNUSED = 0;                // first argument of RM_createSemaphore()

struct FileLocks : testing::Test {
    TestFolder folder;

    void useDirectory(const std::string& path)
    {
        snprintf(FLOCK_SEMAPHORE_DIRECTORY, sizeof FLOCK_SEMAPHORE_DIRECTORY, "%s", path.c_str());
    }
    ~FileLocks() override { useDirectory(""); }
};
}  // namespace

TEST_F(FileLocks, CanBeHeldByOneThreadOnly)
{
    // This thread creates the lock file, and acquires the lock.
    useDirectory(folder.path("misc/"));
    int descriptor = -1;
    ASSERT_EQ(RM_createSemaphore(UNUSED, HOST_LIST_LOCK, &descriptor), SUCCESS);
    ASSERT_EQ(RM_acquireSemaphore(descriptor), SUCCESS);
    EXPECT_TRUE(std::filesystem::exists(folder.path("misc/hbahost_lock.sem")));

    // Another thread gets the lock only after this thread has released it.
    std::atomic<bool> isReleased{false};
    std::thread other([&] {
        FileLock lock(HOST_LIST_LOCK);
        EXPECT_TRUE(lock);
        EXPECT_TRUE(isReleased);
    });
    EXPECT_TRUE(FileLock(CIM_HOSTS_LOCK)) << "a lock with another name must be free";
    std::this_thread::sleep_for(30ms);
    isReleased = true;
    EXPECT_EQ(RM_releaseSemaphore(descriptor), SUCCESS);
    other.join();

    // Closing the descriptor releases the lock too. After that, the descriptor is invalid.
    EXPECT_EQ(RM_acquireSemaphore(descriptor), SUCCESS);
    EXPECT_EQ(RM_closeSemaphore(descriptor), SUCCESS);
    EXPECT_TRUE(FileLock(HOST_LIST_LOCK));
    EXPECT_EQ(RM_releaseSemaphore(descriptor), FAILURE);
}

TEST_F(FileLocks, WaitingEndsAfterTheTimeLimit)
{
    useDirectory(folder.path("misc/"));
    std::optional<FileLock> lock(std::in_place, HOST_LIST_LOCK);
    ASSERT_TRUE(*lock);
    int descriptor = -1;
    ASSERT_EQ(RM_createSemaphore(UNUSED, HOST_LIST_LOCK, &descriptor), SUCCESS);

    // The object `lock` holds the lock. So RM_acquireSemaphore() gives up after 5 seconds, and the constructor of
    // FileLock after 30 seconds. On this simulated host, time runs 20 times faster.
    const auto startOfFunction = std::chrono::steady_clock::now();
    EXPECT_EQ(RM_acquireSemaphore(descriptor), FAILURE);
    const auto startOfConstructor = std::chrono::steady_clock::now();
    EXPECT_FALSE(FileLock(HOST_LIST_LOCK));
    EXPECT_GE(startOfConstructor - startOfFunction, 5s);
    EXPECT_GE(std::chrono::steady_clock::now() - startOfConstructor, 30s);

    // Now the lock is free, but it cannot be acquired through a closed descriptor.
    EXPECT_EQ(RM_closeSemaphore(descriptor), SUCCESS);
    lock.reset();
    EXPECT_EQ(RM_acquireSemaphore(descriptor), FAILURE) << "a closed descriptor must not be locked";
}

TEST_F(FileLocks, CreatingALockReportsAMissingDirectory)
{
    // There are two cases: the library does not know the directory yet, or it cannot create the directory, because the
    // directory above is missing, too.
    int descriptor = -1;
    const std::string unknown, cannotBeCreated = folder.path("no/misc/");
    for (const std::string& directory : {unknown, cannotBeCreated}) {
        useDirectory(directory);
        EXPECT_EQ(RM_createSemaphore(UNUSED, DISC_SETTINGS_LOCK, &descriptor), LOCK_DIRECTORY_MISSING) << directory;
        EXPECT_FALSE(FileLock(DISC_SETTINGS_LOCK)) << directory;
    }

    // The directory exists, but the lock file cannot be opened, because it is a directory too.
    useDirectory(folder.path("misc/"));
    std::filesystem::create_directories(folder.path("misc/lockFile.sem"));
    EXPECT_EQ(RM_createSemaphore(UNUSED, DISC_SETTINGS_LOCK, &descriptor), FAILURE);
    EXPECT_EQ(descriptor, -1) << "a failure must not change the descriptor";
}
