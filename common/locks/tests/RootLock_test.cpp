// run: simhost --speed 20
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
#include "simulation/testing/ForeignLock.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

TEST(RootLocks, OnlyOneThreadOfRootCanHoldALock)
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
    // Other users can neither get the lock nor open its file.
    struct stat file;
    ASSERT_EQ(stat("/run/dovove-test.lock", &file), 0);
    EXPECT_EQ(file.st_mode & ACCESSPERMS, 0600u);
    EXPECT_TRUE(runInOtherProcess([] {
        if (setreuid(STRANGER, STRANGER) != 0)
            return false;
        const RootLock lock("test", 0ms);
        return !lock && !lock.isBusy() && open("/run/dovove-test.lock", O_RDONLY) < 0;
    }));
    EXPECT_TRUE(RootLock("test", 0ms)) << "the lock must be free after its holder has ended";
}

TEST(RootLocks, OtherUsersCannotPreventRootFromChangingAFile)
{
    const TestFolder folder;
    ASSERT_EQ(chmod(folder.path("").c_str(), 0755), 0);
    const std::string old = folder.write("old", "KEY:1\n"), missing = folder.path("new");
    const KeyValue values[] = {{"KEY", "2"}};
    // Another user locks the directory and the old file.
    const ForeignLock lock({folder.path(""), old});
    for (const std::string& file : {old, missing}) {
        EXPECT_EQ(replaceKeyValues(file.c_str(), ':', values), RM_STATUS_OK);
        EXPECT_EQ(contentOf(file), "KEY:2\n");
    }
    EXPECT_TRUE(createFileIfMissing(folder.path("newer").c_str()));
}

// Another user locks the file all the time, and root does not wait for him. So only the lock of root prevents the loss
// of a change.
TEST(RootLocks, ChangesOfSeveralRootProcessesAreNotLost)
{
    constexpr int PROCESSES = 4, KEYS = 25;
    const TestFolder folder;
    ASSERT_EQ(chmod(folder.path("").c_str(), 0755), 0);
    const std::string file = folder.write("settings", "");
    const ForeignLock lock({file});
    pid_t processes[PROCESSES];
    for (pid_t& process : processes) {
        process = fork();
        for (int key = 0; process == 0 && key < KEYS;)  // on a slow machine, the wait for the lock can reach its limit
            key += replaceKeyValue(file.c_str(), (std::to_string(getpid()) + "-" + char('A' + key)).c_str(), "") == 0;
        if (process == 0)
            _exit(0);
    }
    for (const pid_t process : processes)
        waitpid(process, nullptr, 0);
    const std::string content = contentOf(file);
    EXPECT_EQ(std::ranges::count(content, '\n'), PROCESSES * KEYS);
}

TEST(RootLocks, OtherUsersDoNotWriteWithoutTheLock)
{
    const TestFolder folder;
    ASSERT_EQ(chmod(folder.path("").c_str(), 0777), 0);
    const std::string old = folder.write("old", "KEY:1\n"), missing = folder.path("new"),
                      empty = folder.write("empty", "");
    ASSERT_EQ(chmod(old.c_str(), 0666) | chmod(empty.c_str(), 0644), 0);
    // One user holds the locks, and another one tries to change the files.
    const ForeignLock lock({folder.path(""), old});
    EXPECT_TRUE(runInOtherProcess([&] {
        const KeyValue values[] = {{"KEY", "2"}};
        return setreuid(STRANGER + 1, STRANGER + 1) == 0 &&
               replaceKeyValues(old.c_str(), ':', values) == RM_STATUS_ERROR_OPENING_RESOURCE &&

               !createFileIfMissing(missing.c_str()) && createFileIfMissing(empty.c_str(), "KEY:1\n");
    }));
    EXPECT_EQ(contentOf(old), "KEY:1\n");
    EXPECT_FALSE(std::filesystem::exists(missing));
}
