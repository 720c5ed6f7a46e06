#include "common/DiscSettings.h"

#include <fcntl.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "common/FilesLinks.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"

static constexpr int NO_LOCK = -1;
static constexpr int FAILED = 1;

// Acquires the lock of the discovery settings. Before RM_InitLib(), there is no lock, and the function returns true.
// Each call opens the file again, because threads with the same descriptor would not exclude each other.
static bool lockDiscoverySettings(int* lock)
{
    constexpr int UNUSED = 0;
    *lock = NO_LOCK;
    const int created = RM_createSemaphore(UNUSED, DISC_SETTINGS_LOCK, lock);
    if (created == LOCK_DIRECTORY_MISSING)
        return true;
    // These two messages are part of the output of the product, so they keep their spelling. They mean
    // RM_createSemaphore() and RM_acquireSemaphore().
    if (!created) {
        puts("\n  ERROR: LockFile:  riz_sem_create failed");
        return false;
    }
    if (RM_acquireSemaphore(*lock))
        return true;
    puts("\n: Error: LockFile: acquirer sem failed");
    RM_closeSemaphore(*lock);
    return false;
}

static bool unlockDiscoverySettings(int lock)
{
    if (lock == NO_LOCK)
        return true;
    const bool released = RM_releaseSemaphore(lock);
    if (!released)
        puts("\n: Error: UnLockFile: sem release failed");
    RM_closeSemaphore(lock);
    return released;
}

static int changeDiscoverySetting(const char* caller, const char* key, const char* value)
{
    int lock;
    if (!lockDiscoverySettings(&lock)) {
        printf("\n  ERROR: %s:  LockFile failed\n", caller);
        return FAILED;
    }
    const int status = replaceKeyValue(DISC_SETTINGS_FILE, key, value);
    if (unlockDiscoverySettings(lock))
        return status;
    printf("\n  ERROR: %s:  UnlockFile failed\n", caller);
    return FAILED;
}

void getDiscConfigIntValue(int32_t* value, const char* key)
{
    char text[256];
    getDiscConfigStrValue(text, sizeof text, key);
    // strtoll() can also parse 0xFFFFFFFF, which becomes -1 in the 32-bit result.
    if (*text)
        *value = strtoll(text, nullptr, 0);
}

// Reads a text from the settings of discovery.
void getDiscConfigStrValue(char* value, uint32_t size, const char* key)
{
    if (size)
        getKeyValue(DISC_SETTINGS_FILE, key, value, int(size));
}

int setDiscConfigIntValue(int32_t value, const char* key)
{
    return changeDiscoverySetting(__func__, key, std::to_string(value).c_str());
}

int setDiscConfigStrValue(const char* value, const char* key)
{
    return changeDiscoverySetting(__func__, key, value);
}

Descriptor openConfiguredLog(const char* modeKey, const char* pathKey, int32_t& mode)
{
    mode = 0;
    getDiscConfigIntValue(&mode, modeKey);
    char path[256];
    getDiscConfigStrValue(path, sizeof path, pathKey);
    return mode && *path ? openUnlessLinkOfOtherUser(path, O_WRONLY | O_APPEND | O_CREAT, 0666) : Descriptor();
}
