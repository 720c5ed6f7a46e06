// CTest runs this file on a simulated host.
// Tests for files in directories that other users can write.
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
static constexpr uid_t ROOT = 0, MEMBER = 1234, STRANGER = 1235;

class FilesAccess : public testing::Test {
protected:
    FilesAccess() { mkdir(FOLDER.c_str(), 0755); }
};

// Runs the action in a child process of this user, and returns its result.
static int runAsUser(uid_t user, const std::function<int()>& action)
{
    constexpr int SETUP_FAILED = 99;  // no action returns this number
    const pid_t child = fork();
    if (child == 0) {
        if (setgid(user) != 0 || setuid(user) != 0)
            _exit(SETUP_FAILED);
        _exit(action());
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WEXITSTATUS(status);
}

// Returns the output of getfacl: the owner, the group and the access list of a file.
static std::string readAccess(const std::string& path)
{
    const Descriptor output(open("/tmp/access", O_WRONLY | O_CREAT | O_TRUNC, 0600));
    runProgram({"/usr/bin/getfacl", "-p", path}, output.get());
    return readFileContent("/tmp/access");
}

// Sets a key to each number from 1 to 200, one after the other. Returns 0, or the number that could not be written.
static int writeNumbersUpTo200(const std::string& file, const char* key)
{
    for (int i = 1; i <= 200; ++i)
        if (replaceKeyValue(file.c_str(), key, std::to_string(i).c_str()) != RM_STATUS_OK)
            return i;
    return 0;
}

TEST_F(FilesAccess, ChangingSettingsKeepsOwnerAndAccessList)
{
    // A settings file belongs to neither root nor the user MEMBER, who has the id 1234. The access list of the file
    // allows MEMBER to write it, but he cannot write its directory.
    constexpr uid_t OWNER = 1;
    constexpr gid_t GROUP = 2;
    const std::string file = FOLDER + "settings", longLine = "Long:" + std::string(200, 'x') + "\n";
    ASSERT_TRUE(replaceFile(file.c_str(), longLine + "Root:0\nMember:0\n", 0640));
    ASSERT_EQ(chown(file.c_str(), OWNER, GROUP), 0);
    ASSERT_EQ(runProgram({"/usr/bin/setfacl", "-m", "u:1234:rw", file}), 0);
    const std::string accessBefore = readAccess(file);
    EXPECT_NE(accessBefore.find("user:1234:rw-"), std::string::npos) << accessBefore;

    // Root and MEMBER change the file at the same time: root replaces it, and MEMBER writes into it. No change may
    // be lost.
    const pid_t root = fork();
    if (root == 0)
        _exit(writeNumbersUpTo200(file, "Root"));
    EXPECT_EQ(runAsUser(MEMBER, [&] { return writeNumbersUpTo200(file, "Member"); }), 0);
    int status = 0;
    waitpid(root, &status, 0);
    EXPECT_EQ(status, 0) << "root must be able to write all numbers";
    EXPECT_EQ(readFileContent(file), longLine + "Root:200\nMember:200\n");
    EXPECT_EQ(readAccess(file), accessBefore);

    // MEMBER makes the file shorter. Nothing of the old text may remain at its end.
    EXPECT_EQ(runAsUser(MEMBER, [&] { return replaceKeyValue(file.c_str(), "Long", ""); }), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(file), "Long:\nRoot:200\nMember:200\n");

    // A user who is not in the access list cannot change the file.
    EXPECT_EQ(runAsUser(STRANGER, [&] { return replaceKeyValue(file.c_str(), "Long", "y"); }),
              RM_STATUS_ERROR_OPENING_RESOURCE);
    EXPECT_EQ(readAccess(file), accessBefore);
}

// Tries to write 200 bytes while files are limited to 100 bytes, like on a full disk. Call this function only in a
// child process, because the limit remains.
static int replaceFileOnFullDisk(const std::string& file)
{
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{100, 100};
    setrlimit(RLIMIT_FSIZE, &limit);
    return replaceFile(file.c_str(), std::string(200, 'x'));
}

TEST_F(FilesAccess, KeepsOldTextIfTheDiskIsFullWhileOverwriting)
{
    // The user MEMBER can write the file but not its directory. So his process has to overwrite the file in place.
    const std::string file = FOLDER + "full";
    ASSERT_TRUE(replaceFile(file.c_str(), "old", 0666));
    EXPECT_FALSE(runAsUser(MEMBER, [&] { return replaceFileOnFullDisk(file); }));
    EXPECT_EQ(readFileContent(file), "old");
}

TEST_F(FilesAccess, RootDoesNotFollowLinksOfOtherUsers)
{
    const std::string linkToFile = FOLDER + "link", linkToFolder = FOLDER + "folder";
    const std::string fileBehindFolder = linkToFolder + "/target";

    // There are two ways to the file /tmp/target: a link to the file itself, and a link to its directory.
    ASSERT_TRUE(replaceFile("/tmp/target", "old"));
    ASSERT_EQ(symlink("/tmp/target", linkToFile.c_str()), 0);
    ASSERT_EQ(symlink("/tmp", linkToFolder.c_str()), 0);

    // Root follows its own links.
    EXPECT_TRUE(replaceFile(linkToFile.c_str(), "through own link"));
    EXPECT_TRUE(replaceFile(fileBehindFolder.c_str(), "through own folder"));

    // The same links are refused when they belong to another user.
    ASSERT_EQ(lchown(linkToFile.c_str(), MEMBER, MEMBER), 0);
    ASSERT_EQ(lchown(linkToFolder.c_str(), MEMBER, MEMBER), 0);
    EXPECT_FALSE(replaceFile(linkToFile.c_str(), "through link of other user"));
    EXPECT_FALSE(replaceFile(fileBehindFolder.c_str(), "through folder of other user"));
    EXPECT_EQ(readFileContent("/tmp/target"), "through own folder");
}

namespace {
struct Access {
    uid_t owner;
    mode_t mode;
};
}  // namespace

static void setInstallDirectory(const std::string& path)
{
    strcpy(DIREZE_INSTALL_DIR, path.c_str());
}

TEST_F(FilesAccess, RootRunsOnlyScriptsThatNoOtherUserCanChange)
{
    // The script runs several times with other owners or permissions. Its output also shows whether $0 leads to the
    // directory of the script.
    constexpr int EXIT_STATUS = 3, REFUSED = -1;
    constexpr char SCRIPT[] =
        "#!/bin/sh\n"
        "cat \"$(dirname \"$0\")/beside\"\n"    // prints the file "beside", which is in the directory of the script
        "echo \"${0##*/} $*\"\n"                // prints the name of the script, and its arguments
        "cd \"$(dirname \"$0\")/..\" && pwd\n"  // prints the directory above
        "ls /proc/self/fd | wc -l\n"            // prints the number of descriptors
        "exit 3\n";
    const std::string directory = FOLDER + "scripts/", script = directory + "start.sh";
    ASSERT_EQ(mkdir(directory.c_str(), 0755), 0);
    ASSERT_TRUE(replaceFile((directory + "beside").c_str(), "beside\n"));
    const auto writeAndRunScript = [&](Access scriptAccess, Access directoryAccess) {
        replaceFile(script.c_str(), SCRIPT);
        chown(script.c_str(), scriptAccess.owner, 0);
        chmod(script.c_str(), scriptAccess.mode);
        chown(directory.c_str(), directoryAccess.owner, 0);
        chmod(directory.c_str(), directoryAccess.mode);
        const Descriptor output(open("/tmp/output", O_WRONLY | O_CREAT | O_TRUNC, 0600));
        return runTrustedScript({script, "a b"}, output.get());
    };

    // Only root can write the script and its directory. `ls` must have only four descriptors: the standard streams, and
    // the directory that it reads.
    constexpr Access SAFE = {ROOT, 0755};
    EXPECT_EQ(writeAndRunScript(SAFE, SAFE), EXIT_STATUS);
    EXPECT_EQ(readFileContent("/tmp/output"), "beside\nstart.sh a b\n/tmp/files\n4\n");

    // Another user owns the script or the directory, or can write it.
    constexpr Access OF_MEMBER = {MEMBER, 0755}, WRITABLE_FOR_GROUP = {ROOT, 0775}, WRITABLE_FOR_ALL = {ROOT, 0757};
    EXPECT_EQ(writeAndRunScript(OF_MEMBER, SAFE), REFUSED);
    EXPECT_EQ(writeAndRunScript(WRITABLE_FOR_GROUP, SAFE), REFUSED);
    EXPECT_EQ(writeAndRunScript(WRITABLE_FOR_ALL, SAFE), REFUSED);
    EXPECT_EQ(writeAndRunScript(SAFE, OF_MEMBER), REFUSED);
    EXPECT_EQ(writeAndRunScript(SAFE, WRITABLE_FOR_GROUP), REFUSED);
    EXPECT_EQ(readFileContent("/tmp/output"), "");

    // Members of the management groups can write the install directory. So for scripts in this directory, only the
    // script itself is checked, with its access list.
    setInstallDirectory(directory);
    constexpr Access INSTALL_DIRECTORY = {ROOT, 0777};
    EXPECT_EQ(writeAndRunScript(WRITABLE_FOR_GROUP, INSTALL_DIRECTORY), REFUSED);
    EXPECT_EQ(writeAndRunScript(SAFE, INSTALL_DIRECTORY), EXIT_STATUS);
    ASSERT_EQ(runProgram({"/usr/bin/setfacl", "-m", "g:1234:rwx", script}), 0);
    EXPECT_EQ(runTrustedScript({script}), REFUSED);

    // A pipe and a link in the place of the script are refused too.
    ASSERT_EQ(rename(script.c_str(), (script + ".real").c_str()), 0);
    ASSERT_EQ(mkfifo(script.c_str(), 0755), 0);
    EXPECT_EQ(runTrustedScript({script}), REFUSED);
    ASSERT_EQ(unlink(script.c_str()), 0);
    ASSERT_EQ(symlink("/bin/true", script.c_str()), 0);
    EXPECT_EQ(runTrustedScript({script}), REFUSED);
}

TEST_F(FilesAccess, LogsOnceWhyAScriptIsRefused)
{
    // Each row contains a script, its permissions, the permissions of its directory, and the reason that must be
    // logged.
    constexpr mode_t NO_FILE = 0;
    constexpr const char* NOT_LOGGED = nullptr;
    const struct {
        std::string name;
        mode_t mode, directoryMode;
        const char* reason;
    } rows[] = {
        {"safe.sh", 0755, 0755, NOT_LOGGED},  // is not refused
        {"none.sh", NO_FILE, 0755, NOT_LOGGED},
        {"shared.sh", 0775, 0755, "others than root can change it"},
        {"exposed.sh", 0755, 0775, "others than root can change its directory"},
    };
    const std::string directory = FOLDER + "refused/";
    ASSERT_EQ(mkdir(directory.c_str(), 0755), 0);
    const sim::SystemLog log;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const std::string script = directory + row.name;
        if (row.mode != NO_FILE) {
            // The script kills itself. So runTrustedScript() returns -1 even if it runs the script.
            ASSERT_TRUE(replaceFile(script.c_str(), "#!/bin/sh\nkill -9 $$\n"));
            ASSERT_EQ(chmod(script.c_str(), row.mode), 0);
        }
        ASSERT_EQ(chmod(directory.c_str(), row.directoryMode), 0);

        // Run the script twice. All attempts fail, but the second refusal must not be logged.
        EXPECT_EQ(runTrustedScript({script}), -1);
        EXPECT_EQ(runTrustedScript({script}), -1);
        const auto lines = log.take();
        ASSERT_EQ(lines.size(), row.reason == NOT_LOGGED ? 0u : 1u);
        if (row.reason != NOT_LOGGED) {
            EXPECT_EQ(lines[0].text, script + " is not run: " + row.reason);
        }
    }
}

