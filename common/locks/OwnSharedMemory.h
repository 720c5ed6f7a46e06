// Creates files in /dev/shm that only processes of root can change.
//
// Another user may already have created a file with the name that we need. This user could block or crash a process of
// root that uses the file. So root replaces the file by its own.
//
// The parameter `file` is the name of the file in /dev/shm. For a semaphore "/name", this is "sem.name".
#pragma once

#include <functional>
#include <string>

// Returns whether the file exists, belongs to root, and cannot be written by other users.
bool isSharedMemoryOwnedByRoot(const std::string& file);

enum class CreateResult {
    Created,
    UseExisting,  // The file already existed, or the caller is not root and cannot replace it.
    Refused,      // Root cannot create the file, and cannot replace the file of another user. Do not use that file.
    Busy,         // Another process of root held the lock for too long.
};

// Creates a file, unless root has already created it. create(suffix) must create a file whose name is `file` plus this
// suffix, and fail if such a file exists (O_EXCL). The suffix is not empty if the new file must replace the file of
// another user.
//
// Only a process that can hold RootLock("shm") replaces such a file.
CreateResult createSharedMemoryOwnedByRoot(const std::string& file,
                                           const std::function<bool(const std::string& suffix)>& create);
