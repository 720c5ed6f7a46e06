// CTest runs this file on a simulated host.
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <list>

#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/DriverParamsTest.h"

// FRFC_CONF_FILE is a link to this file.
static constexpr char FRFC_CONF_LINK_TARGET[] = "/etc/frfc/frfc.conf";
static constexpr char BACKUP[] = "/etc/frfc/frfc.conf.old";

class FrfcConf : public DriverParamsTest {
protected:
    FrfcConf()
    {
        setDriverVersion("7.4.14");  // later drivers do not use this file
        write(FRFC_CONF_FILE, ORIGINAL_CONTENT);
        std::filesystem::remove(BACKUP);
    }

    // The content of the file before a change. The library must not read the very long first line as several lines. The
    // last line has no newline.
    inline static const std::string ORIGINAL_CONTENT = "# int frfc_nodev_tmo = 1; " + std::string(2000, '#') +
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

    struct LineChange {
        std::string before, after;
    };
    // Returns ORIGINAL_CONTENT, with some lines replaced.
    static std::string replaceLines(std::initializer_list<LineChange> changes)
    {
        std::string text = ORIGINAL_CONTENT;
        for (const auto& [before, after] : changes)
            text.replace(text.find('\n' + before) + 1, before.size(), after);
        return text;
    }
    // Adds 1 to an option in the file.
    static void incrementOption(const std::string& name)
    {
        // changeDriverConfigFile() calls this function for each option. The result says whether this is the option to
        // change.
        const auto increment = [&](const std::string& option, std::string& line) {
            if (option != name)
                return false;
            const int value = std::stoi(line.substr(line.find('=') + 1));
            line = "int " + name + " = " + std::to_string(value + 1) + ";\n";
            return true;
        };
        EXPECT_EQ(changeDriverConfigFile(increment), RM_STATUS_OK);
    }
};

