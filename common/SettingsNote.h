// The note of the settings that root must not learn from members.
//
// While the management groups may write the settings files, a member could send root's logs, locks and grants anywhere,
// and switch secure management off. So these settings are noted first, in a file that only root can write, and as long
// as the note exists getKeyValue answers root from it, and what root changes is changed there too. It has the form of a
// settings file, with an empty value for a key that was not set. It also has the ids of the groups that have access
// (common/security/GroupPermissions.cpp).
#pragma once

#include <unistd.h>

#include <string>
#include <string_view>

#include "common/Settings.h"

#define SETTINGS_NOTE_FILE SETTINGS_DIR "dovoveRootPaths"

// Whether members may write the settings: the note is there from before the first grant until after the last removal.
inline bool canGroupsWriteSettings()
{
    return access(SETTINGS_NOTE_FILE, F_OK) == 0;
}

// Whether the caller is root, and this key of this file one of the note.
bool isNotedSetting(const char* path, std::string_view key);
// False for a key that notes of earlier versions did not have, if this is such a note: then the settings answer.
bool isInNote(std::string_view note, std::string_view key);

// The callers of these two hold RootLock("groups"). When they fail, there is still a note if there was one.
bool writeSettingsNote();
bool restoreSettingsAndRemoveNote();  // and deletes the note

// What initDirPaths would make of this path global with other directories.
std::string derivePath(const char* global, const std::string& installDir, const std::string& optDir);
