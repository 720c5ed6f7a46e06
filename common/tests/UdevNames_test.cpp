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
        chmod(INSTALL.c_str(), 0777);  // as members of the management groups may write here
    }

    static void install(const std::string& script, const std::string& commands)
    {
        ASSERT_TRUE(replaceFile((INSTALL + script).c_str(), "#!/bin/sh\n" + commands, 0755));
    }
    static std::string find(const char* device)
    {
        char text[256], name[256] = "";
        strcpy(text, device);
        return find_udev_name(text, name) == 0 ? std::string(text) + "=" + name : "";
    }
};

// The first test, as the table of this process must not have been loaded.
TEST_F(UdevNames, ChildrenLoadTogetherWhatTheirParentCouldNot)
{
    constexpr int CHILDREN = 32;
    EXPECT_TRUE(runInOtherProcess([] {
        install("get_udev_name.pl", "true\n");
        if (find("sdv") != "")
            return false;
        install("get_udev_name.pl", "echo sdv:v\n");
        for (int child = 0; child < CHILDREN; ++child)
            if (fork() == 0)
                _exit(find("sdv") == "sdv=v" ? 0 : 1);
        int failed = 0;
        for (int status; wait(&status) > 0;)
            failed += status != 0;

        install("get_udev_name.pl", "echo sdu:old; echo; echo sdt:t\n");  // a list with a mistake is read again
        if (failed || establish_udev_hash_table() != 1)
            return false;
        install("get_udev_name.pl", "echo sdu:new\n");
        return runInOtherProcess([] { return find("sdu") == "sdu=new" && find("sdt") == ""; });
    }));
    unlink((INSTALL + "udev.txt").c_str());
}

TEST_F(UdevNames, TableHoldsWhatTheScriptPrints)
{
    const std::string lines =
        "0  sdb:disk/by-id/b\n"
        "3sdc:disk/by-id/c\n"
        "sdd:disk/by-id/d\n"
        "sdd:second\n"
        "sde:\n"
        "\n" +
        std::string(300, 'x') + ":y\nsdf:disk/by-id/f\n";
    install("get_udev_name.pl", "cat <<'END'\n" + lines + "END\n");
    ASSERT_EQ(symlink("/etc/passwd", (INSTALL + "udev.txt").c_str()), 0);  // what a member may have left there

    EXPECT_EQ(find("SDB"), "sdb=disk/by-id/b");  // loads the table
    EXPECT_EQ(find("sdc"), "sdc=disk/by-id/c");
    EXPECT_EQ(find("sdd"), "sdd=disk/by-id/d");
    EXPECT_EQ(find("sde"), "");
    EXPECT_EQ(find("sdf"), "sdf=disk/by-id/f");
    EXPECT_EQ(find("sdz"), "");
    EXPECT_EQ(find(""), "");
    EXPECT_EQ(contentOf(INSTALL + "udev.txt"), lines);
    EXPECT_GT(std::filesystem::file_size("/etc/passwd"), 0u);

    const struct {
        const char* output;
        RM_STATUS status;
    } cases[] = {
        {"sdh:h\n", 0},
        {"0 sdi:i\nsdj:j\n", 1},  // one blank selects the first word
        {"no colon\nsdj:j\n", 1},
        {"\nsdk:k\n", 1},
    };
    for (const auto& row : cases) {
        install("get_udev_name.pl", std::string("cat <<'END'\n") + row.output + "END\n");
        EXPECT_EQ(establish_udev_hash_table(), row.status) << row.output;
    }
    EXPECT_EQ(find("sdh"), "sdh=h");
    EXPECT_EQ(find("sdj"), "");
    EXPECT_EQ(find("sdk"), "sdk=k");
    unlink((INSTALL + "get_udev_name.pl").c_str());
    EXPECT_EQ(establish_udev_hash_table(), 178u);
}

TEST_F(UdevNames, AForkedChildKeepsTheTableAndWaitsForNoScript)
{
    install("get_udev_name.pl", "echo sdw:w\n");
    EXPECT_EQ(establish_udev_hash_table(), 0u);
    install("get_udev_name.pl", "mkdir /tmp/held && while [ -e /tmp/held ]; do sleep 0.1; done\necho sdw:x\n");
    auto status = std::async(std::launch::async, establish_udev_hash_table);
    while (access("/tmp/held", F_OK) != 0)
        usleep(1000);
    EXPECT_TRUE(runInChild(
        [] { return find("sdw") == "sdw=w" && establish_udev_hash_table() == 0 && find("sdw") == "sdw=x"; }));
    EXPECT_TRUE(runInChild([] { return setuid(1234) == 0 && find("sdw") == "sdw=w"; }));
    rmdir("/tmp/held");
    EXPECT_EQ(status.get(), 0u);
    install("get_udev_name.pl", "echo not allowed\n");
    EXPECT_TRUE(runInChild([] { return establish_udev_hash_table() == 1 && find("sdw") == "sdw=w"; }));
}

TEST_F(UdevNames, AsksForOneDevice)
{
    install("get_udev_name", "echo \"name of <$*>\"; echo more\n");
    char name[256] = "";
    EXPECT_EQ(get_udev_name("sdb;id", name), 0u);
    EXPECT_STREQ(name, "name of <sdb;id>\n");
    EXPECT_TRUE(std::filesystem::exists(REPOSITORY + "udev_sdb;id.dev"));
    install("get_udev_name", "printf %0300d 1\n");
    EXPECT_EQ(get_udev_name("sdb", name), 0u);
    EXPECT_EQ(name, std::string(255, '0'));

    install("get_udev_name", "touch /tmp/ran\n");
    for (const char* device : {"", "sixteencharacter", "../sdb"})
        EXPECT_EQ(get_udev_name(device, name), 1u) << device;
    chmod((INSTALL + "get_udev_name").c_str(), 0775);  // others than root may have changed it
    EXPECT_EQ(get_udev_name("sdb", name), 178u);
    EXPECT_FALSE(std::filesystem::exists("/tmp/ran"));
    chmod((INSTALL + "get_udev_name").c_str(), 0755);
    EXPECT_EQ(get_udev_name("sdb", name), 177u);
    EXPECT_TRUE(std::filesystem::exists("/tmp/ran"));
    unlink((INSTALL + "get_udev_name").c_str());
    EXPECT_EQ(get_udev_name("sdb", name), 178u);
}
