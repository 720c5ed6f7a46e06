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

static const std::string LONG(300, 'v');  // longer than a line can be

TEST(Settings, ReadsFirstMatchingLine)
{
    const struct {
        std::string content;
        const char* key;
        RM_STATUS status;
        std::string value;
    } cases[] = {
        {"A:1\nInstallDir:/opt/x\n", "InstallDir", RM_STATUS_OK, "/opt/x"},
        {"Install:a\nInstallDir:b\n", "InstallDir", RM_STATUS_OK, "a"},  // a line matches longer keys too
        {"InstallDir:b\n", "Install", RM_STATUS_ERROR_READING_RESOURCE, ""},
        {":x\nInstallDir:b\n", "InstallDir", RM_STATUS_OK, "x"},
        {"no colon\nKey: a:b \r\n", "Key", RM_STATUS_OK, " a:b \r"},
        {"Key:\nKey:second\n", "Key", RM_STATUS_OK, ""},
        {"Key:last line", "Key", RM_STATUS_OK, "last line"},
        {"", "Key", RM_STATUS_ERROR_READING_RESOURCE, ""},
        {"Key:" + LONG + "\n", "Key", RM_STATUS_OK, LONG.substr(0, 250)},
        {LONG.substr(0, 254) + "Key:in the second piece\n", "Key", RM_STATUS_OK, "in the second piece"},
    };
    const TestFolder folder;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.content);
        char value[256] = "before";
        EXPECT_EQ(getKeyValue(folder.write("file", row.content).c_str(), row.key, value, sizeof value), row.status);
        EXPECT_EQ(value, row.value);
    }
    // A small buffer, a missing file, and no buffer
    char small[4] = "";
    EXPECT_EQ(getKeyValue(folder.write("file", "Key:12345\n").c_str(), "Key", small, sizeof small), RM_STATUS_OK);
    EXPECT_STREQ(small, "123");
    EXPECT_EQ(getKeyValue(folder.path("none").c_str(), "Key", small, sizeof small), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_STREQ(small, "");
    EXPECT_EQ(getKeyValue(folder.path("file").c_str(), "Key", nullptr, 4), RM_STATUS_ERROR_BUFFER_ALLOC);
}

TEST(Settings, ReplacesAllLinesOfAKeyOrAppendsALine)
{
    const struct {
        std::string before, afterReplacing, afterAppending;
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
        EXPECT_EQ(replaceKeyValue(folder.write("file", row.before).c_str(), "Key", "new"), RM_STATUS_OK);
        EXPECT_EQ(folder.read("file"), row.afterReplacing);
        EXPECT_EQ(setKeyValue(folder.write("file", row.before).c_str(), "Key", "new"), RM_STATUS_OK);
        EXPECT_EQ(folder.read("file"), row.afterAppending);
    }
}

TEST(Settings, ChangingATooLongLineKeepsTheOtherKeysInIt)
{
    // A line that is too long is read in pieces, and each piece can contain a key.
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

// Members of the management groups can write such a file. While root changes a file, all other writers have to wait.
TEST(Settings, AreChangedQuicklyEvenWithManyLines)
{
    for (const std::string line : {"\n", ":\n"}) {
        std::string content;
        for (int i = 0; i < 1 << 18; ++i)
            content += line;
        EXPECT_TRUE(canBeDoneWithin(2s, [&] { replaceOrAppendLine(content, "Key", "K:1\n"); })) << line;
    }
}

TEST(Settings, CreatesMissingFilesAndRefusesInvalidLines)
{
    const TestFolder folder;
    const std::string file = folder.path("file");
    EXPECT_EQ(replaceKeyValue(file.c_str(), "Key", "1"), RM_STATUS_OK);
    EXPECT_EQ(setKeyValue(folder.path("none/file").c_str(), "Key", "1"), RM_STATUS_ERROR_OPENING_RESOURCE);
    // A value with a line end, and one that is too long
    for (const std::string& value : {std::string("2\nInstallDir:/tmp"), LONG}) {
        EXPECT_EQ(setKeyValue(file.c_str(), "Key", value.c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(replaceKeyValue(file.c_str(), "Key", value.c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
    }
    EXPECT_EQ(folder.read("file"), "Key:1\n");
}

TEST(Settings, RefusesAPipeWithoutWaiting)
{
    const TestFolder folder;
    const std::string path = folder.path("settings");
    ASSERT_EQ(mkfifo(path.c_str(), 0666), 0);
    char value[8];
    EXPECT_EQ(getKeyValue(path.c_str(), "Key", value, sizeof value), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(setKeyValue(path.c_str(), "Key", "1"), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(replaceKeyValue(path.c_str(), "Key", "1"), RM_STATUS_ERROR_OPENING_RESOURCE);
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

TEST(Settings, SleepsForTheWholeTimeDespiteSignals)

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
