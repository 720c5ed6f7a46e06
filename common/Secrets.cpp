#include "common/Secrets.h"

#include <charconv>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "common/Log.h"
#include "common/Settings.h"

static bool parseKey(std::string_view text, SecretKey& key)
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

bool getSecretKey(const char* name, SecretKey& key)
{
    static std::mutex lock;
    static auto& known = *new std::map<std::string, SecretKey, std::less<>>;  // stays for threads that outlive main

    std::lock_guard guard(lock);
    if (auto found = known.find(std::string_view(name)); found != known.end()) {
        key = found->second;
        return true;
    }
    char text[256];
    SecretKey read;
    if (getKeyValue(SECRET_SETTINGS_FILE, name, text, sizeof text) != RM_STATUS_OK || !parseKey(text, read)) {
        trace(TRACE_SECURITY, "getSecretKey: no usable %s in %s\n", name, SECRET_SETTINGS_FILE);
        return false;
    }
    key = known[name] = read;
    return true;
}
