// Changing files that others read and write at the same time, running programs without a shell, and finding running
// ones.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

// A descriptor that is closed when it goes.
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
// The whole file, or false with errno.
bool readWholeFile(const char* path, std::string& content, size_t limit = MAX_FILE_SIZE);
bool readWholeFile(int fd, std::string& content, size_t limit = MAX_FILE_SIZE);

// Writes all of it, or false with errno.
bool writeAll(int fd, std::string_view content);

// The names in a directory but "." and ".."; none when it cannot be read.
std::vector<std::string> listDirectory(const char* path);

// The lock of a file (F_WRLCK, F_RDLCK, F_UNLCK). Unless it is given back, it stays until the last copy of its
// descriptor is closed, also by a forked child.
bool tryLock(int fd, short type);
bool isWriteLocked(int fd);  // somebody has it locked for writing

// Replaces a file's content so that readers see the old text or the new one, never a part, and a failure (a full
// disk too) leaves the old file: writes a temporary file beside it, gives it the old one's owner, mode and access
// list, checks write and close, renames. Follows a symbolic link to the file behind it, but no foreign one (see below).
// Who may write the file but not its directory rewrites it in place. A file that is not there yet gets the given mode.
// Removes the temporary files that killed writers of this file have left. False with errno.
bool replaceFile(const char* path, std::string_view content, unsigned mode = 0660);

// Whether a part of the path is a symbolic link that belongs neither to root nor to the caller. That may change a
// moment later: to open or make something where members of the management groups may write, use FilesLinks.h.
bool leadsThroughForeignLink(const std::string& path);

// Whether it belongs to root and nobody else can write it.
bool isWritableOnlyByRoot(const struct stat& status);

// Runs a program directly (arguments[0] is its path) and waits for it. Its output goes to the descriptor, or
// nowhere. Returns the exit status, -1 when it could not be run or was killed. In a program that ignores or collects
// its children nobody may learn how one has ended: then 0.
int runProgram(const std::vector<std::string>& arguments, int output = -1);

// The same for scripts that root runs: only when the opened file belongs to root and nobody else can write it, and
// neither its directory; what was checked is what runs. Members of the management groups may write the install
// directory itself, so for a script that lies right in there only the file counts. -1 when it was not run; the system
// log tells why, once for each script, unless there is none.
// The script starts in its own directory. It finds that through $0 too, but not when it lies in the install directory.
int runTrustedScript(const std::vector<std::string>& arguments, int output = -1);

// For a script that a forked child runs: threads of its parent may have held the system log's lock at the fork. So the
// parent tells whether it will be refused, and the child runs it without a word.
void logIfScriptUntrusted(const std::string& path);
int runTrustedScriptWithoutLog(const std::vector<std::string>& arguments, int output = -1);

// The process that runs the program of this name, or 0. A daemon is a child of process 1. Anybody can give a process
// any name, so only those of root and of the caller count. Processes that cannot be looked at are passed over:
// report(path) hears of them, with errno.
pid_t findProcess(std::string_view name, bool isDaemon, const std::function<void(const char* path)>& report);
