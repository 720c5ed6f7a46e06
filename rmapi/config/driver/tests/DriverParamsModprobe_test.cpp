// CTest runs this file on a simulated host.
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <list>

#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/DriverParamsTest.h"

static constexpr char OLD_FILE[] = "/etc/modprobe.conf";
static constexpr char BACKUP[] = "/etc/riz-frfc.conf.old";

// The library writes its options to the end of the file: this header, and one line with all options.
#define HEADER "# Dovove frfc options\n"

class ModprobeOptions : public DriverParamsTest {
protected:
    // Changes a parameter permanently for all ports.
    RM_STATUS setPermanently(const std::string& request)
    {
        return SetDriverParam(wwpnOf(port(DIREZOV_G5)), request.c_str(), SET_PARAM_GLOBAL | SET_PARAM_PERMANENT);
    }
};

TEST_F(ModprobeOptions, AreMergedIntoOneLine)
{
    // The library writes all its options to one line, after the comment line HEADER. An option with its default value
    // is removed from the file. The default value of nodev-tmo is 30. log-verbose has the default value 0, and is
    // written as a hexadecimal number.
    const struct {
        const char* title;
        const char* before;  // the content of the file before the request
        const char* request;
        const char* after;
        const char* expectedOutput = "";
    } cases[] = {
        {.title = "other lines and comments remain",
         .before = "alias a frfc\n\n#options frfc frfc_nodev_tmo=1\noptions other frfc_nodev_tmo=2\n  " HEADER
                   "options frfc frfc_automap=0\ninstall x y",
         .request = "nodev-tmo=45",
         .after = "alias a frfc\n\n#options frfc frfc_nodev_tmo=1\noptions other frfc_nodev_tmo=2\ninstall x y\n" HEADER
                  "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        {.title = "options whose names contain the name of the changed option remain",
         .before = "options frfc frfc_log_verbose_console=1 frfc_log_verbose=0x4 xfrfc_log_verbose=2\n",
         .request = "log-verbose=16",
         .after = HEADER "options frfc frfc_log_verbose_console=1 xfrfc_log_verbose=2 frfc_log_verbose=0x10\n"},
        {.title = "an option whose name contains the name of the removed option remains",
         .before = "options frfc frfc_log_verbose_console=1 frfc_log_verbose=0x4\n",
         .request = "log-verbose=0",
         .after = HEADER "options frfc frfc_log_verbose_console=1\n"},
        {.title = "several lines become one; if they contain the same option, the last value remains",
         .before = "options frfc frfc_automap=1\noptions frfc frfc_nodev_tmo=2 frfc_automap=3 frfc_topology=4 flag\n",
         .request = "nodev-tmo=5",
         .after = HEADER "options frfc frfc_nodev_tmo=5 frfc_automap=3 frfc_topology=4 flag\n",
         .expectedOutput = "Warning: Multiple entries found in config file for frfc_automap=3; only one entry "
                           "retained.\n\n"},
        {.title = "if the second line contains an option twice, the last value remains",
         .before = "options frfc frfc_automap=1\noptions frfc frfc_topology=2 frfc_topology=4\n",
         .request = "nodev-tmo=5",
         .after = HEADER "options frfc frfc_automap=1 frfc_nodev_tmo=5 frfc_topology=4\n",
         .expectedOutput = "Warning: Multiple entries found in config file for frfc_topology=4; only one entry "
                           "retained.\n\n"},
        {.title = "an option is removed from all lines",
         .before = "options frfc frfc_nodev_tmo=1\noptions frfc frfc_nodev_tmo=2 frfc_automap=0\n",
         .request = "nodev-tmo=30",
         .after = HEADER "options frfc frfc_automap=0\n"},
        {.title = "unusual blanks, and an option that continues on the next line",
         .before = "  options\tfrfc  frfc_automap=0 \\\n   frfc_nodev_tmo=4\\\n0 frfc_topology=2\n",
         .request = "nodev-tmo=45",
         .after = HEADER "options frfc frfc_automap=0 frfc_topology=2 frfc_nodev_tmo=45\n"},
        {.title = "a comment after the options disappears if an option is added",
         .before = "options frfc frfc_automap=0 # frfc_nodev_tmo=1\n",
         .request = "nodev-tmo=45",
         .after = HEADER "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        {.title = "a comment after the options remains if an option is removed",
         .before = "options frfc frfc_automap=0 frfc_nodev_tmo=1 # why\n",
         .request = "nodev-tmo=30",
         .after = HEADER "options frfc frfc_automap=0 # why\n"},
        {.title = "if the last line ends with a backslash, the new options must not become a part of this line",
         .before = "options other a=1\\",
         .request = "nodev-tmo=45",
         .after = "options other a=1\\\n\n" HEADER "options frfc frfc_nodev_tmo=45\n"},
        // A backslash at the end of a line joins this line with the next one. So the header is not a comment here, but
        // a part of the options for another driver.
        {.title = "a header after a line that ends with a backslash remains",
         .before = "options other a=1\\\n" HEADER "alias x y\n",
         .request = "nodev-tmo=30",
         .after = "options other a=1\\\n" HEADER "alias x y\n"},
        {.title = "a backslash at the end of the driver's own options is removed",
         .before = "options frfc frfc_automap=0 \\",
         .request = "nodev-tmo=45",
         .after = HEADER "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        {.title = "default values are not stored; the header is removed together with the last option",
         .before = "one\n" HEADER "options frfc frfc_nodev_tmo=1\ntwo\n",
         .request = "nodev-tmo=30",
         .after = "one\ntwo\n"},
        {.title = "a default value does not change an empty file",
         .before = "",
         .request = "nodev-tmo=30",
         .after = ""},
        {.title = "the default value 0 is accepted, although it is outside the limits of this parameter",
         .before = "options frfc frfc_poll=2\n",
         .request = "poll=0",
         .after = ""},
        {.title = "another value is written to an empty file",
         .before = "",
         .request = "nodev-tmo=31",
         .after = HEADER "options frfc frfc_nodev_tmo=31\n"},
        {.title = "this parameter is stored even if it has its default value",
         .before = "",
         .request = "enable-fc4-type=1",
         .after = HEADER "options frfc frfc_enable_fc4_type=1\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        write(MODPROBE_FILE, row.before);

        testing::internal::CaptureStdout();
        EXPECT_EQ(setPermanently(row.request), RM_STATUS_OK);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), row.expectedOutput);
        EXPECT_EQ(readFileContent(MODPROBE_FILE), row.after);
        EXPECT_EQ(readFileContent(BACKUP), row.before);
    }

    // The requests above use three functions that edit a single line with options. Also test what these functions do in
    // special cases. They reject a line with only one word.
    std::string line = "options";
    EXPECT_EQ(RM_STATUS(updateEntry(line, "key", 1)), RM_STATUS_ERROR_PARAM_INTERNAL);
    EXPECT_EQ(RM_STATUS(removeEntry(line, "key")), RM_STATUS_ERROR_PARAM_INTERNAL);
    EXPECT_EQ(RM_STATUS(mergeEntry(line, "options frfc x=1", "key")), RM_STATUS_ERROR_PARAM_INTERNAL);

    // Large values are written as unsigned numbers.
    line = "options frfc";
    EXPECT_EQ(RM_STATUS(updateEntry(line, "key", 0xFFFFFFFF)), RM_STATUS_OK);
    EXPECT_EQ(line, "options frfc key=4294967295") << "the kernel does not accept -1 for an unsigned parameter";
}

