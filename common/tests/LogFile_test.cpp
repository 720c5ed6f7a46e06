// CTest runs this file on a simulated host.
#include <gtest/gtest.h>
#include <unistd.h>

#include "common/Files.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "common/SystemLog.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/TestFolder.h"

// Each log begins with this text.
static const std::string VERSION_LINE = "\n\nVTM VERSION:  14.0.326.24";

// Writes this text to rm.conf, and reads the file into `Options`. Returns what was printed.
static std::string setOptionsAndCaptureOutput(const std::string& text)
{
    EXPECT_TRUE(replaceFile(SETTINGS_DIR "rm.conf", text));
    restoreDefaultOptions();
    testing::internal::CaptureStdout();
    EXPECT_EQ(OpenIniFile(), 1);
    ProcessIniFile();
    return testing::internal::GetCapturedStdout();
}

TEST(LogFile, ReadsTraceFlagsFromOptions)
{
    // Each row contains the text of rm.conf, and the trace flags that this text must set.
    const struct {
        const char *title, *text;
        uint32_t flags;
    } rows[] = {
        {"hexadecimal number", "LOG_MODE=0x1000\n", 0x1000},
        {"blanks, small letters, and a second word", " \tlog_mode = 4096 rest\n", 4096},
        {"comment", "//LOG_MODE=1\n", 0},
        {"leading zero does not mean an octal number", "LOG_MODE=010\n", 10},
        {"number with more than 32 bits is cut", "LOG_MODE=0x100000000\n", 0},
        {"lines without a number have no effect", "LOG_MODE=5\nLOG_MODE\nLOG_MODE=x\n", 5},
        {"last line counts, even without a line end", "LOG_MODE=5\nLOG_MODE=6", 6},
        {"line without a name, and a second equals sign", "\n=7\nLOG_MODE==\t0XfFfFfFfF\r\n", 0xFFFFFFFF},
        {"old option without effect", "REMOTE_HBA_WWPN=20:00:00:11:22:33:44:55\n", 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(setOptionsAndCaptureOutput(row.text), "") << "no line may be reported as an error";
        EXPECT_EQ(Options.traceFlags, row.flags);
    }
}

TEST(LogFile, ReadsAllOptions)
{
    // An empty file: the options have their defaults.
    EXPECT_EQ(setOptionsAndCaptureOutput(""), "");
    EXPECT_EQ(Options.regionReadInputWords, 32u);
    EXPECT_EQ(Options.regionReadOutputWords, 128u);
    EXPECT_EQ(Options.regionWriteInputWords, 32u);
    EXPECT_EQ(Options.regionWriteOutputWords, 128u);

    // The file sets each option to a different value. It also contains an unknown option, which must be reported.
    EXPECT_EQ(setOptionsAndCaptureOutput(
                  "DBG_MODE=1\nPARAM01=2\nPARAM02=3\nPARAM03=4\nPARAM04=5\nINSIZER=6\nOUTSIZER=7\nINSIZEW=8\n"
                  "OUTSIZEW=9\nFILLBYTE=0x1FA\nfoo=1\n"),
              "\nError, Unknown Token: file=/etc/dovove/vorevuzad/rm.conf, line=11, token=FOO");
    EXPECT_EQ(Options.debugMode, 1u);
    EXPECT_EQ(Options.param[0], 2u);
    EXPECT_EQ(Options.param[1], 3u);
    EXPECT_EQ(Options.param[2], 4u);
    EXPECT_EQ(Options.param[3], 5u);
    EXPECT_EQ(Options.regionReadInputWords, 6u);
    EXPECT_EQ(Options.regionReadOutputWords, 7u);
    EXPECT_EQ(Options.regionWriteInputWords, 8u);
    EXPECT_EQ(Options.regionWriteOutputWords, 9u);
    EXPECT_EQ(Options.fillByte, 0xFA) << "only the last byte of 0x1FA can be used";

    // Two sizes are above the capacity of the buffers, which is 128 words.
    setOptionsAndCaptureOutput("INSIZER=500\nOUTSIZER=129\n");
    EXPECT_EQ(Options.regionReadInputWords, 128u);
    EXPECT_EQ(Options.regionReadOutputWords, 128u);

    // If rm.conf is missing, OpenIniFile() fails and prints an error.
    unlink(SETTINGS_DIR "rm.conf");
    testing::internal::CaptureStdout();
    EXPECT_EQ(OpenIniFile(), 0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\nFile Open Error:   file=/etc/dovove/vorevuzad/rm.conf");
}

TEST(LogFile, ReadsOnlyTheBeginningOfAHugeOptionsFile)
{
    // Members of the management groups can make the file this large.
    constexpr off_t ONE_TERABYTE = off_t(1) << 40;
    ASSERT_TRUE(replaceFile(SETTINGS_DIR "rm.conf", "LOG_MODE=5\n"));
    ASSERT_EQ(truncate(SETTINGS_DIR "rm.conf", ONE_TERABYTE), 0);
    restoreDefaultOptions();
    ASSERT_EQ(OpenIniFile(), 1);
    ProcessIniFile();  // reading the whole file would take hours
    EXPECT_EQ(Options.traceFlags, 5u);
    unlink(SETTINGS_DIR "rm.conf");
}

TEST(LogFile, StreamStaysValidWhenTheLogIsOpenedAgain)
{
    // Threads from an earlier start of the library may still write to the stream.

    // Open the first log. A message appears only if its trace flag is set.
    replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/first.log");
    OpenLogFile();
    FILE* firstStream = LogFp;
    Options.traceFlags = TRACE_DETAIL;
    trace(TRACE_ENTRY, "not written");
    LogMessage(LogFp, "one");

    // Open another log. The old stream now writes to the new file.
    replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/second.log");
    OpenLogFile();
    LogMessage(firstStream, "two");
    EXPECT_EQ(readFileContent("/tmp/first.log"), VERSION_LINE + "\none");
    EXPECT_EQ(readFileContent("/tmp/second.log"), VERSION_LINE + "\ntwo");

    // The third log cannot be opened. trace() then writes nothing, but the old stream still writes to the second log.
    replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/none/third.log");
    testing::internal::CaptureStdout();
    OpenLogFile();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "\nFile Open Error:   file=/none/third.log");
    trace(TRACE_DETAIL, "not written either");
    LogMessage(firstStream, "three");

    // Open the second log once more. Now trace() can write to a log again, and adds the time before its message.
    replaceKeyValue(MAIN_SETTINGS_FILE, "LogFilePath", "/tmp/second.log");
    OpenLogFile();
    trace(TRACE_DETAIL, "%d", 4);
    const std::string content = readFileContent("/tmp/second.log");
    EXPECT_TRUE(content.starts_with(VERSION_LINE + "\ntwo\nthree" + VERSION_LINE + "\n(")) << content;
    EXPECT_TRUE(content.ends_with(", 4")) << content;
}

TEST(LogFile, WritesToTheSystemLogWithPriority)
{
    const sim::SystemLog log;
    EXPECT_EQ(CRM_SystemLog(LOG_WARNING, "port %d of %s", 3, "%n"), RM_STATUS_OK);
    const auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(lines[0].level, LOG_WARNING);
    EXPECT_EQ(lines[0].text, "port 3 of %n") << "arguments must not be used as formats";
}
