// The note of the settings that tell root where to write.
//
// While the management groups may write the settings files, a member could send root's logs, locks and grants anywhere.
// So these settings are noted first, in a file that only root can write, and as long as the note exists getKeyValue
// answers root from it. It has the form of a settings file, with an empty value for a key that was not set.
#pragma once

#include <string>

#include "common/Settings.h"

#define SETTINGS_NOTE_FILE SETTINGS_DIR "dovoveRootPaths"

// Whether the caller is root, and this key of this file one of the note.
bool isNotedSetting(const char* path, const char* key);

// The callers of these two hold RootLock("groups"). When they fail, the note is as it was.
bool writeSettingsNote();
bool restoreNotedSettings();  // and deletes the note

// What the note needs of the other settings code.
RM_STATUS removeKey(const char* path, const char* key);  // every line that answers; 0 or 200
// What initDirPaths would make of this path global with other directories.
std::string derivePath(const char* global, const std::string& installDir, const std::string& optDir);
