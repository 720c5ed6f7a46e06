// Parses and changes the lines of a settings file. Each line consists of a key, a separator and a value.
//
// A line "matches" its key, and also all longer keys that begin with its key (see Settings.h).
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "RmTypes.h"

// The maximum length of a line, including its line end. A longer line is read in pieces of this length, as if each
// piece were a line.
constexpr size_t MAX_SETTINGS_LINE_LENGTH = 254;
constexpr unsigned SETTINGS_FILE_MODE = 0660;
// The mode of a settings file with a password. If another user has prepared this file, he must not be able to read the
// password later. So each change writes a new file, which belongs to the caller and his group (see replaceByNewFile()).
// The group and the access list of the old file are lost.
constexpr unsigned PASSWORD_FILE_MODE = 0640;

struct KeyValue {
    std::string_view key, value;
};

// Removes the first line from the content, and returns it with its line end. Returns at most `maxLength` characters of
// a longer line, and an empty text at the end of the content.
std::string_view takeLine(std::string_view& content, size_t maxLength = MAX_SETTINGS_LINE_LENGTH);
std::string_view withoutLineEnd(std::string_view line);
// Returns the value in the first line that matches the key.
std::optional<std::string_view> findValue(std::string_view content, std::string_view key, char separator = ':');

std::string formatSettingsLine(const KeyValue& value, char separator = ':');
std::string appendLine(std::string content, std::string_view line);
// Returns the content after the new line has replaced all lines that match the key. If no line matches, the new line is
// appended. An empty new line removes the matching lines.
std::string replaceOrAppendLine(std::string_view content, std::string_view key, std::string_view newLine,
                                char separator = ':');

// Changes the lines of several keys, and replaces the file only once. For each key, edit(content, key, line, separator)
// returns the new content. If editNote is not null, it does the same for the settings note (see SettingsNote.h).
//
// Returns RM_STATUS_ERROR_OPENING_RESOURCE, and does not change the file, if this fails, or if a new line is too long
// or contains an additional line end.
using EditLine = std::string (*)(std::string content, std::string_view key, std::string_view line, char separator);
RM_STATUS editSettingsFile(const char* path, char separator, std::span<const KeyValue> values, unsigned newFileMode,
                           EditLine edit, EditLine editNote = nullptr);
// Like editSettingsFile(), with an edit function that replaces the lines of the keys, or appends them.
RM_STATUS replaceKeyValues(const char* path, char separator, std::span<const KeyValue> values,
                           unsigned newFileMode = SETTINGS_FILE_MODE);

// Like replaceFile(), or like replaceByNewFile() if the mode is PASSWORD_FILE_MODE. Also returns false if the content
// is larger than MAX_FILE_SIZE, because readWholeFile() could not read such a file.
bool replaceSettingsFile(const char* path, std::string_view content, unsigned mode);

// Creates a settings file with this content if the file is missing or empty. Returns whether the file exists
// afterwards. This includes an empty file that the caller has no right to write.
bool createFileIfMissing(const char* path, std::string_view content = "");
