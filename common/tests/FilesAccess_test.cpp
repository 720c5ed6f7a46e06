// run: simhost
// What depends on who may write where.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <functional>

#include "common/FilesLinks.h"
#include "common/Settings.h"
#include "simulation/testing/SystemLog.h"
#include "simulation/testing/TestFolder.h"

static const std::string FOLDER = "/tmp/files/";

class FilesAccess : public testing::Test {
protected:
    FilesAccess() { mkdir(FOLDER.c_str(), 0755); }
};

static int asUser(uid_t user, const std::function<int()>& action)
{
    const pid_t child = fork();
    if (child == 0)
        _exit(setgid(user) || setuid(user) ? 99 : action());
    int status = 0;
    waitpid(child, &status, 0);
    return WEXITSTATUS(status);
}

// Two processes change one file at the same time: root exchanges it, a member may only write it.
TEST_F(FilesAccess, SettingsKeepTheirOwnerAndAccessListWhoeverChangesThem)
{
    const std::string file = FOLDER + "settings";
    ASSERT_TRUE(replaceFile(file.c_str(), "Long:" + std::string(200, 'x') + "\nRoot:0\nMember:0\n", 0640));
    ASSERT_EQ(chown(file.c_str(), 1, 2), 0);
    ASSERT_EQ(runProgram({"/usr/bin/setfacl", "-m", "u:1234:rw", file}), 0);
    const auto access = [&] {
        const Descriptor output(open("/tmp/access", O_WRONLY | O_CREAT | O_TRUNC, 0600));
        runProgram({"/usr/bin/getfacl", "-p", file}, output.get());
        return contentOf("/tmp/access");
    };
    const std::string before = access();
    EXPECT_NE(before.find("user:1234:rw-"), std::string::npos);

    const auto countTo200 = [&](const char* key) {
        for (int i = 1; i <= 200; ++i)
            if (replaceKeyValue(file.c_str(), key, std::to_string(i).c_str()) != 0)
                return i;
        return 0;
    };
    const pid_t root = fork();
    if (root == 0)
        _exit(countTo200("Root"));
    EXPECT_EQ(asUser(1234, [&] { return countTo200("Member"); }), 0);
    int status = 0;
    waitpid(root, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(contentOf(file), "Long:" + std::string(200, 'x') + "\nRoot:200\nMember:200\n");
    EXPECT_EQ(access(), before);

    EXPECT_EQ(asUser(1234, [&] { return replaceKeyValue(file.c_str(), "Long", ""); }), 0);  // shorter in place
    EXPECT_EQ(contentOf(file), "Long:\nRoot:200\nMember:200\n");
    EXPECT_EQ(asUser(1235, [&] { return replaceKeyValue(file.c_str(), "Long", "y"); }), 200);
    EXPECT_EQ(access(), before);
}

TEST_F(FilesAccess, FullDiskLeavesTheOldTextInPlaceToo)
{
    const std::string file = FOLDER + "full";
    ASSERT_TRUE(replaceFile(file.c_str(), "old", 0666));
    EXPECT_EQ(asUser(1234,
                     [&] {
                         signal(SIGXFSZ, SIG_IGN);
                         const rlimit limit{100, 100};
                         setrlimit(RLIMIT_FSIZE, &limit);
                         return int(replaceFile(file.c_str(), std::string(200, 'x')));
                     }),
              0);
    EXPECT_EQ(contentOf(file), "old");
}

TEST_F(FilesAccess, RootIsNotLedElsewhere)
{
    ASSERT_TRUE(replaceFile("/tmp/target", "old"));
    const std::string link = FOLDER + "link", below = FOLDER + "folder/target";
    ASSERT_EQ(symlink("/tmp/target", link.c_str()), 0);
    ASSERT_EQ(symlink("/tmp", (FOLDER + "folder").c_str()), 0);
    EXPECT_TRUE(replaceFile(link.c_str(), "own link"));
    EXPECT_TRUE(replaceFile(below.c_str(), "own folder"));
    ASSERT_EQ(lchown(link.c_str(), 1234, 1234), 0);
    ASSERT_EQ(lchown((FOLDER + "folder").c_str(), 1234, 1234), 0);
    EXPECT_FALSE(replaceFile(link.c_str(), "foreign link"));
    EXPECT_FALSE(replaceFile(below.c_str(), "foreign folder"));
    EXPECT_EQ(contentOf("/tmp/target"), "own folder");
}

TEST_F(FilesAccess, RootRunsOnlyScriptsThatNobodyElseCanChange)
{
    const std::string scripts = FOLDER + "scripts/", script = scripts + "start.sh";
    ASSERT_EQ(mkdir(scripts.c_str(), 0755), 0);
    const auto run = [&](uid_t owner, mode_t mode, uid_t directoryOwner, mode_t directoryMode) {
        replaceFile(script.c_str(),
                    "#!/bin/sh\n"
                    "cat \"$(dirname \"$0\")/beside\"; echo \"${0##*/} $*\"\n"
                    "cd \"$(dirname \"$0\")/..\" && pwd\n"
                    "ls /proc/self/fd | wc -l\n"
                    "exit 3\n");
        chown(script.c_str(), owner, 0);
        chmod(script.c_str(), mode);
        chown(scripts.c_str(), directoryOwner, 0);
        chmod(scripts.c_str(), directoryMode);
        const Descriptor output(open("/tmp/output", O_WRONLY | O_CREAT | O_TRUNC, 0600));
        return runTrustedScript({script, "a b"}, output.get());
    };
    ASSERT_TRUE(replaceFile((scripts + "beside").c_str(), "beside\n"));
    EXPECT_EQ(run(0, 0755, 0, 0755), 3);
    EXPECT_EQ(contentOf("/tmp/output"),
              "beside\nstart.sh a b\n/tmp/files\n4\n");  // 4: the standard ones and that of ls
    EXPECT_EQ(run(1, 0755, 0, 0755), -1);
    EXPECT_EQ(run(0, 0775, 0, 0755), -1);
    EXPECT_EQ(run(0, 0757, 0, 0755), -1);
    EXPECT_EQ(run(0, 0755, 1, 0755), -1);
    EXPECT_EQ(run(0, 0755, 0, 0775), -1);
    EXPECT_EQ(contentOf("/tmp/output"), "");

    // In the install directory the script alone counts.
    strcpy(DIREZE_INSTALL_DIR, scripts.c_str());
    EXPECT_EQ(run(0, 0755, 0, 0777), 3);
    EXPECT_EQ(run(0, 0775, 0, 0777), -1);
    ASSERT_EQ(runProgram({"/usr/bin/setfacl", "-m", "g:1234:rwx", script}), 0);
    EXPECT_EQ(runTrustedScript({script}), -1);
    ASSERT_EQ(rename(script.c_str(), (script + ".real").c_str()), 0);
    ASSERT_EQ(mkfifo(script.c_str(), 0755), 0);
    EXPECT_EQ(runTrustedScript({script}), -1);
    ASSERT_EQ(unlink(script.c_str()), 0);
    ASSERT_EQ(symlink("/bin/true", script.c_str()), 0);
    EXPECT_EQ(runTrustedScript({script}), -1);
}

TEST_F(FilesAccess, SystemLogTellsOnceWhyAScriptIsNotRun)
{
    const struct {
        std::string name;
        mode_t mode, directoryMode;
        const char* reason;  // null: there is nothing to tell
    } rows[] = {
        {"safe.sh", 0755, 0755, nullptr},
        {"none.sh", 0, 0755, nullptr},
        {"shared.sh", 0775, 0755, "others than root can change it"},
        {"exposed.sh", 0755, 0775, "others than root can change its directory"},
    };
    const std::string scripts = FOLDER + "told/";
    ASSERT_EQ(mkdir(scripts.c_str(), 0755), 0);
    const sim::SystemLog log;
    for (const auto& row : rows) {
        const std::string script = scripts + row.name;
        if (row.mode) {
            ASSERT_TRUE(replaceFile(script.c_str(), "#!/bin/sh\nkill -9 $$\n"));
            ASSERT_EQ(chmod(script.c_str(), row.mode), 0);
        }
        ASSERT_EQ(chmod(scripts.c_str(), row.directoryMode), 0);
        EXPECT_EQ(runTrustedScript({script}), -1);
        EXPECT_EQ(runTrustedScript({script}), -1);
        const auto lines = log.take();
        ASSERT_EQ(lines.size(), row.reason ? 1u : 0u) << row.name;
        if (row.reason) {
            EXPECT_EQ(lines[0].text, script + " is not run: " + row.reason);
        }
    }
}

TEST_F(FilesAccess, OnlyRegularFilesAreOpenedForReading)
{
    const std::string file = FOLDER + "file", pipe = FOLDER + "pipe", ours = FOLDER + "ours",
                      theirs = FOLDER + "theirs";
    ASSERT_TRUE(replaceFile(file.c_str(), "content", 0600));
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
    ASSERT_EQ(symlink(file.c_str(), ours.c_str()), 0);
    ASSERT_EQ(symlink(file.c_str(), theirs.c_str()), 0);
    ASSERT_EQ(lchown(theirs.c_str(), 1234, 1234), 0);

    const struct {
        std::string path;
        int anyLink, noForeignLink;  // errno, 0 for a file that opens
    } rows[] = {
        {file, 0, 0},
        {ours, 0, 0},
        {theirs, 0, EACCES},
        {pipe, EINVAL, EINVAL},
        {FOLDER, EINVAL, EINVAL},
        {"/dev/zero", EINVAL, EINVAL},
        {FOLDER + "none", ENOENT, ENOENT},
        {"", ENOENT, ENOENT},
    };
    for (const auto& row : rows) {
        for (const bool follows : {true, false}) {
            errno = 0;
            const Descriptor opened = openRegularFile(row.path, follows);
            EXPECT_EQ(opened ? 0 : errno, follows ? row.anyLink : row.noForeignLink) << row.path << follows;
            std::string content;
            EXPECT_TRUE(!opened || (readWholeFile(opened.get(), content) && content == "content"));
        }
    }
    EXPECT_EQ(asUser(1234, [&] { return openRegularFile(file, true) ? 0 : errno; }), EACCES);
}
