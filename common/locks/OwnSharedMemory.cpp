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

// Replaces a file of another user. The new file is created under another name, and then exchanged with the old one in a
// single step. If the old file were removed first, the other user could create the next one at once. A mount point
// cannot be exchanged. It stays, because it may come from the administrator.
static bool replaceForeignFile(const std::string& file, const std::function<bool(const std::string&)>& create)
{
    constexpr int ATTEMPTS = 100;  // the other user may remove and create his file again and again
    uint8_t random[8] = {};
    (void)!getrandom(random, sizeof random, 0);
    const std::string suffix = "." + hexText(random, sizeof random);
    const std::string path = pathOf(file), temporaryPath = path + suffix;
    bool isReplaced = false;
    if (!create(suffix))
        return false;
    for (int attempt = 0; attempt < ATTEMPTS && !isReplaced && !isRootSharedMemory(file); ++attempt)
        isReplaced =
            renameat2(AT_FDCWD, temporaryPath.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0 || create("");
    remove(temporaryPath.c_str());  // fails if the other user has created a directory with files in it
    return isReplaced;
}

// The lock prevents two processes that start at the same time from replacing each other's file.
CreateResult createRootSharedMemory(const std::string& file, const std::function<bool(const std::string&)>& create)
{
    if (isRootSharedMemory(file))
        return CreateResult::UseExisting;
    const RootLock lock("shm", 3s);
    if (lock.isBusy())
        return CreateResult::Busy;
    if (create("") || (lock && replaceForeignFile(file, create)))
        return CreateResult::Created;
    return lock && !isRootSharedMemory(file) ? CreateResult::Refused : CreateResult::UseExisting;
}