TEST_F(ModprobeOptions, CanBeWrittenAfterAnExistingHeader)
{
    // The lines of the first call contain a header. The options must follow the header. An empty text stands for a line
    // that the caller has removed, and is not written.
    constexpr int USE_EXISTING_HEADER = 1;
    write(MODPROBE_FILE, "");
    EXPECT_EQ(LinuxWriteModprobeFile({"one\n", HEADER, "", "two\n"}, USE_EXISTING_HEADER, "options frfc a=1\n"),
              RM_STATUS_OK);
    EXPECT_EQ(readFileContent(MODPROBE_FILE), "one\n" HEADER "options frfc a=1\ntwo\n");

    // If the lines contain no header, LinuxWriteModprobeFile() adds a new header.
    EXPECT_EQ(LinuxWriteModprobeFile({"one\n"}, USE_EXISTING_HEADER, "options frfc a=1\n"), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(MODPROBE_FILE), "one\n" HEADER "options frfc a=1\n");
}

TEST_F(ModprobeOptions, AreWrittenToTheFileThatExists)
{
    // getDriverParamFileType() returns whether there is a file for the options, and sets `kind` to the kind of this
    // file.
    constexpr int FOUND = 0, NOT_FOUND = 1;
    constexpr uint32_t NO_FILE_KIND = 0, NEW_FILE_KIND = 1;
    uint32_t kind = NO_FILE_KIND;

    // The old file /etc/modprobe.conf and the new file in /etc/modprobe.d exist: the new file is used.
    write(OLD_FILE, "old\n");
    EXPECT_EQ(getDriverParamFileType(&kind), FOUND);
    EXPECT_EQ(kind, NEW_FILE_KIND);

    // Only the old file exists.
    std::filesystem::remove(MODPROBE_FILE);
    EXPECT_EQ(setPermanently("nodev-tmo=45"), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(OLD_FILE), "old\n" HEADER "options frfc frfc_nodev_tmo=45\n");
    EXPECT_EQ(readFileContent("/etc/modprobe.conf.old"), "old\n");
    EXPECT_FALSE(std::filesystem::exists(MODPROBE_FILE));

    // Neither file exists: reading the options creates a new file, which contains only a comment.
    std::filesystem::remove(OLD_FILE);
    uint32_t lineCount, lineWidth;
    RM_STATUS status;
    char* lines = LinuxReadModprobeFile(&lineCount, &lineWidth, &status);
    constexpr char COMMENT[] = "# This file is used to configure frfc parameters and aliases\n";
    constexpr size_t SPARE_BYTES = 32;  // for a caller who makes a line longer
    ASSERT_EQ(status, RM_STATUS_OK);
    EXPECT_EQ(lineCount, 1u);
    EXPECT_EQ(lineWidth, strlen(COMMENT) + SPARE_BYTES);
    EXPECT_STREQ(lines, COMMENT);
    EXPECT_EQ(readFileContent(MODPROBE_FILE), COMMENT);
    free(lines);

    // The directory does not exist, so no file can be created. The parameters can still be listed.
    std::filesystem::rename("/etc/modprobe.d", "/etc/modprobe.gone");
    EXPECT_EQ(getDriverParamFileType(&kind), NOT_FOUND);
    EXPECT_EQ(kind, NO_FILE_KIND);
    EXPECT_EQ(setPermanently("nodev-tmo=45"), RM_STATUS_ERROR_PARAM_FILE_OPEN);
    uint32_t paramCount;
    EXPECT_EQ(GetDriverParamsGlobal(wwpnOf(port(DIREZOV_G5)), &paramCount), RM_STATUS_OK);
    std::filesystem::rename("/etc/modprobe.gone", "/etc/modprobe.d");
}

