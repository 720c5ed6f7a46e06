// CTest runs this file on a simulated host.
#include "common/UdevNames.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "common/Files.h"
#include "common/Settings.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/ForkedChild.h"
#include "simulation/testing/TestFolder.h"

static const std::string INSTALL = "/opt/dovove/vorevuzad/";
static const std::string REPOSITORY = INSTALL + "repository/";

// The script that prints the names of all disks, in lines such as "sdb:disk/by-id/b"
static const std::string ALL_NAMES_SCRIPT = INSTALL + "get_udev_name.pl";
// The script that prints the name of one disk
static const std::string ONE_NAME_SCRIPT = INSTALL + "get_udev_name";

class UdevNames : public testing::Test {
protected:
    UdevNames()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        chmod(INSTALL.c_str(), 0777);  // members of the management groups can write this directory on a real host
    }

    static void installScript(const std::string& path, const std::string& commands)
    {
        ASSERT_TRUE(replaceFile(path.c_str(), "#!/bin/sh\n" + commands, 0755));
    }
    // Returns "device=name", or an empty text if the name is not found. The first call in a process runs the script
    // ALL_NAMES_SCRIPT to read the names.
    static std::string find(const char* device)
    {
        char text[256], name[256] = "";
        strcpy(text, device);
        return find_udev_name(text, name) == RM_STATUS_OK ? std::string(text) + "=" + name : "";
    }
    // Forks this number of children, which search the name of a device. Returns how many have found the expected name.
    static int countChildrenThatFind(const char* device, const std::string& expected, int children)
    {
        for (int child = 0; child < children; ++child)
            if (fork() == 0)
                _exit(find(device) == expected ? 0 : 1);
        int succeeded = 0, status = 0;
        while (wait(&status) > 0)
            succeeded += status == 0;
        return succeeded;
    }
    // Runs the checks in a forked child. The test fails if one of them fails. Other threads of the test process may be
    // running meanwhile.
    static void runChecksInChild(const std::function<void()>& checks)
    {
        const auto countFailures = [] {
            return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
        };
        EXPECT_TRUE(runInChild([&] {
            const int failuresBeforeFork = countFailures();
            checks();
            return countFailures() == failuresBeforeFork;
        })) << "the child has reported the reason above, or was killed because it waited too long";
    }
};

TEST_F(UdevNames, ForkedChildrenReadNamesThatTheirParentHasNotRead)
{
    // This must be the first test, because it needs a process that has not read any names.

    ChildProcess parent([] {
        // The parent finds no names. After that, the script prints a name, and all children must find it. find()
        // returns a text "device=name".
        constexpr int CHILDREN = 32;
        installScript(ALL_NAMES_SCRIPT, "true\n");
        EXPECT_EQ(find("sdv"), "");
        installScript(ALL_NAMES_SCRIPT, "echo sdv:v\n");
        EXPECT_EQ(countChildrenThatFind("sdv", "sdv=v", CHILDREN), CHILDREN);

        // The parent reads a list with an empty line, which is an error. So a child must read the list again, and must
        // not use the names that its parent has read.
        installScript(ALL_NAMES_SCRIPT, "echo sdu:old; echo; echo sdt:t\n");
        EXPECT_EQ(establish_udev_hash_table(), RM_STATUS_ERROR);
        installScript(ALL_NAMES_SCRIPT, "echo sdu:new\n");
        ChildProcess child([] {
            EXPECT_EQ(find("sdu"), "sdu=new");
            EXPECT_EQ(find("sdt"), "");
        });
        EXPECT_TRUE(child.waitForSuccess());
    });
    EXPECT_TRUE(parent.waitForSuccess());
    // The library has also stored the output of the script in this file. The next test creates a link with this name.
    unlink((INSTALL + "udev.txt").c_str());
}

