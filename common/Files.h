// Reads and replaces files that other processes use at the same time, runs programs without a shell, and finds running
// programs.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

// A file descriptor that is closed by the destructor of this object.
class Descriptor {
public:
    explicit Descriptor(int fd = -1) : m_fd(fd) {}
    Descriptor(Descriptor&& other) noexcept : m_fd(other.release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept
    {
        if (this != &other)
            reset(other.release());
        return *this;
    }
    ~Descriptor() { reset(); }

    explicit operator bool() const { return m_fd >= 0; }
    int get() const { return m_fd; }
    int release()
    {
        int fd = m_fd;
        m_fd = -1;
        return fd;
    }
    void reset(int fd = -1);

private:
    int m_fd;
};

constexpr size_t MAX_FILE_SIZE = 16 << 20;
// These functions read a whole file. They return false and set errno if reading fails or if the file exceeds the limit.
bool readWholeFile(const char* path, std::string& content, size_t limit = MAX_FILE_SIZE);
bool readWholeFile(int fd, std::string& content, size_t limit = MAX_FILE_SIZE);

// Writes the whole text. Returns false and sets errno if this fails.
bool writeAll(int fd, std::string_view content);

// Lists the names in a directory, without "." and "..". The list is empty if the directory cannot be read.
std::vector<std::string> listDirectory(const char* path);

// Tries to lock or unlock a whole file without waiting. The type is F_WRLCK, F_RDLCK or F_UNLCK. The lock belongs to
// the open file, and not to the process. So the lock lasts until somebody unlocks the file, or until all copies of the
// descriptor are closed, including those of forked children.
bool tryLock(int fd, short type);
// Returns whether somebody has locked the file for writing. This does not include a lock through this descriptor.
bool isWriteLocked(int fd);

// Replaces the content of a file. Readers see either the old or the new content, and never a mixture. The function
// returns false and sets errno if it fails, for example because the disk is full. In this case, the old file remains.
//
// - The new content is written to a temporary file, which then gets the name of the old file. It also gets the owner,
//   the mode and the access list of the old file. If there was no old file, it gets the given mode.
// - If the caller may write the file but not its directory, the file is overwritten in place.
// - If the path is a symbolic link, the function replaces the file to which the link leads. But it fails if the link
//   belongs to another user than root and the caller (see FilesLinks.h).
// - Temporary files that remain from killed processes are removed.
bool replaceFile(const char* path, std::string_view content, unsigned mode = 0660);

// Returns whether a part of the path is a symbolic link that belongs neither to root nor to the caller. Another user
// can create such a link at any time after this check. So use the functions of FilesLinks.h to open or create files in
// directories that members of the management groups can write.
bool leadsThroughLinkOfOtherUser(const std::string& path);

// Returns whether a file or directory belongs to root, and no other user can write it.
bool isWritableOnlyByRoot(const struct stat& status);

// Runs a program without a shell, and waits for its end. arguments[0] is the path of the program. Its output goes to
// the descriptor `output`, or to /dev/null if there is none. Returns the exit status of the program, or -1 if it could
// not be started or was killed. If the calling program ignores SIGCHLD, the exit status is lost, and the function
// returns 0.
int runProgram(const std::vector<std::string>& arguments, int output = -1);

// Like runProgram(), for scripts that root runs. The script runs only if nobody else can change it: the file and its
// directory must belong to root, and no other user may be able to write them. There is one exception: members of the
// management groups can write the install directory, so for scripts directly in this directory only the file is
// checked.
//
// Returns -1 also if the script was refused. The reason is written to the system log, once for each script.
//
// The working directory of the script is its own directory. $0 is "./" and the name of the script. But if members can
// write the directory, $0 is "/proc/self/fd/3": the script is then started through a descriptor, so that nobody can
// replace it after the check.
int runTrustedScript(const std::vector<std::string>& arguments, int output = -1);

// These functions are for scripts that a forked child runs. The child must not write to the system log, because another
// thread of its parent may have locked this log during the fork. So the parent calls logIfScriptUntrusted() before the
// fork, and the child calls runTrustedScriptWithoutLog().
void logIfScriptUntrusted(const std::string& path);
int runTrustedScriptWithoutLog(const std::vector<std::string>& arguments, int output = -1);

// Returns the id of a process with this program name, or 0 if there is none. If isDaemon is set, only children of
// process 1 are considered. Any user can give his process this name, so processes of other users than root and the
// caller are ignored. If a process cannot be examined, it is skipped, and report() is called with the path in /proc,
// while errno contains the reason.
pid_t findProcess(std::string_view name, bool isDaemon, const std::function<void(const char* path)>& report);
