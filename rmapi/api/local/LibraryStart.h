// The steps to start and to stop the library that concern only this host. RM_InitLib() and LRM_InitLib() call them. If
// a step fails, it prints a message with the name of its caller to the standard output.
#pragma once

#include <cstdint>
#include <mutex>

// Guards the use count of the library. A thread also holds this mutex while it starts or stops the library.
extern std::mutex gUseCountLock;

// Exists while the library is being started or stopped. This can take seconds, and fork() does not wait for it. If the
// process forks in the meantime, the use count of the child is 0, and the child has to start the library again. After a
// fork at any other time, the child can use the library of its parent.
class LibraryChange {
public:
    explicit LibraryChange(int32_t& useCount);
    ~LibraryChange();
    LibraryChange(const LibraryChange&) = delete;
    LibraryChange& operator=(const LibraryChange&) = delete;
};

// These functions return false if they fail.
bool initDirectoryPaths(const char* callerName);  // also sets the paths of all files in these directories
bool readRepositoryPath(const char* callerName);
void openLog();
// The library can be used even if one of these two functions fails.
bool loadHbaApiAndFindAdapters(const char* callerName);
bool openSemaphores(const char* callerName);

// Stops the tests and the changes of port names, and waits for downloads and other work that must not be interrupted.
// Then closes the semaphores of the ports.
void endWorkAndCloseSemaphores();
