// The steps of the library's start and end that concern this host alone. Those that fail say so on standard output,
// under the name of the call.
#pragma once

#include <cstdint>
#include <mutex>

// Held by who starts or ends the library, or joins or leaves its users: one thread at a time.
extern std::mutex gUseCountLock;

// While one exists, the library is half started or half ended. That takes seconds and runs programs, so no fork waits
// for it: a child that is forked meanwhile has no users, and begins anew. Any other child keeps the library.
class LibraryChange {
public:
    explicit LibraryChange(int32_t& useCount);
    ~LibraryChange();
    LibraryChange(const LibraryChange&) = delete;
    LibraryChange& operator=(const LibraryChange&) = delete;
};

bool initDirectoryPaths(const char* callerName);  // and builds all paths from them
bool readRepositoryPath(const char* callerName);
void openLog();
// After a failure of these two the rest can still be used.
bool loadHbaApiAndFindAdapters(const char* callerName);
bool openSemaphores(const char* callerName);

// Returns when nothing of this process is under way any more that would leave an adapter in between.
void endWorkAndCloseSemaphores();
