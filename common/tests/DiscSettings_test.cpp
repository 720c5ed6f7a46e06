// run: simhost
// run: threads
#include "common/DiscSettings.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <thread>
#include <vector>

#include "common/Files.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "simulation/testing/TestFolder.h"

namespace {
class DiscSettings : public testing::Test {
protected:
    // Sets the paths, as RM_InitLib() does. Before that, the directory of the lock files is not known.
    static void startLibrary()
    {
        ASSERT_EQ(getInstallDirPath(gInstallDir), RM_STATUS_OK);
        ASSERT_EQ(getOptDirPath(gOptDir), RM_STATUS_OK);
        ASSERT_EQ(initDirPaths(), 0);
    }
    static void write(const std::string& content) { ASSERT_TRUE(replaceFile(DISC_SETTINGS_FILE, content)); }
};
}  // namespace

TEST_F(DiscSettings, CanBeUsedBeforeTheLibraryHasStarted)
{
    ASSERT_STREQ(FLOCK_SEMAPHORE_DIRECTORY, "");
    write("DISCO_LOG_MODE:0x10\nOOB_DISC_INTERVAL:0xFFFFFFFF\nEXP_TIME:\nAUTOSTART:not quite true\n");
    testing::internal::CaptureStdout();

    // Read numbers. The value does not change if the key is empty or missing.
    constexpr int32_t UNCHANGED = 15;
    const struct {
        const char* key;
        int32_t value;
    } cases[] = {
        {"DISCO_LOG_MODE", 16}, {"OOB_DISC_INTERVAL", -1}, {"EXP_TIME", UNCHANGED}, {"DISCO_MAX_THREADS", UNCHANGED}};
    for (const auto& row : cases) {
        int32_t value = UNCHANGED;
        getDiscConfigIntValue(&value, row.key);
        EXPECT_EQ(value, row.value) << row.key;
    }
    // Read texts. The first one is longer than the buffer, and the second one is missing.
    char text[10] = "before";
    getDiscConfigStrValue(text, sizeof text, "AUTOSTART");
    EXPECT_STREQ(text, "not quite");
    getDiscConfigStrValue(text, sizeof text, "LOG_PATH");
    EXPECT_STREQ(text, "");
    // Change two settings. Nothing is printed, although there is no lock.
    EXPECT_EQ(setDiscConfigIntValue(-1, "EXP_TIME"), 0);
    EXPECT_EQ(setDiscConfigStrValue("/tmp/log", "LOG_PATH"), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(contentOf(DISC_SETTINGS_FILE),
              "DISCO_LOG_MODE:0x10\nOOB_DISC_INTERVAL:0xFFFFFFFF\nEXP_TIME:-1\nAUTOSTART:not quite true\n"
              "LOG_PATH:/tmp/log\n");
}

TEST_F(DiscSettings, CanBeReadButNotChangedWithoutTheirLock)
{
    startLibrary();
    write("EXP_TIME:1\n");
    const auto expectOnlyReadingWorks = [](const std::string& messages, int (*change)()) {
        testing::internal::CaptureStdout();
        int32_t value = 0;
        char text[10] = "";
        getDiscConfigIntValue(&value, "EXP_TIME");
        getDiscConfigStrValue(text, sizeof text, "EXP_TIME");
        EXPECT_EQ(value, 1);
        EXPECT_STREQ(text, "1");
        EXPECT_NE(change(), 0);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), messages);
        EXPECT_EQ(contentOf(DISC_SETTINGS_FILE), "EXP_TIME:1\n");
    };
    // Another lock object holds the lock.
    {
        const FileLock other(DISC_SETTINGS_LOCK);
        ASSERT_TRUE(other);
        expectOnlyReadingWorks(
            "\n: Error: LockFile: acquirer sem failed\n\n  ERROR: setDiscConfigIntValue:  LockFile failed\n",
            [] { return setDiscConfigIntValue(2, "EXP_TIME"); });
    }
    // The lock file cannot be opened, because it is a directory.
    const std::string lock = std::string(FLOCK_SEMAPHORE_DIRECTORY) + DISC_SETTINGS_LOCK ".sem";
    std::filesystem::remove(lock);
    std::filesystem::create_directories(lock);
    expectOnlyReadingWorks(
        "\n  ERROR: LockFile:  riz_sem_create failed\n\n  ERROR: setDiscConfigStrValue:  LockFile failed\n",
        [] { return setDiscConfigStrValue("2", "EXP_TIME"); });
    std::filesystem::remove(lock);
}

// Two processes with four threads each change settings at the same time. Each thread has its own keys.
TEST_F(DiscSettings, ContainAllChangesOfSeveralWriters)
{
    constexpr int WRITES = 500, KEYS = 10;  // for each thread
    startLibrary();
    write("");
    const pid_t child = fork();
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < WRITES; ++i) {
                const std::string key = (child ? "PARENT_" : "CHILD_") + std::to_string(thread * KEYS + i % KEYS + 100);
                while (setDiscConfigIntValue(i, key.c_str()) != 0) {
                }  // on a slow machine, the wait for the lock can reach its limit
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    if (child == 0)
        _exit(HasFailure());
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);

    // Each key has the last value that its thread has written.
    const std::string content = contentOf(DISC_SETTINGS_FILE);

    EXPECT_EQ(std::count(content.begin(), content.end(), '\n'), 2 * 4 * KEYS);
    for (const char* process : {"PARENT_", "CHILD_"})
        for (int key = 0; key < 4 * KEYS; ++key) {
            int32_t value = 0;
            getDiscConfigIntValue(&value, (process + std::to_string(key + 100)).c_str());
            EXPECT_EQ(value, WRITES - KEYS + key % KEYS) << process << key;
        }
}
