// The steps that start and stop the library, except for the connections to remote hosts. A step that fails prints a
// message, which begins with callerName.
#pragma once

#include <cstdint>
#include <mutex>

// Guards the use count of the library, which is the number of starts minus the number of stops. A thread also holds
// this mutex while it starts or stops the library.
extern std::mutex gUseCountLock;

// An object of this class exists while a function starts or stops the library. If the process forks during this time,
// the library of the child is incomplete. Then the use count of the child is set to 0, so that the child must start the
// library again.
class LibraryChange {
public:
    explicit LibraryChange(int32_t& useCount);
    ~LibraryChange();
    LibraryChange(const LibraryChange&) = delete;
    LibraryChange& operator=(const LibraryChange&) = delete;
};

// The steps that return a bool return false if they fail.

// Reads the installation directories from the settings, and sets the paths of all files in these directories.
bool readInstallDirectories(const char* callerName);
bool readFirmwareRepositoryPath(const char* callerName);
void openLog();
// If one of the next two functions fails, the library starts nevertheless: programs can still use parts of it.
bool loadHbaApiAndFindAdapters(const char* callerName);
bool allowWorkAndCreatePortSemaphores(const char* callerName);

// Stops the tests and the changes of port names, and waits for downloads and other work that must not be interrupted.
// Then closes the semaphores of the ports.
void endWorkAndClosePortSemaphores();
