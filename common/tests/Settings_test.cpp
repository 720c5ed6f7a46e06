// CTest runs this file on a simulated host.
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

// A line has at most 254 characters. A longer line is read in pieces of this length, as if each piece were a line.
static constexpr size_t PIECE_LENGTH = 254;
// The maximum length of the value after "Key:"
static constexpr size_t MAX_VALUE_LENGTH = PIECE_LENGTH - 4;
static const std::string LONG(300, 'v');  // longer than a line can be

TEST(Settings, ReadsFirstMatchingLine)
{
    // A line is also used for all longer keys that begin with its key. This unusual rule must not change. A line that
    // is longer than PIECE_LENGTH is read in pieces of this length, as if each piece were a line.
    const struct {
        const char* title;
        std::string content;
        const char* key;
        RM_STATUS status;
        std::string value;
    } rows[] = {
        {"the second line has the key", "A:1\nInstallDir:/opt/x\n", "InstallDir", RM_STATUS_OK, "/opt/x"},
        {"a line is also used for longer keys", "Install:a\nInstallDir:b\n", "InstallDir", RM_STATUS_OK, "a"},
        {"a line is not used for shorter keys", "InstallDir:b\n", "Install", RM_STATUS_ERROR_READING_RESOURCE, ""},
        {"a line without a key is used for all keys", ":x\nInstallDir:b\n", "InstallDir", RM_STATUS_OK, "x"},
        {"the value keeps blanks and colons", "no colon\nKey: a:b \r\n", "Key", RM_STATUS_OK, " a:b \r"},
        {"the first value is empty", "Key:\nKey:second\n", "Key", RM_STATUS_OK, ""},
        {"the line end is missing", "Key:last line", "Key", RM_STATUS_OK, "last line"},
        {"the file is empty", "", "Key", RM_STATUS_ERROR_READING_RESOURCE, ""},
        {"the line is too long", "Key:" + LONG + "\n", "Key", RM_STATUS_OK, LONG.substr(0, MAX_VALUE_LENGTH)},
        {"the second piece of a long line has the key", LONG.substr(0, PIECE_LENGTH) + "Key:value\n", "Key",
         RM_STATUS_OK, "value"},
    };
    const TestFolder folder;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        char value[256] = "before";
        EXPECT_EQ(getKeyValue(folder.write("file", row.content).c_str(), row.key, value, sizeof value), row.status);
        EXPECT_EQ(value, row.value);
    }

    // The buffer is smaller than the value.
    char small[4] = "";
    EXPECT_EQ(getKeyValue(folder.write("file", "Key:12345\n").c_str(), "Key", small, sizeof small), RM_STATUS_OK);
    EXPECT_STREQ(small, "123");

    // The file is missing. The buffer must not keep its old text.
    EXPECT_EQ(getKeyValue(folder.path("none").c_str(), "Key", small, sizeof small), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_STREQ(small, "");

    EXPECT_EQ(getKeyValue(folder.path("file").c_str(), "Key", nullptr, sizeof small), RM_STATUS_ERROR_BUFFER_ALLOC);
}

TEST(Settings, ReplacesAllLinesOfAKeyOrAppendsALine)
{
    // replaceKeyValue() replaces the lines of the key "Key", and setKeyValue() always appends a line.
    const struct {
        const char* title;
        std::string before, afterReplacing, afterAppending;
    } rows[] = {
        {"empty file", "", "Key:new\n", "Key:new\n"},
        {"two lines with the key", "A:1\n\nKey:1\nB\nKey:2\n", "A:1\n\nKey:new\nB\nKey:new\n",
         "A:1\n\nKey:1\nB\nKey:2\nKey:new\n"},
        {"similar key, and no line end", "A:1\nKeys:2", "A:1\nKeys:2\nKey:new\n", "A:1\nKeys:2\nKey:new\n"},
        {"empty value", "Key:\nA:1\n", "Key:new\nA:1\n", "Key:\nA:1\nKey:new\n"},
        // A line can have at most PIECE_LENGTH characters, so a longer line counts as several lines. Only the first of
        // them has the key, and is replaced. The remaining characters do not change.
        {"long line", "Key:" + LONG + "\nA:1\n", "Key:new\n" + LONG.substr(MAX_VALUE_LENGTH) + "\nA:1\n",
         "Key:" + LONG + "\nA:1\nKey:new\n"},
    };
    const TestFolder folder;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(replaceKeyValue(folder.write("file", row.before).c_str(), "Key", "new"), RM_STATUS_OK);
        EXPECT_EQ(folder.read("file"), row.afterReplacing);
        EXPECT_EQ(setKeyValue(folder.write("file", row.before).c_str(), "Key", "new"), RM_STATUS_OK);
        EXPECT_EQ(folder.read("file"), row.afterAppending);
    }
}