TEST_F(FilesAccess, OpensOnlyRegularFilesForReading)
{
    // There are a file, a pipe, and two links to the file. One link belongs to root, and the other one to another user.
    const std::string file = FOLDER + "file", pipe = FOLDER + "pipe";
    const std::string ownLink = FOLDER + "ours", linkOfOtherUser = FOLDER + "theirs";
    ASSERT_TRUE(replaceFile(file.c_str(), "content", 0600));
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
    ASSERT_EQ(symlink(file.c_str(), ownLink.c_str()), 0);
    ASSERT_EQ(symlink(file.c_str(), linkOfOtherUser.c_str()), 0);
    ASSERT_EQ(lchown(linkOfOtherUser.c_str(), MEMBER, MEMBER), 0);

    constexpr int OPENED = 0;
    const struct {
        std::string path;
        // The expected errno codes of openRegularFile(): the first one if it follows the links of other users, and the
        // second one if it refuses them. OPENED means success.
        int errorIfFollowing, errorIfRefusing;
    } rows[] = {
        {file, OPENED, OPENED},
        {ownLink, OPENED, OPENED},
        {linkOfOtherUser, OPENED, EACCES},
        {pipe, EINVAL, EINVAL},
        {FOLDER, EINVAL, EINVAL},
        {"/dev/zero", EINVAL, EINVAL},
        {FOLDER + "none", ENOENT, ENOENT},
        {"", ENOENT, ENOENT},
    };
    for (const auto& row : rows) {
        for (const bool followsLinksOfOthers : {true, false}) {
            SCOPED_TRACE(row.path + (followsLinksOfOthers ? ", follows" : ", refuses") + " links of other users");
            const int expectedError = followsLinksOfOthers ? row.errorIfFollowing : row.errorIfRefusing;
            errno = 0;
            const Descriptor opened = openRegularFile(row.path, followsLinksOfOthers);
            const int error = opened ? OPENED : errno;
            EXPECT_EQ(error, expectedError);
            if (opened) {
                std::string content;
                EXPECT_TRUE(readWholeFile(opened.get(), content));
                EXPECT_EQ(content, "content");
            }
        }
    }

    // Another user cannot open a file of root.
    constexpr bool FOLLOW_LINKS_OF_OTHERS = true;
    EXPECT_EQ(runAsUser(MEMBER, [&] { return openRegularFile(file, FOLLOW_LINKS_OF_OTHERS) ? OPENED : errno; }),
              EACCES);
}
