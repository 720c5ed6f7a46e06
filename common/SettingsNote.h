// The settings note: a file with a copy of some settings, which only root can read and write.
//
// The management groups can write the settings files. So a member could change where programs of root write their logs
// and locks, and he could switch off secure management. To prevent this, root copies these settings to the note before
// the groups get access. As long as the note exists, getKeyValue() reads these settings from the note if root calls it.
// When root changes one of them, the note is changed as well.
//
// The note has the format of a settings file. The value is empty if the setting was missing. The note also contains the
// ids of the groups that have access (see common/security/GroupPermissions.cpp).
#pragma once

#include <unistd.h>

#include <string>
#include <string_view>

#include "common/Settings.h"

#define SETTINGS_NOTE_FILE SETTINGS_DIR "dovoveRootPaths"

// Returns whether members of the management groups may be able to write the settings files. The settings note exists as
// long as a group has access.
inline bool canManagementGroupsWriteSettings()
{
    return access(SETTINGS_NOTE_FILE, F_OK) == 0;
}

// Returns true if the setting is one of those that the settings note contains, and the caller is root. If the note
// exists, root must read such a setting from the note, and not from the settings file `path`. Other users cannot read
// the note, and use the settings file.
bool mustBeReadFromSettingsNote(const char* path, std::string_view key);
// Returns false if the settings note was written by an older version, which did not yet copy this key. In this case,
// read the key from the settings file.
bool isCopiedInSettingsNote(std::string_view note, std::string_view key);

// These two functions create and remove the settings note. They are called when the management groups get access to the
// settings, and when they lose this access. The caller must hold RootLock("groups"), so that no other process changes
// the access at the same time. If the functions fail, an existing note remains.
bool copySettingsToNote();            // creates the note, or replaces it
bool restoreSettingsAndRemoveNote();  // writes the copied settings back to their files, and removes the note

// `global` is one of the path variables of Settings.h. The function computes the value that this variable would have if
// gInstallDir and gOptDir had the values installDir and optDir. This is necessary because the settings may have changed
// since this process has read them: the files of the installation can then be in other directories than those in
// gInstallDir and gOptDir.
std::string computePathFromBaseDirectories(const char* global, const std::string& installDir,
                                           const std::string& optDir);