TEST(Settings, ChangingATooLongLineKeepsTheOtherKeysInIt)
{
    // Each file has a line that is too long, and is read in pieces of PIECE_LENGTH characters. `piece` fills a whole
    // piece, and so does "Key:" followed by `value`.
    const std::string piece = LONG.substr(0, PIECE_LENGTH), value = LONG.substr(0, MAX_VALUE_LENGTH);
    const struct {
        const char* title;
        std::string content;
    } files[] = {
        {"first piece: Key, second piece: A", "Key:" + value + "A:1\nB:2\n"},
        {"second piece: Key", piece + "Key:0\nA:1\nB:2"},
        {"second piece: Key, third piece: A", piece + "Key:" + value + "A:1\nB:2\n"},
        {"second piece: Key, third piece: B", "A:1\n" + piece + "Key:" + value + "B:2"},
    };
    const std::string REPLACE = "Key:new\n", REMOVE = "";
    for (const auto& [title, before] : files)
        for (const std::string& newLine : {REPLACE, REMOVE}) {
            SCOPED_TRACE(std::string(title) + (newLine == REMOVE ? ": remove Key" : ": replace Key"));
            const std::string after = replaceOrAppendLine(before, "Key", newLine);
            EXPECT_EQ(findValue(after, "Key"), newLine == REMOVE ? std::nullopt : std::optional("new"));
            EXPECT_EQ(findValue(after, "A"), "1");
            EXPECT_EQ(findValue(after, "B"), "2");
        }
}

TEST(Settings, AreChangedQuicklyEvenWithManyLines)
{
    // Members of the management groups can write a settings file with very many lines. While root changes such a file,
    // all other writers have to wait. So this must not take long.

    // The second file has lines without a key. They are used for all keys, so the function replaces each of them.
    constexpr int LINES = 1 << 18;
    const std::string EMPTY_LINE = "\n", LINE_FOR_ALL_KEYS = ":\n";
    for (const std::string& line : {EMPTY_LINE, LINE_FOR_ALL_KEYS}) {
        std::string content;
        for (int i = 0; i < LINES; ++i)
            content += line;
        EXPECT_TRUE(canBeDoneWithin(2s, [&] { replaceOrAppendLine(content, "Key", "Key:1\n"); })) << line;
    }
}

TEST(Settings, CreatesMissingFilesAndRefusesInvalidLines)
{
    const TestFolder folder;

    // A missing file is created, but not a missing directory.
    const std::string file = folder.path("file");
    EXPECT_EQ(replaceKeyValue(file.c_str(), "Key", "1"), RM_STATUS_OK);
    EXPECT_EQ(setKeyValue(folder.path("none/file").c_str(), "Key", "1"), RM_STATUS_ERROR_OPENING_RESOURCE);

    // A value must not add a line for another key, and must not be too long. The file keeps its content.
    const std::string TWO_LINES = "2\nInstallDir:/tmp";
    for (const std::string& value : {TWO_LINES, LONG}) {
        SCOPED_TRACE(value);
        EXPECT_EQ(setKeyValue(file.c_str(), "Key", value.c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(replaceKeyValue(file.c_str(), "Key", value.c_str()), RM_STATUS_ERROR_OPENING_RESOURCE);
    }
    EXPECT_EQ(folder.read("file"), "Key:1\n");
}

TEST(Settings, RefusesAPipeWithoutWaiting)
{
    const TestFolder folder;
    const std::string pipe = folder.path("settings");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);

    // Opening a pipe normally waits until another process opens it too. If one of these calls waited, the alarm would
    // end the test after a minute.
    alarm(60);
    char value[8];
    EXPECT_EQ(getKeyValue(pipe.c_str(), "Key", value, sizeof value), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(setKeyValue(pipe.c_str(), "Key", "1"), RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(replaceKeyValue(pipe.c_str(), "Key", "1"), RM_STATUS_ERROR_OPENING_RESOURCE);
    alarm(0);
}

TEST(Settings, SplitsPaths)
{
    const struct {
        const char *path, *directory, *name, *extension;
    } rows[] = {
        {"/a/b/fw.all", "/a/b/", "fw", ".all"},
        {"a.b/c", "a.b/", "c", ""},
        {".grp", "", "", ".grp"},
        {"fw", "", "fw", ""},
        {"a.b.c", "", "a.b", ".c"},
        {"/a/", "/a/", "", ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.path);
        char directory[256], name[256], extension[256];
        splitpath(row.path, directory, name, extension);
        EXPECT_STREQ(directory, row.directory);
        EXPECT_STREQ(name, row.name);
        EXPECT_STREQ(extension, row.extension);
    }
}

TEST(Settings, UsleepLastsForTheWholeTimeDespiteSignals)
{
    // Settings.h also declares riz_usleep(). During this test, the process receives a signal each millisecond.
    constexpr timeval NEVER = {0, 0}, ONE_MILLISECOND = {0, 1000};  // seconds, microseconds
    constexpr itimerval EACH_MILLISECOND = {ONE_MILLISECOND, ONE_MILLISECOND}, OFF = {NEVER, NEVER};
    const auto formerHandler = signal(SIGALRM, [](int) {});
    setitimer(ITIMER_REAL, &EACH_MILLISECOND, nullptr);

    const auto start = std::chrono::steady_clock::now();
    riz_usleep(1'100'000);  // microseconds
    const auto slept = std::chrono::steady_clock::now() - start;

    setitimer(ITIMER_REAL, &OFF, nullptr);
    signal(SIGALRM, formerHandler);
    EXPECT_GE(slept, 1100ms);
    EXPECT_LT(slept, 10s);
}
