// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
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

    static int32_t readNumber(const char* key, int32_t valueIfUnset)
    {
        int32_t value = valueIfUnset;
        getDiscConfigIntValue(&value, key);
        return value;
    }
    static std::string readText(const char* key)
    {
        char text[10] = "before";
        getDiscConfigStrValue(text, sizeof text, key);
        return text;
    }
};
}  // namespace

TEST_F(DiscSettings, CanBeUsedBeforeTheLibraryHasStarted)
{
    ASSERT_STREQ(FLOCK_SEMAPHORE_DIRECTORY, "") << "no other test of this process may have started the library";
    write("DISCO_LOG_MODE:0x10\nOOB_DISC_INTERVAL:0xFFFFFFFF\nEXP_TIME:\nAUTOSTART:not quite true\n");
    testing::internal::CaptureStdout();

    // Read numbers. readNumber() passes a variable with the value UNCHANGED to the library. EXP_TIME is empty and
    // DISCO_MAX_THREADS is missing, so the library does not change this variable.
    constexpr int32_t UNCHANGED = 15;
    EXPECT_EQ(readNumber("DISCO_LOG_MODE", UNCHANGED), 0x10);
    EXPECT_EQ(readNumber("OOB_DISC_INTERVAL", UNCHANGED), -1);
    EXPECT_EQ(readNumber("EXP_TIME", UNCHANGED), UNCHANGED);
    EXPECT_EQ(readNumber("DISCO_MAX_THREADS", UNCHANGED), UNCHANGED);

    // Read texts. The first one is cut to the buffer, which has 10 bytes, and the second one is missing.
    EXPECT_EQ(readText("AUTOSTART"), "not quite");
    EXPECT_EQ(readText("LOG_PATH"), "");

    // Change two settings. Before the library has started, it does not know the path of the lock file. So it changes
    // the settings without the lock, and prints no error.
    EXPECT_EQ(setDiscConfigIntValue(-1, "EXP_TIME"), 0);
    EXPECT_EQ(setDiscConfigStrValue("/tmp/log", "LOG_PATH"), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(readFileContent(DISC_SETTINGS_FILE),
              "DISCO_LOG_MODE:0x10\nOOB_DISC_INTERVAL:0xFFFFFFFF\nEXP_TIME:-1\nAUTOSTART:not quite true\n"
              "LOG_PATH:/tmp/log\n");
}

TEST_F(DiscSettings, CanBeReadButNotChangedWithoutTheirLock)
{
    constexpr int SUCCESS = 0;
    startLibrary();
    write("EXP_TIME:1\n");

    // Another object holds the lock. So the setting can be read, but not changed.
    {
        const FileLock other(DISC_SETTINGS_LOCK);
        ASSERT_TRUE(other);
        testing::internal::CaptureStdout();
        EXPECT_EQ(readNumber("EXP_TIME", 0), 1);
        EXPECT_EQ(readText("EXP_TIME"), "1");
        EXPECT_NE(setDiscConfigIntValue(2, "EXP_TIME"), SUCCESS);
        EXPECT_EQ(testing::internal::GetCapturedStdout(),
                  "\n: Error: LockFile: acquirer sem failed\n\n  ERROR: setDiscConfigIntValue:  LockFile failed\n");
        EXPECT_EQ(readFileContent(DISC_SETTINGS_FILE), "EXP_TIME:1\n");
    }

    // The lock file cannot be opened, because it is a directory. In this case, too, the setting can be read, but not
    // changed.
    const std::string lock = std::string(FLOCK_SEMAPHORE_DIRECTORY) + DISC_SETTINGS_LOCK ".sem";
    std::filesystem::remove(lock);
    std::filesystem::create_directories(lock);
    testing::internal::CaptureStdout();
    EXPECT_EQ(readNumber("EXP_TIME", 0), 1);
    EXPECT_EQ(readText("EXP_TIME"), "1");
    EXPECT_NE(setDiscConfigStrValue("2", "EXP_TIME"), SUCCESS);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "\n  ERROR: LockFile:  riz_sem_create failed\n\n  ERROR: setDiscConfigStrValue:  LockFile failed\n");
    EXPECT_EQ(readFileContent(DISC_SETTINGS_FILE), "EXP_TIME:1\n");
    std::filesystem::remove(lock);
}

TEST_F(DiscSettings, ContainAllChangesOfSeveralWriters)
{
    constexpr int THREADS = 4, KEYS = 10, WRITES = 500;  // keys and writes of each thread
    // All keys have the same length. If one key were the beginning of another key, its line would be used for both.
    const auto formatKey = [](bool isParent, int thread, int key) {
        return (isParent ? "PARENT_" : "CHILD_") + std::to_string(100 + thread * KEYS + key);
    };

    // Two processes with four threads each write the numbers from 0 to 499 to their keys in turn. The threads try again
    // if a slow machine reaches the time limit of the lock.
    startLibrary();
    write("");
    const pid_t child = fork();
    const bool isParent = child != 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < THREADS; ++thread)
        threads.emplace_back([=] {
            for (int i = 0; i < WRITES; ++i) {
                const std::string key = formatKey(isParent, thread, i % KEYS);
                while (setDiscConfigIntValue(i, key.c_str()) != 0) {
                }
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    if (!isParent)
        _exit(HasFailure());
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);

    // The last numbers of each thread are 490 to 499, one for each of its keys. The file has a line for each key of
    // both processes.
    constexpr int LAST_NUMBER_OF_FIRST_KEY = WRITES - KEYS;
    const std::string content = readFileContent(DISC_SETTINGS_FILE);
    EXPECT_EQ(std::count(content.begin(), content.end(), '\n'), 2 * THREADS * KEYS);
    for (const bool isKeyOfParent : {true, false})
        for (int thread = 0; thread < THREADS; ++thread)
            for (int key = 0; key < KEYS; ++key) {
                const std::string name = formatKey(isKeyOfParent, thread, key);
                EXPECT_EQ(readNumber(name.c_str(), -1), LAST_NUMBER_OF_FIRST_KEY + key) << name;
            }
}
