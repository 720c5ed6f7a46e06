// run: simhost
#include "common/UdevNames.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/testing/ForkedChild.h"
#include "simulation/testing/TestFolder.h"

static const std::string INSTALL = "/opt/dovove/vorevuzad/";
static const std::string REPOSITORY = INSTALL + "repository/";

class UdevNames : public testing::Test {
protected:
    UdevNames()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        chmod(INSTALL.c_str(), 0777);  // members of the management groups can write this directory
    }

    static void installScript(const std::string& script, const std::string& commands)
    {
        ASSERT_TRUE(replaceFile((INSTALL + script).c_str(), "#!/bin/sh\n" + commands, 0755));
    }
    // Returns "device=name", or an empty text if the name is not found.
    static std::string find(const char* device)
    {
        char text[256], name[256] = "";
        strcpy(text, device);
        return find_udev_name(text, name) == RM_STATUS_OK ? std::string(text) + "=" + name : "";
    }
};

// This must be the first test, because it needs a process that has not read any names.
TEST_F(UdevNames, ForkedChildrenReadNamesThatTheirParentHasNotRead)
{
    constexpr int CHILDREN = 32;
    EXPECT_TRUE(runInOtherProcess([] {
        // The parent finds no names. After that, its children find them.
        installScript("get_udev_name.pl", "true\n");
        if (find("sdv") != "")
            return false;
        installScript("get_udev_name.pl", "echo sdv:v\n");
        for (int child = 0; child < CHILDREN; ++child)
            if (fork() == 0)
                _exit(find("sdv") == "sdv=v" ? 0 : 1);
        int failed = 0;
        for (int status; wait(&status) > 0;)
            failed += status != 0;

        // The parent has read a list with a malformed line. A child reads the list again.
        installScript("get_udev_name.pl", "echo sdu:old; echo; echo sdt:t\n");
        if (failed || establish_udev_hash_table() != RM_STATUS_ERROR)
            return false;
        installScript("get_udev_name.pl", "echo sdu:new\n");
        return runInOtherProcess([] { return find("sdu") == "sdu=new" && find("sdt") == ""; });
    }));
    unlink((INSTALL + "udev.txt").c_str());
}

TEST_F(UdevNames, TableContainsTheOutputOfTheScript)
{
    const std::string lines =
        "0  sdb:disk/by-id/b\n"
        "3sdc:disk/by-id/c\n"
        "sdd:disk/by-id/d\n"
        "sdd:second\n"
        "sde:\n"
        "\n" +
        std::string(300, 'x') + ":y\nsdf:disk/by-id/f\n";
    installScript("get_udev_name.pl", "cat <<'END'\n" + lines + "END\n");
    // A member may have left a link in the place of the output file. It must not be followed.
    ASSERT_EQ(symlink("/etc/passwd", (INSTALL + "udev.txt").c_str()), 0);

    EXPECT_EQ(find("SDB"), "sdb=disk/by-id/b");  // the first call reads the table
    EXPECT_EQ(find("sdc"), "sdc=disk/by-id/c");
    EXPECT_EQ(find("sdd"), "sdd=disk/by-id/d");
    EXPECT_EQ(find("sde"), "");
    EXPECT_EQ(find("sdf"), "sdf=disk/by-id/f");
    EXPECT_EQ(find("sdz"), "");
    EXPECT_EQ(find(""), "");
    EXPECT_EQ(contentOf(INSTALL + "udev.txt"), lines);
    EXPECT_GT(std::filesystem::file_size("/etc/passwd"), 0u);

    // Read the table again, with other output. Lines after a malformed one are ignored.
    const struct {
        const char* output;
        RM_STATUS status;
    } cases[] = {
        {"sdh:h\n", RM_STATUS_OK},
        {"0 sdi:i\nsdj:j\n", RM_STATUS_ERROR},  // a line with one blank: its first word is "0"
        {"no colon\nsdj:j\n", RM_STATUS_ERROR},
        {"\nsdk:k\n", RM_STATUS_ERROR},
    };
    for (const auto& row : cases) {
        installScript("get_udev_name.pl", std::string("cat <<'END'\n") + row.output + "END\n");
        EXPECT_EQ(establish_udev_hash_table(), row.status) << row.output;
    }
    EXPECT_EQ(find("sdh"), "sdh=h");
    EXPECT_EQ(find("sdj"), "");
    EXPECT_EQ(find("sdk"), "sdk=k");
    unlink((INSTALL + "get_udev_name.pl").c_str());
    EXPECT_EQ(establish_udev_hash_table(), RM_STATUS_ERROR_FILE_NOT_FOUND);
}

TEST_F(UdevNames, ForkedChildKeepsTheTableAndDoesNotWaitForTheScript)
{
    // A thread of the parent runs the script, which waits, while the children are forked.
    installScript("get_udev_name.pl", "echo sdw:w\n");
    EXPECT_EQ(establish_udev_hash_table(), RM_STATUS_OK);
    installScript("get_udev_name.pl", "mkdir /tmp/held && while [ -e /tmp/held ]; do sleep 0.1; done\necho sdw:x\n");
    auto status = std::async(std::launch::async, establish_udev_hash_table);
    while (access("/tmp/held", F_OK) != 0)
        usleep(1000);
    EXPECT_TRUE(runInChild([] {
        return find("sdw") == "sdw=w" && establish_udev_hash_table() == RM_STATUS_OK && find("sdw") == "sdw=x";
    }));
    EXPECT_TRUE(runInChild([] { return setuid(1234) == 0 && find("sdw") == "sdw=w"; }));
    rmdir("/tmp/held");
    EXPECT_EQ(status.get(), RM_STATUS_OK);
    // If the child cannot read the names, it keeps those of its parent.
    installScript("get_udev_name.pl", "echo not allowed\n");
    EXPECT_TRUE(runInChild([] { return establish_udev_hash_table() == RM_STATUS_ERROR && find("sdw") == "sdw=w"; }));
}

TEST_F(UdevNames, ReadsTheNameOfOneDevice)
{
    // The name is the first line of the output, and is cut to the size of the buffer.
    installScript("get_udev_name", "echo \"name of <$*>\"; echo more\n");
    char name[256] = "";
    EXPECT_EQ(get_udev_name("sdb;id", name), RM_STATUS_OK);
    EXPECT_STREQ(name, "name of <sdb;id>\n");
    EXPECT_TRUE(std::filesystem::exists(REPOSITORY + "udev_sdb;id.dev"));
    installScript("get_udev_name", "printf %0300d 1\n");
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_OK);
    EXPECT_EQ(name, std::string(255, '0'));

    // The script does not run for invalid device names, or if another user can change it.
    installScript("get_udev_name", "touch /tmp/ran\n");
    for (const char* device : {"", "sixteencharacter", "../sdb"})
        EXPECT_EQ(get_udev_name(device, name), RM_STATUS_ERROR) << device;
    chmod((INSTALL + "get_udev_name").c_str(), 0775);
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_FALSE(std::filesystem::exists("/tmp/ran"));
    // The script runs but prints nothing. After that, it is missing.
    chmod((INSTALL + "get_udev_name").c_str(), 0755);
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_ERROR_READING_FILE);
    EXPECT_TRUE(std::filesystem::exists("/tmp/ran"));
    unlink((INSTALL + "get_udev_name").c_str());
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_ERROR_FILE_NOT_FOUND);
}
