// CTest runs this file on a simulated host.
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <climits>
#include <cstring>
#include <filesystem>
#include <functional>

#include "common/Files.h"
#include "common/Settings.h"
#include "common/SettingsLines.h"
#include "simulation/testing/TestFolder.h"

namespace fs = std::filesystem;

static void writeMainSettings(const std::string& content)
{
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, content, 0660));
}

namespace {
struct Outcome {
    RM_STATUS status;
    std::string printed;
};
}  // namespace

static Outcome callAndCaptureOutput(const std::function<RM_STATUS()>& call)
{
    testing::internal::CaptureStdout();
    const RM_STATUS status = call();
    return {status, testing::internal::GetCapturedStdout()};
}

TEST(SettingsFiles, FirstStartSetsAllPathsButNeedsARepository)
{
    // The library starts on a host without settings. This writes the install directory and the opt directory to the
    // settings, because they have default values.
    for (const auto& file : fs::directory_iterator(SETTINGS_DIR))
        fs::remove(file);
    ASSERT_EQ(getInstallDirPath(gInstallDir), RM_STATUS_OK);
    ASSERT_EQ(getOptDirPath(gOptDir), RM_STATUS_OK);
    ASSERT_EQ(initDirPaths(), 0);

    // The repository has no default, so the start fails each time. It must not write an empty line for the repository,
    // because this line would hide the path that is set later.
    char repository[256] = "";
    for (int start = 0; start < 2; ++start) {
        const auto [status, printed] = callAndCaptureOutput([&] { return getRepository(repository); });
        EXPECT_EQ(status, RM_STATUS_ERROR_OPENING_RESOURCE);
        EXPECT_EQ(printed, "getRepository: call to mkdir failed. repository is <>\n");
    }
    EXPECT_EQ(readFileContent(MAIN_SETTINGS_FILE),
              "InstallDir:/opt/dovove/vorevuzad/\nOptDir:/var/opt/dovove/vorevuzad\n");
    struct stat file;
    stat(MAIN_SETTINGS_FILE, &file);
    EXPECT_EQ(file.st_mode & ACCESSPERMS, 0660u);

    // The other paths are derived from InstallDir and OptDir.
    EXPECT_STREQ(START_VAREZUDEROZUV, "/opt/dovove/vorevuzad//scripts/start_tvxdiscovery.sh");
    EXPECT_STREQ(FRFC_SCRIPTS_DIR, "/opt/dovove/vorevuzad//scripts/frfc");
    EXPECT_STREQ(DUMP_PATH_ROFS, "/var/opt/dovove/vorevuzad/Dump");
    char path[256];
    EXPECT_EQ(getLogFilePath(path), RM_STATUS_OK);
    EXPECT_STREQ(path, "/var/opt/dovove/vorevuzad/logs/rm.log");
    EXPECT_EQ(getIniFilePath(path), RM_STATUS_OK);
    EXPECT_STREQ(path, "/etc/dovove/vorevuzad/rm.conf");

    // After the repository has been set, its directory is created. The repository also becomes the directory in which
    // the front end first looks for firmware files (LastFWDir).
    replaceKeyValue(MAIN_SETTINGS_FILE, "RepositoryDir", "/tmp/repository");
    ASSERT_EQ(getRepository(clientRepository), RM_STATUS_OK);
    EXPECT_STREQ(clientRepository, "/tmp/repository/");
    EXPECT_TRUE(fs::is_directory("/tmp/repository"));
    EXPECT_NE(fs::status("/tmp/repository").permissions() & fs::perms::group_exec, fs::perms::none)
        << "the group of the directory must be able to enter it";
    EXPECT_EQ(getKeyValue(MAIN_SETTINGS_FILE, "LastFWDir", path, sizeof path), RM_STATUS_OK);
    EXPECT_STREQ(path, "/tmp/repository");

    // The remaining functions use the paths that have been set. GenerateRepositoryNameUNIX() returns the path of a
    // firmware file in the repository. Blanks in its name are replaced.
    GenerateRepositoryNameUNIX("/tmp/a b/new fw.grp", path);
    EXPECT_STREQ(path, "/tmp/repository/new_fw.grp");

    // GetAppInstallDirA() returns the install directory, and cuts it to the size of the buffer.
    constexpr uint32_t SMALL_SIZE = 10;
    EXPECT_EQ(GetAppInstallDirA(path, SMALL_SIZE), RM_STATUS_OK);
    EXPECT_STREQ(path, "/opt/dovo");
}

