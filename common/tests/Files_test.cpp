// run: simhost
// run: threads
#include "common/Files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/acl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "common/locks/RootLock.h"
#include "simulation/testing/NamedProcess.h"
#include "simulation/testing/TestFolder.h"

// Returns the owner, the group and the access list of a file as a text.
static std::string readAccess(const std::string& path)
{
    struct stat status;
    stat(path.c_str(), &status);
    acl_t list = acl_get_file(path.c_str(), ACL_TYPE_ACCESS);
    char* text = acl_to_text(list, nullptr);
    const std::string access = std::to_string(status.st_uid) + ":" + std::to_string(status.st_gid) + "\n" + text;
    acl_free(text);
    acl_free(list);
    return access;
}

TEST(Files, ReplacingAFileKeepsLinkModeAndAccessList)
{
    const TestFolder folder;
    const std::string file = folder.write("real", "old");
    acl_t list = acl_from_text("u::rw,g::r,g:2:rw,m::rw,o::-");
    ASSERT_EQ(acl_set_file(file.c_str(), ACL_TYPE_ACCESS, list), 0);
    acl_free(list);
    const std::string access = readAccess(file);
    ASSERT_EQ(symlink("real", folder.path("link").c_str()), 0);

    ASSERT_TRUE(replaceFile(folder.path("link").c_str(), "new"));
    EXPECT_TRUE(std::filesystem::is_symlink(folder.path("link")));
    EXPECT_EQ(folder.read("real"), "new");
    EXPECT_EQ(readAccess(file), access);
}

