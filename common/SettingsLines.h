// Parses and changes the lines of a settings file. Each line consists of a key, a separator and a value.
//
// A line also sets the value of all longer keys that begin with its key. For example, the line "Log:x" sets the value
// of the key "LogFilePath" to "x". This unusual rule belongs to the file format (see Settings.h). The comments below
// say that a line "matches" a key if it sets the value of the key.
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
// Returns the content after all lines that match the key have been replaced by the new line. If no line matches, the
// new line is appended. If the new line is empty, the matching lines are removed. A line that is longer than
// MAX_SETTINGS_LINE_LENGTH counts as several lines of this length.
std::string replaceOrAppendLine(std::string_view content, std::string_view key, std::string_view newLine,
                                char separator = ':');

// Changes the lines of several keys, and replaces the file only once. For each key, edit(content, key, line, separator)
// returns the new content. Some settings are also stored in a second file, the settings note (see SettingsNote.h).
// editNote changes the lines of these settings in the note. If editNote is null, the note does not change.
//
// Returns RM_STATUS_OK, or RM_STATUS_ERROR_OPENING_RESOURCE if a file cannot be changed, or if a new line contains an
// additional line end or is too long. In this case the file does not change.
using EditLine = std::string (*)(std::string content, std::string_view key, std::string_view line, char separator);
RM_STATUS editSettingsFile(const char* path, char separator, std::span<const KeyValue> values, unsigned newFileMode,
                           EditLine edit, EditLine editNote = nullptr);
// Like editSettingsFile(), with an edit function that replaces the lines of the keys, or appends them.
RM_STATUS replaceKeyValues(const char* path, char separator, std::span<const KeyValue> values);

// Like replaceFile(), but also returns false if the content is larger than MAX_FILE_SIZE, because readWholeFile() could
// not read such a file.
bool replaceSettingsFile(const char* path, std::string_view content, unsigned mode);

// Creates a settings file with this content if the file is missing or empty. Returns whether the file exists
// afterwards. This includes an empty file that the caller has no right to write.
bool createFileIfMissing(const char* path, std::string_view content = "");