TEST_F(UdevNames, TableContainsTheOutputOfTheScript)
{
    // The script is not part of this project. Its lines contain a text "device:name", and can begin with a digit:
    //   - After a '3', the text follows directly.
    //   - After a '0', the number of blanks says which word is the text.
    const std::string lines =
        "0  sdb:disk/by-id/b\n"  // two blanks: the text is the second word
        "3sdc:disk/by-id/c\n"
        "sdd:disk/by-id/d\n"
        "sdd:second\n"  // a second name for the same device
        "sde:\n"        // a device with an empty name
        "\n" +
        std::string(300, 'x') + ":y\n" +  // This line is too long. It must not prevent the use of the last line.
        "sdf:disk/by-id/f\n";
    installScript(ALL_NAMES_SCRIPT, "cat <<'END'\n" + lines + "END\n");

    // The library also stores the output in a file. Another user may have created a link with the name of this file.
    // The library must not follow this link.
    const std::string outputFile = INSTALL + "udev.txt";
    ASSERT_EQ(symlink("/etc/passwd", outputFile.c_str()), 0);

    // find() returns the device and its name, or an empty text. Its first call runs the script ALL_NAMES_SCRIPT.
    EXPECT_EQ(find("SDB"), "sdb=disk/by-id/b");
    EXPECT_EQ(find("sdc"), "sdc=disk/by-id/c");
    EXPECT_EQ(find("sdd"), "sdd=disk/by-id/d") << "the first of two names must be used";
    EXPECT_EQ(find("sde"), "") << "an empty name must not be found";
    EXPECT_EQ(find("sdf"), "sdf=disk/by-id/f");
    EXPECT_EQ(find("sdz"), "");
    EXPECT_EQ(find(""), "");

    // A new file has replaced the link, and the file behind the link is unchanged.
    EXPECT_EQ(readFileContent(outputFile), lines);
    EXPECT_GT(std::filesystem::file_size("/etc/passwd"), 0u);

    // Read the table again, with other output. Lines without a colon are malformed, and end the reading. An empty line
    // is an error too, but the following lines are still used.
    const struct {
        const char* output;
        RM_STATUS status;
    } rows[] = {
        {"sdh:h\n", RM_STATUS_OK},
        {"0 sdi:i\nsdj:j\n", RM_STATUS_ERROR},  // one blank: the text is the first word, "0", which has no colon
        {"no colon\nsdj:j\n", RM_STATUS_ERROR},
        {"\nsdk:k\n", RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        installScript(ALL_NAMES_SCRIPT, std::string("cat <<'END'\n") + row.output + "END\n");
        EXPECT_EQ(establish_udev_hash_table(), row.status) << row.output;
    }

    // Each reading only adds devices to the table. So the device of the first row is still there.
    EXPECT_EQ(find("sdh"), "sdh=h");
    EXPECT_EQ(find("sdj"), "");
    EXPECT_EQ(find("sdk"), "sdk=k");

    unlink(ALL_NAMES_SCRIPT.c_str());
    EXPECT_EQ(establish_udev_hash_table(), RM_STATUS_ERROR_FILE_NOT_FOUND);
}

TEST_F(UdevNames, ForkedChildKeepsTheTableAndDoesNotWaitForTheScript)
{
    // The parent reads the name "w" for the device "sdw".
    installScript(ALL_NAMES_SCRIPT, "echo sdw:w\n");
    EXPECT_EQ(establish_udev_hash_table(), RM_STATUS_OK);

    // A thread of the parent reads the names again. The new script creates the directory /tmp/held, and waits until the
    // test removes it. If a child runs the script meanwhile, it does not wait, because mkdir fails.
    installScript(ALL_NAMES_SCRIPT, "mkdir /tmp/held && while [ -e /tmp/held ]; do sleep 0.1; done\necho sdw:x\n");
    auto statusOfParent = std::async(std::launch::async, establish_udev_hash_table);
    while (access("/tmp/held", F_OK) != 0)
        usleep(1000);

    // Meanwhile, a child finds the old name from its parent. If the child runs the script itself, the new name replaces
    // the name from the parent.
    runChecksInChild([] {
        EXPECT_EQ(find("sdw"), "sdw=w");
        EXPECT_EQ(establish_udev_hash_table(), RM_STATUS_OK);
        EXPECT_EQ(find("sdw"), "sdw=x");
    });
    // A child of another user finds the old name, too. This user may be unable to run the script.
    runChecksInChild([] {
        ASSERT_EQ(setuid(1234), 0);
        EXPECT_EQ(find("sdw"), "sdw=w");
    });
    rmdir("/tmp/held");
    EXPECT_EQ(statusOfParent.get(), RM_STATUS_OK);

    // The parent still has the name "w", because a process never changes a name that it has read itself. Now the script
    // prints invalid output. A child that reads it keeps the names of its parent.
    installScript(ALL_NAMES_SCRIPT, "echo not allowed\n");
    runChecksInChild([] {
        EXPECT_EQ(establish_udev_hash_table(), RM_STATUS_ERROR);
        EXPECT_EQ(find("sdw"), "sdw=w");
    });
}

TEST_F(UdevNames, ReadsTheNameOfOneDevice)
{
    // The name is the first line of the output. The script must get the whole name "sdb;id", although a semicolon would
    // end the command in a shell.
    installScript(ONE_NAME_SCRIPT, "echo \"name of <$*>\"; echo more\n");
    char name[256] = "";
    EXPECT_EQ(get_udev_name("sdb;id", name), RM_STATUS_OK);
    EXPECT_STREQ(name, "name of <sdb;id>\n");
    EXPECT_TRUE(std::filesystem::exists(REPOSITORY + "udev_sdb;id.dev"));  // also contains the output

    // A name of 300 characters is cut to the size of the buffer.
    installScript(ONE_NAME_SCRIPT, "printf %0300d 1\n");
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_OK);
    EXPECT_EQ(name, std::string(255, '0'));

    // The script must not run for invalid device names: they are empty, have more than 15 characters, or contain a
    // slash. It must not run either if another user can change it.
    installScript(ONE_NAME_SCRIPT, "touch /tmp/ran\n");
    for (const char* device : {"", "sixteencharacter", "../sdb"})
        EXPECT_EQ(get_udev_name(device, name), RM_STATUS_ERROR) << device;
    chmod(ONE_NAME_SCRIPT.c_str(), 0775);
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_ERROR_FILE_NOT_FOUND);
    EXPECT_FALSE(std::filesystem::exists("/tmp/ran"));

    // The script runs but prints nothing.
    chmod(ONE_NAME_SCRIPT.c_str(), 0755);
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_ERROR_READING_FILE);
    EXPECT_TRUE(std::filesystem::exists("/tmp/ran"));

    unlink(ONE_NAME_SCRIPT.c_str());
    EXPECT_EQ(get_udev_name("sdb", name), RM_STATUS_ERROR_FILE_NOT_FOUND);
}
