#include "common/SettingsNote.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "common/Files.h"
#include "common/SettingsLines.h"
#include "common/locks/RootLock.h"

namespace {
// A setting that the settings note contains, so that members of the management groups cannot change it for programs of
// root.
struct ProtectedSetting {
    const char *file, *key;
};
}  // namespace

static constexpr char SECURE_MODE[] = "SecureManagement";

static constexpr ProtectedSetting PROTECTED_SETTINGS[] = {
    {MAIN_SETTINGS_FILE, "InstallDir"},     {MAIN_SETTINGS_FILE, "OptDir"},       {MAIN_SETTINGS_FILE, "RepositoryDir"},
    {MAIN_SETTINGS_FILE, "LogFilePath"},    {MAIN_SETTINGS_FILE, "ConfFilePath"}, {DISC_SETTINGS_FILE, "LOG_PATH"},
    {DISC_SETTINGS_FILE, "DISCO_LOG_PATH"}, {MAIN_SETTINGS_FILE, SECURE_MODE},
};

// Returns whether this process must read the setting from the settings note instead of the settings file `path`. The
// settings note is a file with a copy of the protected settings (see SettingsNote.h).
bool mustBeReadFromSettingsNote(const char* path, std::string_view key)
{
    const auto isThisSetting = [&](const ProtectedSetting& setting) {
        std::error_code missing;
        return key == setting.key &&
               (strcmp(path, setting.file) == 0 || std::filesystem::equivalent(path, setting.file, missing));
    };
    // Only root can read the settings note. All other users read and write the settings files.
    return std::ranges::any_of(PROTECTED_SETTINGS, isThisSetting) && geteuid() == 0;
}

bool isCopiedInSettingsNote(std::string_view note, std::string_view key)
{
    // copySettingsToNote() copies all protected settings to the note. Only SECURE_MODE can be missing, because older
    // versions did not copy it.
    const bool canBeMissing = key == SECURE_MODE;
    return !canBeMissing || findValue(note, key);
}

// Writes the settings note: a file with a copy of all protected settings, which only root can read and write.
bool copySettingsToNote()
{
    const FileChangeLock lock(SETTINGS_NOTE_FILE);
    std::string note;
    for (const auto& [file, key] : PROTECTED_SETTINGS) {
        char value[256];
        if (getKeyValue(file, key, value, sizeof value) == RM_STATUS_ERROR_OPENING_RESOURCE) {
            // If the file does not exist, the setting has no value, and getKeyValue() has returned an empty text. But
            // if the file exists and cannot be read, the settings note would be incomplete.
            const bool isMissing = access(file, F_OK) != 0 && errno == ENOENT;
            if (!isMissing)
                return false;
        }
        note += formatSettingsLine({key, value});
    }
    return lock && replaceFile(SETTINGS_NOTE_FILE, note, 0600);
}

// Writes the protected settings from the settings note back to `file`. Always replaces the file, because a member of
// the management groups may still have the old file open for writing.
static bool restoreSettingsFromNote(const char* file)
{
    const FileChangeLock lock(file);
    std::string note, settings;
    if (!lock || !readWholeFile(SETTINGS_NOTE_FILE, note))
        return false;
    const bool isMissing = !readWholeFile(file, settings);
    if (isMissing && errno != ENOENT)
        return false;
    for (const ProtectedSetting& setting : PROTECTED_SETTINGS) {
        if (strcmp(setting.file, file) != 0 || !isCopiedInSettingsNote(note, setting.key))
            continue;
        const std::string_view value = findValue(note, setting.key).value_or("");
        // An empty value in the note means that the settings file did not contain the setting when the note was
        // written. An empty line removes the setting from the file.
        const std::string line = value.empty() ? "" : formatSettingsLine({setting.key, value});
        settings = replaceOrAppendLine(settings, setting.key, line);
    }
    const bool hasNothingToWrite = isMissing && settings.empty();
    return hasNothingToWrite || replaceSettingsFile(file, settings, SETTINGS_FILE_MODE);
}

// Writes the protected settings back to the settings files, and removes the settings note. Root then reads all settings
// from the settings files again.
bool restoreSettingsAndRemoveNote()
{
    if (!restoreSettingsFromNote(MAIN_SETTINGS_FILE) || !restoreSettingsFromNote(DISC_SETTINGS_FILE))
        return false;
    // Without this lock, another process that is just changing the settings note could create it again.
    const FileChangeLock lock(SETTINGS_NOTE_FILE);
    return lock && unlink(SETTINGS_NOTE_FILE) == 0;
}
