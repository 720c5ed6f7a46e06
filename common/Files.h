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

// Locks or unlocks a whole file without waiting. The type is F_WRLCK, F_RDLCK or F_UNLCK. The lock lasts until all
// copies of the descriptor are closed, including those of forked children.
bool tryLock(int fd, short type);
// Returns whether somebody has locked the file for writing. This does not include a lock through this descriptor.
bool isWriteLocked(int fd);

// Replaces the content of a file. Readers see either the old or the new content, and never a mixture. If the function
// fails, it returns false and sets errno, and the old file remains.
//
// - The new file gets the owner, the mode and the access list of the old file. If there is no old file, it gets this
//   mode.
// - If the caller may not write the directory, the old file is overwritten in place.
// - Symbolic links are followed, except for links of other users (see FilesLinks.h).
bool replaceFile(const char* path, std::string_view content, unsigned mode = 0660);

// Returns whether a part of the path is a symbolic link that belongs neither to root nor to the caller. Another user
// can also create such a link after this check (see FilesLinks.h).
bool leadsThroughLinkOfOtherUser(const std::string& path);

// Returns whether a file or directory belongs to root, and no other user can write it.
bool isWritableOnlyByRoot(const struct stat& status);

// Runs the program arguments[0] without a shell, and waits for its end. `output` receives its output. Returns the exit
// status, or -1 if the program could not run or was killed. If the caller ignores SIGCHLD, the result is 0.
int runProgram(const std::vector<std::string>& arguments, int output = -1);

// Like runProgram(), for scripts that root runs. Returns -1 also if another user could change the script or its
// directory. The system log contains the reason.
//
// Scripts in the install directory are allowed even if the management groups can write this directory. They are then
// started through a descriptor, so that nobody can replace them after the check. Their $0 is "/proc/self/fd/3", and
// otherwise "./" and the name. The working directory is the directory of the script.
int runTrustedScript(const std::vector<std::string>& arguments, int output = -1);

// A forked child must not write to the system log, which another thread may have locked during the fork. So the parent
// first calls logIfScriptUntrusted(), and the child then runs the script without the log.
void logIfScriptUntrusted(const std::string& path);
int runTrustedScriptWithoutLog(const std::vector<std::string>& arguments, int output = -1);

// Returns the id of a process with this name, or 0. Any user can choose this name, so only processes of root and of the
// caller count. If isDaemon is set, only children of process 1 count. report() is called for a process that cannot be
// examined, with the reason in errno.
pid_t findProcess(std::string_view name, bool isDaemon, const std::function<void(const char* path)>& report);