TEST(SettingsFiles, ReadsFlagsAndWritesTheirDefaults)
{
    // Each row sets the value of a key in the settings file, and then reads it as a flag.
    const struct {
        const char* key;
        RM_STATUS (*read)(uint32_t*);
        const char* value;
        bool isOn;
        const char* valueAfterwards;  // an empty value is replaced by the default
    } rows[] = {
        // This flag is on unless its value is "false", which is also the default.
        {"ManagementHost", getManagementHostMode, "yes", true, "yes"},
        {"ManagementHost", getManagementHostMode, "false", false, "false"},
        {"ManagementHost", getManagementHostMode, "", false, "false"},
        // This flag is on only if its value is "true".
        {"ExclusiveHostMgmnt", getExclusiveHostMgmnt, "true", true, "true"},
        {"ExclusiveHostMgmnt", getExclusiveHostMgmnt, "TRUE", false, "TRUE"},
        {"ExclusiveHostMgmnt", getExclusiveHostMgmnt, "", false, "false"},
        // This flag is on only if its value is "enabled".
        {"ServerRemoteOperation", getServerOperatingMode, "enabled", true, "enabled"},
        {"ServerRemoteOperation", getServerOperatingMode, "Enabled", false, "Enabled"},
        {"ServerRemoteOperation", getServerOperatingMode, "", false, "disabled"},
    };
    for (const auto& row : rows) {
        const std::string key = row.key;
        SCOPED_TRACE(key + ":" + row.value);
        uint32_t flag = 99;
        writeMainSettings(key + ":" + row.value + "\nOther:1\n");
        EXPECT_EQ(row.read(&flag), RM_STATUS_OK);
        EXPECT_EQ(flag, row.isOn);
        EXPECT_EQ(readFileContent(MAIN_SETTINGS_FILE), key + ":" + row.valueAfterwards + "\nOther:1\n");

        // All flags are off if their key is missing.
        writeMainSettings("");
        EXPECT_EQ(row.read(&flag), RM_STATUS_OK);
        EXPECT_EQ(flag, 0u);
    }
}

