// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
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
    // A link leads to a file with an access list.
    const TestFolder folder;
    const std::string file = folder.write("real", "old"), link = folder.path("link");
    acl_t list = acl_from_text("u::rw,g::r,g:2:rw,m::rw,o::-");
    ASSERT_EQ(acl_set_file(file.c_str(), ACL_TYPE_ACCESS, list), 0);
    acl_free(list);
    const std::string accessBefore = readAccess(file);
    ASSERT_EQ(symlink("real", link.c_str()), 0);

    // Replace the file through the link. The link and the access list of the file must remain.
    ASSERT_TRUE(replaceFile(link.c_str(), "new"));
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(folder.read("real"), "new");
    EXPECT_EQ(readAccess(file), accessBefore);
}

TEST(Files, NewFileGetsTheRequestedModeEvenIfThePathIsALink)
{
    // The link leads to a missing file. replaceFile() creates this file through the link.
    const TestFolder folder;
    ASSERT_EQ(symlink("real", folder.path("link").c_str()), 0);
    const mode_t mask = umask(077);  // would remove all permissions of other users, but must have no effect
    ASSERT_TRUE(replaceFile(folder.path("link").c_str(), "new", 0664));
    umask(mask);
    struct stat status;
    ASSERT_EQ(lstat(folder.path("real").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode, mode_t(S_IFREG | 0664));
}

// Tries to write 200 bytes to a file in a child process whose files are limited to 100 bytes. At the limit, the child
// receives SIGXFSZ. Returns its status from waitpid(), with the result of replaceFile() as the exit status.
static int replaceFileOnFullDisk(const std::string& file, void (*signalHandler)(int))
{
    const pid_t child = fork();
    if (child == 0) {
        signal(SIGXFSZ, signalHandler);
        const rlimit limit{100, 100};
        setrlimit(RLIMIT_FSIZE, &limit);
        _exit(replaceFile(file.c_str(), std::string(200, 'x')));
    }
    int status = 0;
    waitpid(child, &status, 0);
    return status;
}

TEST(Files, FailedReplacementKeepsTheOldFileAndLeavesNoOtherFile)
{
    const TestFolder folder;
    const std::string file = folder.write("file", "old");
    // The child ignores the signal that it receives when the file reaches the limit. Its exit status is the result of
    // replaceFile().
    const int status = replaceFileOnFullDisk(file, SIG_IGN);
    EXPECT_TRUE(WIFEXITED(status));
    EXPECT_EQ(WEXITSTATUS(status), false) << "replaceFile() must report the failure";
    EXPECT_EQ(folder.read("file"), "old");
    EXPECT_EQ(listDirectory(folder.path("").c_str()), std::vector<std::string>{"file"});
}

TEST(Files, ReplacesOnlyRegularFiles)
{
    const TestFolder folder;
    const std::string pipe = folder.path("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const Descriptor reader(open(pipe.c_str(), O_RDONLY | O_NONBLOCK));  // without a reader, writing would fail anyway
    EXPECT_FALSE(replaceFile(pipe.c_str(), "text"));
    EXPECT_TRUE(std::filesystem::is_fifo(pipe));
}

TEST(Files, NextWriterRemovesTemporaryFilesOfKilledWriters)
{
    // Another program has a file whose name looks like the name of a temporary file. It must never be removed.
    const TestFolder folder;
    const std::string file = folder.write("file", "old");
    folder.write("file.%not-ours", "");
    const auto countFiles = [&] { return listDirectory(folder.path("").c_str()).size(); };

    // Three writers are killed while they write. Each one leaves a temporary file, and the next one removes it. So
    // there is at most one temporary file beside the two other files.
    for (int writer = 0; writer < 3; ++writer) {
        const int status = replaceFileOnFullDisk(file, [](int) { raise(SIGKILL); });
        EXPECT_TRUE(WIFSIGNALED(status));
        EXPECT_EQ(countFiles(), 3u);
    }

    // A successful writer leaves no temporary file.
    folder.write("file", "new");
    EXPECT_EQ(countFiles(), 2u);

    // Writers that are still alive do not remove each other's temporary files: folder.write() checks that the file was
    // replaced.
    std::vector<std::jthread> living(4);
    for (std::jthread& writer : living)
        writer = std::jthread([&] {
            for (int i = 0; i < 25; ++i)
                folder.write("file", "newer");
        });
}

TEST(Files, ReadsFilesUpToTheSizeLimit)
{
    // Each file has exactly the size of the limit.
    const TestFolder folder;
    std::string content;
    for (const size_t size : {0, 1, 4095, 4096, 10000}) {
        const std::string expected(size, 'x');
        const std::string file = folder.write("file", expected);
        EXPECT_TRUE(readWholeFile(file.c_str(), content, size)) << size;
        EXPECT_EQ(content, expected);
    }

    // The file has 10000 bytes now, which is one more than the limit.
    EXPECT_FALSE(readWholeFile(folder.path("file").c_str(), content, 9999));
    EXPECT_EQ(errno, EFBIG);

    EXPECT_FALSE(readWholeFile(folder.path("none").c_str(), content));

    // The kernel reports the size 0 for this file, although it has content.
    EXPECT_TRUE(readWholeFile("/proc/self/maps", content));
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
    // Two child processes and two threads increment the same number 50 times each. No increment may be lost, so the
    // result is 200.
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
    constexpr int EXIT_STATUS = 7, FAILED = -1;
    const TestFolder folder;

    // The program prints its arguments and the number of its descriptors. It has four: the three standard streams and
    // the one that ls opens. So it has inherited none from this process.
    const Descriptor output(open(folder.path("output").c_str(), O_WRONLY | O_CREAT, 0600));
    const std::string script = "printf '<%s>' \"$@\"; ls /proc/self/fd | wc -l; exit 7";
    EXPECT_EQ(runProgram({"/bin/sh", "-c", script, "sh", "a b", "$(id);"}, output.get()), EXIT_STATUS);
    EXPECT_EQ(folder.read("output"), "<a b><$(id);>4\n");

    // The first program is missing, and the second one is killed.
    EXPECT_EQ(runProgram({folder.path("none")}), FAILED);
    EXPECT_EQ(runProgram({"/bin/sh", "-c", "kill -9 $$"}), FAILED);

    // This process ignores a signal, but the signal must still kill the program.
    signal(SIGUSR1, SIG_IGN);
    EXPECT_EQ(runProgram({"/bin/sh", "-c", "kill -USR1 $$"}), FAILED);
    signal(SIGUSR1, SIG_DFL);
}

TEST(Files, WaitsForProgramsIfTheirExitStatusIsLost)
{
    // There are two ways in which a process can make the kernel discard the exit status of its children.
    struct sigaction ignoreSignal = {}, discardStatus = {};
    ignoreSignal.sa_handler = SIG_IGN;
    discardStatus.sa_flags = SA_NOCLDWAIT;

    const TestFolder folder;
    const Descriptor output(open(folder.path("output").c_str(), O_WRONLY | O_CREAT, 0600));
    for (const struct sigaction& action : {ignoreSignal, discardStatus}) {
        SCOPED_TRACE(action.sa_flags == SA_NOCLDWAIT ? "SA_NOCLDWAIT" : "SIG_IGN");
        struct sigaction former;
        sigaction(SIGCHLD, &action, &former);
        EXPECT_EQ(runProgram({"/bin/sh", "-c", "sleep 0.1; echo done; exit 7"}, output.get()), 0)
            << "the status 7 is lost, and must be replaced by 0";
        EXPECT_EQ(runProgram({folder.path("none")}), -1) << "a missing program must still be reported";
        sigaction(SIGCHLD, &former, nullptr);
    }
    EXPECT_EQ(folder.read("output"), "done\ndone\n");
}

TEST(Files, DoesNotFindProcessesThatHaveEnded)
{
    // In a container, process 1 may never call wait(). Then a process that has ended remains as a zombie.

    const NamedProcess process("shortlived", NamedProcess::CHILD);
    const auto findPid = [] { return findProcess("shortlived", /* isDaemon */ false, [](const char*) {}); };
    EXPECT_EQ(findPid(), process.pid());

    // Wait until the process has ended. With WNOWAIT, it remains as a zombie.
    kill(process.pid(), SIGKILL);
    siginfo_t end;
    ASSERT_EQ(waitid(P_PID, process.pid(), &end, WEXITED | WNOWAIT), 0);
    EXPECT_EQ(findPid(), 0);
}
