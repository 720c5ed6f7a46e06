// run: simhost
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "simulation/testing/DriverParamsTest.h"

static constexpr char REAL_FILE[] = "/etc/frfc/frfc.conf";
static constexpr char BACKUP[] = "/etc/frfc/frfc.conf.old";

class FrfcConf : public DriverParamsTest {
protected:
    FrfcConf()
    {
        setDriverVersion("7.4.14");
        write(FRFC_CONF_FILE, BEFORE);
        std::filesystem::remove(BACKUP);
    }

    // The content of the file before a change. It also contains comments, and options with similar names. The last line
    // has no newline.
    inline static const std::string BEFORE = "# int frfc_nodev_tmo = 1; " + std::string(2000, '#') +
                                             " int frfc_nodev_tmo = 2;\n"
                                             "\n"
                                             "  # frfc1_nodev_tmo = 3;\n"
                                             "int frfc_nodev_tmo=30;\n"
                                             "int frfc_nodev_tmo_long = 4;\n"
                                             "int frfc_log_verbose = 0x0;\n"
                                             "int frfc_log_verbose_console = 0;\n"
                                             "int frfc1_nodev_tmo = -1;\n"
                                             "int frfc11_nodev_tmo = 9;\n"
                                             "int frfc1_log_verbose = 5;\n"
                                             "int frfc1_nodev_tmo_long = 6;";

    // Returns BEFORE, with some lines replaced.
    static std::string replaceLines(std::initializer_list<std::pair<std::string, std::string>> changes)
    {
        std::string text = BEFORE;
        for (const auto& [line, changed] : changes)
            text.replace(text.find('\n' + line) + 1, line.size(), changed);
        return text;
    }
};

