// Locks for files, with a time limit.
#pragma once

#include <chrono>

#include "common/Files.h"

// Like flock(), but waits only for a limited time, because every user who can open the file can lock it. Returns false
// if the file cannot be locked. errno is EWOULDBLOCK if the time limit was reached.
bool lockFileWithin(int fd, std::chrono::milliseconds limit);

// A lock between the threads and processes of root. Its file is /run/dovove-NAME.lock. Only root can open this file, so
// other users cannot hold the lock.
class RootLock {
public:
    RootLock(const char* name, std::chrono::milliseconds limit);
    ~RootLock();
    RootLock(const RootLock&) = delete;
    RootLock& operator=(const RootLock&) = delete;

    explicit operator bool() const { return m_isHeld; }
    // Returns whether another thread or process of root held the lock until the time limit. Also returns false if the
    // caller is not root, although there is no lock then.
    bool isBusy() const { return m_file && !m_isHeld; }

private:
    Descriptor m_file;
    bool m_isHeld = false;
};

// Prevents several threads or processes from changing the same file at the same time. Acquire this lock before you read
// the old file, and hold it until the new file is written. Do not write the file if the lock could not be acquired.
//
// To prevent deadlocks, do not acquire the semaphore of a port or a second FileChangeLock meanwhile. You may already
// hold a FileLock of Semaphores.h.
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
