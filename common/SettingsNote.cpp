#include "common/SettingsNote.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "common/Files.h"

namespace {
struct NotedSetting {
    const char *file, *key;
};
}  // namespace

static constexpr NotedSetting NOTED_SETTINGS[] = {
    {MAIN_SETTINGS_FILE, "InstallDir"},     {MAIN_SETTINGS_FILE, "OptDir"},       {MAIN_SETTINGS_FILE, "RepositoryDir"},
    {MAIN_SETTINGS_FILE, "LogFilePath"},    {MAIN_SETTINGS_FILE, "ConfFilePath"}, {DISC_SETTINGS_FILE, "LOG_PATH"},
    {DISC_SETTINGS_FILE, "DISCO_LOG_PATH"},
};

bool isNotedSetting(const char* path, const char* key)
{
    const auto isAsked = [&](const NotedSetting& noted) {
        std::error_code missing;
        return strcmp(key, noted.key) == 0 &&
               (strcmp(path, noted.file) == 0 || std::filesystem::equivalent(path, noted.file, missing));
    };
    return std::ranges::any_of(NOTED_SETTINGS, isAsked) && geteuid() == 0;
}

static bool isMissing(const char* file)
{
    return access(file, F_OK) != 0 && errno == ENOENT;
}

bool writeSettingsNote()
{
    std::string note;
    for (const auto& [file, key] : NOTED_SETTINGS) {
        char value[256];
        if (getKeyValue(file, key, value, sizeof value) == RM_STATUS_ERROR_OPENING_RESOURCE && !isMissing(file))
            return false;
        note += std::string(key) + ':' + value + '\n';
    }
    return replaceFile(SETTINGS_NOTE_FILE, note, 0600);
}

// Each change puts a new file in place of the old one, which a member may still have open.
static bool restore(const NotedSetting& noted)
{
    char value[256];
    if (getKeyValue(SETTINGS_NOTE_FILE, noted.key, value, sizeof value) == RM_STATUS_ERROR_OPENING_RESOURCE)
        return false;
    if (*value)
        return replaceKeyValue(noted.file, noted.key, value) == RM_STATUS_OK;
    return isMissing(noted.file) || removeKey(noted.file, noted.key) == RM_STATUS_OK;
}

bool restoreNotedSettings()
{
    return std::ranges::all_of(NOTED_SETTINGS, restore) && unlink(SETTINGS_NOTE_FILE) == 0;
}
