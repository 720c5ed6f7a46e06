#include "common/security/Secrets.h"

#include <pthread.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "common/Lines.h"
#include "common/Log.h"
#include "common/Settings.h"

// Converts a hexadecimal text to the bytes of a key. Returns false if the text does not consist of exactly two digits
// for each byte.
static bool parseHexadecimalKey(std::string_view text, std::span<uint8_t> key)
{
    if (text.size() != 2 * key.size())
        return false;
    for (uint8_t& byte : key) {
        const char* end = text.data() + 2;
        if (std::from_chars(text.data(), end, byte, 16).ptr != end)
            return false;
        text.remove_prefix(2);
    }
    return true;
}

// Finds a secret key by its name, and returns it as a hexadecimal text. Do not use getKeyValue(): for
// "DownloadKek1Params", it would return the value of "DownloadKek1" (see Settings.h).
static std::string findSecretKeyInSettingsFile(const std::string& name)
{
    Lines lines;
    readLines(SECRET_SETTINGS_FILE, lines);
    const std::string start = name + ':';
    const auto line = std::ranges::find_if(lines, [&](const std::string& each) { return each.starts_with(start); });
    return line == lines.end() ? "" : line->substr(start.size(), line->find_first_of("\r\n") - start.size());
}

namespace {
struct KeyCache {
    std::mutex mutex;  // not held while the file is read, because fork() waits for this lock
    std::map<std::string, std::vector<uint8_t>, std::less<>> keys;
};
}  // namespace

static KeyCache& gKeyCache = *new KeyCache;  // never destroyed, because threads may still use it after main()

// Called after each fork, in the parent and in the child
static void unlockKeyCacheMutex()
{
    gKeyCache.mutex.unlock();
}

// A forked child uses its parent's keys, because it may be unable to read the file. So fork() waits until no thread is
// changing the cache.
static const int gForkGuard = pthread_atfork([] { gKeyCache.mutex.lock(); }, unlockKeyCacheMutex, unlockKeyCacheMutex);

bool getSecretKey(const char* name, std::span<uint8_t> key)
{
    auto& [mutex, cachedKeys] = gKeyCache;
    std::unique_lock lock(mutex);
    const auto found = cachedKeys.find(std::string_view(name));
    if (found != cachedKeys.end() && found->second.size() == key.size()) {
        std::ranges::copy(found->second, key.begin());
        return true;
    }
    lock.unlock();  // fork() waits for this lock, so do not hold it while the file is read
    std::vector<uint8_t> newKey(key.size());
    if (!parseHexadecimalKey(findSecretKeyInSettingsFile(name), newKey)) {
        trace(TRACE_SECURITY, "getSecretKey: no usable %s in %s\n", name, SECRET_SETTINGS_FILE);
        return false;
    }
    std::ranges::copy(newKey, key.begin());
    lock.lock();
    cachedKeys[name] = std::move(newKey);
    return true;
}
