// run: simhost
// Tests for files in places that other users can write.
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
static constexpr uid_t MEMBER = 1234;  // a user who is not root

class FilesAccess : public testing::Test {
protected:
    FilesAccess() { mkdir(FOLDER.c_str(), 0755); }
};

// Runs the action in a child process of this user, and returns its result.
static int runAsUser(uid_t user, const std::function<int()>& action)
{
    const pid_t child = fork();
    if (child == 0)
        _exit(setgid(user) || setuid(user) ? 99 : action());  // no action returns 99
    int status = 0;
    waitpid(child, &status, 0);
    return WEXITSTATUS(status);
}

// Two processes change a file at the same time: root replaces it, and a member can only write into it.
TEST_F(FilesAccess, ChangingSettingsKeepsOwnerAndAccessList)
{
    const std::string file = FOLDER + "settings";
    ASSERT_TRUE(replaceFile(file.c_str(), "Long:" + std::string(200, 'x') + "\nRoot:0\nMember:0\n", 0640));
    ASSERT_EQ(chown(file.c_str(), 1, 2), 0);
    ASSERT_EQ(runProgram({"/usr/bin/setfacl", "-m", "u:1234:rw", file}), 0);
    const auto readAccessList = [&] {
        const Descriptor output(open("/tmp/access", O_WRONLY | O_CREAT | O_TRUNC, 0600));
        runProgram({"/usr/bin/getfacl", "-p", file}, output.get());
        return contentOf("/tmp/access");
    };
    const std::string before = readAccessList();
    EXPECT_NE(before.find("user:1234:rw-"), std::string::npos);

    // Both processes write the numbers from 1 to 200 to their own key. No change may be lost.
    const auto countTo200 = [&](const char* key) {
        for (int i = 1; i <= 200; ++i)
            if (replaceKeyValue(file.c_str(), key, std::to_string(i).c_str()) != RM_STATUS_OK)
                return i;
        return 0;
    };
    const pid_t root = fork();
    if (root == 0)
        _exit(countTo200("Root"));
    EXPECT_EQ(runAsUser(MEMBER, [&] { return countTo200("Member"); }), 0);
    int status = 0;
    waitpid(root, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(contentOf(file), "Long:" + std::string(200, 'x') + "\nRoot:200\nMember:200\n");
    EXPECT_EQ(readAccessList(), before);

    // A member makes the file shorter. Another user cannot change it.
    EXPECT_EQ(runAsUser(MEMBER, [&] { return replaceKeyValue(file.c_str(), "Long", ""); }), RM_STATUS_OK);
    EXPECT_EQ(contentOf(file), "Long:\nRoot:200\nMember:200\n");
    EXPECT_EQ(runAsUser(MEMBER + 1, [&] { return replaceKeyValue(file.c_str(), "Long", "y"); }),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(readAccessList(), before);
}

TEST_F(FilesAccess, KeepsOldTextIfTheDiskIsFullWhileOverwriting)
{
    const std::string file = FOLDER + "full";
    ASSERT_TRUE(replaceFile(file.c_str(), "old", 0666));
    EXPECT_EQ(runAsUser(MEMBER,
                        [&] {
                            // A limit for the file size has the same effect as a full disk.
                            signal(SIGXFSZ, SIG_IGN);
                            const rlimit limit{100, 100};
                            setrlimit(RLIMIT_FSIZE, &limit);
                            return int(replaceFile(file.c_str(), std::string(200, 'x')));
                        }),
              0);
    EXPECT_EQ(contentOf(file), "old");
}

TEST_F(FilesAccess, RootDoesNotFollowForeignLinks)
{
    ASSERT_TRUE(replaceFile("/tmp/target", "old"));
    // Root follows its own links, to a file and to a directory.
    const std::string link = FOLDER + "link", below = FOLDER + "folder/target";
    ASSERT_EQ(symlink("/tmp/target", link.c_str()), 0);
    ASSERT_EQ(symlink("/tmp", (FOLDER + "folder").c_str()), 0);
    EXPECT_TRUE(replaceFile(link.c_str(), "own link"));
    EXPECT_TRUE(replaceFile(below.c_str(), "own folder"));
    // The same links are refused when they belong to another user.
    ASSERT_EQ(lchown(link.c_str(), MEMBER, MEMBER), 0);
    ASSERT_EQ(lchown((FOLDER + "folder").c_str(), MEMBER, MEMBER), 0);
    EXPECT_FALSE(replaceFile(link.c_str(), "foreign link"));
    EXPECT_FALSE(replaceFile(below.c_str(), "foreign folder"));
    EXPECT_EQ(contentOf("/tmp/target"), "own folder");
}

TEST_F(FilesAccess, RootRunsOnlyScriptsThatNoOtherUserCanChange)
{
    constexpr int EXIT_STATUS = 3, REFUSED = -1;
    constexpr uid_t ROOT = 0, OTHER = 1;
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
    // The script and its directory belong to root. The script gets its arguments, finds the file beside it, and
    // inherits no descriptor: it has the three standard streams and the one that ls opens.
    EXPECT_EQ(run(ROOT, 0755, ROOT, 0755), EXIT_STATUS);
    EXPECT_EQ(contentOf("/tmp/output"), "beside\nstart.sh a b\n/tmp/files\n4\n");

    // Another user owns or can write the script or the directory.
    EXPECT_EQ(run(OTHER, 0755, ROOT, 0755), REFUSED);
    EXPECT_EQ(run(ROOT, 0775, ROOT, 0755), REFUSED);
    EXPECT_EQ(run(ROOT, 0757, ROOT, 0755), REFUSED);
    EXPECT_EQ(run(ROOT, 0755, OTHER, 0755), REFUSED);
    EXPECT_EQ(run(ROOT, 0755, ROOT, 0775), REFUSED);
    EXPECT_EQ(contentOf("/tmp/output"), "");

    // In the install directory, only the script itself is checked.
    strcpy(DIREZE_INSTALL_DIR, scripts.c_str());
    EXPECT_EQ(run(ROOT, 0755, ROOT, 0777), EXIT_STATUS);
    EXPECT_EQ(run(ROOT, 0775, ROOT, 0777), REFUSED);
    ASSERT_EQ(runProgram({"/usr/bin/setfacl", "-m", "g:1234:rwx", script}), 0);
    EXPECT_EQ(runTrustedScript({script}), REFUSED);

    // Pipes and links are refused too.
    ASSERT_EQ(rename(script.c_str(), (script + ".real").c_str()), 0);
    ASSERT_EQ(mkfifo(script.c_str(), 0755), 0);
    EXPECT_EQ(runTrustedScript({script}), REFUSED);
    ASSERT_EQ(unlink(script.c_str()), 0);
    ASSERT_EQ(symlink("/bin/true", script.c_str()), 0);
    EXPECT_EQ(runTrustedScript({script}), REFUSED);
}

TEST_F(FilesAccess, LogsOnceWhyAScriptIsRefused)
{
    constexpr mode_t NO_FILE = 0;
    const struct {
        std::string name;
        mode_t mode, directoryMode;
        const char* reason;  // null if nothing is logged
    } rows[] = {
        {"safe.sh", 0755, 0755, nullptr},
        {"none.sh", NO_FILE, 0755, nullptr},
        {"shared.sh", 0775, 0755, "others than root can change it"},
        {"exposed.sh", 0755, 0775, "others than root can change its directory"},
    };
    const std::string scripts = FOLDER + "told/";
    ASSERT_EQ(mkdir(scripts.c_str(), 0755), 0);
    const sim::SystemLog log;
    for (const auto& row : rows) {
        const std::string script = scripts + row.name;
        if (row.mode != NO_FILE) {
            ASSERT_TRUE(replaceFile(script.c_str(), "#!/bin/sh\nkill -9 $$\n"));
            ASSERT_EQ(chmod(script.c_str(), row.mode), 0);
        }
        ASSERT_EQ(chmod(scripts.c_str(), row.directoryMode), 0);
        // Run the script twice. The second refusal is not logged.
        EXPECT_EQ(runTrustedScript({script}), -1);
        EXPECT_EQ(runTrustedScript({script}), -1);
        const auto lines = log.take();
        ASSERT_EQ(lines.size(), row.reason ? 1u : 0u) << row.name;
        if (row.reason) {
            EXPECT_EQ(lines[0].text, script + " is not run: " + row.reason);
        }
    }
}

TEST_F(FilesAccess, OpensOnlyRegularFilesForReading)
{
    const std::string file = FOLDER + "file", pipe = FOLDER + "pipe", ours = FOLDER + "ours",
                      theirs = FOLDER + "theirs";
    ASSERT_TRUE(replaceFile(file.c_str(), "content", 0600));
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
    ASSERT_EQ(symlink(file.c_str(), ours.c_str()), 0);
    ASSERT_EQ(symlink(file.c_str(), theirs.c_str()), 0);
    ASSERT_EQ(lchown(theirs.c_str(), MEMBER, MEMBER), 0);

    constexpr int OPENED = 0;
    const struct {
        std::string path;
        int errorWithForeignLinks, errorWithoutForeignLinks;  // errno codes, or OPENED
    } rows[] = {
        {file, OPENED, OPENED},
        {ours, OPENED, OPENED},
        {theirs, OPENED, EACCES},
        {pipe, EINVAL, EINVAL},
        {FOLDER, EINVAL, EINVAL},
        {"/dev/zero", EINVAL, EINVAL},
        {FOLDER + "none", ENOENT, ENOENT},
        {"", ENOENT, ENOENT},
    };
    for (const auto& row : rows) {
        for (const bool followsForeignLinks : {true, false}) {
            errno = 0;
            const Descriptor opened = openRegularFile(row.path, followsForeignLinks);
            EXPECT_EQ(opened ? OPENED : errno,
                      followsForeignLinks ? row.errorWithForeignLinks : row.errorWithoutForeignLinks)
                << row.path << followsForeignLinks;
            std::string content;
            EXPECT_TRUE(!opened || (readWholeFile(opened.get(), content) && content == "content"));
        }
    }
    // Another user cannot open a file of root.
    EXPECT_EQ(runAsUser(MEMBER, [&] { return openRegularFile(file, true) ? OPENED : errno; }), EACCES);
}
