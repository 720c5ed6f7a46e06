// Shared memory that only root's processes can change.
//
// It lies where everybody may create files, so any account may have been there first. Whoever used a stranger's could
// be locked out or held up by him, or killed, as by cutting the file. So root puts its own in the place of it.
//
// Files are named as in /dev/shm: a semaphore "/name" is "sem.name" there.
#pragma once

#include <functional>
#include <string>

// Whether it is there, and root's own.
bool isRootSharedMemory(const std::string& file);

enum class CreateResult {
    Created,
    UseExisting,  // it is there already, or the caller has to do with what others have made
    Refused,  // root can neither make it nor replace a stranger's, and must not use that
    Busy,     // another of root's processes was at it for too long
};

// Makes it, unless root has it already. create() gets what to add to the usual name, and creates exclusively. Who is
// not root, or has no RootLock, creates it only where nothing is.
CreateResult createRootSharedMemory(const std::string& file, const std::function<bool(const std::string& suffix)>& create);
