// CTest runs this file on a simulated host: --clock-speed 20
//
// Time runs 20 times faster on this host, because a test waits for a lock until the time limit of 30 seconds.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "common/Files.h"
#include "common/Settings.h"
#include "common/SettingsLines.h"
#include "common/locks/RootLock.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/ForeignLock.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

// Changes the setting KEY in a settings file. The files of these tests contain no other setting.
static RM_STATUS setKey(const std::string& file, const char* value)
{
    const KeyValue values[] = {{"KEY", value}};
    return replaceKeyValues(file.c_str(), ':', values);
}

TEST(RootLocks, OnlyRootCanHoldALockAndOnlyInOneThread)
{
    // While this thread holds the lock, another process and another thread cannot get it. A lock with another name is
    // free.
    {
        const RootLock lock("test", 0ms);
        ASSERT_TRUE(lock);
        EXPECT_TRUE(runInOtherProcess([] { return RootLock("test", 10ms).isBusy(); }));
        std::thread([] { EXPECT_TRUE(RootLock("test", 10ms).isBusy()); }).join();
        EXPECT_TRUE(RootLock("other", 0ms));
    }

    // Other users can neither get the lock nor open its file. For them, the lock does not count as busy.
    struct stat file;
    ASSERT_EQ(stat("/run/dovove-test.lock", &file), 0);
    EXPECT_EQ(file.st_mode & ACCESSPERMS, 0600u);
    ChildProcess stranger([] {
        ASSERT_EQ(setreuid(STRANGER, STRANGER), 0);
        const RootLock lock("test", 0ms);
        EXPECT_FALSE(lock);
        EXPECT_FALSE(lock.isBusy());
        EXPECT_LT(open("/run/dovove-test.lock", O_RDONLY), 0);
    });
    EXPECT_TRUE(stranger.waitForSuccess());
    EXPECT_TRUE(RootLock("test", 0ms)) << "the lock must be free after its holder has ended";
}

TEST(RootLocks, OtherUsersCannotPreventRootFromChangingAFile)
{
    const TestFolder folder;
    ASSERT_EQ(chmod(folder.path("").c_str(), 0755), 0);
    const std::string old = folder.write("old", "KEY:1\n"), missing = folder.path("new");

    // Another user locks the directory and the old file. Root can change the old file, and create new files.
    const ForeignLock lock({folder.path(""), old});
    for (const std::string& file : {old, missing}) {
        SCOPED_TRACE(file);
        EXPECT_EQ(setKey(file, "2"), RM_STATUS_OK);
        EXPECT_EQ(readFileContent(file), "KEY:2\n");
    }
    EXPECT_TRUE(createFileIfMissing(folder.path("newer").c_str()));
}

// Adds `count` keys to a settings file. The keys consist of the prefix and a letter. Tries again if a slow machine
// reaches the time limit of the lock.
static void addKeys(const std::string& file, const std::string& prefix, int count)
{
    for (int i = 0; i < count; ++i) {
        const std::string key = prefix + char('A' + i);
        while (replaceKeyValue(file.c_str(), key.c_str(), "") != RM_STATUS_OK) {
        }
    }
}

TEST(RootLocks, ChangesOfSeveralRootProcessesAreNotLost)
{
    // Another user locks the settings file all the time. So only RootLock, which no other user can acquire, prevents
    // the loss of a change.

    constexpr int PROCESSES = 4, KEYS = 25;  // each process adds 25 keys
    const TestFolder folder;
    ASSERT_EQ(chmod(folder.path("").c_str(), 0755), 0);
    const std::string file = folder.write("settings", "");
    const ForeignLock lock({file});
    pid_t processes[PROCESSES];
    for (pid_t& process : processes) {
        process = fork();
        if (process == 0) {
            addKeys(file, std::to_string(getpid()) + "-", KEYS);
            _exit(0);
        }
    }
    for (const pid_t process : processes)
        waitpid(process, nullptr, 0);

    // The file has a line for each key of each process.
    const std::string content = readFileContent(file);
    EXPECT_EQ(std::ranges::count(content, '\n'), PROCESSES * KEYS);
}

TEST(RootLocks, OtherUsersDoNotWriteWithoutTheLock)
{
    // All users may write the directory and the file "old". Only root may write the file "empty".
    const TestFolder folder;
    ASSERT_EQ(chmod(folder.path("").c_str(), 0777), 0);
    const std::string old = folder.write("old", "KEY:1\n"), missing = folder.path("new"),
                      empty = folder.write("empty", "");
    ASSERT_EQ(chmod(old.c_str(), 0666), 0);
    ASSERT_EQ(chmod(empty.c_str(), 0644), 0);

    // One user has locked the directory and the old file. Another user can neither change the old file nor create a new
    // one, although he has the permission to do so.
    const ForeignLock lock({folder.path(""), old});
    ChildProcess otherStranger([&] {
        ASSERT_EQ(setreuid(STRANGER + 1, STRANGER + 1), 0);
        EXPECT_EQ(setKey(old, "2"), RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_FALSE(createFileIfMissing(missing.c_str()));
        // This user may not write the file "empty". So the file remains empty. The call succeeds nevertheless, because
        // the file exists.
        EXPECT_TRUE(createFileIfMissing(empty.c_str(), "KEY:1\n"));
    });
    EXPECT_TRUE(otherStranger.waitForSuccess());
    EXPECT_EQ(readFileContent(old), "KEY:1\n");
    EXPECT_FALSE(std::filesystem::exists(missing));
}