TEST_F(ModprobeOptions, CanBeReadByAllUsersButOnlyChangedByRoot)
{
    // Earlier versions of the library created files that all users could change. A change of the options must correct
    // the permissions of such files.
    for (const char* file : {"/etc/modprobe.conf.new", BACKUP, MODPROBE_FILE}) {
        write(file, "");
        ASSERT_EQ(chmod(file, 0666), 0);
    }

    // The files get the same permissions with every umask: with one that allows all permissions, and with one that
    // allows them only to the owner.
    constexpr mode_t READABLE_BY_ALL = 0644, ALL_PERMISSIONS = 07777;
    for (const mode_t mask : {0, 077}) {
        const mode_t formerMask = umask(mask);
        EXPECT_EQ(setPermanently("nodev-tmo=45"), RM_STATUS_OK);
        umask(formerMask);
        for (const char* file : {MODPROBE_FILE, BACKUP}) {
            struct stat status;
            ASSERT_EQ(stat(file, &status), 0);
            EXPECT_EQ(status.st_mode & ALL_PERMISSIONS, READABLE_BY_ALL) << file << ", umask " << mask;
            std::filesystem::remove(file);
        }
    }
}

TEST_F(ModprobeOptions, RemainUnchangedAfterAFailure)
{
    // The file with the options is a mount point. The library cannot replace such a file.
    const std::string before = readFileContent(MODPROBE_FILE);
    ASSERT_EQ(mount(MODPROBE_FILE, MODPROBE_FILE, nullptr, MS_BIND, nullptr), 0);
    EXPECT_EQ(setPermanently("nodev-tmo=45"), RM_STATUS_ERROR_PARAM_FILE_WRITE);
    EXPECT_EQ(readFileContent(MODPROBE_FILE), before);
    umount(MODPROBE_FILE);
    EXPECT_EQ(readFileContent(MODPROBE_FILE), before);

    // The requested value is outside the limits of the parameter.
    EXPECT_EQ(setPermanently("nodev-tmo=256"), RM_STATUS_ERROR_PARAM_RANGE);
    EXPECT_EQ(readFileContent(MODPROBE_FILE), before);
}

TEST_F(ModprobeOptions, SimultaneousChangesAreAllKept)
{
    const struct {
        const char *request, *entry;
    } changes[] = {
        {"nodev-tmo=45", " frfc_nodev_tmo=45"}, {"log-verbose-console=1", " frfc_log_verbose_console=0x1"},
        {"automap=0", " frfc_automap=0"},       {"log-verbose=7", " frfc_log_verbose=0x7"},
        {"max-luns=16", " frfc_max_luns=16"},   {"lun-queue-depth=9", " frfc_lun_queue_depth=9"},
        {"topology=2", " frfc_topology=2"},     {"fcp-bind-method=1", " frfc_fcp_bind_method=1"},
    };

    // Each process changes one parameter. All processes wait until the pipe is closed, and then start at the same time.
    int start[2];
    ASSERT_EQ(pipe(start), 0);
    std::list<ChildProcess> processes;
    for (const auto& change : changes)
        processes.emplace_back([&] {
            close(start[1]);
            char byte;
            EXPECT_EQ(read(start[0], &byte, 1), 0) << "the pipe must be closed, and contain nothing";
            for (int i = 0; i < 5; ++i)
                EXPECT_EQ(setPermanently(change.request), RM_STATUS_OK);
        });
    close(start[0]);
    close(start[1]);
    for (ChildProcess& process : processes)
        EXPECT_TRUE(process.waitForSuccess());

    const std::string options = readFileContent(MODPROBE_FILE);
    for (const auto& change : changes)
        EXPECT_NE(options.find(change.entry), std::string::npos) << change.entry << " in " << options;
}
