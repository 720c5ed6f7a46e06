// The settings note: a file with a copy of some settings, which only root can read and write.
//
// Members of the management groups can write the settings files. They could change where programs of root write, or
// switch off secure management. So root copies these settings to the note before the groups get access. As long as the
// note exists, root reads these settings only from the note.
//
// A value in the note is empty if the setting was missing. The note also contains the ids of the groups that have
// access (see GroupPermissions.cpp).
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

// Returns whether this process must read the setting from the settings note, if the note exists, and not from the
// settings file `path`. Always returns false if the caller is not root.
bool mustBeReadFromSettingsNote(const char* path, std::string_view key);
// Returns false if the settings note was written by an older version, which did not yet copy this key. In this case,
// read the key from the settings file.
bool isCopiedInSettingsNote(std::string_view note, std::string_view key);

// These functions create and remove the settings note when the management groups get or lose access to the settings.
// The caller must hold RootLock("groups"). If the functions fail, an existing note remains.
bool copySettingsToNote();            // creates the note, or replaces it
bool restoreSettingsAndRemoveNote();  // writes the copied settings back to their files, and removes the note

// Returns the value that `global`, a path variable of Settings.h, would have with these values of gInstallDir and
// gOptDir. The directories in the settings may have changed since this process has read them.
std::string computePathFromBaseDirectories(const char* global, const std::string& installDir,
                                           const std::string& optDir);
