#include "common/locks/OwnSharedMemory.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>

#include <cstdio>

#include "common/Files.h"
#include "common/HexText.h"
#include "common/locks/RootLock.h"

using namespace std::chrono_literals;

static std::string pathOf(const std::string& file)
{
    return "/dev/shm/" + file;
}

bool isRootSharedMemory(const std::string& file)
{
    struct stat status;
    return lstat(pathOf(file).c_str(), &status) == 0 && isWritableOnlyByRoot(status);
}

// One is made beside the stranger's and exchanged for it in one step: between two steps he could always put the next
// one there. What something is mounted on cannot be exchanged, and stays: that may be the administrator's.
static bool replaceStrangers(const std::string& file, const std::function<bool(const std::string&)>& create)
{
    constexpr int ATTEMPTS = 100;  // he may take his away and put it there again
    uint8_t random[8] = {};
    (void)!getrandom(random, sizeof random, 0);
    const std::string suffix = "." + hexText(random, sizeof random);
    const std::string path = pathOf(file), other = path + suffix;
    bool isMade = false;
    if (!create(suffix))
        return false;
    for (int attempt = 0; attempt < ATTEMPTS && !isMade && !isRootSharedMemory(file); ++attempt)
        isMade = renameat2(AT_FDCWD, other.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0 || create("");
    remove(other.c_str());  // a directory that is not empty stays there
    return isMade;
}

// All of it happens under one lock: else two processes that start together could remove each other's.
CreateResult createRootSharedMemory(const std::string& file, const std::function<bool(const std::string&)>& create)
{
    if (isRootSharedMemory(file))
        return CreateResult::UseExisting;
    const RootLock lock("shm", 3s);
    if (lock.isBusy())
        return CreateResult::Busy;
    if (create("") || (lock && replaceStrangers(file, create)))
        return CreateResult::Created;
    return lock && !isRootSharedMemory(file) ? CreateResult::Refused : CreateResult::UseExisting;
}
