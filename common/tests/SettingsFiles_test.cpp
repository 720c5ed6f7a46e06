// run: simhost
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <cstring>
#include <filesystem>
#include <functional>

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/testing/TestFolder.h"

namespace fs = std::filesystem;

static void writeMain(const std::string& content)
{
    ASSERT_TRUE(replaceFile(MAIN_SETTINGS_FILE, content, 0660));
}

// What a call prints.
template <typename Call>
static std::string printedBy(Call call)
{
    testing::internal::CaptureStdout();
    call();
    return testing::internal::GetCapturedStdout();
}

// What library initialisation does on a host where nothing is set. The repository has no default: the first start
// fails, and leaves no empty line behind that would hide a later one.
TEST(SettingsFiles, FirstStartWritesTheDefaultsAndNeedsARepository)
{
    for (const auto& file : fs::directory_iterator(SETTINGS_DIR))
        fs::remove(file);
    char repository[256] = "";
    ASSERT_EQ(getInstallDirPath(gInstallDir), 0u);
    ASSERT_EQ(getOptDirPath(gOptDir), 0u);
    ASSERT_EQ(initDirPaths(), 0);
    for (int start = 0; start < 2; ++start) {
        RM_STATUS status = 0;
        EXPECT_EQ(printedBy([&] { status = getRepository(repository); }),
                  "getRepository: call to mkdir failed. repository is <>\n");
        EXPECT_EQ(status, 200u);
    }
    EXPECT_EQ(contentOf(MAIN_SETTINGS_FILE), "InstallDir:/opt/dovove/vorevuzad/\nOptDir:/var/opt/dovove/vorevuzad\n");
    struct stat file;
    stat(MAIN_SETTINGS_FILE, &file);
    EXPECT_EQ(file.st_mode & 0777, 0660u);
    EXPECT_STREQ(START_VAREZUDEROZUV, "/opt/dovove/vorevuzad//scripts/start_tvxdiscovery.sh");
    EXPECT_STREQ(FRFC_SCRIPTS_DIR, "/opt/dovove/vorevuzad//scripts/frfc");
    EXPECT_STREQ(DUMP_PATH_ROFS, "/var/opt/dovove/vorevuzad/Dump");

    char path[256];
    EXPECT_EQ(getLogFilePath(path), 0u);
    EXPECT_STREQ(path, "/var/opt/dovove/vorevuzad/logs/rm.log");
    EXPECT_EQ(getIniFilePath(path), 0u);
    EXPECT_STREQ(path, "/etc/dovove/vorevuzad/rm.conf");

    replaceKeyValue(MAIN_SETTINGS_FILE, "RepositoryDir", "/tmp/repository");
    ASSERT_EQ(getRepository(clientRepository), 0u);
    EXPECT_STREQ(clientRepository, "/tmp/repository/");
    EXPECT_TRUE(fs::is_directory("/tmp/repository"));
    EXPECT_NE(fs::status("/tmp/repository").permissions() & fs::perms::group_exec, fs::perms::none);
    EXPECT_EQ(getKeyValue(MAIN_SETTINGS_FILE, "LastFWDir", path, sizeof path), 0u);
    EXPECT_STREQ(path, "/tmp/repository");
    GenerateRepositoryNameUNIX("/tmp/a b/new fw.grp", path);
    EXPECT_STREQ(path, "/tmp/repository/new_fw.grp");
    EXPECT_EQ(GetAppInstallDirA(path, 10), 0u);
    EXPECT_STREQ(path, "/opt/dovo");
}

TEST(SettingsFiles, Flags)
{
    const struct {
        const char* key;
        RM_STATUS (*read)(uint32_t*);
        const char* value;
        uint32_t flag;
        const char* left;  // in the file afterwards
    } cases[] = {
        {"ManagementHost", getManagementHostMode, "yes", 1, "yes"},
        {"ManagementHost", getManagementHostMode, "false", 0, "false"},
        {"ManagementHost", getManagementHostMode, "", 0, "false"},
        {"ExclusiveHostMgmnt", getExclusiveHostMgmnt, "true", 1, "true"},
        {"ExclusiveHostMgmnt", getExclusiveHostMgmnt, "TRUE", 0, "TRUE"},
        {"ExclusiveHostMgmnt", getExclusiveHostMgmnt, "", 0, "false"},
        {"ServerRemoteOperation", getServerOperatingMode, "enabled", 1, "enabled"},
        {"ServerRemoteOperation", getServerOperatingMode, "Enabled", 0, "Enabled"},
        {"ServerRemoteOperation", getServerOperatingMode, "", 0, "disabled"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::string(row.key) + ":" + row.value);
        uint32_t flag = 99;
        writeMain(std::string(row.key) + ":" + row.value + "\nOther:1\n");
        EXPECT_EQ(row.read(&flag), 0u);
        EXPECT_EQ(flag, row.flag);
        EXPECT_EQ(contentOf(MAIN_SETTINGS_FILE), std::string(row.key) + ":" + row.left + "\nOther:1\n");
        writeMain("");
        EXPECT_EQ(row.read(&flag), 0u);
        EXPECT_EQ(flag, 0u);
    }
}

