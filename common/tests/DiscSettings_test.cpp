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
    // As RM_InitLib does; until then nobody knows where locks lie.
    static void startLibrary()
    {
        ASSERT_EQ(getInstallDirPath(gInstallDir), 0u);
        ASSERT_EQ(getOptDirPath(gOptDir), 0u);
        ASSERT_EQ(initDirPaths(), 0);
    }
    static void write(const std::string& content) { ASSERT_TRUE(replaceFile(DISC_SETTINGS_FILE, content)); }
};
}  // namespace

TEST_F(DiscSettings, AreReadAndWrittenInSilenceBeforeTheLibraryHasStarted)
{
    ASSERT_STREQ(FLOCK_SEMAPHORE_DIRECTORY, "");
    write("DISCO_LOG_MODE:0x10\nOOB_DISC_INTERVAL:0xFFFFFFFF\nEXP_TIME:\nAUTOSTART:not quite true\n");
    testing::internal::CaptureStdout();
    const struct {
        const char* key;
        int32_t value;
    } cases[] = {{"DISCO_LOG_MODE", 16}, {"OOB_DISC_INTERVAL", -1}, {"EXP_TIME", 15}, {"DISCO_MAX_THREADS", 15}};
    for (const auto& row : cases) {
        int32_t value = 15;
        getDiscConfigIntValue(&value, row.key);
        EXPECT_EQ(value, row.value) << row.key;
    }
    char text[10] = "before";
    getDiscConfigStrValue(text, sizeof text, "AUTOSTART");
    EXPECT_STREQ(text, "not quite");
    getDiscConfigStrValue(text, sizeof text, "LOG_PATH");
    EXPECT_STREQ(text, "");
    EXPECT_EQ(setDiscConfigIntValue(-1, "EXP_TIME"), 0);
    EXPECT_EQ(setDiscConfigStrValue("/tmp/log", "LOG_PATH"), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(contentOf(DISC_SETTINGS_FILE),
              "DISCO_LOG_MODE:0x10\nOOB_DISC_INTERVAL:0xFFFFFFFF\nEXP_TIME:-1\nAUTOSTART:not quite true\n"
              "LOG_PATH:/tmp/log\n");
}

TEST_F(DiscSettings, CanBeReadWhileSomebodyKeepsThemFromBeingWritten)
{
    startLibrary();
    write("EXP_TIME:1\n");
    const auto canOnlyBeRead = [](const std::string& messages, int (*change)()) {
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
    {
        const FileLock other(DISC_SETTINGS_LOCK);
        ASSERT_TRUE(other);
        canOnlyBeRead("\n: Error: LockFile: acquirer sem failed\n\n  ERROR: setDiscConfigIntValue:  LockFile failed\n",
                      [] { return setDiscConfigIntValue(2, "EXP_TIME"); });
    }
    const std::string lock = std::string(FLOCK_SEMAPHORE_DIRECTORY) + DISC_SETTINGS_LOCK ".sem";
    std::filesystem::remove(lock);
    std::filesystem::create_directories(lock);
    canOnlyBeRead("\n  ERROR: LockFile:  riz_sem_create failed\n\n  ERROR: setDiscConfigStrValue:  LockFile failed\n",
                  [] { return setDiscConfigStrValue("2", "EXP_TIME"); });
    std::filesystem::remove(lock);
}

// Two processes with four threads each change keys of their own.
TEST_F(DiscSettings, LoseNoKeyOfManyWriters)
{
    constexpr int WRITES = 500, KEYS = 10;
    startLibrary();
    write("");
    const pid_t child = fork();
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < WRITES; ++i) {
                const std::string key = (child ? "PARENT_" : "CHILD_") + std::to_string(thread * KEYS + i % KEYS + 100);
                while (setDiscConfigIntValue(i, key.c_str()) != 0) {
                }  // on a busy machine one may wait for too long
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    if (child == 0)
        _exit(HasFailure());
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);

    const std::string content = contentOf(DISC_SETTINGS_FILE);
    EXPECT_EQ(std::count(content.begin(), content.end(), '\n'), 2 * 4 * KEYS);
    for (const char* process : {"PARENT_", "CHILD_"})
        for (int key = 0; key < 4 * KEYS; ++key) {
            int32_t value = 0;
            getDiscConfigIntValue(&value, (process + std::to_string(key + 100)).c_str());
            EXPECT_EQ(value, WRITES - KEYS + key % KEYS) << process << key;
        }
}
