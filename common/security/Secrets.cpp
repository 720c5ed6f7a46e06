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

static bool parseKey(std::string_view text, std::span<uint8_t> key)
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

// By its whole name: to getKeyValue the line of "DownloadKek1" would answer for "DownloadKek1Params" too.
static std::string textOfKey(const std::string& name)
{
    Lines lines;
    readLines(SECRET_SETTINGS_FILE, lines);
    const std::string start = name + ':';
    const auto line = std::ranges::find_if(lines, [&](const std::string& each) { return each.starts_with(start); });
    return line == lines.end() ? "" : line->substr(start.size(), line->find_first_of("\r\n") - start.size());
}

namespace {
struct KnownKeys {
    std::mutex mutex;  // not held while the file is read, since forks wait for it
    std::map<std::string, std::vector<uint8_t>, std::less<>> keys;
};
}  // namespace

static KnownKeys& gKnown = *new KnownKeys;  // for threads after main

static void unlockKeys()
{
    gKnown.mutex.unlock();
}

// A child keeps the keys: it may have given up the right to read them.
static const int gForkGuard = pthread_atfork([] { gKnown.mutex.lock(); }, unlockKeys, unlockKeys);

bool getSecretKey(const char* name, std::span<uint8_t> key)
{
    auto& [mutex, known] = gKnown;
    std::unique_lock lock(mutex);
    if (auto found = known.find(std::string_view(name)); found != known.end() && found->second.size() == key.size()) {
        std::ranges::copy(found->second, key.begin());
        return true;
    }
    lock.unlock();
    std::vector<uint8_t> read(key.size());
    if (!parseKey(textOfKey(name), read)) {
        trace(TRACE_SECURITY, "getSecretKey: no usable %s in %s\n", name, SECRET_SETTINGS_FILE);
        return false;
    }
    std::ranges::copy(read, key.begin());
    lock.lock();
    known[name] = std::move(read);
    return true;
}