TEST(SettingsFiles, SettersReplaceWhatReadersSee)
{
    for (const char* before : {"", "ManagementHost:\nExclusiveHostMgmnt:\nMngmtHostIpAddress:\n",
                               "ManagementHost:false\nExclusiveHostMgmnt:false\nMngmtHostIpAddress:::1\n"}) {
        SCOPED_TRACE(before);
        writeMain(before);
        const uint32_t on = 7;
        char address[256];
        EXPECT_EQ(setManagementHostMode(&on), 0u);
        EXPECT_EQ(setExclusiveHostMgmnt(&on), 0u);
        EXPECT_EQ(setMgmntHostIpAddress("fe80::1"), 0u);
        EXPECT_EQ(contentOf(MAIN_SETTINGS_FILE),
                  "ManagementHost:true\nExclusiveHostMgmnt:true\nMngmtHostIpAddress:fe80::1\n");
        EXPECT_EQ(getMgmntHostIpAddress(address), 0u);
        EXPECT_STREQ(address, "fe80::1");
    }
    writeMain("");
    char address[256] = "x";
    EXPECT_EQ(getMgmntHostIpAddress(address), 0u);
    EXPECT_STREQ(address, "");
    EXPECT_EQ(contentOf(MAIN_SETTINGS_FILE), "");
    const std::string tooLong(257, 'a');
    EXPECT_EQ(printedBy([&] { EXPECT_EQ(setMgmntHostIpAddress(tooLong.c_str()), 200u); }),
              "setMgmntHostIpAddress: ip address passed in = " + tooLong + " is too long.\n");
}

// A directory in place of the file cannot be read; a full disk lets it be read, but not written.
TEST(SettingsFiles, FailuresArePrinted)
{
    char text[256];
    uint32_t flag = 0;
    const struct {
        std::function<RM_STATUS()> call;
        const char *readFailed, *writeFailed;
    } cases[] = {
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
    strcpy(REP_DIR_DEFAULT, "/tmp/repository");
    ASSERT_EQ(mount("tmpfs", SETTINGS_DIR, "tmpfs", 0, "size=4k,mode=755"), 0);
    writeMain("Other:1\n");  // fills the only page that there is
    for (const auto& row : cases)
        EXPECT_EQ(printedBy([&] { EXPECT_EQ(row.call(), 200u); }), row.writeFailed);
    EXPECT_EQ(contentOf(MAIN_SETTINGS_FILE), "Other:1\n");
    fs::remove(MAIN_SETTINGS_FILE);
    fs::create_directory(MAIN_SETTINGS_FILE);
    for (const auto& row : cases)
        EXPECT_EQ(printedBy([&] { EXPECT_EQ(row.call(), 200u); }), row.readFailed);
    umount(SETTINGS_DIR);
}

TEST(SettingsFiles, TcpPort)
{
    const char range[] = "Port number must be greater than 1023 and less than 65536.\n";
    const struct {
        const char* content;
        RM_STATUS status;
        uint16_t port;
        const char* printed;
    } cases[] = {
        {"TcpSocketPortNumber:0x5B25\n", 0, 23333, ""},
        {"TcpSocketPortNumber:0\n", 0, 0, ""},
        {"TcpSocketPortNumber:80\n", 107, 23333, range},
        {"TcpSocketPortNumber:1023\n", 107, 23333, range},
        {"TcpSocketPortNumber:65536\n", 107, 23333, range},
        {"TcpSocketPortNumber:5000\n#TcpSocketPortNumber:6000\n", 0, 6000, ""},
        {"TcpSocketPortNumber\n", 0, 23333, ""},
        {"TcpSocketPortNumber:\n", 0, 23333, ""},
        {"Other:5000\n", 199, 23333, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.content);
        ASSERT_TRUE(replaceFile(DISC_SETTINGS_FILE, row.content));
        uint16_t port = 1;
        EXPECT_EQ(printedBy([&] { EXPECT_EQ(getTcpPortNumber(&port), row.status); }), row.printed);
        EXPECT_EQ(port, row.port);
    }
    fs::remove(DISC_SETTINGS_FILE);
    uint16_t port = 1;
    EXPECT_EQ(printedBy([&] { EXPECT_EQ(getTcpPortNumber(&port), 178u); }),
              "\ngetTcpPortNumber: error on OPEN of /etc/dovove/vorevuzad/dovoveDiscConfig file.\n");
    EXPECT_EQ(port, 23333);
}
