// Locks of files. They give up when others keep them for too long, and keep root's processes apart.
#pragma once

#include <chrono>

#include "common/Files.h"

// As flock() for an exclusive lock, but when others keep it for that long it gives up: whoever can open a file can lock
// it. False with errno, EWOULDBLOCK after the limit. Tries every few milliseconds, so it gets its turn beside busy
// callers.
bool lockWithin(int fd, std::chrono::milliseconds limit);

// Keeps root's processes apart, and their threads. The file is /run/dovove-NAME.lock with mode 0600, so nobody else can
// hold it. Tries every few milliseconds until the time is over.
class RootLock {
public:
    RootLock(const char* name, std::chrono::milliseconds limit);
    ~RootLock();
    RootLock(const RootLock&) = delete;
    RootLock& operator=(const RootLock&) = delete;

    explicit operator bool() const { return m_isHeld; }
    // Another of root's processes kept it. Who is not root, or has no /run to write in, has neither this nor the lock.
    bool isBusy() const { return m_file && !m_isHeld; }

private:
    Descriptor m_file;
    bool m_isHeld = false;
};

// Serialises changes of one file between threads and processes, from reading it to having replaced it. False when
// others kept it for too long: then nothing may be written. Has nothing to do with the named locks of Semaphores.h,
// which callers may already hold. Who holds it takes no port and no second one, be it for another file.
class FileChangeLock {
public:
    explicit FileChangeLock(const char* path);
    ~FileChangeLock();
    FileChangeLock(const FileChangeLock&) = delete;
    FileChangeLock& operator=(const FileChangeLock&) = delete;

    explicit operator bool() const { return m_isHeld; }

private:
    bool lock(const char* path, std::chrono::milliseconds limit);

    const RootLock m_rootLock;
    Descriptor m_file;
    bool m_isHeld = false;
};