TEST_F(FrfcConf, PermanentChangesForAllPortsReachTheFileAndTheRunningDriver)
{
    // FRFC_CONF_FILE is a link with a relative target. It must work in every working directory.
    ASSERT_EQ(chdir("/tmp"), 0);
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G5));

    // This umask allows all permissions. Nevertheless, other users must not get the permission to change the files.
    const mode_t formerMask = umask(0);
    ASSERT_EQ(SetDriverParam(port, "nodev-tmo=0x2d", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), RM_STATUS_OK);
    umask(formerMask);

    // Lines with "frfc1" and "frfc11" are for single ports. They must contain -1, which means that the port has no
    // value of its own. The library always writes a blank after the character '='.
    const std::string after = replaceLines({{"int frfc_nodev_tmo=30;", "int frfc_nodev_tmo= 45;"},
                                            {"int frfc11_nodev_tmo = 9;", "int frfc11_nodev_tmo = -1;"}});
    EXPECT_EQ(readFileContent(FRFC_CONF_LINK_TARGET), after);
    EXPECT_EQ(readFileContent(BACKUP), ORIGINAL_CONTENT);
    EXPECT_TRUE(std::filesystem::is_symlink(FRFC_CONF_FILE)) << "the link must not be replaced by a file";
    constexpr mode_t ONLY_ROOT_CAN_WRITE = 0644, ALL_PERMISSIONS = 07777;
    for (const char* file : {FRFC_CONF_LINK_TARGET, BACKUP}) {
        struct stat status;
        ASSERT_EQ(stat(file, &status), 0);
        EXPECT_EQ(status.st_mode & ALL_PERMISSIONS, ONLY_ROOT_CAN_WRITE) << file;
    }

    // The other ports have the new value at once, and keep it when the driver is loaded again.
    EXPECT_EQ(readCurrentValue(this->port(DIREZOV_G6), "nodev-tmo"), 45u);
    sim::reloadDriver();
    EXPECT_EQ(readCurrentValue(this->port(DIREZOV_G6), "nodev-tmo"), 45u);

    // A value that was hexadecimal remains hexadecimal.
    ASSERT_EQ(SetDriverParam(port, "log-verbose=64", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_NE(readFileContent(FRFC_CONF_LINK_TARGET)
                  .find("int frfc_log_verbose = 0x40;\nint frfc_log_verbose_console = 0;\n"),
              std::string::npos);
    EXPECT_NE(readFileContent(FRFC_CONF_LINK_TARGET).find("int frfc1_log_verbose = -1;\n"), std::string::npos);
    EXPECT_EQ(readFileContent(BACKUP), after);
}

TEST_F(FrfcConf, ChangesForOnePortDoNotAffectOthers)
{
    // The port has the board number 3, but the driver counts it as its instance 1. InitDiagEnv() reads the number of
    // the instance.
    const int board = 3;
    simulatedAdapters().findPortByBoard(board)->changeSetting("driver-instance", "1");
    const int boardCount = InitDiagEnv(adapters);
    ASSERT_GT(boardCount, board);
    HBA_NAME port;
    ASSERT_EQ(RizGetWwpn(board, &port), 0);

    // The file contains the number of the instance: only the line with "frfc1" changes, and not "frfc11".
    ASSERT_EQ(SetDriverParam(port, "nodev-tmo=45", SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(FRFC_CONF_LINK_TARGET),
              replaceLines({{"int frfc1_nodev_tmo = -1;", "int frfc1_nodev_tmo = 45;"}}));

    // The new value is hexadecimal, because the line for all ports ("frfc_log_verbose") has a hexadecimal value.
    write(FRFC_CONF_FILE, ORIGINAL_CONTENT);
    ASSERT_EQ(SetDriverParam(port, "log-verbose=64", SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(FRFC_CONF_LINK_TARGET),
              replaceLines({{"int frfc1_log_verbose = 5;", "int frfc1_log_verbose = 0x40;"}}));

    // Each of these requests fails, and does not change the file. The running driver cannot change "automap". The value
    // of "poll" must be from 1 to 3, although its default value is 0.
    constexpr uint32_t TEMPORARILY = 0;
    write(FRFC_CONF_FILE, "int frfc1_automap = 1;\n");
    EXPECT_EQ(SetDriverParam(port, "automap=0", TEMPORARILY), RM_STATUS_ERROR_PARAM_NOT_DYNAMIC);
    EXPECT_EQ(SetDriverParam(port, "automap=2", SET_PARAM_PERMANENT), RM_STATUS_ERROR_PARAM_RANGE);
    EXPECT_EQ(SetDriverParam(port, "poll=0", SET_PARAM_PERMANENT), RM_STATUS_ERROR_PARAM_RANGE)
        << "the default value 0 is outside the limits";
    EXPECT_EQ(readFileContent(FRFC_CONF_LINK_TARGET), "int frfc1_automap = 1;\n");

    // The running driver cannot change this parameter, but the file can be changed.
    EXPECT_EQ(SetDriverParam(port, "automap=0", SET_PARAM_PERMANENT), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(FRFC_CONF_LINK_TARGET), "int frfc1_automap = 0;\n");
}

TEST_F(FrfcConf, FileRemainsUnchangedIfTheChangeFails)
{
    const HBA_NAME port = wwpnOf(this->port(DIREZOV_G5));
    const auto changeNodevTmo = [&] {
        return SetDriverParam(port, "nodev-tmo=45", SET_PARAM_GLOBAL | SET_PARAM_PERMANENT);
    };

    // The file system is too small for a second copy of the file.
    std::filesystem::create_directories("/etc/full");
    ASSERT_EQ(mount("full", "/etc/full", "tmpfs", 0, "size=4k"), 0);
    write("/etc/full/frfc.conf", ORIGINAL_CONTENT);
    std::filesystem::remove(FRFC_CONF_FILE);
    std::filesystem::create_symlink("full/frfc.conf", FRFC_CONF_FILE);
    EXPECT_EQ(changeNodevTmo(), RM_STATUS_ERROR_PARAM_FILE_WRITE);
    EXPECT_EQ(readFileContent("/etc/full/frfc.conf"), ORIGINAL_CONTENT);
    umount("/etc/full");

    // FRFC_CONF_FILE is now a link to a file that does not exist.
    EXPECT_EQ(changeNodevTmo(), RM_STATUS_ERROR_PARAM_FILE_OPEN);

    // FRFC_CONF_FILE must be a link. If it is a file, the library refuses the change.
    std::filesystem::remove(FRFC_CONF_FILE);
    write(FRFC_CONF_FILE, ORIGINAL_CONTENT);
    EXPECT_EQ(changeNodevTmo(), RM_STATUS_ERROR_PARAM_FILE_WRITE);
    EXPECT_EQ(readFileContent(FRFC_CONF_FILE), ORIGINAL_CONTENT);
}

TEST_F(FrfcConf, SimultaneousChangesAreAllKept)
{
    constexpr int PROCESSES = 8, ROUNDS = 20;
    // Returns a file in which each process has one option. All options have this value.
    const auto formatFile = [&](int value) {
        std::string lines;
        for (int i = 0; i < PROCESSES; ++i)
            lines += "int option" + std::to_string(i) + " = " + std::to_string(value) + ";\n";
        return lines;
    };
    write(FRFC_CONF_FILE, formatFile(0));

    // Each process increases its own option several times.
    std::list<ChildProcess> processes;
    for (int i = 0; i < PROCESSES; ++i)
        processes.emplace_back([i] {
            for (int round = 0; round < ROUNDS; ++round)
                incrementOption("option" + std::to_string(i));
        });
    for (ChildProcess& process : processes)
        EXPECT_TRUE(process.waitForSuccess());
    EXPECT_EQ(readFileContent(FRFC_CONF_FILE), formatFile(ROUNDS));
}

TEST_F(FrfcConf, IsReadIntoABlockOfLinesWithTheSameWidth)
{
    // The second line is empty, and the last one has no newline.
    write(FRFC_CONF_FILE, "one\n\nthree and more\nfour");
    uint32_t lineCount, width;
    RM_STATUS status;
    char* block = LinuxReadConfFile(&lineCount, &width, &status);
    ASSERT_EQ(status, RM_STATUS_OK);
    ASSERT_EQ(lineCount, 4u);
    EXPECT_EQ(width, sizeof "three and more\n") << "the longest line and a null character";
    EXPECT_STREQ(block, "one\n");
    EXPECT_STREQ(block + width, "\n");
    EXPECT_STREQ(block + 2 * width, "three and more\n");
    EXPECT_STREQ(block + 3 * width, "four");
    free(block);

    // The file does not exist.
    std::filesystem::remove(FRFC_CONF_FILE);
    EXPECT_EQ(LinuxReadConfFile(&lineCount, &width, &status), nullptr);
    EXPECT_EQ(status, RM_STATUS_ERROR_PARAM_FILE_OPEN);
    EXPECT_EQ(lineCount, 0u);
    EXPECT_EQ(width, 0u);
}

TEST(CommentLines, BeginWithANumberSignAfterBlanks)
{
    const struct {
        const char* line;
        int isComment;
        int firstCharacter;  // index of the first character after blanks and tabs
    } cases[] = {
        {"#", 1, 0}, {"  # x", 1, 2}, {"\t#", 1, 1}, {"x #", 0, 0}, {" x", 0, 1}, {"", 0, 0}, {"\n", 0, 0},
    };
    for (const auto& row : cases) {
        int firstCharacter = -1;
        EXPECT_EQ(IsCommentLine(row.line, &firstCharacter), row.isComment) << row.line;
        EXPECT_EQ(firstCharacter, row.firstCharacter) << row.line;
    }
    EXPECT_EQ(IsCommentLine(" #"), 1);
}
