// run: simhost
#include "common/Settings.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>

#include "common/SettingsLines.h"
#include "simulation/testing/TestFolder.h"
#include "simulation/testing/Timing.h"

using namespace std::chrono_literals;

static const std::string LONG(300, 'v');

TEST(Settings, ReadsTheFirstLineThatAnswers)
{
    const struct {
        std::string content;
        const char* key;
        RM_STATUS status;
        std::string value;
    } cases[] = {
        {"A:1\nInstallDir:/opt/x\n", "InstallDir", 0, "/opt/x"},
        {"Install:a\nInstallDir:b\n", "InstallDir", 0, "a"},
        {"InstallDir:b\n", "Install", 199, ""},
        {":x\nInstallDir:b\n", "InstallDir", 0, "x"},
        {"no colon\nKey: a:b \r\n", "Key", 0, " a:b \r"},
        {"Key:\nKey:second\n", "Key", 0, ""},
        {"Key:last line", "Key", 0, "last line"},
        {"", "Key", 199, ""},
        {"Key:" + LONG + "\n", "Key", 0, LONG.substr(0, 250)},
        {LONG.substr(0, 254) + "Key:in the second piece\n", "Key", 0, "in the second piece"},
    };
    const TestFolder folder;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.content);
        char value[256] = "before";
        EXPECT_EQ(getKeyValue(folder.write("file", row.content).c_str(), row.key, value, sizeof value), row.status);
        EXPECT_EQ(value, row.value);
    }
    char small[4] = "";
    EXPECT_EQ(getKeyValue(folder.write("file", "Key:12345\n").c_str(), "Key", small, sizeof small), 0u);
    EXPECT_STREQ(small, "123");
    EXPECT_EQ(getKeyValue(folder.path("none").c_str(), "Key", small, sizeof small), 200u);
    EXPECT_STREQ(small, "");
    EXPECT_EQ(getKeyValue(folder.path("file").c_str(), "Key", nullptr, 4), 193u);
}

TEST(Settings, ReplacesEveryLineOfAKeyAndAppendsOtherwise)
{
    const struct {
        std::string before, replaced, appended;
    } cases[] = {
        {"", "Key:new\n", "Key:new\n"},
        {"A:1\n\nKey:1\nB\nKey:2\n", "A:1\n\nKey:new\nB\nKey:new\n", "A:1\n\nKey:1\nB\nKey:2\nKey:new\n"},
        {"A:1\nKeys:2", "A:1\nKeys:2\nKey:new\n", "A:1\nKeys:2\nKey:new\n"},
        {"Key:\nA:1\n", "Key:new\nA:1\n", "Key:\nA:1\nKey:new\n"},
        {"Key:" + LONG + "\nA:1\n", "Key:new\n" + LONG.substr(250) + "\nA:1\n", "Key:" + LONG + "\nA:1\nKey:new\n"},
    };
    const TestFolder folder;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.before);
        EXPECT_EQ(replaceKeyValue(folder.write("file", row.before).c_str(), "Key", "new"), 0u);
        EXPECT_EQ(folder.read("file"), row.replaced);
        EXPECT_EQ(setKeyValue(folder.write("file", row.before).c_str(), "Key", "new"), 0u);
        EXPECT_EQ(folder.read("file"), row.appended);
    }
}

TEST(Settings, AChangeLeavesTheKeysThatReadersSeeInAnOverlongLine)
{
    const std::string piece = LONG.substr(0, MAX_SETTINGS_LINE_LENGTH), value = LONG.substr(0, piece.size() - 4);
    for (const std::string& before : {"Key:" + value + "A:1\nB:2\n", piece + "Key:0\nA:1\nB:2",
                                      piece + "Key:" + value + "A:1\nB:2\n", "A:1\n" + piece + "Key:" + value + "B:2"})
        for (const std::string& line : {std::string("Key:new\n"), std::string()}) {
            SCOPED_TRACE(before + " -> " + line);
            const std::string after = replaceOrAppendLine(before, "Key", line);
            EXPECT_EQ(findValue(after, "Key"), line.empty() ? std::nullopt : std::optional("new"));
            EXPECT_EQ(findValue(after, "A"), "1");
            EXPECT_EQ(findValue(after, "B"), "2");
        }
}

// Members may write such a file, and root keeps all others waiting while it changes one.
TEST(Settings, AreChangedSoonHoweverManyLinesThereAre)
{
    for (const std::string line : {"\n", ":\n"}) {
        std::string content;
        for (int i = 0; i < 1 << 18; ++i)
            content += line;
        EXPECT_TRUE(canBeDoneWithin(2s, [&] { replaceOrAppendLine(content, "Key", "K:1\n"); })) << line;
    }
}

TEST(Settings, WritesMissingFilesButNoLineThatWouldReadBackOtherwise)
{
    const TestFolder folder;
    const std::string file = folder.path("file");
    EXPECT_EQ(replaceKeyValue(file.c_str(), "Key", "1"), 0u);
    EXPECT_EQ(setKeyValue(folder.path("none/file").c_str(), "Key", "1"), 200u);
    for (const std::string& value : {std::string("2\nInstallDir:/tmp"), LONG}) {
        EXPECT_EQ(setKeyValue(file.c_str(), "Key", value.c_str()), 200u);
        EXPECT_EQ(replaceKeyValue(file.c_str(), "Key", value.c_str()), 200u);
    }
    EXPECT_EQ(folder.read("file"), "Key:1\n");
}

TEST(Settings, APlantedPipeIsRefusedAndNotWaitedFor)
{
    const TestFolder folder;
    const std::string path = folder.path("settings");
    ASSERT_EQ(mkfifo(path.c_str(), 0666), 0);
    char value[8];
    EXPECT_EQ(getKeyValue(path.c_str(), "Key", value, sizeof value), 200u);
    EXPECT_EQ(setKeyValue(path.c_str(), "Key", "1"), 200u);
    EXPECT_EQ(replaceKeyValue(path.c_str(), "Key", "1"), 200u);
}

TEST(Settings, SplitsPaths)
{
    const struct {
        const char *path, *directory, *name, *extension;
    } cases[] = {
        {"/a/b/fw.all", "/a/b/", "fw", ".all"},
        {"a.b/c", "a.b/", "c", ""},
        {".grp", "", "", ".grp"},
        {"fw", "", "fw", ""},
        {"a.b.c", "", "a.b", ".c"},
        {"/a/", "/a/", "", ""},
    };
    for (const auto& row : cases) {
        char directory[256], name[256], extension[256];
        splitpath(row.path, directory, name, extension);
        EXPECT_STREQ(directory, row.directory) << row.path;
        EXPECT_STREQ(name, row.name) << row.path;
        EXPECT_STREQ(extension, row.extension) << row.path;
    }
}

TEST(Settings, SleepsMicrosecondsWhateverSignalsCome)
{
    const auto former = signal(SIGALRM, [](int) {});
    constexpr itimerval EACH_MILLISECOND{{0, 1000}, {0, 1000}}, NEVER{};
    setitimer(ITIMER_REAL, &EACH_MILLISECOND, nullptr);
    const auto start = std::chrono::steady_clock::now();
    riz_usleep(1100000);
    const std::chrono::duration<double> slept = std::chrono::steady_clock::now() - start;
    setitimer(ITIMER_REAL, &NEVER, nullptr);
    signal(SIGALRM, former);
    EXPECT_GE(slept.count(), 1.1);
    EXPECT_LT(slept.count(), 10);
}
