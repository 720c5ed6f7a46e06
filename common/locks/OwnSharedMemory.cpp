#include "common/locks/OwnSharedMemory.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>

#include <cstdio>

#include "common/Files.h"
#include "common/HexText.h"
#include "common/locks/RootLock.h"

using namespace std::chrono_literals;

static constexpr char NO_SUFFIX[] = "";  // for create(), which then creates the file with its final name

static std::string getSharedMemoryPath(const std::string& file)
{
    return "/dev/shm/" + file;
}

bool isSharedMemoryOwnedByRoot(const std::string& file)
{
    struct stat status;
    return lstat(getSharedMemoryPath(file).c_str(), &status) == 0 && isWritableOnlyByRoot(status);
}

// Replaces a file of another user. create(suffix) creates the new file under a temporary name. Then the two files are
// exchanged in one step, because the other user could create a removed file again at once.
//
// Returns false if another process of root has replaced the file, or if the file is a mount point.
static bool replaceFileOfOtherUser(const std::string& file, const std::function<bool(const std::string&)>& create)
{
    // The exchange fails if the other user has just removed his file, and create() fails if he has created it again. So
    // the function tries several times.
    constexpr int ATTEMPTS = 100;
    uint8_t random[8] = {};
    (void)!getrandom(random, sizeof random, 0);  // if this fails, the temporary name contains only zeros
    const std::string suffix = "." + hexText(random, sizeof random);
    const std::string path = getSharedMemoryPath(file), temporaryPath = path + suffix;
    bool isReplaced = false;
    if (!create(suffix))
        return false;
    for (int attempt = 0; attempt < ATTEMPTS && !isReplaced && !isSharedMemoryOwnedByRoot(file); ++attempt)
        isReplaced = renameat2(AT_FDCWD, temporaryPath.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0 ||
                     create(NO_SUFFIX);
    // After an exchange, the temporary path leads to the file of the other user. If this is a directory with contents,
    // it cannot be removed, and remains.
    remove(temporaryPath.c_str());
    return isReplaced;
}

CreateResult createSharedMemoryOwnedByRoot(const std::string& file,
                                           const std::function<bool(const std::string&)>& create)
{
    if (isSharedMemoryOwnedByRoot(file))
        return CreateResult::UseExisting;
    // Without this lock, two processes that start at the same time could replace each other's file. A process that is
    // not root cannot get the lock, and continues without it.
    const RootLock lock("shm", 3s);
    if (lock.isBusy())
        return CreateResult::Busy;
    if (create(NO_SUFFIX))
        return CreateResult::Created;
    // create() has failed, usually because there is a file of another user. Only root can replace this file. All others
    // try to use it.
    if (!lock)
        return CreateResult::UseExisting;
    if (replaceFileOfOtherUser(file, create))
        return CreateResult::Created;
    const bool hasOtherProcessCreatedFile = isSharedMemoryOwnedByRoot(file);
    return hasOtherProcessCreatedFile ? CreateResult::UseExisting : CreateResult::Refused;
}