TEST(SettingsFiles, SettersReplaceOrAppendValues)
{
    // The three settings are missing, empty, or already set. In each case, the setters must produce the same file.
    const char* const filesBefore[] = {
        "",
        "ManagementHost:\nExclusiveHostMgmnt:\nMngmtHostIpAddress:\n",
        "ManagementHost:false\nExclusiveHostMgmnt:false\nMngmtHostIpAddress:::1\n",
    };
    for (const char* before : filesBefore) {
        SCOPED_TRACE(before);
        writeMainSettings(before);
        const uint32_t on = 7;  // any number except 0
        char address[256];
        EXPECT_EQ(setManagementHostMode(&on), RM_STATUS_OK);
        EXPECT_EQ(setExclusiveHostMgmnt(&on), RM_STATUS_OK);
        EXPECT_EQ(setMgmntHostIpAddress("fe80::1"), RM_STATUS_OK);
        EXPECT_EQ(readFileContent(MAIN_SETTINGS_FILE),
                  "ManagementHost:true\nExclusiveHostMgmnt:true\nMngmtHostIpAddress:fe80::1\n");
        EXPECT_EQ(getMgmntHostIpAddress(address), RM_STATUS_OK);
        EXPECT_STREQ(address, "fe80::1");
    }

    // The address has no default. So a missing address is returned as an empty text, and the file does not change.
    writeMainSettings("");
    char address[256] = "x";
    EXPECT_EQ(getMgmntHostIpAddress(address), RM_STATUS_OK);
    EXPECT_STREQ(address, "");
    EXPECT_EQ(readFileContent(MAIN_SETTINGS_FILE), "");

    // An address of more than 256 characters is refused.
    const std::string tooLong(257, 'a');
    const auto [status, printed] = callAndCaptureOutput([&] { return setMgmntHostIpAddress(tooLong.c_str()); });
    EXPECT_EQ(status, RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(printed, "setMgmntHostIpAddress: ip address passed in = " + tooLong + " is too long.\n");
}

TEST(SettingsFiles, PrintsWhyReadingOrWritingFailed)
{
    // Each row contains a call, its message if the settings file cannot be read, and its message if the file cannot be
    // written.
    char text[256];
    uint32_t flag = 0;
    const struct {
        std::function<RM_STATUS()> call;
        const char *readError, *writeError;
    } rows[] = {
        {[&] { return getInstallDirPath(text); }, "getInstallDirPath: call to getKeyValue INSTALL_DIR_KEY failed\n",
         "getInstallDirPath: call to setKeyValue INSTALL_DIR_KEY failed\n"},
        {[&] { return getOptDirPath(text); }, "getOptDirPath: call to getKeyValue OPT_DIR_KEY failed\n",
         "getOptDirPath: call to setKeyValue OPT_DIR_KEY failed\n"},
        {[&] { return getLogFilePath(text); }, "getLogFilePath: call to getKeyValue failed\n",
         "getLogFileName: call to setKeyValue failed\n"},
        {[&] { return getIniFilePath(text); }, "getIniFilePath: call to getKeyValue failed\n",
         "getIniFileName: call to setKeyValue failed\n"},
        {[&] { return getServerOperatingMode(&flag); }, "getServerOperatingMode: call to getKeyValue failed\n",
         "getServerOperatingMode: call to setKeyValue failed\n"},
        {[&] { return getManagementHostMode(&flag); },
         "getManagementHostMode: call to getKeyValue failed for 'management_host' key\n",
         "getManagementHostMode: call to setKeyValue failed\n"},
        {[&] { return getExclusiveHostMgmnt(&flag); },
         "getExclusiveHostMgmnt: call to getKeyValue failed for 'exclusive' key\n",
         "getExclusiveHostMgmnt: call to setKeyValue failed\n"},
        {[&] { return setManagementHostMode(&flag); },
         "setManagementHostMode: call to getKeyValue failed for 'management host' key\n",
         "setManagementHostMode: call to setKeyValue failed\n"},
        {[&] { return setExclusiveHostMgmnt(&flag); },
         "setExclusiveHostMgmnt: call to getKeyValue failed for 'exclusive' key\n",
         "setExclusiveHostMgmnt: call to setKeyValue failed\n"},
        {[&] { return setMgmntHostIpAddress("::1"); },
         "setMgmntHostIpAddress: call to getKeyValue failed for MngmtHostIpAddress key\n",
         "setMgmntHostIpAddress: call to setKeyValue failed\n"},
        {[&] { return getRepository(text); }, "getRepository: call to getKeyValue failed\n",
         "getRepository: call to setKeyValue failed\n"},
    };
    strcpy(REP_DIR_DEFAULT, "/tmp/repository");  // without a default, getRepository() would write nothing

    // The file can be read, but not written: it uses the only page of a full disk.
    ASSERT_EQ(mount("tmpfs", SETTINGS_DIR, "tmpfs", 0, "size=4k,mode=755"), 0);
    writeMainSettings("Other:1\n");
    for (const auto& row : rows) {
        const auto [status, printed] = callAndCaptureOutput(row.call);
        EXPECT_EQ(status, RM_STATUS_ERROR_OPENING_RESOURCE) << row.writeError;
        EXPECT_EQ(printed, row.writeError);
    }
    EXPECT_EQ(readFileContent(MAIN_SETTINGS_FILE), "Other:1\n");

    // The file cannot be read, because it is a directory.
    fs::remove(MAIN_SETTINGS_FILE);
    fs::create_directory(MAIN_SETTINGS_FILE);
    for (const auto& row : rows) {
        const auto [status, printed] = callAndCaptureOutput(row.call);
        EXPECT_EQ(status, RM_STATUS_ERROR_OPENING_RESOURCE) << row.readError;
        EXPECT_EQ(printed, row.readError);
    }
    umount(SETTINGS_DIR);
}

TEST(SettingsFiles, ReadsTheTcpPortOfAgents)
{
    // Each row contains the text of the settings file, and the expected result of getTcpPortNumber().
    constexpr uint16_t DEFAULT_PORT = 23333;
    const char rangeMessage[] = "Port number must be greater than 1023 and less than 65536.\n";
    const struct {
        const char* content;
        RM_STATUS status;
        uint16_t port;
        const char* printed;
    } rows[] = {
        {"TcpSocketPortNumber:0x5B25\n", RM_STATUS_OK, 0x5B25, ""},  // the default port, as a hexadecimal number
        // 0 is allowed, but the other numbers below 1024 are not.
        {"TcpSocketPortNumber:0\n", RM_STATUS_OK, 0, ""},
        {"TcpSocketPortNumber:80\n", RM_STATUS_ERROR_CNA_MAXIMUM, DEFAULT_PORT, rangeMessage},
        {"TcpSocketPortNumber:1023\n", RM_STATUS_ERROR_CNA_MAXIMUM, DEFAULT_PORT, rangeMessage},
        {"TcpSocketPortNumber:65536\n", RM_STATUS_ERROR_CNA_MAXIMUM, DEFAULT_PORT, rangeMessage},
        // The last line that contains the key is used, even if it looks like a comment.
        {"TcpSocketPortNumber:5000\n#TcpSocketPortNumber:6000\n", RM_STATUS_OK, 6000, ""},
        // Lines without a value, and a file without the key
        {"TcpSocketPortNumber\n", RM_STATUS_OK, DEFAULT_PORT, ""},
        {"TcpSocketPortNumber:\n", RM_STATUS_OK, DEFAULT_PORT, ""},
        {"Other:5000\n", RM_STATUS_ERROR_READING_RESOURCE, DEFAULT_PORT, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.content);
        ASSERT_TRUE(replaceFile(DISC_SETTINGS_FILE, row.content));
        uint16_t port = 1;
        const auto [status, printed] = callAndCaptureOutput([&] { return getTcpPortNumber(&port); });
        EXPECT_EQ(status, row.status);
        EXPECT_EQ(printed, row.printed);
        EXPECT_EQ(port, row.port);
    }

    // Without a settings file, getTcpPortNumber() fails, but still returns the default port.
    fs::remove(DISC_SETTINGS_FILE);
    uint16_t port = 1;
    const auto [status, printed] = callAndCaptureOutput([&] { return getTcpPortNumber(&port); });
    EXPECT_EQ(status, RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(printed, "\ngetTcpPortNumber: error on OPEN of /etc/dovove/vorevuzad/dovoveDiscConfig file.\n");
    EXPECT_EQ(port, DEFAULT_PORT);
}

TEST(SettingsFiles, FileOfUnknownStateKeepsItsContent)
{
    // Neither stat() nor open() accepts a path of this length. So they cannot say whether the file exists.
    const TestFolder folder;
    const std::string file = folder.write("settings", "KEY:1\n");
    std::string longPath = folder.path("");
    while (longPath.size() < PATH_MAX)
        longPath += "./";
    EXPECT_FALSE(createFileIfMissing((longPath + "settings").c_str()));
    EXPECT_EQ(readFileContent(file), "KEY:1\n");
}
