// run: simhost
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "simulation/testing/DriverParamsTest.h"

static constexpr char OLD_FILE[] = "/etc/modprobe.conf";
static constexpr char BACKUP[] = "/etc/riz-frfc.conf.old";
#define HEADER "# Dovove frfc options\n"

class ModprobeOptions : public DriverParamsTest {
protected:
    // Changes a parameter permanently for all ports.
    RM_STATUS set(const std::string& request)
    {
        return SetDriverParam(wwpnOf(port(0xE200)), request.c_str(), SET_PARAM_GLOBAL | SET_PARAM_PERMANENT);
    }
};

TEST_F(ModprobeOptions, AreMergedIntoOneLine)
{
    const struct {
        const char *before, *request, *after;
    } cases[] = {
        // other lines and comments remain
        {"alias a frfc\n\n#options frfc frfc_nodev_tmo=1\noptions other frfc_nodev_tmo=2\n  " HEADER
         "options frfc frfc_automap=0\ninstall x y",
         "nodev-tmo=45",
         "alias a frfc\n\n#options frfc frfc_nodev_tmo=1\noptions other frfc_nodev_tmo=2\ninstall x y\n" HEADER
         "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        // options whose names contain the name of the changed option remain
        {"options frfc frfc_log_verbose_console=1 frfc_log_verbose=0x4 xfrfc_log_verbose=2\n", "log-verbose=16",
         HEADER "options frfc frfc_log_verbose_console=1 xfrfc_log_verbose=2 frfc_log_verbose=0x10\n"},
        {"options frfc frfc_log_verbose_console=1 frfc_log_verbose=0x4\n", "log-verbose=0",
         HEADER "options frfc frfc_log_verbose_console=1\n"},
        // several lines become one; if they contain the same option, the first value remains
        {"options frfc frfc_automap=1\noptions frfc frfc_nodev_tmo=2 frfc_automap=3 frfc_topology=4 flag\n",
         "nodev-tmo=5", HEADER "options frfc frfc_automap=1 frfc_nodev_tmo=5 frfc_topology=4 flag\n"},
        {"options frfc frfc_nodev_tmo=1\noptions frfc frfc_nodev_tmo=2 frfc_automap=0\n", "nodev-tmo=30",
         HEADER "options frfc frfc_automap=0\n"},
        // unusual blanks, and an option that continues on the next line
        {"  options\tfrfc  frfc_automap=0 \\\n   frfc_nodev_tmo=4\\\n0 frfc_topology=2\n", "nodev-tmo=45",
         HEADER "options frfc frfc_automap=0 frfc_topology=2 frfc_nodev_tmo=45\n"},
        // a comment after the options remains only if an option is removed
        {"options frfc frfc_automap=0 # frfc_nodev_tmo=1\n", "nodev-tmo=45",
         HEADER "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        {"options frfc frfc_automap=0 frfc_nodev_tmo=1 # why\n", "nodev-tmo=30",
         HEADER "options frfc frfc_automap=0 # why\n"},
        // a backslash at the end of the file must not join the new options to the last line, so an empty line is added
        {"options other a=1\\", "nodev-tmo=45", "options other a=1\\\n\n" HEADER "options frfc frfc_nodev_tmo=45\n"},
        {"options other a=1\\\n" HEADER "alias x y\n", "nodev-tmo=30", "options other a=1\\\n" HEADER "alias x y\n"},
        {"options frfc frfc_automap=0 \\", "nodev-tmo=45", HEADER "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        // default values are not stored; the header is removed together with the last option
        {"one\n" HEADER "options frfc frfc_nodev_tmo=1\ntwo\n", "nodev-tmo=30", "one\ntwo\n"},
        {"", "nodev-tmo=30", ""},
        {"options frfc frfc_poll=2\n", "poll=0", ""},  // 0 is the default, although it is outside the limits
        {"", "nodev-tmo=31", HEADER "options frfc frfc_nodev_tmo=31\n"},
        {"", "enable-fc4-type=1", HEADER "options frfc frfc_enable_fc4_type=1\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.before) + row.request);
        write(MODPROBE_FILE, row.before);

        testing::internal::CaptureStdout();
        EXPECT_EQ(set(row.request), RM_STATUS_OK);
        const bool hasDuplicate = strstr(row.before, "frfc_automap=3");
        EXPECT_EQ(testing::internal::GetCapturedStdout(),
                  hasDuplicate ? "Warning: Multiple entries found in config file for frfc_automap=3; only one entry "
                                 "retained.\n\n"
                               : "");
        EXPECT_EQ(contentOf(MODPROBE_FILE), row.after);
        EXPECT_EQ(contentOf(BACKUP), row.before);
    }

    // A line that is too short is rejected.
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
    constexpr int AFTER_HEADER = 1;
    write(MODPROBE_FILE, "");

    EXPECT_EQ(LinuxWriteModprobeFile({"one\n", HEADER, "", "two\n"}, AFTER_HEADER, "options frfc a=1\n"), RM_STATUS_OK);
    EXPECT_EQ(contentOf(MODPROBE_FILE), "one\n" HEADER "options frfc a=1\ntwo\n");

    // Without a header, a new one is written.
    EXPECT_EQ(LinuxWriteModprobeFile({"one\n"}, AFTER_HEADER, "options frfc a=1\n"), RM_STATUS_OK);
    EXPECT_EQ(contentOf(MODPROBE_FILE), "one\n" HEADER "options frfc a=1\n");
}

TEST_F(ModprobeOptions, AreWrittenToTheFileThatExists)
{
    // Both files exist: the first one is used.
    uint32_t kind = 9;
    write(OLD_FILE, "old\n");
    EXPECT_EQ(getDriverParamFileType(&kind), 0);
    EXPECT_EQ(kind, 1u);

    // Only the old file exists.
    std::filesystem::remove(MODPROBE_FILE);
    EXPECT_EQ(set("nodev-tmo=45"), RM_STATUS_OK);
    EXPECT_EQ(contentOf(OLD_FILE), "old\n" HEADER "options frfc frfc_nodev_tmo=45\n");
    EXPECT_EQ(contentOf("/etc/modprobe.conf.old"), "old\n");
    EXPECT_FALSE(std::filesystem::exists(MODPROBE_FILE));

    // Neither file exists: a new file is created, which contains only a comment.
    std::filesystem::remove(OLD_FILE);
    const mode_t mask = umask(0);
    uint32_t count, width;
    RM_STATUS status;
    char* block = LinuxReadModprobeFile(&count, &width, &status);
    umask(mask);
    constexpr size_t SPARE_BYTES = 32;
    constexpr char COMMENT[] = "# This file is used to configure frfc parameters and aliases\n";
    ASSERT_EQ(status, RM_STATUS_OK);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(width, strlen(COMMENT) + SPARE_BYTES);
    EXPECT_STREQ(block, COMMENT);
    EXPECT_EQ(contentOf(MODPROBE_FILE), COMMENT);
    free(block);

    // The directory does not exist, so no file can be created.
    std::filesystem::rename("/etc/modprobe.d", "/etc/modprobe.gone");
    EXPECT_EQ(getDriverParamFileType(&kind), 1);
    EXPECT_EQ(kind, 0u);
    EXPECT_EQ(set("nodev-tmo=45"), RM_STATUS_ERROR_PARAM_FILE_OPEN);
    std::filesystem::rename("/etc/modprobe.gone", "/etc/modprobe.d");
}

TEST_F(ModprobeOptions, CanBeReadByAllUsersButOnlyChangedByRoot)
{
    // Earlier versions created files that all users could change.
    for (const char* file : {"/etc/modprobe.conf.new", BACKUP, MODPROBE_FILE}) {
        write(file, "");
        ASSERT_EQ(chmod(file, 0666), 0);
    }

    for (mode_t mask : {0, 077}) {
        const mode_t before = umask(mask);
        EXPECT_EQ(set("nodev-tmo=45"), RM_STATUS_OK);
        umask(before);
        for (const char* file : {MODPROBE_FILE, BACKUP}) {
            struct stat status;
            ASSERT_EQ(stat(file, &status), 0);
            EXPECT_EQ(status.st_mode & 07777, 0644u) << file;
            std::filesystem::remove(file);
        }
    }
}

TEST_F(ModprobeOptions, RemainUnchangedAfterAFailure)
{
    // A file that is a mount point cannot be replaced.
    const std::string before = contentOf(MODPROBE_FILE);
    ASSERT_EQ(mount(MODPROBE_FILE, MODPROBE_FILE, nullptr, MS_BIND, nullptr), 0);
    EXPECT_EQ(set("nodev-tmo=45"), RM_STATUS_ERROR_PARAM_FILE_WRITE);
    EXPECT_EQ(contentOf(MODPROBE_FILE), before);
    umount(MODPROBE_FILE);
    EXPECT_EQ(contentOf(MODPROBE_FILE), before);

    // The value is outside its limits.
    EXPECT_EQ(set("nodev-tmo=256"), RM_STATUS_ERROR_PARAM_RANGE);
    EXPECT_EQ(contentOf(MODPROBE_FILE), before);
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
    for (const auto& change : changes) {
        if (fork() != 0)
            continue;
        close(start[1]);
        char byte;
        (void)!read(start[0], &byte, 1);
        bool failed = false;
        for (int i = 0; i < 5; ++i)
            failed |= set(change.request) != RM_STATUS_OK;
        _exit(failed);
    }
    close(start[0]);
    close(start[1]);

    for (int exitStatus; wait(&exitStatus) > 0;)
        EXPECT_EQ(exitStatus, 0);
    const std::string options = contentOf(MODPROBE_FILE);
    for (const auto& change : changes)
        EXPECT_NE(options.find(change.entry), std::string::npos) << change.entry << " in " << options;
}