TEST(Files, NewFileBehindALinkGetsTheRequestedMode)
{
    const TestFolder folder;
    ASSERT_EQ(symlink("real", folder.path("link").c_str()), 0);
    const mode_t mask = umask(077);  // must have no effect
    ASSERT_TRUE(replaceFile(folder.path("link").c_str(), "new", 0664));
    umask(mask);
    struct stat status;
    ASSERT_EQ(lstat(folder.path("real").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode, mode_t(S_IFREG | 0664));
}

// Runs the action in a child process whose files cannot become larger than this size. This has the same effect as a
// full disk.
static bool runWithFullDisk(size_t size, bool (*action)(const char* path), const std::string& path)
{
    const pid_t child = fork();
    if (child == 0) {
        signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{size, size};
        setrlimit(RLIMIT_FSIZE, &limit);
        _exit(action(path.c_str()));
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WEXITSTATUS(status);
}

TEST(Files, FailedReplacementKeepsTheOldFileAndLeavesNoOtherFile)
{
    const TestFolder folder;
    const std::string file = folder.write("file", "old");
    EXPECT_FALSE(runWithFullDisk(
        100, [](const char* path) { return replaceFile(path, std::string(200, 'x')); }, file));
    EXPECT_EQ(folder.read("file"), "old");
    const std::filesystem::directory_iterator entries(folder.path(""));
    EXPECT_EQ(std::distance(begin(entries), end(entries)), 1);
}

TEST(Files, ReplacesOnlyRegularFiles)
{
    const TestFolder folder;
    const std::string pipe = folder.path("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const Descriptor reader(open(pipe.c_str(), O_RDONLY | O_NONBLOCK));
    EXPECT_FALSE(replaceFile(pipe.c_str(), "text"));
    EXPECT_TRUE(std::filesystem::is_fifo(pipe));
}

TEST(Files, NextWriterRemovesTemporaryFilesOfKilledWriters)
{
    const TestFolder folder;
    const std::string file = folder.write("file", "old");
    folder.write("file.%not-ours", "");
    // Each killed writer leaves a temporary file. The next one removes it, so there are never more than three files.
    for (int writer = 0; writer < 3; ++writer) {
        runWithFullDisk(
            100,
            [](const char* path) {
                signal(SIGXFSZ, [](int) { raise(SIGKILL); });
                return replaceFile(path, std::string(200, 'x'));
            },
            file);
        EXPECT_EQ(listDirectory(folder.path("").c_str()).size(), 3u);
    }
    // A successful writer leaves only the file itself and the one with a similar name.
    folder.write("file", "new");
    EXPECT_EQ(listDirectory(folder.path("").c_str()).size(), 2u);

    // Writers that are still alive do not remove each other's temporary files: each write() checks that it succeeds.
    std::vector<std::jthread> living(4);
    for (std::jthread& writer : living)
        writer = std::jthread([&] {
            for (int i = 0; i < 25; ++i)
                folder.write("file", "newer");
        });
}

TEST(Files, ReadsFilesUpToTheSizeLimit)
{
    const TestFolder folder;
    std::string content;
    for (const size_t size : {0, 1, 4095, 4096, 10000}) {
        const std::string expected(size, 'x');
        const std::string file = folder.write("file", expected);
        EXPECT_TRUE(readWholeFile(file.c_str(), content, size)) << size;
        EXPECT_EQ(content, expected);
    }
    EXPECT_FALSE(readWholeFile(folder.path("file").c_str(), content, 9999));
    EXPECT_EQ(errno, EFBIG);
    EXPECT_FALSE(readWholeFile(folder.path("none").c_str(), content));
    EXPECT_TRUE(readWholeFile("/proc/self/maps", content));  // has the size 0
    EXPECT_NE(content.find("[stack]"), std::string::npos);
}

static void incrementNumberInFile(const std::string& file, int times)
{
    for (int i = 0; i < times; ++i) {
        const FileChangeLock lock(file.c_str());
        std::string content;
        readWholeFile(file.c_str(), content);
        replaceFile(file.c_str(), std::to_string(atoi(content.c_str()) + 1));
    }
}

TEST(Files, ChangeLockWorksBetweenThreadsAndProcesses)
{
    // Two child processes and two threads increment the same number 50 times each.
    const TestFolder folder;
    const std::string file = folder.path("count");  // does not exist yet
    pid_t children[2];
    for (pid_t& child : children) {
        child = fork();
        if (child == 0) {
            incrementNumberInFile(file, 50);
            _exit(0);
        }
    }
    std::thread threads[2];
    for (std::thread& thread : threads)
        thread = std::thread(incrementNumberInFile, file, 50);
    for (std::thread& thread : threads)
        thread.join();
    for (const pid_t child : children)
        waitpid(child, nullptr, 0);
    EXPECT_EQ(folder.read("count"), "200");
}

TEST(Files, StartedProgramsGetTheirArgumentsButNoDescriptorsOrSignalSettings)
{
    const TestFolder folder;
    // The program gets its arguments unchanged, and inherits no descriptor: it has the three standard streams and the
    // one that ls opens.
    const Descriptor output(open(folder.path("output").c_str(), O_WRONLY | O_CREAT, 0600));
    const std::string script = "printf '<%s>' \"$@\"; ls /proc/self/fd | wc -l; exit 7";
    EXPECT_EQ(runProgram({"/bin/sh", "-c", script, "sh", "a b", "$(id);"}, output.get()), 7);
    EXPECT_EQ(folder.read("output"), "<a b><$(id);>4\n");

    // A missing program, and one that is killed.
    EXPECT_EQ(runProgram({folder.path("none")}), -1);
    EXPECT_EQ(runProgram({"/bin/sh", "-c", "kill -9 $$"}), -1);

    // This process ignores a signal, but the signal still kills the program.
    signal(SIGUSR1, SIG_IGN);
    EXPECT_EQ(runProgram({"/bin/sh", "-c", "kill -USR1 $$"}), -1);
    signal(SIGUSR1, SIG_DFL);
}

TEST(Files, WaitsForProgramsIfTheirExitStatusIsLost)
{
    const TestFolder folder;
    // Both settings make the kernel discard the exit status of children.
    const Descriptor output(open(folder.path("output").c_str(), O_WRONLY | O_CREAT, 0600));
    struct sigaction ignored = {}, discarded = {}, former;
    ignored.sa_handler = SIG_IGN;
    discarded.sa_flags = SA_NOCLDWAIT;
    for (const struct sigaction& action : {ignored, discarded}) {
        sigaction(SIGCHLD, &action, &former);
        EXPECT_EQ(runProgram({"/bin/sh", "-c", "sleep 0.1; echo done; exit 7"}, output.get()), 0);
        EXPECT_EQ(runProgram({folder.path("none")}), -1);
        sigaction(SIGCHLD, &former, nullptr);
    }
    EXPECT_EQ(folder.read("output"), "done\ndone\n");
}

// In a container, process 1 may never call wait(). Then a process that has ended remains as a zombie.
TEST(Files, DoesNotFindProcessesThatHaveEnded)
{
    const NamedProcess process("shortlived", NamedProcess::CHILD);
    const auto findPid = [] { return findProcess("shortlived", false, [](const char*) {}); };
    EXPECT_EQ(findPid(), process.pid());
    kill(process.pid(), SIGKILL);
    siginfo_t end;
    ASSERT_EQ(waitid(P_PID, process.pid(), &end, WEXITED | WNOWAIT), 0);
    EXPECT_EQ(findPid(), 0);
}