TEST_F(FrfcConf, ChangesForAllPortsReplaceValuesOfSinglePorts)
{
    // FRFC_CONF_FILE is a link with a relative target. It must work in every working directory.
    ASSERT_EQ(chdir("/tmp"), 0);
    const HBA_NAME port = wwpnOf(this->port(0xE200));

    const mode_t mask = umask(0);
    ASSERT_EQ(SetDriverParam(port, "nodev-tmo=0x2d", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), RM_STATUS_OK);
    umask(mask);

    // The file and its backup are written, and only root can change them.
    const std::string after = replaceLines({{"int frfc_nodev_tmo=30;", "int frfc_nodev_tmo= 45;"},
                                            {"int frfc1_nodev_tmo = -1;", "int frfc1_nodev_tmo = -1;"},
                                            {"int frfc11_nodev_tmo = 9;", "int frfc11_nodev_tmo = -1;"}});
    EXPECT_EQ(contentOf(REAL_FILE), after);
    EXPECT_EQ(contentOf(BACKUP), BEFORE);
    EXPECT_TRUE(std::filesystem::is_symlink(FRFC_CONF_FILE));
    for (const char* file : {REAL_FILE, BACKUP}) {
        struct stat status;
        ASSERT_EQ(stat(file, &status), 0);
        EXPECT_EQ(status.st_mode & 07777, 0644u) << file;
    }

    // The other ports have the new value at once, and keep it when the driver is loaded again.
    EXPECT_EQ(readCurrentValue(this->port(0xE300), "nodev-tmo"), 45u);
    sim::reloadDriver();
    EXPECT_EQ(readCurrentValue(this->port(0xE300), "nodev-tmo"), 45u);

    // A value that was hexadecimal remains hexadecimal.
    ASSERT_EQ(SetDriverParam(port, "log-verbose=64", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_NE(contentOf(REAL_FILE).find("int frfc_log_verbose = 0x40;\nint frfc_log_verbose_console = 0;\n"),
              std::string::npos);
    EXPECT_NE(contentOf(REAL_FILE).find("int frfc1_log_verbose = -1;\n"), std::string::npos);
    EXPECT_EQ(contentOf(BACKUP), after);
}

TEST_F(FrfcConf, ChangesForOnePortDoNotAffectOthers)
{
    // The number of the port's board differs from its instance of the driver. The file contains the instance.
    const int board = 3;
    store().findPortByBoard(board)->changeSetting("driver-instance", "1");
    ASSERT_GT(InitDiagEnv(adapters), board);
    HBA_NAME port;
    ASSERT_EQ(RizGetWwpn(board, &port), 0);

    ASSERT_EQ(SetDriverParam(port, "nodev-tmo=45", SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_EQ(contentOf(REAL_FILE), replaceLines({{"int frfc1_nodev_tmo = -1;", "int frfc1_nodev_tmo = 45;"}}));

    // The new value is hexadecimal, because the value for all ports is hexadecimal.
    write(FRFC_CONF_FILE, BEFORE);
    ASSERT_EQ(SetDriverParam(port, "log-verbose=64", SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_EQ(contentOf(REAL_FILE), replaceLines({{"int frfc1_log_verbose = 5;", "int frfc1_log_verbose = 0x40;"}}));

    // The running driver cannot change this parameter, but the file can be changed.
    write(FRFC_CONF_FILE, "int frfc1_automap = 1;\n");
    EXPECT_EQ(SetDriverParam(port, "automap=0", 0), RM_STATUS_ERROR_PARAM_NOT_DYNAMIC);
    EXPECT_EQ(SetDriverParam(port, "automap=2", SET_PARAM_PERMANENT), RM_STATUS_ERROR_PARAM_RANGE);
    EXPECT_EQ(SetDriverParam(port, "poll=0", SET_PARAM_PERMANENT), RM_STATUS_ERROR_PARAM_RANGE)
        << "in this file, a default value must also be in range";
    EXPECT_EQ(contentOf(REAL_FILE), "int frfc1_automap = 1;\n");
    EXPECT_EQ(SetDriverParam(port, "automap=0", SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_EQ(contentOf(REAL_FILE), "int frfc1_automap = 0;\n");
}

TEST_F(FrfcConf, FileRemainsUnchangedIfItCannotBeWritten)
{
    const HBA_NAME port = wwpnOf(this->port(0xE200));
    const auto set = [&] { return SetDriverParam(port, "nodev-tmo=45", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT); };

    // The file system is too small for a second copy of the file.
    std::filesystem::create_directories("/etc/full");
    ASSERT_EQ(mount("full", "/etc/full", "tmpfs", 0, "size=4k"), 0);
    write("/etc/full/frfc.conf", BEFORE);
    std::filesystem::remove(FRFC_CONF_FILE);
    std::filesystem::create_symlink("full/frfc.conf", FRFC_CONF_FILE);
    EXPECT_EQ(set(), RM_STATUS_ERROR_PARAM_FILE_WRITE);
    EXPECT_EQ(contentOf("/etc/full/frfc.conf"), BEFORE);
    umount("/etc/full");

    // The link has no target any more.
    EXPECT_EQ(set(), RM_STATUS_ERROR_PARAM_FILE_OPEN);

    // A file instead of a link is not replaced.
    std::filesystem::remove(FRFC_CONF_FILE);
    write(FRFC_CONF_FILE, BEFORE);
    EXPECT_EQ(set(), RM_STATUS_ERROR_PARAM_FILE_WRITE);
    EXPECT_EQ(contentOf(FRFC_CONF_FILE), BEFORE);
}

TEST_F(FrfcConf, SimultaneousChangesAreAllKept)
{
    // Each process increases its own option several times.
    constexpr int PROCESSES = 8, ROUNDS = 20;
    std::string lines;
    for (int i = 0; i < PROCESSES; ++i)
        lines += "int option" + std::to_string(i) + " = 0;\n";
    write(FRFC_CONF_FILE, lines);
    for (int i = 0; i < PROCESSES; ++i) {
        if (fork() != 0)
            continue;
        const std::string ownOption = "option" + std::to_string(i);
        for (int round = 1; round <= ROUNDS; ++round)
            changeFrfcConf([&](const std::string& option, std::string& line) {
                if (option != ownOption)
                    return false;
                line =
                    "int " + ownOption + " = " + std::to_string(std::stoi(line.substr(line.find('=') + 1)) + 1) + ";\n";
                return true;
            });
        _exit(0);
    }
    while (wait(nullptr) > 0) {
    }
    std::string expected;
    for (int i = 0; i < PROCESSES; ++i)
        expected += "int option" + std::to_string(i) + " = " + std::to_string(ROUNDS) + ";\n";
    EXPECT_EQ(contentOf(FRFC_CONF_FILE), expected);
}

TEST_F(FrfcConf, IsReadIntoABlockOfLinesWithTheSameWidth)
{
    write(FRFC_CONF_FILE, "one\n\nthree and more\nfour");
    uint32_t count, width;
    RM_STATUS status;
    char* block = LinuxReadConfFile(&count, &width, &status);
    ASSERT_EQ(status, RM_STATUS_OK);
    ASSERT_EQ(count, 4u);
    EXPECT_EQ(width, strlen("three and more\n") + 1);
    EXPECT_STREQ(block, "one\n");
    EXPECT_STREQ(block + width, "\n");
    EXPECT_STREQ(block + 2 * width, "three and more\n");
    EXPECT_STREQ(block + 3 * width, "four");
    free(block);

    // The file does not exist.
    std::filesystem::remove(FRFC_CONF_FILE);
    EXPECT_EQ(LinuxReadConfFile(&count, &width, &status), nullptr);
    EXPECT_EQ(status, RM_STATUS_ERROR_PARAM_FILE_OPEN);
    EXPECT_EQ(count + width, 0u);
}

TEST(CommentLines, BeginWithANumberSignAfterBlanks)
{
    const struct {
        const char* line;
        int isComment, position;
    } cases[] = {{"#", 1, 0}, {"  # x", 1, 2}, {"\t#", 1, 1}, {"x #", 0, 0}, {" x", 0, 1}, {"", 0, 0}, {"\n", 0, 0}};
    for (const auto& row : cases) {
        int position = -1;
        EXPECT_EQ(IsCommentLine(row.line, &position), row.isComment) << row.line;
        EXPECT_EQ(position, row.position) << row.line;
    }
    EXPECT_EQ(IsCommentLine(" #"), 1);
}
