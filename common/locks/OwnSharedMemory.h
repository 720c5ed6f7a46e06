// Creates files in /dev/shm that only processes of root can change.
//
// Every user can create files in /dev/shm. So another user may already have created a file with the name that we need.
// If root used this file, the other user could block our processes, or crash them by truncating the file. Therefore
// root replaces such a file by its own.
//
// The parameter `file` of these functions is the name of the file in /dev/shm. For a semaphore "/name", this is
// "sem.name".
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
// suffix, and fail if such a file exists (O_EXCL). The suffix is normally empty. It is not empty if another user has
// created the file: the new file then first needs a temporary name, until it takes the place of the old file.
//
// The function replaces the file of another user only while it holds RootLock("shm"). So the caller must be root, and
// must be able to create the file of this lock, which is in /run.
CreateResult createSharedMemoryOwnedByRoot(const std::string& file,
                                           const std::function<bool(const std::string& suffix)>& create);
