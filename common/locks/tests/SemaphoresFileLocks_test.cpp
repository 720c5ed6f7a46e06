// run: simhost --speed 20
// run: threads
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

namespace {
constexpr int SUCCESS = 1, FAILURE = 0;  // results of the RM_...Semaphore() functions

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
    useDirectory(folder.path("misc/"));
    std::atomic<bool> released{false};
    int descriptor = -1;
    ASSERT_EQ(RM_createSemaphore(0, HOST_LIST_LOCK, &descriptor), SUCCESS);
    ASSERT_EQ(RM_acquireSemaphore(descriptor), SUCCESS);
    EXPECT_TRUE(std::filesystem::exists(folder.path("misc/hbahost_lock.sem")));

    // Another thread gets the lock only after it has been released. A lock with another name is free.
    std::thread other([&] {
        FileLock lock(HOST_LIST_LOCK);
        EXPECT_TRUE(lock);
        EXPECT_TRUE(released);
    });
    EXPECT_TRUE(FileLock(CIM_HOSTS_LOCK));
    std::this_thread::sleep_for(30ms);
    released = true;
    EXPECT_EQ(RM_releaseSemaphore(descriptor), SUCCESS);
    other.join();
    // Closing the descriptor releases the lock too.
    EXPECT_EQ(RM_acquireSemaphore(descriptor), SUCCESS);
    EXPECT_EQ(RM_closeSemaphore(descriptor), SUCCESS);
    EXPECT_TRUE(FileLock(HOST_LIST_LOCK));
    EXPECT_EQ(RM_releaseSemaphore(descriptor), FAILURE);
}

TEST_F(FileLocks, WaitingEndsAfterTheTimeLimit)
{
    useDirectory(folder.path("misc/"));
    const FileLock lock(HOST_LIST_LOCK);
    ASSERT_TRUE(lock);
    int descriptor = -1;
    ASSERT_EQ(RM_createSemaphore(0, HOST_LIST_LOCK, &descriptor), SUCCESS);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(RM_acquireSemaphore(descriptor), FAILURE);
    const auto later = std::chrono::steady_clock::now();
    EXPECT_FALSE(FileLock(HOST_LIST_LOCK));
    EXPECT_GE(later - start, 5s);
    EXPECT_GE(std::chrono::steady_clock::now() - later, 30s);
    EXPECT_EQ(RM_closeSemaphore(descriptor), SUCCESS);
    EXPECT_EQ(RM_acquireSemaphore(descriptor), FAILURE) << "a closed descriptor must not be locked";
}

TEST_F(FileLocks, MissingDirectoryHasItsOwnResult)
{
    // The directory is not known, or it cannot be created.
    int descriptor = -1;
    for (const std::string& missing : {std::string(), folder.path("no/misc/")}) {
        useDirectory(missing);
        EXPECT_EQ(RM_createSemaphore(0, DISC_SETTINGS_LOCK, &descriptor), LOCK_DIRECTORY_MISSING);
        EXPECT_FALSE(FileLock(DISC_SETTINGS_LOCK));
    }
    // The directory exists, but the lock file cannot be opened, because it is a directory too.
    useDirectory(folder.path("misc/"));
    std::filesystem::create_directories(folder.path("misc/lockFile.sem"));
    EXPECT_EQ(RM_createSemaphore(0, DISC_SETTINGS_LOCK, &descriptor), FAILURE);

    EXPECT_EQ(descriptor, -1);
}
