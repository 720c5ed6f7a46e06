// run: simhost
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "simulation/testing/DriverParamsTest.h"

static constexpr char OLD_FILE[] = "/etc/modprobe.conf";
static constexpr char BACKUP[] = "/etc/riz-frfc.conf.old";
static constexpr uint32_t FOR_ALL_AND_EVER = SET_PARAM_GLOBAL | SET_PARAM_PERMANENT;
#define HEADER "# Dovove frfc options\n"

class ModprobeOptions : public DriverParamsTest {
protected:
    RM_STATUS set(const std::string& request)
    {
        return SetDriverParam(wwpnOf(port(0xE200)), request.c_str(), FOR_ALL_AND_EVER);
    }
};

TEST_F(ModprobeOptions, AreMergedIntoOneLine)
{
    const struct {
        const char *before, *request, *after;
    } cases[] = {
        // all else stays, comments too
        {"alias a frfc\n\n#options frfc frfc_nodev_tmo=1\noptions other frfc_nodev_tmo=2\n  " HEADER
         "options frfc frfc_automap=0\ninstall x y",
         "nodev-tmo=45",
         "alias a frfc\n\n#options frfc frfc_nodev_tmo=1\noptions other frfc_nodev_tmo=2\ninstall x y\n" HEADER
         "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        // names that extend the one that is set
        {"options frfc frfc_log_verbose_console=1 frfc_log_verbose=0x4 xfrfc_log_verbose=2\n", "log-verbose=16",
         HEADER "options frfc frfc_log_verbose_console=1 xfrfc_log_verbose=2 frfc_log_verbose=0x10\n"},
        {"options frfc frfc_log_verbose_console=1 frfc_log_verbose=0x4\n", "log-verbose=0",
         HEADER "options frfc frfc_log_verbose_console=1\n"},
        // several lines: the first entry of a name wins
        {"options frfc frfc_automap=1\noptions frfc frfc_nodev_tmo=2 frfc_automap=3 frfc_topology=4 flag\n",
         "nodev-tmo=5", HEADER "options frfc frfc_automap=1 frfc_nodev_tmo=5 frfc_topology=4 flag\n"},
        {"options frfc frfc_nodev_tmo=1\noptions frfc frfc_nodev_tmo=2 frfc_automap=0\n", "nodev-tmo=30",
         HEADER "options frfc frfc_automap=0\n"},
        // written in other ways
        {"  options\tfrfc  frfc_automap=0 \\\n   frfc_nodev_tmo=4\\\n0 frfc_topology=2\n", "nodev-tmo=45",
         HEADER "options frfc frfc_automap=0 frfc_topology=2 frfc_nodev_tmo=45\n"},
        // a comment behind the options
        {"options frfc frfc_automap=0 # frfc_nodev_tmo=1\n", "nodev-tmo=45",
         HEADER "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        {"options frfc frfc_automap=0 frfc_nodev_tmo=1 # why\n", "nodev-tmo=30",
         HEADER "options frfc frfc_automap=0 # why\n"},
        // a backslash at the end of the file, behind which nothing may come
        {"options other a=1\\", "nodev-tmo=45", "options other a=1\\\n\n" HEADER "options frfc frfc_nodev_tmo=45\n"},
        {"options other a=1\\\n" HEADER "alias x y\n", "nodev-tmo=30", "options other a=1\\\n" HEADER "alias x y\n"},
        {"options frfc frfc_automap=0 \\", "nodev-tmo=45", HEADER "options frfc frfc_automap=0 frfc_nodev_tmo=45\n"},
        // the last one goes, and its header
        {"one\n" HEADER "options frfc frfc_nodev_tmo=1\ntwo\n", "nodev-tmo=30", "one\ntwo\n"},
        {"", "nodev-tmo=30", ""},
        {"options frfc frfc_poll=2\n", "poll=0", ""},  // the default, below the range
        {"", "nodev-tmo=31", HEADER "options frfc frfc_nodev_tmo=31\n"},
        {"", "enable-fc4-type=1", HEADER "options frfc frfc_enable_fc4_type=1\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.before) + row.request);
        write(MODPROBE_FILE, row.before);
        testing::internal::CaptureStdout();
        EXPECT_EQ(set(row.request), 0u);
        const bool isTold = strstr(row.before, "frfc_automap=3");
        EXPECT_EQ(testing::internal::GetCapturedStdout(),
                  isTold ? "Warning: Multiple entries found in config file for frfc_automap=3; only one entry "
                           "retained.\n\n"
                         : "");
        EXPECT_EQ(contentOf(MODPROBE_FILE), row.after);
        EXPECT_EQ(contentOf(BACKUP), row.before);
    }
    std::string line = "options";
    EXPECT_EQ(updateEntry(line, "key", 1), 158);
    EXPECT_EQ(removeEntry(line, "key"), 158);
    EXPECT_EQ(mergeEntry(line, "options frfc x=1", "key"), 158);

    line = "options frfc";
    EXPECT_EQ(updateEntry(line, "key", 0xFFFFFFFF), 0);
    EXPECT_EQ(line, "options frfc key=4294967295") << "the kernel takes no -1 for an unsigned parameter";
}

TEST_F(ModprobeOptions, MayStandBehindTheirHeader)
{
    write(MODPROBE_FILE, "");
    EXPECT_EQ(LinuxWriteModprobeFile({"one\n", HEADER, "", "two\n"}, true, "options frfc a=1\n"), 0u);
    EXPECT_EQ(contentOf(MODPROBE_FILE), "one\n" HEADER "options frfc a=1\ntwo\n");
    EXPECT_EQ(LinuxWriteModprobeFile({"one\n"}, true, "options frfc a=1\n"), 0u);
    EXPECT_EQ(contentOf(MODPROBE_FILE), "one\n" HEADER "options frfc a=1\n");
}

TEST_F(ModprobeOptions, StandInTheFileThatIsThere)
{
    uint32_t kind = 9;
    write(OLD_FILE, "old\n");
    EXPECT_EQ(getDriverParamFileType(&kind), 0);
    EXPECT_EQ(kind, 1u);

    std::filesystem::remove(MODPROBE_FILE);
    EXPECT_EQ(set("nodev-tmo=45"), 0u);
    EXPECT_EQ(contentOf(OLD_FILE), "old\n" HEADER "options frfc frfc_nodev_tmo=45\n");
    EXPECT_EQ(contentOf("/etc/modprobe.conf.old"), "old\n");
    EXPECT_FALSE(std::filesystem::exists(MODPROBE_FILE));

    std::filesystem::remove(OLD_FILE);
    const mode_t mask = umask(0);
    uint32_t count, width;
    RM_STATUS status;
    char* block = LinuxReadModprobeFile(&count, &width, &status);
    umask(mask);
    constexpr char COMMENT[] = "# This file is used to configure frfc parameters and aliases\n";
    ASSERT_EQ(status, 0u);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(width, strlen(COMMENT) + 32);
    EXPECT_STREQ(block, COMMENT);
    EXPECT_EQ(contentOf(MODPROBE_FILE), COMMENT);
    free(block);

    std::filesystem::rename("/etc/modprobe.d", "/etc/modprobe.gone");
    EXPECT_EQ(getDriverParamFileType(&kind), 1);
    EXPECT_EQ(kind, 0u);
    EXPECT_EQ(set("nodev-tmo=45"), 160u);
    std::filesystem::rename("/etc/modprobe.gone", "/etc/modprobe.d");
}

TEST_F(ModprobeOptions, CanBeReadByAllAndWrittenByRoot)
{
    // Earlier versions left files that everybody could write.
    for (const char* file : {"/etc/modprobe.conf.new", BACKUP, MODPROBE_FILE}) {
        write(file, "");
        ASSERT_EQ(chmod(file, 0666), 0);
    }
    for (mode_t mask : {0, 077}) {
        const mode_t before = umask(mask);
        EXPECT_EQ(set("nodev-tmo=45"), 0u);
        umask(before);
        for (const char* file : {MODPROBE_FILE, BACKUP}) {
            struct stat status;
            ASSERT_EQ(stat(file, &status), 0);
            EXPECT_EQ(status.st_mode & 07777, 0644u) << file;
            std::filesystem::remove(file);
        }
    }
}

TEST_F(ModprobeOptions, StayWhenTheirFileCannotBeReplaced)
{
    const std::string before = contentOf(MODPROBE_FILE);
    ASSERT_EQ(mount(MODPROBE_FILE, MODPROBE_FILE, nullptr, MS_BIND, nullptr), 0);
    EXPECT_EQ(set("nodev-tmo=45"), 159u);
    EXPECT_EQ(contentOf(MODPROBE_FILE), before);
    umount(MODPROBE_FILE);
    EXPECT_EQ(contentOf(MODPROBE_FILE), before);
    EXPECT_EQ(set("nodev-tmo=256"), 156u);
    EXPECT_EQ(contentOf(MODPROBE_FILE), before);
}

TEST_F(ModprobeOptions, SetAtTheSameTimeAllLast)
{
    const struct {
        const char *request, *entry;
    } changes[] = {
        {"nodev-tmo=45", " frfc_nodev_tmo=45"}, {"log-verbose-console=1", " frfc_log_verbose_console=0x1"},
        {"automap=0", " frfc_automap=0"},       {"log-verbose=7", " frfc_log_verbose=0x7"},
        {"max-luns=16", " frfc_max_luns=16"},   {"lun-queue-depth=9", " frfc_lun_queue_depth=9"},
        {"topology=2", " frfc_topology=2"},     {"fcp-bind-method=1", " frfc_fcp_bind_method=1"},
    };
    int start[2];  // all begin when it is closed
    ASSERT_EQ(pipe(start), 0);
    for (const auto& change : changes) {
        if (fork() != 0)
            continue;
        close(start[1]);
        char byte;
        (void)!read(start[0], &byte, 1);
        bool failed = false;
        for (int i = 0; i < 5; ++i)
            failed |= set(change.request) != 0;
        _exit(failed);
    }
    close(start[0]);
    close(start[1]);
    for (int status; wait(&status) > 0;)
        EXPECT_EQ(status, 0);
    const std::string options = contentOf(MODPROBE_FILE);
    for (const auto& change : changes)
        EXPECT_NE(options.find(change.entry), std::string::npos) << change.entry << " in " << options;
}
