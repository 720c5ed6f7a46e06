// CTest runs this file on a simulated host.
#include "rmapi/adapters/inventory/FeatureLog.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "common/Settings.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestFolder.h"

namespace fs = std::filesystem;

TEST(FeatureLog, ReplacesOldLogAndWritesBlocks)
{
    // The file already contains the log of an earlier process, which must be deleted.
    const TestFolder folder;
    const std::string path = folder.write("feature.log", "log of an earlier process\n");
    HBAFeatureLogFile log(path);
    ASSERT_TRUE(log.isLogValid());
    log.writeHeader("Title");
    log.entry("An entry");
    log.comment("ABC");

    // The new log begins with a title and the date. A comment stands between two lines of asterisks. The test does not
    // compare the date, which changes.
    constexpr size_t DATE_LENGTH = 24;
    const std::string tildes(51, '~'), stars(53, '*');
    const std::string text = folder.read("feature.log");
    const std::string beforeDate = tildes + "\n Title \n Run date: ";
    const std::string afterDate = "\n\n" + tildes + "\nAn entry\n" + stars + "\n*ABC\n" + stars + "\n";
    EXPECT_EQ(text.substr(0, beforeDate.size()), beforeDate);
    EXPECT_EQ(text.substr(beforeDate.size() + DATE_LENGTH), afterDate);
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(FeatureLog, AppendsEntryOfForkedChildAfterEntryOfThread)
{
    // A thread writes a large entry, which takes some time.
    constexpr size_t LARGE = 64 << 20;
    const TestFolder folder;
    const std::string path = folder.write("feature.log", "");
    HBAFeatureLogFile log(path);
    const std::string largeEntry(LARGE, 'x');
    std::jthread writer([&] { log.entry(largeEntry); });
    while (fs::file_size(path) == 0)
        std::this_thread::yield();

    // Before the thread has finished, the process forks, and the child writes an entry. If the child waited for a lock
    // of the thread, it would wait until alarm() ends it.
    constexpr unsigned TIME_LIMIT = 60;  // in seconds
    EXPECT_TRUE(runInOtherProcess(
        [&] {
            alarm(TIME_LIMIT);
            log.entry("entry of the child");
            return true;
        },
        fork));

    writer.join();
    std::string text;
    EXPECT_TRUE(readWholeFile(path.c_str(), text, 2 * largeEntry.size()));
    EXPECT_TRUE(text == largeEntry + "\nentry of the child\n")
        << "the log must contain both entries, one after another";
}

TEST(FeatureLog, DoesNotWriteToFilesOfOtherUsers)
{
    // If other users can write to the folder of the log, one of them may have created a file or a link with the name of
    // the log.
    constexpr uid_t OTHER_USER = 1234;
    const TestFolder folder;

    // Another name of an existing file, as a symbolic link and as a hard link
    const std::string existing = folder.write("existing", "content");
    fs::create_symlink(existing, folder.path("symlink.log"));
    fs::create_hard_link(existing, folder.path("hardlink.log"));

    // A file of another user, and a pipe
    const std::string foreign = folder.write("foreign.log", "content");
    ASSERT_EQ(chown(foreign.c_str(), OTHER_USER, OTHER_USER), 0);
    ASSERT_EQ(mkfifo(folder.path("pipe.log").c_str(), 0600), 0);

    // A folder that is a link of another user
    fs::create_directory(folder.path("real"));
    fs::create_directory_symlink(folder.path("real"), folder.path("logs"));
    ASSERT_EQ(lchown(folder.path("logs").c_str(), OTHER_USER, OTHER_USER), 0);

    // The last path is in a folder that does not exist.
    for (const char* name :
         {"symlink.log", "hardlink.log", "foreign.log", "pipe.log", "logs/new.log", "missing/new.log"}) {
        HBAFeatureLogFile log(folder.path(name));
        EXPECT_FALSE(log.isLogValid()) << name;
        log.entry("text");
    }
    EXPECT_EQ(folder.read("existing"), "content");
    EXPECT_EQ(folder.read("foreign.log"), "content");
    EXPECT_TRUE(fs::is_empty(folder.path("real")));
}

TEST(Convert, ConvertsBytesToText)
{
    // If 6 bytes begin with two zeros, they are a MAC address. All other bytes are text, which ends at the first zero.
    const uint8_t mac[] = {0, 0, 0x0A, 0x0B, 0x0C, 0x0D};
    const uint8_t text[] = {'A', 'B', 'C', 0, 0, 0};
    EXPECT_EQ(Convert::toString(mac, sizeof mac), "00000a0b0c0d");
    EXPECT_EQ(Convert::toString(text, sizeof text), "ABC");
    EXPECT_EQ(Convert::toString(text, 2), "AB");
    EXPECT_EQ(Convert::toString(nullptr, 6), "");

    // A single byte, and names with separators
    const HBA_NAME name{{0x10, 0, 2, 0xD0, 0xF0, 1, 2, 0xFF}};
    EXPECT_EQ(Convert::toString(uint8_t(10)), "a");
    EXPECT_EQ(Convert::toString(&name), "10:00:02:d0:f0:01:02:ff");
    EXPECT_EQ(Convert::MACtoString(mac), "00-00-0a-0b-0c-0d");
    EXPECT_TRUE(Convert::isValidMACAddress(mac));
    EXPECT_FALSE(Convert::isValidMACAddress(HBA_NAME{}.wwn));
}

TEST(Convert, ConvertsTextToNumbersAndGeneratesRandomNumbers)
{
    // A text that does not contain a number becomes 0.
    EXPECT_EQ(Convert::StringToInt32("0x1F"), 31);
    EXPECT_EQ(Convert::StringToInt32("31"), 31);
    EXPECT_EQ(Convert::StringToInt32("V0x1"), 0);
    EXPECT_EQ(Convert::StringToInt32(""), 0);

    constexpr int QSFP = 11, UNKNOWN = 0;
    EXPECT_EQ(MapInterfaceType("QSFP_TYPE"), QSFP);
    EXPECT_EQ(MapInterfaceType("qsfp_type"), UNKNOWN);

    // A random number from 0 to 9 is added to the value.
    const int near = Convert::GenerateRandomNear(100);
    EXPECT_GE(near, 100);
    EXPECT_LE(near, 109);
}

TEST(FeatureLog, IsDisabledIfOptionsFileIsTooLarge)
{
    // This line of rm.conf enables the log. The argument of isFileLogEnabledInSettings() says how many characters of
    // each line are searched.
    const std::string options = "LOG_MODE=0x00008000\n";
    ASSERT_TRUE(replaceFile(SETTINGS_DIR "rm.conf", options));
    EXPECT_TRUE(isFileLogEnabledInSettings(options.size()));

    // The members of the management groups can change rm.conf. So the file can be too large for the memory.
    constexpr off_t ONE_TERABYTE = off_t(1) << 40;
    ASSERT_EQ(truncate(SETTINGS_DIR "rm.conf", ONE_TERABYTE), 0);
    EXPECT_FALSE(isFileLogEnabledInSettings(options.size()));
    unlink(SETTINGS_DIR "rm.conf");
}
